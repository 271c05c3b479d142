/*
 * Makes a profile of a gray-balanced RGB or CMYK working space out of the profile of a press. A
 * chain of transforms first leads from the working space through the press to the colour that
 * results; balancing curves are then put in front of it. The colours that the finished chain
 * predicts for a chart stand in for measurements, from which the profiler calculates the profile.
 * The chain is built from its end to its start, so the order of the calls to Prepend matters
 * throughout. The stored file is replaced only if its contents have changed.
 */
#include "convert/setup/WorkingSpace.h"

#include "base/core/Error.h"
#include "base/io/TemporaryFolder.h"
#include "chart/model/PredefinedCharts.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/gray/CalcGrayBalanceCurves.h"
#include "device/gray/GrayBalance.h"
#include "icc/profile/ProfileIdentity.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/Profiler.h"

namespace {

// Prints black with the three inks that there are. Equal amounts would have a cast, which no curve
// of the black channel could take away.
class BlackOfThreeInks : public BVDefaultColorTrafo {
 public:
  // The chain must begin with the three inks. The base conversion is put before a copy, so the
  // caller's chain stays as it is, and the chart then shows the cast that the curves have to
  // remove.
  explicit BlackOfThreeInks(const BVTrafoList& press) : BVDefaultColorTrafo(kColorCMYK, kColorCMY) {
    const BVMatrix chart = CreatePredefinedChart(kChartIT8_7_4);
    BVTrafoList equal(press);
    equal.Prepend(BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorCMY));
    BVGrayBalance(chart, equal.ApplyMatrix(chart, nullptr), 0).Calc(balance_.Get());
  }
  // Only the share that comes from black is bent; the coloured inks keep their amounts. If black
  // gives 50 of an ink and its curve turns 0.5 into 0.45, that ink changes by 45 - 50 = -5, say
  // from 70 to 65.
  BVVector CMYK2CMY(const BVVector& cmyk) override {
    const BVVector black = BVDefaultColorTrafo::CMYK2CMY(BVVector(4, kColorCMYK, 0, 0, 0, cmyk[3]));
    BVVector inks = BVDefaultColorTrafo::CMYK2CMY(cmyk);
    for (i32 i = 0; i < 3; ++i) {
      inks[i] += 100 * balance_->GetCurve(i).Apply(0.01 * black[i]) - black[i];
    }
    // The correction is added to a finished sum, so it can lead out of the range of an ink.
    BVColors::ClipColor(inks);
    return inks;
  }

 private:
  BVPtr<BVColorLinearization> balance_ = BVNew<BVColorLinearization>(kColorCMYK);
};

// What the press makes of colours of the working space.
void BuildChain(const BVICCProfile& press, BVTrafoList& chain) {
  // The absolute intent keeps the colour of the paper in the prediction.
  chain.Append(press.GetForwardTrafo(kIntentAbsolute));
  const u32 type = chain.GetSrcType();
  const i32 channels = chain.GetSrcDim();
  // Such a type tells nothing of the inks: they may be any, in any order.
  const bool hasAnyInks = BVColors::IsNColorType(type);
  const BVPressInks inks =
      hasAnyInks ? FindPressInks(&chain, BVPressInks::kAll, GetProfileInkNames(press, false))
                 : BVPressInks{0, 1, 2, 3};
  // Four inks without cyan, magenta and yellow end here as well, but five or more go on to the
  // generation below.
  if (channels < 3 || (channels < 5 && !inks.HasCMY())) {
    // Nothing there stands for red, green and blue.
    chain.RemoveAll();
    return chain.Append(BVNew<BVStandardRGBTrafo>(kColorRGB, kColorLab, BVStandardRGBTrafo::kSRGB));
  }
  if (hasAnyInks && inks.HasCMY()) {
    // Goes in before any generation, and so works after it: the inks are generated in the usual
    // order and then moved to the channels where the press has them.
    const BVPtr<BVChannelOrderTrafo> order = BVNew<BVChannelOrderTrafo>();
    SetInkOrder(*order, inks);
    order->TrimOrder();
    if (order->GetChannelCount() > 0) {
      chain.Prepend(order);
      chain.Prepend(BVNew<BVDefaultColorTrafo>(type, type));  // the order has no type
    }
  }
  // A working space has three or four channels. Others need a separation, as does a set of four in
  // which the fourth ink is not black, for instance cyan, magenta, yellow and orange.
  if (channels > 4 || (channels == 4 && inks.black < 0)) {
    const BVPtr<BVMultiColorGeneration> generation =
        BVNew<BVMultiColorGeneration>(BVMultiColorGeneration::kPowerCurves);
    // Calculated from the bare inks, so this has to come before the generation itself joins the
    // chain.
    generation->Calc(&chain);
    chain.Prepend(generation);
    const u32 inputs = generation->GetSrcType();
    // Without a black ink the generation begins with CMY, and black has to be made of the three.
    // The new transform studies the chain as it is here, with the generation but not yet itself.
    chain.Prepend(inputs == kColorCMY ? BVPtr<BVTrafo>(BVNew<BlackOfThreeInks>(chain))
                                      : BVNew<BVDefaultColorTrafo>(kColorCMYK, inputs));
  } else {
    chain.Prepend(BVNew<BVDefaultColorTrafo>(channels < 4 ? kColorRGB : kColorCMYK, type));
  }
}

// The black becomes neutral, then the grays.
void BalanceRGB(const BVMatrix& chart, BVTrafoList& chain) {
  // White and black are taken before the mapping is appended, as they describe what it has to
  // correct. A black of Lab 16, 2, -3 moves to 16, 0, 0, while white is mapped to itself.
  const BVVector white = chain.Apply(BVColors::GetRGBWhite());
  const BVVector black = chain.Apply(BVColors::GetRGBBlack());
  const BVVector neutral = BVColors::MakeColor(kColorLab, ConvertColor(kColorLab, black)[0], 0, 0);
  const BVPtr<BVXYZTrafoBase> mapping = BVNew<BVXYZTrafoBase>();
  mapping->SetBlackAndWhite(black, white, neutral, white);
  chain.Append(mapping);

  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorCMYK);
  // The chart runs through the chain with the mapping already in it, so the curves need to balance
  // only what the mapping leaves over.
  BVCIEGrayBalance(chart, chain.ApplyMatrix(chart, nullptr), 0).Calc(curves.Get());
  chain.Prepend(curves);
}

void BalanceCMYK(BVTrafoList& chain) {
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorCMYK);
  // The calculator examines the chain without the curves; they are put in front only when they are
  // done.
  BVCalcGrayBalanceCurves calculator(&chain, false);
  calculator.SetCurveType(BVCalcGrayBalanceCurves::kTR015);
  calculator.Calc(curves.Get(), BVCalcGrayBalanceCurves::kEachInk |
                                    BVCalcGrayBalanceCurves::kBlack |
                                    BVCalcGrayBalanceCurves::kExtraInksByISO20654);
  chain.Prepend(curves);
}

// Apart from what tells when they were calculated, and for how long.
bool HoldSameProfile(const BVFileSpec& a, const BVFileSpec& b) {
  BVICCProfile profiles[2];
  const BVErrorProbe probe;
  try {
    profiles[0].ReadFile(a);
    profiles[1].ReadFile(b);
  } catch (const BVError&) {
    return false;
  }
  for (BVICCProfile& profile : profiles) {
    // Both profiles lose these tags in memory before they are compared, since they would differ
    // after each calculation.
    profile.RemoveTags({FourCC("targ"), FourCC("Info"), FourCC("evts")}, true);
  }
  return IsSameProfile(&profiles[0], &profiles[1], kSameContents);
}

}  // namespace

// Returns the stored file, whether or not it had to be written anew. Errors in reading the press
// profile are not caught here and reach the caller.
BVFileSpec CreateWorkingSpaceProfile(const BVFileSpec& press, BVProgress* progress) {
  const BVFileSpec file = ResolveProfileFile("WorkingSpace_" + press.GetName(), kUserFolder);
  BVICCProfile pressProfile;
  pressProfile.ReadFile(press);
  BVTrafoList chain;
  BuildChain(pressProfile, chain);

  // Known only after BuildChain, which settles on RGB for up to three channels and for the sRGB
  // substitute. The chart has to match the start of the chain.
  const bool isRGB = chain.GetSrcType() == kColorRGB;
  const BVMatrix chart = CreatePredefinedChart(isRGB ? kChartRGB756 : kChartIT8_7_4);
  if (isRGB) {
    BalanceRGB(chart, chain);
  } else {
    BalanceCMYK(chain);
  }

  BVTNRProfiler profiler;
  profiler.SetOption("ProfileType", "Printer");
  profiler.SetOption("ProfileSize", "2");
  profiler.SetOption("SaveProfilerData", "1");
  profiler.SetData(chart, chain.ApplyMatrix(chart, nullptr));
  if (!isRGB) {
    BVTNRProfiler settings;
    // The settings of the press go into a second profiler, from which only the four that govern
    // black and total ink are taken over. Importing them directly could overwrite the options set
    // above. RGB has no black to generate.
    settings.ImportOptions(press);
    for (const char* option : {"BlackGeneration", "BlackStart", "BlackWidth", "InkTotal"}) {
      profiler.SetOption(option, settings.GetOption(option));
    }
  }
  profiler.CalcProfile(progress);
  // Links that were calculated for the old file fit no other one.
  const BVTemporaryFolder folder("SPACE");
  // The new profile is first saved in a temporary folder, so that the old file is still there to
  // be compared with.
  const BVFileSpec result = folder.GetFile(file.GetName());
  profiler.SaveProfile(result);
  if (!HoldSameProfile(result, file)) profiler.SaveProfile(file);

  BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
  if (profiles.FindByName(file.GetName()) < 0) {
    profiles.AddFile(file);
  } else {
    profiles.SetNeedsUpdate();  // it is another one under the same name
  }
  return file;
}
