// What the rules of the colour matcher say about the inks of a colour space, for one use. Rules
// that are made or changed here stay in the matcher, and serve all later spaces.
//
// "Inks" are spot inks here: those of the process have no rules.
#pragma once

#include "convert/pdf/ColorProcessor.h"

class PDFSpotRules {
 public:
  // Error 20 when the matcher has no rules.
  PDFSpotRules(PDFColorProcessor& processor, u32 use);

  // How the ink "All" is converted, which paints on all plates; answers the SpotColorMode to use.
  i32 TreatAll(i32 mode);
  // For those that have no rule.
  void AddMissing(const BVInkColorSpace& inks, BVSpotColorRule::Conversions conversion);
  // Each "None" behind the first one gets a number, so that names tell the inks apart.
  void NumberNoneInks(BVInkColorSpace& inks);

  // Error 79 for an unknown ink, if the options want that.
  void Define(const BVInkColorSpace& inks);
  // Whether the name, read in another character set, would find another rule.
  bool IsAmbiguous(const BVString& ink);
  bool DependOnUse(const BVInkColorSpace& inks) const;
  void Report(const BVInkColorSpace& inks) const;                   // those that stay or go
  BVInkColorSpace GetConverted(const BVInkColorSpace& inks) const;  // also those that are removed
  BVInkColorSpace GetRemoved(const BVInkColorSpace& inks) const;

  // Inks whose colour only the document knows, until they get it as their fixed value.
  bool IsFromAlternate(const BVString& ink) const;
  void SetFixedValue(const BVString& ink, const BVArray<BVVector>& tints);

 private:
  void DefineForUse(const BVString& ink, u32 use);
  bool FindKnownRule(const BVString& ink, BVSpotColorRule& rule) const;
  const BVSpotColorRule& GetRule(const BVString& ink) const;  // error 79 without one
  void SetRule(const BVString& ink, const BVSpotColorRule& rule);
  bool IsTooFarOff(const BVSpotColorRule& rule) const;
  void AddRecord(const BVSpotColorRule& rule, const BVString& ink, u32 conversion) const;

  PDFColorProcessor& processor_;
  BVICCColorMatcher& matcher_;
  BVSpotColorRulesLib& rules_;
  BVSpotColorTypeFilter filter_;
};

// The colour difference from which on library colours are not converted; below 0 for none.
double GetSpotColorDifferenceLimit(const ConversionSettings& settings);
// Appends what became of an ink to the list that the report of spot colours is made of.
void AddSpotColorRecord(BVReport& report, const BVSpotColorReportItem& item);
