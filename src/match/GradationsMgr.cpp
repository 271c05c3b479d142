/*
 * Keeps gradations by name and finds the one that an ink gets. Installed links are noted by file
 * and read when first asked for; files with curves are read at once and give a gradation for each
 * ink. A lookup by name tries the records, then the registered gradations, then updates the
 * records and tries again. Methods that hold the mutex call others that take it too, so it must
 * admit its own thread again. A changed file leads to new gradation objects; old ones stay as they
 * are for the transforms that hold them.
 */
#include "match/GradationsMgr.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

#include "base/core/Error.h"
#include "base/io/TinyXMLWriter.h"
#include "base/platform/Platform.h"
#include "base/settings/Key.h"
#include "chart/model/ColorChart.h"
#include "color/cie/ICCIntent.h"
#include "color/space/ChangeInkColorSpaceTrafo.h"
#include "color/space/Colors.h"
#include "color/space/NormTrafo.h"
#include "color/table/TrafoProperties.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileListMgr.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr const char* kSource = "BVGradationsMgr";
// As a key in a table of inks this stands for those that no other rule has matched.
constexpr const char* kAllSpotColors = "$AllSpotColors";

// Only device links from gray to gray, which serve as a curve for any ink.
BVProfileList FindInstalledLinks() {
  BVProfileList links;
  BVProfileListMgr::GetInstance().GetProfiles(
      links, {.deviceClass = FourCC("link"), .colorSpace = kColorGray, .pcs = kColorGray});
  return links;
}

BVPtr<BVGradation> NewGradation(const BVFileSpec& file, const BVVector& x, const BVVector& y,
                                u32 type) {
  const auto isNumber = [](double value) { return std::isfinite(value); };
  // In percent all tones would end near the first point, and the plate would be empty.
  const double highest = 1.01 * BVColors::GetChannelMax(type, 0);
  // For tones of 0 to 1 the highest x is 1.01, so a file with 50 for a half is refused. y has no
  // such bound here, as Evaluate cuts its results to 0 to 1.
  if (x.GetDim() < 1 || !std::all_of(x.begin(), x.end(), isNumber) || x.GetMax() > highest ||
      !std::all_of(y.begin(), y.end(), isNumber)) {
    BVRaise(BVError::FormatErr, kSource, __LINE__, file.GetPath().CStr());
  }
  BVPtr<BVGradation> gradation = BVNew<BVGradation>();
  gradation->SetPoints(x, y, type);
  return gradation;
}

// The inks of a file, and what becomes of their tones.
using Curves = std::vector<std::pair<BVString, BVPtr<BVGradation>>>;

// Splits a link with several inks into one gradation for each. That needs the same inks on both
// sides and a link in which no ink influences another.
Curves ReadLink(const BVFileSpec& file) {
  Curves curves;
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(file);
  if (profile->GetDeviceClass() != FourCC("link")) {
    BVRaise(BVError::ICCProfileClassErr, kSource, __LINE__, file.GetPath().CStr());
  }
  const BVInkColorSpace inks = GetProfileInkNames(*profile, false);
  if (!inks.IsEqual(GetProfileInkNames(*profile, true))) {
    BVRaise(BVError::WrongDataType, kSource, __LINE__, file.GetPath().CStr());
  }
  const BVPtr<BVTrafo> link = profile->GetForwardTrafo(kIntentPerceptual);
  if (!IsChannelwise(link.Get(), 0.1)) {
    BVRaise(BVError::InvalidTrafo, kSource, __LINE__, file.GetPath().CStr());
  }
  for (i32 i = 0; i < inks.GetChannelCount(); ++i) {
    const BVInkColorSpace ink(inks.GetChannelName(i));
    const BVPtr<BVGradation> gradation = BVNew<BVGradation>();
    // The tone goes into its place among all inks, through the link and out again from the same
    // place. What the other inks are meanwhile does not matter, since the link was found to work
    // channel by channel.
    gradation->SetTrafo(
        BVPtr<BVTrafo>(new BVTrafoList{BVNew<BVNorm2ColorTrafo>(kColor1CLR),
                                       BVNew<BVChangeInkColorSpaceTrafo>(ink, inks), link,
                                       BVNew<BVChangeInkColorSpaceTrafo>(inks, ink),
                                       BVNew<BVColor2NormTrafo>(kColor1CLR)},
                       true));
    curves.push_back({inks.GetChannelName(i), gradation});
  }
  return curves;
}

Curves ReadXML(const BVFileSpec& file) {
  Curves curves;
  BVTinyXMLWriter xml;
  xml.LoadFile(file.GetPath());
  if (xml.HasError()) BVRaise(BVError::FormatErr, kSource, __LINE__, file.GetPath().CStr());
  // Goes on from the given element to those after it and does the work for each that has the name;
  // others are skipped.
  const auto forEach = [&xml](TiXmlElement* element, const char* name, const auto& work) {
    for (; element; element = xml.FindElement(element, "", true)) {
      if (xml.GetValue(element) == name) work(element);
    }
  };
  forEach(xml.GetRootElement(), "TransferCurveSet", [&](TiXmlElement* set) {
    forEach(xml.GetFirstChildElement(set), "TransferCurve", [&](TiXmlElement* curve) {
      const BVString text = xml.GetAttribute(curve, "Curve");
      BVVector numbers;
      numbers.FromText(text);
      // What ends the numbers early, such as a comma, must not end the curve.
      const bool isWhole = numbers.GetDim() == text.Split().GetCount();
      // A count of 0 makes NewGradation raise the format error. With an odd count the last number
      // is dropped: 5 numbers give 2 points.
      const i32 count = isWhole ? numbers.GetDim() / 2 : 0;
      BVVector x(count), y(count);
      for (i32 i = 0; i < count; ++i) {
        x[i] = numbers[2 * i];
        y[i] = numbers[2 * i + 1];
      }
      curves.push_back({xml.GetAttribute(curve, "Separation"),
                        NewGradation(file, x, y, BVColors::GetNormColorType(1))});
    });
  });
  return curves;
}

// The first table has the tones, the second the inks that belong to them. Columns are patches, and
// each row of the second table is the curve of one ink.
Curves ReadChart(const BVFileSpec& file) {
  Curves curves;
  const BVColorChart chart(file);
  if (chart.GetDataCount() < 2) {
    BVRaise(BVError::FormatErr, kSource, __LINE__, file.GetPath().CStr());
  }
  BVMatrix tones = chart.GetDataAt(0), inks = chart.GetDataAt(1);
  const u32 type = inks.GetType();
  if (tones.GetType() != kColorGray || !BVColors::IsInkType(type)) {
    BVRaise(BVError::WrongDataType, kSource, __LINE__, file.GetPath().CStr());
  }
  if (tones.GetMax() <= 1) {  // that of a solid: no table ends at 1 %
    tones *= 100;
    // Inks are scaled only along with the tones: beside tones in percent, small values are a faint
    // ink. A tone of 0.5 with ink 0.6 becomes 50 and 60 here, and SetPoints makes 0.5 and 0.6 of
    // them.
    if (inks.GetMax() <= 1) inks *= 100;
  }
  for (i32 i = 0; i < inks.GetRows(); ++i) {
    BVString channel = chart.GetInfo().GetChannelInfo(i);
    if (channel.IsEmpty()) channel = BVColors::GetChannelName(type, i, BVColors::kLongName);
    curves.push_back({channel, NewGradation(file, tones.GetRow(0), inks.GetRow(i), type)});
  }
  return curves;
}

// States are only compared for being equal, to notice that a file has changed.
u64 GetState(const BVFileSpec& file) {
  return platform::GetState(file.GetSystemPath().CStr());
}

}  // namespace

BVGradationsMgr* BVGradationsMgr::Get() {
  static BVGradationsMgr* manager = new BVGradationsMgr;  // conversions may outlive statics
  return manager;
}

// A record whose file was not read yet goes by the name of the file; the gradation gets that same
// name when it is read.
BVString BVGradationsMgr::Record::GetName() const {
  return gradation ? gradation->GetName() : file.GetName();
}

// Starts again from nothing but leaves registered gradations alone. Installed links come first.
// Files of the settings that are gone or cannot be read are passed over, so that one of them does
// not stop the others.
void BVGradationsMgr::Init(const BVDataBase* settings) {
  const BVLock lock(mutex_);
  records_.RemoveAll();
  files_.clear();
  const BVProfileList links = FindInstalledLinks();
  for (i32 i = 0; i < links.GetCount(); ++i) AddGradationFile(links.GetFileSpec(i));
  const BVDataBase* files = settings ? settings->FindSubDataBase("Files") : nullptr;
  for (i32 i = 0; files && i < files->GetCount(); ++i) {
    const BVFileSpec file(files->GetValueAt(i));
    std::error_code error;
    if (!std::filesystem::exists(file.GetPath().CStr(), error)) continue;
    try {
      LoadGradationFile(file);
    } catch (const BVError&) {
      // Who needs one of its gradations is told that it is missing.
    }
  }
}

void BVGradationsMgr::AddGradationFile(const BVFileSpec& file) {
  const BVLock lock(mutex_);
  // The first file with a name keeps it. Its state is noted now, and its contents are read in
  // GetGradation.
  if (FindGradation(file.GetName()) < 0) records_.Add({file, nullptr, GetState(file)});
}

void BVGradationsMgr::Update() {
  const BVLock lock(mutex_);
  const BVProfileList links = FindInstalledLinks();
  for (i32 i = 0; i < links.GetCount(); ++i) {
    const BVFileSpec file = links.GetFileSpec(i);
    const i32 index = FindGradation(file.GetName());
    if (index < 0) {
      AddGradationFile(file);
      continue;
    }
    Record& record = records_.ElementAt(index);
    const u64 state = GetState(file);
    if (record.file == file && record.state == state) continue;
    // Dropping the gradation has the file read again when somebody next asks for it.
    record = {file, nullptr, state};
  }
  // A copy, because LoadGradationFile reorders, removes and adds entries in `files_` while this
  // loop runs.
  const std::vector<LoadedFile> files = files_;
  for (const LoadedFile& loaded : files) {
    // Files with a numbered label were loaded for the assignments of a caller and are not renewed
    // here; their next load compares the state itself.
    if (!(loaded.label == loaded.file.GetName()) || loaded.IsSame(LoadedFile(loaded.file)))
      continue;
    try {
      LoadGradationFile(loaded.file);
    } catch (const BVError&) {
      // Half written, maybe: the next job tries again.
    }
  }
}

i32 BVGradationsMgr::FindGradation(const BVString& name) const {
  const BVLock lock(mutex_);
  const auto find = [this](const BVString& wanted) BV_NEEDS(mutex_) {
    for (i32 i = 0; i < records_.GetCount(); ++i) {
      if (records_.GetAt(i).GetName() == wanted) return i;
    }
    return -1;
  };
  const i32 index = find(name);
  BVFileSpec file(name);
  // A name that is not that of a profile gets a second try as one, so a link is also found by a
  // name without its file kind.
  if (index >= 0 || file.GetFileKind() == BVFileSpec::kProfile) return index;
  file.SetFileKind(BVFileSpec::kProfile);
  return find(file.GetName());
}

i32 BVGradationsMgr::GetGradationCount() const {
  const BVLock lock(mutex_);
  return records_.GetCount();
}

BVString BVGradationsMgr::GetGradationName(i32 index) const {
  const BVLock lock(mutex_);
  // An index stays good until Init, since the other methods here replace records in place or add
  // them at the end.
  return records_.GetAt(index).GetName();
}

// Reads the file on the first request and then gives the same object each time. The record gets
// the gradation only after reading went well, so a failure leaves it to be tried again.
BVPtr<BVGradation> BVGradationsMgr::GetGradation(i32 index) {
  const BVLock lock(mutex_);
  Record& record = records_.ElementAt(index);
  if (!record.gradation) {
    const BVPtr<BVGradation> gradation = BVNew<BVGradation>(record.file.GetName());
    gradation->LoadFromProfile(record.file);
    record.gradation = gradation;
  }
  return record.gradation;
}

BVPtr<BVGradation> BVGradationsMgr::GetGradation(const BVString& name) {
  const BVLock lock(mutex_);
  i32 index = FindGradation(name);
  if (index < 0) {
    // Registered gradations come second: a record with the same name hides them.
    if (const BVPtr<BVGradation> registered = FindRegisteredGradation(name)) return registered;
    // Other programs tell nobody what they install.
    BVProfileListMgr::GetInstance().SetNeedsUpdate();
    Update();
    index = FindGradation(name);
  }
  if (index < 0) {
    BVRaise(BVError::NotFound, kSource, __LINE__, ("Gradation not found: " + name).CStr());
  }
  return GetGradation(index);
}

BVGradationsMgr::LoadedFile::LoadedFile(const BVFileSpec& file)
    : file(file), state(GetState(file)) {}

// Few jobs run at the same time, so few labels will do. When all are taken, the file that was not
// used for longest makes room, but never that with the plain name: it may be the host's.
BVString BVGradationsMgr::FindFreeLabel(const BVString& name) const {
  // The labels are the name itself, then "name, 2" up to "name, 32".
  constexpr i32 kLabels = 32;
  auto oldest = files_.end();
  for (i32 i = 1; i <= kLabels; ++i) {
    const BVString label = i == 1 ? name : name + BVString::Format(", %d", i);
    const auto taken = std::find_if(files_.begin(), files_.end(),
                                    [&](const LoadedFile& file) { return file.label == label; });
    if (taken == files_.end()) return label;
    // `files_` is ordered by last use, so the smaller iterator is the older file. As end() is
    // greater than all of them, it gives way to the first label that is found taken.
    if (i > 1) oldest = std::min(oldest, taken);
  }
  return oldest->label;
}

// With `assignments` the caller learns which gradation each ink has, and a file whose name is
// taken by another gets a numbered label. Without them the file claims its plain name, also from
// another file that has it.
void BVGradationsMgr::LoadGradationFile(const BVFileSpec& file, BVDataBase* assignments) {
  const BVLock lock(mutex_);
  const BVString name = file.GetName();
  // The state is taken before the contents are read. If somebody writes to the file in between,
  // the next comparison finds it changed.
  LoadedFile loaded(file);
  const auto known = std::find_if(files_.begin(), files_.end(),
                                  [&](const LoadedFile& other) { return other.file == file; });
  // A file known by a numbered label alone does not count when the plain name is wanted; it is
  // loaded once more under that.
  const bool isKnown = known != files_.end() && (assignments || known->label == name);
  if (isKnown && known->IsSame(loaded)) {
    if (assignments) assignments->Merge(&known->assignments);
    // Moves the entry to the end, which marks it as used last for FindFreeLabel.
    std::rotate(known, known + 1, files_.end());
    return;
  }
  // A changed file keeps its label, so names that were assigned before lead to the new curves.
  loaded.label = isKnown ? known->label : assignments ? FindFreeLabel(name) : name;
  Curves curves;  // of a damaged file none counts
  switch (file.GetFileKind()) {
    case BVFileSpec::kText:
      curves = ReadChart(file);
      break;
    case BVFileSpec::kProfile:
      curves = ReadLink(file);
      break;
    case BVFileSpec::kXML:
      curves = ReadXML(file);
      break;
    default:
      // Other kinds are ignored without an error, and `assignments` stays as it was.
      return;
  }
  // Nothing was changed up to here, so an error while reading leaves the old gradations and the
  // old state in place. `known` must not be used from here on.
  std::erase_if(files_, [&](const LoadedFile& other) { return other.label == loaded.label; });
  // This also fills `loaded.assignments`, so merging and storing must follow it.
  for (const auto& [channel, gradation] : curves) SetGradation(loaded, channel, gradation);
  if (assignments) assignments->Merge(&loaded.assignments);
  files_.push_back(loaded);
}

// A new object in place of an old one: transforms that hold that one keep it.
void BVGradationsMgr::SetGradation(LoadedFile& file, const BVString& channel,
                                   const BVPtr<BVGradation>& gradation) {
  const BVLock lock(mutex_);
  // Cyan from a file with the label "Press, 2" is called "Cyan (Press, 2)", which keeps equal inks
  // of different files apart.
  const BVString name = channel + " (" + file.label + ")";
  gradation->SetName(name);
  const i32 index = FindGradation(name);
  const Record record{file.file, gradation};
  if (index >= 0) {
    records_.ElementAt(index) = record;
  } else {
    records_.Add(record);
  }
  // The ink is stored as a key, which GetMappedGradationName turns back with NameFromKey.
  file.assignments.SetString(KeyFromName(channel), name);
}

// A name that is registered again gets a new object; whoever holds the old one keeps it.
void BVGradationsMgr::RegisterGradation(const BVString& name, const BVPtr<BVTrafo>& trafo) {
  const BVPtr<BVGradation> gradation = BVNew<BVGradation>(name);
  gradation->SetTrafo(trafo);
  const BVLock lock(mutex_);
  for (i32 i = 0; i < registered_.GetCount(); ++i) {
    if (registered_.GetAt(i)->GetName() == name) {
      registered_.ElementAt(i) = gradation;
      return;
    }
  }
  registered_.Add(gradation);
}

BVPtr<BVGradation> BVGradationsMgr::FindRegisteredGradation(const BVString& name) const {
  const BVLock lock(mutex_);
  for (const BVPtr<BVGradation>& gradation : registered_) {
    if (gradation->GetName() == name) return gradation;
  }
  return nullptr;
}

BVString BVGradationsMgr::GetMappedGradationName(const BVString& ink, const BVDataBase& table,
                                                 bool exact) {
  using Rule = bool (*)(const BVString& key, const BVString& ink);
  // From strict to loose. Each rule sees the whole table before the next one is tried, so the
  // order of entries matters only within a rule: for the ink "Cyan", a key "cyan" wins over "C*"
  // wherever they stand.
  constexpr Rule kRules[] = {
      [](const BVString& key, const BVString& ink) { return key == ink; },
      [](const BVString& key, const BVString& ink) { return key.ToLower() == ink.ToLower(); },
      // Older versions knew the inks of presses by ASCII alone.
      [](const BVString& key, const BVString& ink) {
        return key == ink.UTF8ToLatin1().Latin1ToASCII();
      },
      [](const BVString& key, const BVString& ink) {
        return BVString::MatchWildcard(key.CStr(), ink.CStr());
      },
      [](const BVString& key, const BVString& ink) {
        return BVString::MatchWildcard(key.ToLower().CStr(), ink.ToLower().CStr());
      },
      [](const BVString& key, const BVString& ink) {
        // This does not look whether the ink is a spot colour; it leaves out "All" alone.
        return key == kAllSpotColors && ink != "All";
      },
  };
  for (const Rule rule : kRules) {
    for (i32 i = 0; i < table.GetCount(); ++i) {
      if (rule(NameFromKey(table.GetKeyAt(i)), ink)) return table.GetValueAt(i);
    }
    // Only the first rule, equal names, counts as exact.
    if (exact) break;
  }
  // Empty when no rule matches.
  return BVString();
}
