/*
 * Turns a built-in table of printing conditions into a list that can be searched.
 * MakeStandardOutputConditions writes each row of the table as a record into a BVDataBase, and
 * LoadStandardConditions reads such a store back through ReadFromDataBase into the objects that
 * the list keeps. Both halves use the keys in kKeys, which is what ties them together. Searches
 * before the load find nothing and return null. One mutex guards the list while it is filled or
 * searched, but callers use the conditions they get after it has been released.
 */
#include "icc/profile/OutputConditions.h"

#include "base/core/Error.h"
#include "base/settings/DataBase.h"

namespace {

// The registries fill the last column of kConditions, which becomes PDFXRegistryName. Here they
// are plain text to store, and nothing in this code opens them.
constexpr char kICCRegistry[] = "http://www.color.org";
// Just the last row, the newspaper condition after ISO 12647-3:2013, names this registry.
constexpr char kIFRARegistry[] = "http://www.wan-ifra.org";

// The values of a condition in the order of kKeys.
constexpr const char* kKeys[] = {
    "Profile", "ProfileDescription", "OutputConditionIdentifier", "OutputCondition",
    "Info",    "PDFXRegistryName"};
constexpr const char* kConditions[][6] = {
    {"ISOuncoated.icc", "ISO Uncoated", "FOGRA29",
     "Offset Printing on uncoated paper type 4 according to ISO 12647-2", "ISO Uncoated",
     kICCRegistry},
    {"ISOcoated.icc", "ISO Coated", "FOGRA27",
     "Offset Printing on coated paper according to ISO 12647-2", "ISOcoated", kICCRegistry},
    {"BV_ISOcoated_TAC350.icc", "BV_ISOcoated_TAC350.icc", "FOGRA27",
     "Offset Printing on coated paper according to ISO 12647-2", "ISOcoated (Brenvolt)",
     kICCRegistry},
    {"EuroscaleCoated.icc", "Euroscale Coated v2", "FOGRA27",
     "Offset Printing on coated paper according to ISO 12647-2", "Euroscale Coated V2",
     kICCRegistry},
    {"CoatedFOGRA27.icc", "Coated FOGRA27 (ISO 12647-2:2004)", "FOGRA27",
     "Offset Printing on coated paper according to ISO 12647-2", "CoatedFOGRA27", kICCRegistry},
    {"ISOuncoatedyellowish.icc", "ISO Uncoated Yellowish", "FOGRA30",
     "Offset Printing on uncoated yellowish paper type 5 according to ISO 12647-2",
     "ISO Uncoated Yellowish", kICCRegistry},
    {"ISOcoated_v2_300_eci.icc", "ISOcoated_v2_300_eci.icc", "FOGRA39",
     "Offset Printing on coated paper according to ISO 12647-2",
     "ISO Coated v2 300 (ECI) - FOGRA39", kICCRegistry},
    {"ISOcoated_v2_300_bas.ICC", "ISOcoated_v2_300_bas.ICC", "FOGRA39",
     "Offset Printing on coated paper according to ISO 12647-2",
     "ISO Coated v2 300 (Basiccolor) - FOGRA39", kICCRegistry},
    {"BV_ISOcoated_v2_TAC330.icc", "BV_ISOcoated_v2_TAC330.icc", "FOGRA39",
     "Offset Printing on coated paper according to ISO 12647-2",
     "ISO Coated v2 TAC330 (Brenvolt) - FOGRA39", kICCRegistry},
    {"ISOcoated_v2_eci.icc", "ISO Coated v2 (ECI)", "FOGRA39",
     "Offset Printing on coated paper according to ISO 12647-2", "ISO Coated v2 (ECI) - FOGRA39",
     kICCRegistry},
    {"CoatedFOGRA39.icc", "Coated FOGRA39 (ISO 12647-2:2004)", "FOGRA39",
     "Offset Printing on coated paper according to ISO 12647-2", "CoatedFOGRA39", kICCRegistry},
    {"ISOcoated_v2_bas.ICC", "ISO Coated v2 (basICColor)", "FOGRA39",
     "Offset Printing on coated paper according to ISO 12647-2",
     "ISO Coated v2 (Basiccolor) - FOGRA39", kICCRegistry},
    {"BV_ISOcoated_v2_TAC300.icc", "BV_ISOcoated_v2_TAC300.icc", "FOGRA39",
     "Offset Printing on coated paper according to ISO 12647-2",
     "ISO Coated v2 TAC300 (Brenvolt) - FOGRA39", kICCRegistry},
    {"ISOcofcoated.icc", "ISOcofcoated.icc", "FOGRA31",
     "Continous Forms Printing on coated paper according to ISO 12647-2", "ISO Cofcoated",
     kICCRegistry},
    {"ISOcofuncoated.icc", "ISOcofuncoated.icc", "FOGRA32",
     "Continous Forms Printing on uncoated paper according to ISO 12647-2", "ISO Cofuncoated",
     kICCRegistry},
    {"GRACoL2006_Coated1v2.icc", "GRACoL2006_Coated1v2.icc", "CGATS TR 006",
     "Offset and Gravure Printing on Grade 1 paper according to GRACoL", "GRACoL2006 Coated 1v2",
     kICCRegistry},
    {"JapanColor2001Coated.icc", "Japan Color 2001 Coated", "JC200103",
     "Offset on coated paper according to Japan Color", "JapanColor2001 Coated", kICCRegistry},
    {"JapanColor2002Newspaper.icc", "Japan Color 2002 Newspaper", "JCN2002",
     "News printing according to Japan Color", "JapanColor2002 Newspaper", kICCRegistry},
    {"JapanColor2003WebCoated.icc", "Japan Color 2003 Web Coated", "JCW2003",
     "Weboffset on LWC paper according to Japan Color", "JapanColor2003 WebCoated", kICCRegistry},
    {"ISOnewspaper30v4.icc", "ISOnewspaper30v4.icc", "IFRA30",
     "Newspaper Printing according to ISO 12647-3", "ISO Newspaper 30v4", kICCRegistry},
    {"ISOnewspaper26v4.icc", "ISOnewspaper26v4", "IFRA26",
     "Newspaper Printing according to ISO 12647-3", "ISO Newspaper 26v4", kICCRegistry},
    {"PSO_Coated_NPscreen_ISO12647_eci.icc", "PSO Coated NPscreen ISO12647 (ECI)", "FOGRA43",
     "Offset Printing with Non Periodic Raster on coated paper according to PSO",
     "PSO Coated NPscreen ISO12647 (ECI)", kICCRegistry},
    {"PSO_LWC_Improved_eci.icc", "PSO LWC Improved (ECI)", "FOGRA45",
     "Offset Printing on improved LWC paper according to PSO / FOGRA45", "PSO LWC Improved (ECI)",
     kICCRegistry},
    {"PSO_LWC_Standard_eci.icc", "PSO LWC Standard (ECI)", "FOGRA46",
     "Offset Printing on standard LWC paper according to PSO / FOGRA46", "PSO LWC Standard (ECI)",
     kICCRegistry},
    {"PSO_MFC_Paper_eci.icc", "PSO MFC Paper (ECI)", "FOGRA41",
     "Heatset Printing on machine finished coated paper according to PSO", "PSO MFC Paper (ECI)",
     kICCRegistry},
    {"PSO_SNP_Paper_eci.icc", "PSO SNP Paper (ECI)", "FOGRA42",
     "Heatset Printing on standard newsprint paper according to PSO", "PSO SNP Paper (ECI)",
     kICCRegistry},
    {"PSO_Uncoated_ISO12647_eci.icc", "PSO Uncoated ISO12647 (ECI)", "FOGRA47",
     "Offset Printing on uncoated paper type 4 according to ISO 12647-2 / PSO / FOGRA47",
     "PSO Uncoated ISO12647 (ECI)", kICCRegistry},
    {"PSO_Uncoated_NPscreen_ISO12647_eci.icc", "PSO Uncoated NPscreen ISO12647 (ECI)", "FOGRA44",
     "Offset Printing with Non Periodic Raster on uncoated paper according to PSO",
     "PSO Uncoated NPscreen ISO12647 (ECI)", kICCRegistry},
    {"PSRgravureHWC.icc", "PSRgravureHWC.icc", "PSRgravureHWC_ECI2002",
     "Gravure Printing on HWC paper according to PSR", "PSR Gravure HWC", kICCRegistry},
    {"PSRgravureLWC.icc", "PSRgravureLWC.icc", "PSRgravureLWC_ECI2002",
     "Gravure Printing on LWC paper according to PSR", "PSR Gravure LWC", kICCRegistry},
    {"PSRgravureMF.icc", "PSRgravureMF.icc", "PSRgravureMF_ECI2002",
     "Gravure Printing on MF paper according to PSR", "PSR Gravure MF", kICCRegistry},
    {"PSRgravureSC.icc", "PSRgravureSC.icc", "PSRgravureSC_ECI2002",
     "Gravure Printing on SC paper according to PSR", "PSR Gravure SC", kICCRegistry},
    {"PSR_LWC_PLUS_V2_BAS.icc", "PSR_LWC_PLUS_V2_BAS.icc", "ECI_PSR_LWC_PLUS_V2",
     "Gravure Printing on LWC plus paper according to PSR V2", "PSR LWC PLUS V2 (Basiccolor)",
     kICCRegistry},
    {"PSR_LWC_PLUS_V2_PT.icc", "PSR_LWC_PLUS_V2_PT.icc", "ECI_PSR_LWC_PLUS_V2",
     "Gravure Printing on LWC plus paper according to PSR V2", "PSR LWC PLUS V2 (ECI)",
     kICCRegistry},
    {"PSR_LWC_STD_V2_PT.icc", "PSR_LWC_PLUS_V2_PT.icc", "ECI_PSR_LWC_STD_V2",
     "Gravure Printing on LWC standard paper according to PSR V2", "PSR LWC PLUS V2 (ECI)",
     kICCRegistry},
    {"PSR_LWC_STD_V2_BAS.icc", "PSR_LWC_PLUS_V2_BAS.icc", "ECI_PSR_LWC_STD_V2",
     "Gravure Printing on LWC standard paper according to PSR V2", "PSR LWC PLUS V2 (Basiccolor)",
     kICCRegistry},
    {"PSR_SC_STD_V2_BAS.icc", "PSR_SC_STD_V2_BAS.icc", "ECI_PSR_SC_STD_V2",
     "Gravure Printing on SC standard paper according to PSR V2", "PSR SC Standard V2 (Basiccolor)",
     kICCRegistry},
    {"PSR_SC_STD_V2_PT.icc", "PSR_SC_STD_V2_PT.icc", "ECI_PSR_SC_STD_V2",
     "Gravure Printing on SC standard paper according to PSR V2", "PSR SC Standard V2 (ECI)",
     kICCRegistry},
    {"PSR_SC_PLUS_V2_PT.icc", "PSR_SC_PLUS_V2_PT.icc", "ECI_PSR_SC_PLUS_V2",
     "Gravure Printing on SC Plus paper according to ISO 12647-4", "PSR SC Plus V2 (ECI)",
     kICCRegistry},
    {"SC_paper_eci.icc", "SC paper (ECI)", "FOGRA40",
     "Heatset Printing on SC paper according to PSO", "SC Paper (ECI)", kICCRegistry},
    {"SNAP2007.icc", "SNAP2007.icc", "CGATS TR 002", "Newspaper Printing according to SNAP 2007",
     "SNAP 2007", kICCRegistry},
    {"SWOP2006_Coated3v2.icc", "SWOP2006_Coated3v2.icc", "CGATS TR 003",
     "Offset and Gravure Printing on Grade 3 paper according to SWOP", "SWOP2006 Coated3 v2",
     kICCRegistry},
    {"SWOP2006_Coated5v2.icc", "SWOP2006_Coated5v2.icc", "CGATS TR 005",
     "Offset and Gravure Printing on Grade 5 paper according to SWOP", "SWOP2006 Coated5 v2",
     kICCRegistry},
    {"UncoatedFOGRA29.icc", "Uncoated FOGRA29 (ISO 12647-2:2004)", "FOGRA29",
     "Offset Printing on uncoated paper type 4 according to ISO 12647-2", "Uncoated - FOGRA29",
     kICCRegistry},
    {"ISOwebcoated.icc", "ISO Web Coated", "FOGRA28",
     "Offset Printing on LWC paper type 3 according ISO 12647-2", "ISO Webcoated - FOGRA28",
     kICCRegistry},
    {"WebCoatedFOGRA28.icc", "Web Coated FOGRA28 (ISO 12647-2:2004)", "FOGRA28",
     "Offset Printing on LWC paper type 3 according ISO 12647-2", "Webcoated - FOGRA28",
     kICCRegistry},
    {"PSOcoated_v3.icc", "PSO Coated v3", "FOGRA51",
     "Offset printing, according to ISO 12647-2:2013, OFCOM, print substrate 1 = premium coated",
     "PSO Coated v3 - FOGRA51", kICCRegistry},
    {"PSOuncoated_v3_FOGRA52.icc", "PSO Uncoated FOGRA52", "FOGRA52",
     "Offset printing, according to ISO 12647-2:2013, OFCOM, print substrate 5 = Wood-free "
     "uncoated",
     "PSO Uncoated v3 - FOGRA52", kICCRegistry},
    {"WAN-IFRAnewspaper26v5.icc", "WAN-IFRAnewspaper26v5", "WAN-IFRAnewspaper26v5_M0.txt",
     "Newspaper Printing according to ISO 12647-3:2013", "WAN IFRA Newspaper 26v5", kIFRARegistry},
};

}  // namespace

// Works by position: the entry kKeys[i] goes to fields[i], so index 2 reads
// OutputConditionIdentifier into outputConditionIdentifier_. The null check comes before the first
// assignment, so a call without a record leaves the condition as it was.
void BVOutputCondition::ReadFromDataBase(const BVDataBase* record) {
  if (!record) BVRaise(BVError::ArgErr, "BVOutputConditions", 467);
  // This order has to follow kKeys. With two of them swapped the code would still compile, since
  // all six are strings, and a search by file name would compare the wrong text.
  BVString* const fields[] = {
      &profile_, &profileDescription_, &outputConditionIdentifier_, &outputCondition_,
      &info_,    &pdfxRegistryName_};
  // The 6 is the length of kKeys and of fields, and the width of a row in kConditions. A seventh
  // value needs all of them changed, along with the loop in MakeStandardOutputConditions.
  for (i32 i = 0; i < 6; ++i) *fields[i] = record->GetString(kKeys[i]);
}

// The row of ISOwebcoated.icc, for example, becomes a record under that name, with
// OutputConditionIdentifier set to FOGRA28. This touches neither the shared list nor its mutex, so
// a caller can fill a store of its own at any time.
void MakeStandardOutputConditions(BVDataBase& store) {
  for (const auto& condition : kConditions) {
    const BVPtr<BVDataBase> record = BVNew<BVDataBase>();
    for (i32 i = 0; i < 6; ++i) record->SetString(kKeys[i], condition[i]);
    // The file name is in the record as well, as Profile, because ReadFromDataBase gets the record
    // alone and does not see its key.
    store.SetSubDataBase(condition[0], record.Get());
  }
}

// The one list that all callers share, made at the first call. C++ lets one thread construct a
// local static while others wait for it, so this needs no lock.
BVOutputConditionList& GetOutputConditions() {
  // Never destroyed: other threads may still use it while the process ends.
  static BVOutputConditionList& list = *new BVOutputConditionList;
  return list;
}

// Goes through a temporary store, so that the conditions are read by the same ReadFromDataBase as
// any other record. The list takes over the order in which the store counts its records, and this
// order decides which condition a search finds first when two share a text.
void BVOutputConditionList::LoadStandardConditions() {
  BVDataBase store;
  // The store is local and needs no lock. Building it first keeps searches on other threads from
  // waiting for it, at the price that a repeated call builds it in vain.
  MakeStandardOutputConditions(store);
  const BVLock lock(mutex_);
  // The test and the filling stay under one lock. If it were released in between, two threads
  // could both find the list empty, and each would add all the conditions.
  if (!conditions_.IsEmpty()) return;
  for (i32 i = 0; i < store.GetCount(); ++i) {
    const BVPtr<BVOutputCondition> condition = BVNew<BVOutputCondition>();
    condition->ReadFromDataBase(store.GetSubDataBaseAt(i));
    conditions_.Add(condition);
  }
}

// Compares the whole text, so ISOcoated_v2_eci.icc is found, while the same name behind a folder
// gives null.
const BVOutputCondition* BVOutputConditionList::FindByProfile(const BVString& fileName) const {
  return Find(&BVOutputCondition::GetProfile, fileName);
}

// For profiles known by their desc text. ISO Coated v2 (ECI) leads to the same condition as
// ISOcoated_v2_eci.icc does in FindByProfile.
const BVOutputCondition* BVOutputConditionList::FindByProfileDescription(
    const BVString& description) const {
  return Find(&BVOutputCondition::GetProfileDescription, description);
}

// The search behind both public methods, which differ only in the getter they pass. It goes from
// front to back and stops at the first match, through some fifty conditions at worst. To search
// another field, pass another getter of the same signature.
const BVOutputCondition* BVOutputConditionList::Find(
    const BVString& (BVOutputCondition::*getField)() const, const BVString& text) const {
  // Held for the whole loop, because LoadStandardConditions may be adding on another thread, and
  // an array that grows can move its elements.
  const BVLock lock(mutex_);
  for (const BVPtr<BVOutputCondition>& condition : conditions_) {
    // The inner parentheses are needed, since a call binds tighter than ->*. The result points to
    // the condition itself and not into the array, so it outlasts the lock as long as the list
    // keeps its BVPtr.
    if ((condition.Get()->*getField)() == text) return condition.Get();
  }
  return nullptr;
}
