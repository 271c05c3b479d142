/*
 * Fills a configuration from the two sides of a device link. A source that is not installed is
 * replaced by the default profile for the link's colour space, while a missing destination leaves
 * its path empty; either case adds a message. The output intent follows from the destination: only
 * an installed printer profile gets one, taken from the link's Info text and then updated against
 * the known conditions.
 */
#include "convert/setup/ProfileChoice.h"

#include "base/settings/Language.h"
#include "color/space/Colors.h"
#include "convert/setup/Completion.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/OptionValues.h"
#include "icc/profile/OutputConditions.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"
#include "icc/profile/ProfileSpec.h"
#include "icc/profile/UsualProfiles.h"

namespace {

struct LinkSide {
  BVString path;
  bool isInstalled = false;
  BVString message;
};

LinkSide GetLinkSide(const BVICCProfileBasic& link, bool destination, const char* notFound,
                     const char* unknown) {
  LinkSide side;
  side.path = GetDeviceLinkProfile(link, destination, false, &side.isInstalled);
  // From here on a path is set only together with isInstalled. Otherwise the message tells whether
  // the side is unknown or which file is missing.
  if (!side.isInstalled || side.path.IsEmpty()) {
    side.isInstalled = false;
    side.message = side.path.IsEmpty()
                       ? Localize(unknown)
                       : Localize(notFound).Replace("%1", BVFileSpec(side.path).GetName());
    side.path = BVString();
  }
  return side;
}

bool IsPrinterProfile(const BVFileSpec& file) {
  BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
  // One lock covers both the search and the header, so that the list cannot change while the index
  // is in use.
  const BVMutexLock hold = profiles.Hold();
  const i32 index = profiles.FindByName(file.GetName());
  return index >= 0 && profiles.GetHeader(index).deviceClass == FourCC("prtr");
}

}  // namespace

void SetupFromDeviceLink(const BVICCProfileBasic& link, BVConfiguration& configuration,
                         const BVOutputConditionList& conditions, BVArray<BVString>& messages) {
  LinkSide source = GetLinkSide(link, false, "SourceProfileNotFound", "UnknownSourceProfile");
  if (!source.isInstalled) {
    const BVFileSpec other = FindDefaultProfile(link.GetColorSpace());
    source.path = other.GetPath();
    source.message +=
        " " + (other.HasName() ? Localize("SourceProfileSelected").Replace("%1", other.GetName())
                               : Localize("PleaseSelectDocumentColorSpace"));
    messages.Add(source.message);
  }
  const LinkSide destination = GetLinkSide(link, true, "DestProfileNotFound", "UnknownDestProfile");
  if (!destination.isInstalled) {
    messages.Add(destination.message + " " + Localize("PleaseSelectDestProfile"));
  }
  configuration.SetString(key::DocumentColorSpace, source.path);
  configuration.SetString(key::DstProfile, destination.path);
  configuration.SetString(key::EmbedDstProfile, destination.isInstalled ? "1" : "0");

  const BVFileSpec file(destination.path);
  const bool isPrinter = destination.isInstalled && IsPrinterProfile(file);
  // The link may say more about the condition that it prints for.
  BVDataBase info;
  // For other destinations an empty text is parsed, so the empty defaults below overwrite what the
  // configuration held before.
  info.Parse(isPrinter ? link.GetText(FourCC("Info")) : BVString());
  const BVString custom = isPrinter ? "Custom" : "";
  configuration.SetInt(key::PDFXOutputIntent,
                       isPrinter ? kOutputIntentOfDestination : kOutputIntentRemoved);
  configuration.SetString(key::PDFXOutputConditionIdentifier,
                          info.GetString("OutputConditionIdentifier", custom));
  configuration.SetString(key::PDFXOutputCondition, info.GetString("OutputCondition", custom));
  configuration.SetString(key::PDFXInfo, info.GetString("Info", isPrinter ? file.GetName() : ""));
  configuration.SetString(key::PDFXRegistryName, info.GetString("Registry"));
  // Has to come last, because it works from the destination and the intent mode set above.
  if (isPrinter) UpdatePDFXOutputIntent(configuration, conditions, false);
}
