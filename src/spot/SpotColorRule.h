// How the spot colours of a document are converted: a rule for each, found by the colour's name,
// and the libraries that rules live in. A rule named "*" stands for all colours without one.
#pragma once

#include "color/space/InkColorSpace.h"
#include "icc/profile/ICCProfile.h"
#include "math/trafo/Trafo.h"
#include "spot/InkTints.h"
#include "spot/SpotColor.h"

class BVSpotColorsMgr;

// Rules are stored in configurations and reports under the names that the fields bear here.
class BVSpotColorRule : public BVObject {
 public:
  BV_CLASS_NAME(BVSpotColorRule, BVObject)

  enum Conversions : u32 {
    kPreserved = 0,
    kFromLibrary = 1,
    kFromAlternate = 2,  // by the colour that the document shows instead
    kRemoved = 3,
    kFixed = 4,    // to the device value of the rule
    kFromLab = 5,  // by the target of the rule
    kThroughAlternate = 6,
    kTooFarOff = 7,  // preserved, since the device cannot come near the colour
  };
  enum Uses : u32 { kForImages = 0, kForVectors = 1, kForBoth = 0xFFFFFFFF };
  enum FlagBits : u32 {
    kIterated = 1,   // the device value was found by printing and measuring
    kNoWarning = 8,  // the colour is converted however far off it is
  };
  static constexpr u32 kNotSet = 0xFFFFFFFF;

  u32 conversion = kFromLibrary;
  u32 type = kForBoth;
  u32 flags = 0;
  i32 option = 0, option2 = 0;
  u32 activeChannels = 0xFFFFFFFF;  // a bit for each ink that the conversion may use
  u32 printingOrder = kNotSet;
  i32 group = 0;          // equal for the rules of one name; not stored
  double clipLimit = -1;  // the colour difference that saving inks may cost; below 0 not set
  bool isOutputColorant = false;
  BVString library, alias;  // where the colour comes from, and its name there
  BVString dstValue, optimizedDstValue;
  BVInkTints dstTints;  // of dstValue, where known; not stored
  BVVector targetCIEColor, optimizedCIEColor;
  BVString deltaE2000;
  BVString iterationMeasurement, importSource, savedStates;  // kept for whoever wrote them

  // Device values as numbers without a type of their own.
  BVVector GetDstDCSVector() const;
  BVVector GetOptimizedDCSVector() const;
  void SetDstValue(const BVVector& value);
  void SetOptimizedDstValue(const BVVector& value);
  // How far what the device gives is from the target; -1 when that is not known.
  double GetDeltaE() const { return deltaE2000.IsEmpty() ? -1 : deltaE2000.ToDouble(); }

  void ReadFromDataBase(const BVDataBase& record);
  void WriteToDataBase(BVDataBase& record) const;
  // Of what decides about the conversion.
  i32 GetHash() const;
  // The same conversion of the same colour, for uses that meet.
  friend bool operator==(const BVSpotColorRule& a, const BVSpotColorRule& b);
};

// A rule as it was applied.
class BVSpotColorReportItem : public BVSpotColorRule {
 public:
  BVSpotColorReportItem() = default;
  explicit BVSpotColorReportItem(const BVSpotColorRule& rule) : BVSpotColorRule(rule) {}
};

// Accepts rules for a use.
template <class Rule>
class BVRuleTypeFilter : public BVItemFilter<Rule> {
 public:
  explicit BVRuleTypeFilter(u32 type) : type_(type) {}
  bool Accept(const Rule& rule) const override {
    return type_ == Rule::kForBoth || rule.type == Rule::kForBoth || rule.type == type_;
  }

 private:
  u32 type_;
};
using BVSpotColorTypeFilter = BVRuleTypeFilter<BVSpotColorRule>;

class BVSpotColorRulesLib : public BVLib<BVSpotColorRule> {
 public:
  enum UndefinedHandling : i32 { kUseAlternate = 0, kPreserve = 1, kRefuse = 2, kRemove = 3 };

  // The rule for a colour of a document, made when neither its name nor a pattern has one: by the
  // first of the libraries that knows the colour, else by `undefined`. Other values than the four,
  // and kRefuse, are error 79 with the name. Both libraries may be null.
  void FindRules(const BVString& name, u32 use, BVSpotColorsMgr* libraries, i32 undefined,
                 i32 defaultOption, double clipLimit, const BVLib<BVSpotMeasurement>* measurements);

  // The device that rules convert to. Without it their device values are left open.
  void SetReferenceProfile(const BVPtr<BVICCProfile>& profile);
  const BVICCProfile* GetReferenceProfile() const { return reference_.GetOrNull(); }
  u32 GetDstColorType() const { return reference_ ? reference_->GetColorSpace() : 0; }
  // Adapts colours of libraries, to another light for instance.
  void SetCIEConversion(BVTrafo* trafo, bool adopt) { spotTrafo_ = BVPtr<BVTrafo>(trafo, adopt); }
  BVTrafo* GetSpotTrafo() const { return spotTrafo_.GetOrNull(); }
  // From device values to colours, or null.
  BVTrafo* GetCheckTrafo() const { return checkTrafo_.GetOrNull(); }

 private:
  void SolveRule(BVSpotColorRule& rule, const BVSpotColor& color,
                 const BVLib<BVSpotMeasurement>* measurements) const;

  BVPtr<BVICCProfile> reference_;
  BVPtr<BVTrafo> spotTrafo_, checkTrafo_;
};

// In which order inks are printed, by their names.
class BVPrintingOrder {
 public:
  BVArray<BVString> names;
  i32 defaultOrder = 0;

  void WriteToDataBase(BVDataBase* record) const;  // null is error 3
};

// Sets the groups of the rules, from 1 on.
void RenumberRules(BVSpotColorRulesLib& rules);

// The colour that a rule takes from a library for an ink; null for none. Without libraries those of
// the process serve.
BVPtr<BVSpotColor> FindRuleColor(const BVSpotColorRule& rule, const BVString& ink,
                                 const BVSpotColorsMgr* libraries);

// The rule of every ink, and the colour that it converts. An ink without a rule for the use is
// error 79 with its name. Without libraries those of the process serve.
void CollectInkSpotColors(const BVInkColorSpace& inks, BVSpotColorsMgr* libraries,
                          const BVSpotColorRulesLib& rules, u32 use, BVArray<BVSpotColor>& colors,
                          BVArray<BVSpotColorRule>& inkRules);
