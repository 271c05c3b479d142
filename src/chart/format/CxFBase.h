// What the reader and the writer of CxF3 documents share: the elements that hold colour values,
// identifiers, and questions about charts. Nothing here keeps a state.
#pragma once

#include "base/core/Object.h"
#include "chart/model/ChartInfo.h"
#include "math/linear/Matrix.h"

class TiXmlElement;

class BVCxFBase : public BVObject {
 public:
  // The colour type that an element holds, whatever its prefix; 0 for one that is no colour value,
  // and the class of other colours for a recipe. Elements with a value for each ink get the type of
  // as many inks as they have children; too many are error 19.
  static u32 ColorTypeOfElement(const TiXmlElement* element);
  static BVString ElementNameOfColorType(u32 type, const BVChartInfo& info);  // without a prefix

  // Replaces what identifiers may not hold, but for blanks. An empty text is error 7.
  static BVString MakeXMLName(const BVString& text);
  // The characterisation of an ink below `parent`; a missing one is added, without attributes.
  static TiXmlElement* FindOrAddSpotInkElement(TiXmlElement* parent, const BVString& inkName);
  static i32 FindSpotInkIndex(const BVChartInfo& info, const BVString& inkName);  // or -1
  // Whether every sample names its ink. A `count` above 0 must be the number of samples.
  static bool HasSpotInkReferences(const BVSampleTable& samples, i32 count);
  static i32 GetMaxColumnCount(const BVArray<BVMatrix>& matrices);

  // The first child whose name matches the first part of a path such as "Resources/Object", and so
  // on; null where there is none. A name matches when it is the part, or else holds it.
  static const TiXmlElement* FindElementByPath(const TiXmlElement* start, const char* path);

 protected:
  // What a profile of a display needs beside its patches, as tags of the document.
  static constexpr const char* kDisplayKeywords[] = {"LUMINANCE_XYZ_CDM2", "NORMALIZED_TO_Y_100"};

  // How the children of a colour value are called that has one for each channel; null for others.
  static const char* const* GetChannelElementNames(u32 type);
  // Brings a channel that may pass 100, such as a hue, into the range of a percentage.
  static double GetPercentScale(u32 type, i32 channel);
};
