// Converts the process colours of a document together with its spot colours to the inks of another
// device. Source colours have the channels of the process colour first, in their own scale, then
// one channel for each spot colour.
//
// Process colours pass through their own chain of transforms, and a spot colour by itself has
// exactly the device value of its rule. On a press, inks that lie over each other are combined as
// the dots of its own inks are. Screens, and colour spaces, show what the press of the document
// would print.
#pragma once

#include "chart/model/ColorChart.h"
#include "color/cie/ICCIntent.h"
#include "spot/SpotColorRule.h"

class SpotColorOptimizer;

class BVSpotColorWorkflowTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(BVSpotColorWorkflowTrafo, BVTrafo)

  // A report only needs solids, not their tone scales.
  explicit BVSpotColorWorkflowTrafo(bool forReport = false) : forReport_(forReport) {}

  void SetIntent(i32 intent) { intent_ = intent; }
  // Nothing is ever printed beside the one ink: its tones never reach the limit of the press, which
  // takes longer to find than all the rest.
  void SetInkAlone() { isInkAlone_ = true; }
  // Less ink than the press takes: for inks over each other, and for colours of libraries.
  void SetInkLimit(double percent) { inkLimit_ = percent; }
  // Other targets than those of the libraries: the patches of a measurement, or the colorants of a
  // profile, that bear the names of spot colours. An unnamed file has none.
  void SetReferenceTargetData(const BVFileSpec& file);
  void SetMeasurementLib(BVLib<BVSpotMeasurement>* library, bool adopt) {
    measurements_ = BVPtr<BVLib<BVSpotMeasurement>>(library, adopt);
  }

  // A rule and a colour for each spot channel. `process` converts process colours; without it, or
  // when it is empty, the two profiles do. The report items, one for each rule, learn the device
  // values, targets and differences. Colours that a rule wants to convert but nothing defines are
  // error 79 with the name.
  void Setup(const BVICCProfile* document, const BVICCProfile* destination,
             const BVArray<BVSpotColorRule>& rules, const BVArray<BVSpotColor>& colors,
             BVArray<BVSpotColorReportItem>* items, const BVPtr<BVTrafo>& process,
             BVTrafo* spotTrafo = nullptr, BVProgress* progress = nullptr);
  void Init(const BVICCProfile* source, const BVICCProfile* destination,
            const BVArray<BVSpotColorRule>& rules, const BVArray<BVSpotColor>& colors) {
    Setup(source, destination, rules, colors, nullptr, nullptr);
  }

  i32 GetSrcDim() const override { return processDim_ + inks_.GetCount(); }
  i32 GetDstDim(i32) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32) const override { return dstType_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  struct Ink {
    BVArray<BVVector> tones;  // device values from paper to solid; none for an ink that is dropped
    BVArray<BVVector> missing;  // what the document's press lacks of them, as light
    BVVector target;            // in Lab, if it is known
    double opacity = 0;
  };

  BVVector FindReferenceColor(const BVString& name) const;
  void SetProcess(const BVICCProfile* document, const BVICCProfile& destination,
                  const BVPtr<BVTrafo>& process);
  BVArray<BVVector> MakeTones(const BVSpotColor& color, const BVVector& target,
                              const BVVector& solid, SpotColorOptimizer* device) const;
  void PreparePress(const BVICCProfile* document, const BVArray<BVSpotColorRule>& rules);
  BVVector GetProcess(const BVVector& in) const;
  BVVector ToLight(const BVVector& color) const;  // colours add up in XYZ
  BVVector PrintInks(const BVVector& in, BVVector device, double inkTotal) const;
  BVVector ShowPrint(const BVVector& in) const;
  // Calls print(ink, tone, tint) for the inks of a colour, in the order of printing.
  template <class Print>
  void ForInks(const BVVector& in, Print&& print) const;

  bool forReport_, isInkAlone_ = false;
  double inkLimit_ = 0;  // 0 for that of the press
  i32 intent_ = kIntentAbsolute;
  BVPtr<BVColorChart> reference_;
  BVPtr<BVLib<BVSpotMeasurement>> measurements_;

  i32 processDim_ = 0;
  u32 processType_ = 0, dstType_ = 0;
  BVPtr<BVTrafo> process_, forward_, inverse_;  // the last two: device to XYZ and back
  BVVector white_, paper_;                      // the device's, and its colour
  double inkTotal_ = 0;                         // 0 for a device that prints no ink
  BVArray<Ink> inks_;
  BVArray<i32> order_;                     // of printing
  BVPtr<BVSpotColorWorkflowTrafo> press_;  // of the document, for destinations without inks
  BVVector shownPaper_;
};
