// One file on its way through the tagger, and the output intent that a document gets.
#include "base/core/Progress.h"
#include "base/io/NewFile.h"
#include "base/platform/System.h"
#include "base/settings/Language.h"
#include "base/settings/Report.h"
#include "color/space/Colors.h"
#include "convert/setup/OptionValues.h"
#include "convert/tagger/ProfileTaggerProcessor.h"
#include "image/ChannelResources.h"
#include "image/codec/PixMapCodecs.h"
#include "image/codec/ProfileExchange.h"
#include "pdf/document/OutputIntents.h"

namespace {

constexpr char kSource[] = "BVProfileTagger";
constexpr double kReadPart = 0.5;  // of the progress

// Copies what the options hold at this moment, so it has to run after they are filled in.
// SetOutputCondition therefore calls it last.
void ReportOutputIntent(const BVDataBase& options, BVReport* report) {
  if (!report) return;
  report->SetValue("NewOutputCondition", options.GetString(key::PDFXOutputCondition));
  report->SetValue("NewDestOutputProfile", options.GetString(key::PDFXInfo));
  report->SetValue("NewOutputConditionIdentifier",
                   options.GetString(key::PDFXOutputConditionIdentifier));
}

// The condition may be null.
void SetOutputCondition(BVDataBase& options, const BVDataBase* condition,
                        const BVString& description, BVReport* report) {
  const auto get = [&](const char* key, const BVString& defaultValue) {
    return condition ? condition->GetString(key, defaultValue) : defaultValue;
  };
  // Without a record this is "Custom". A record that lacks the key gives an empty text here, while
  // the identifier below falls back to "Custom" in both cases.
  options.SetString(key::PDFXOutputCondition, get("OutputCondition", condition ? "" : "Custom"));
  options.SetString(key::PDFXOutputConditionIdentifier, get("OutputConditionIdentifier", "Custom"));
  options.SetString(key::PDFXInfo, get("Info", description));
  options.SetString(key::PDFXRegistryName, get("PDFXRegistryName", ""));
  if (report) report->SetValue("ChangedOutputIntent", "1");
  ReportOutputIntent(options, report);
}

// Opens the document for this one question and closes it on return, before ProcessDocument opens
// the same file for the real work. The passwords have to be set before the opening. A root that is
// no dictionary counts as having no intent.
bool HasPDFXOutputIntent(const BVFileSpec& file, const BVString& passwords) {
  PDFDoc doc;
  doc.SetPasswords(passwords);
  doc.OpenForgiving(BVNew<BVFile>(file, BVFile::kRead));
  const PDFObj root = doc.GetRoot();
  return root.GetType() == PDFObj::kDict && !FindPDFXOutputIntent(root).IsNull();
}

// Another profile for an image, or none. Its pixels, layers and pages stay as they are.
void WriteTagged(BVPixMap& image, const BVFileSpec& input, const BVFileSpec& output,
                 BVICCProfile* profile, BVProgress* progress, BVReport* report) {
  // The image needs the new profile first: GetProfileData takes the bytes from there, and Write
  // does its work from the same image if the exchange is not done.
  image.SetProfile(profile);
  const BVBuffer none;
  // To take a profile out, CopyWithProfile gets an empty buffer, not a null pointer.
  const BVBuffer* const data = profile ? image.GetProfileData() : &none;
  const ProfileExchange exchange = CopyWithProfile(input, output, data, false);
  if (!exchange.isDone) return image.Write(output, progress);
  if (exchange.otherPages > 0 && report) {
    report->AddToList(
        "Warnings",
        BVString::Format("%d further pictures of the file stay as they are", exchange.otherPages));
  }
}

// Transparency, selections and spot inks say nothing of the press.
void ReadColors(const BVPixMap& pixMap, TaggerImageInfo& image, BVMatrix& samples) {
  image.colorType = pixMap.GetColorType();
  samples = GetImageSamples(pixMap);
  const i32 colors = BVColors::IsNColorType(image.colorType) ? CountColors(pixMap) : 0;
  // Four inks and a mask make five channels but count as 4 colors: the type becomes CMYK, and rows
  // 0 to 3 of the samples stay. A count of 3 gives RGB and other positive counts gray, both with
  // an empty matrix that carries just the type.
  if (colors > 0) {
    image.colorType = colors == 4 ? kColorCMYK : colors == 3 ? kColorRGB : kColorGray;
    samples = colors == 4 ? samples.SubMatrix(0, 0, colors, samples.GetCols()) : BVMatrix();
    samples.SetType(image.colorType);
  }
  const BVPtr<BVICCProfile> profile(pixMap.GetProfile(false), false);
  // Compared after the type was narrowed above, so that the CMYK profile of a five-channel file
  // with a mask still counts. A profile for another color space is left out.
  if (profile && profile->GetColorSpace() == image.colorType) image.embeddedProfile = profile;
}

}  // namespace

void BVProfileTagger::ProcessFile(const BVFileSpec& input, const BVFileSpec& output, BVStream* log,
                                  BVProgress* progress, BVReport* report) {
  const u32 start = BVSystem::GetTicks();
  if (report) {
    // The name and settings go in before the kind of file is known, so that they are in the report
    // even when the file is refused below.
    report->Clear();
    report->SetValue("File", input.GetName());
    report->SetValue("Settings", GetSettingsText());
    WriteSettingsToReport(*report);
  }
  BVStream::WriteString(log, "Begin Job: " + input.GetName() + "\n" + GetSettingsText() + "\n\n");
  switch (input.DetectFileKind()) {
    case BVFileSpec::kPhotoshop:
    case BVFileSpec::kJPEG:
    case BVFileSpec::kTIFF:
      ProcessImage(input, output, log, progress, report);
      break;
    case BVFileSpec::kPDF:
      ProcessDocument(input, output, log, progress, report);
      break;
    default:
      BVRaise(BVError::UndefProc, kSource, 772, "Files of this kind cannot be tagged");
  }
  if (report) ReportFailures(*report);
  BVStream::Printf(log, "Processing Time: %u ms\n----------------\n",
                   BVSystem::GetTicksSince(start));
}

// Documents

void BVProfileTagger::ProcessDocument(const BVFileSpec& input, const BVFileSpec& output,
                                      BVStream* log, BVProgress* progress, BVReport* report) {
  // Writes to settings_, so it has to come before SetOptions hands them to the processor.
  PrepareOutputIntent(HasPDFXOutputIntent(input, passwords_), report);
  for (const BVKeyName& key : {key::EmbedDstProfile, key::PDFTagData, key::PreservePageStream,
                               key::SkipPrepareSpotColors}) {
    settings_.SetBool(key, true);
  }
  BVFile source(input, BVFile::kRead);
  // Declared after the source and so destroyed before it, while the file it reads from still
  // exists.
  PDFProfileTaggerProcessor processor(*this);  // lets go of the document's file at its end
  processor.SetPasswords(passwords_);
  processor.SetOptions(settings_);
  processor.SetLogStream(log);
  processor.SetReport(report);
  // An analysis returns before BVNewFile is made, and the processor gets a null output.
  if (settings_.GetInt("AnalyzeMode") != 0) return processor.Process(&source, nullptr, progress);
  BVNewFile result(output);
  processor.Process(&source, &result, progress);
  // Reached only if Process returns without raising an error.
  result.Complete();
}

void BVProfileTagger::PrepareOutputIntent(bool hasOutputIntent, BVReport* report) {
  const BVFileSpec profile = GetDefaultProfile();
  // The intent is kept if no default profile is named, even where the document has none. It is
  // also kept if the document has one and UseOutputIntent is not switched off. Otherwise the
  // default profile takes its place.
  if (!profile.HasName() || (hasOutputIntent && settings_.GetBool("UseOutputIntent", true))) {
    settings_.SetInt(running::OutputIntent, kOutputIntentKept);
    ReportOutputIntent(settings_, report);
  } else {
    SetOutputIntent(settings_, BVProfileSpec(profile), report);
  }
}

void BVProfileTagger::SetOutputIntent(BVDataBase& options, BVProfileSpec profile,
                                      BVReport* report) const {
  const BVString description = profile.GetProfile()->GetName();
  options.SetInt(running::OutputIntent, kOutputIntentOfFile);
  options.SetString(key::PDFXOutputIntentProfile, profile.GetPath());
  // Conditions are looked up by the name of the profile. Without a match the description of the
  // profile serves as the info text.
  const i32 index = outputConditions_.FindKey(profile.GetName());
  SetOutputCondition(options, index < 0 ? nullptr : outputConditions_.GetSubDataBaseAt(index),
                     description, report);
}

void BVProfileTagger::SetOutputIntentFromEmbedded(BVDataBase& options, u32 objectNumber,
                                                  const BVICCProfile* profile,
                                                  BVReport* report) const {
  if (!profile) BVRaise(BVError::ArgErr, kSource, 2002);
  options.SetInt(running::OutputIntent, kOutputIntentOfObject);
  // The same key holds a path in SetOutputIntent and an object number here. The value of
  // running::OutputIntent tells which of the two it is.
  options.SetInt(key::PDFXOutputIntentProfile, static_cast<i32>(objectNumber));
  const BVDataBase* condition = nullptr;
  // The first record that fits ends the search. Descriptions are compared without the blanks
  // around them, and null records are passed over.
  for (i32 i = 0; i < outputConditions_.GetCount() && !condition; ++i) {
    const BVDataBase* const record = outputConditions_.GetSubDataBaseAt(i);
    const bool fits =
        record && record->GetString("ProfileDescription").TrimChars() == GetTrimmedName(*profile);
    if (fits) condition = record;
  }
  SetOutputCondition(options, condition, profile->GetName(), report);
}

// Images

void BVProfileTagger::ProcessImage(const BVFileSpec& input, const BVFileSpec& output, BVStream* log,
                                   BVProgress* progress, BVReport* report) {
  const BVPtr<BVPixMap> pixMap = NewPixMapForFile(input);
  if (!pixMap) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "No codec for this kind of image");
  BVSubProgress step(progress, 0, kReadPart);
  pixMap->Read(input, &step);

  TaggerImageInfo image;
  image.width = pixMap->GetWidth();
  image.height = pixMap->GetHeight();
  BVMatrix samples;
  ReadColors(*pixMap, image, samples);
  const BVBuffer* const profileData = pixMap->GetProfileData();
  // There are data but no profile could be made of them. The image goes on as if it had none,
  // since ReadColors found none either.
  if (report && profileData && profileData->GetSize() > 0 && !pixMap->GetProfile(false)) {
    report->AddToList("Warnings", Localize("ImageProfileDamaged").Replace("%1", input.GetName()));
  }
  // Collected apart from the log, because the same text also goes into the image record that
  // EvaluateImage gets.
  BVBuffer imageLog;
  image.test = FindBestProfile(samples, &imageLog, true);
  RateEmbeddedProfile(image, samples, *this, &imageLog);
  BVStream::WriteText(&imageLog, "\n");
  image.log = imageLog.GetString();
  BVStream::WriteString(log, image.log);

  TaggerProfiles profiles;
  profiles.defaultProfile = BVProfileSpec(GetDefaultProfile());
  if (profiles.defaultProfile.IsDefined()) {
    profiles.defaultProfile.LoadProfile();
    image.defaultQuality = CalcQuality(samples, profiles.defaultProfile);
  }
  TaggerChange change = EvaluateImage(image, profiles, *this, report);
  // EvaluateImage has filled the report by now, so an analysis can end here without an output
  // file.
  if (settings_.GetInt("AnalyzeMode") != 0) return;
  // An image without a profile needs no other file to go on without one.
  const BVPtr<BVICCProfile> profile =
      change.profile.IsDefined() ? change.profile.GetProfile() : nullptr;
  // An undefined profile in a change means that the present one is taken out. The plain copy keeps
  // the file byte for byte.
  if (!change.isChanged || (!profile && !image.embeddedProfile)) {
    BVSystem::CopyFile(input, output);
  } else {
    // Reading took the progress up to kReadPart; writing takes the rest.
    step.StepTo(1);
    WriteTagged(*pixMap, input, output, profile.GetOrNull(), &step, report);
  }
}
