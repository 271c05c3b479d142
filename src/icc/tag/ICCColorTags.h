// Tags that list colours by name: the inks of a device, and spot colours. Threads and errors as in
// ICCTag.h.
#pragma once

#include "icc/tag/ICCTag.h"
#include "math/linear/Vector.h"

class BVColorChart;

// The inks of a profile with their colours in its connection space.
class BVColorantTableTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVColorantTableTag, BVICCTag)

  explicit BVColorantTableTag(u32 signature = 0);

  using BVObject::GetName;
  using BVObject::SetName;

  // An ink that there is not is error 7.
  i32 GetCount() const;
  BVString GetName(i32 index) const;
  // Whether this is what became of the name: 32 characters of ASCII, "?" for what that lacks.
  bool HoldsName(i32 index, const BVString& name) const;
  BVVector GetColor(i32 index, u32 type) const;  // Lab, unless the type is colorimetric
  i32 FindName(const BVString& name) const;      // -1 without one

  void SetCount(i32 count);  // all inks lose names and colours
  void SetName(i32 index, const BVString& name);
  void SetColor(i32 index, const BVVector& color);  // encoded as its own type demands

  void Dump(BVXStream& text) const override;
  BVString GetSummary() const override;

 private:
  void CheckIndex(i32 index, i32 line) const;
};

struct BVICCNamedColor {
  BVString name;  // with the prefix and suffix of its list
  BVVector pcs;
  BVVector device;  // empty where the list has no device values
};

// A list of spot colours. Which colour spaces its values belong to stands in the header of the
// profile: reading a profile sets them.
class BVNamedColor2TypeTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVNamedColor2TypeTag, BVICCTag)

  explicit BVNamedColor2TypeTag(u32 signature = 0);

  BVPtr<BVICCTag> Clone() const override;

  void SetColorSpaces(u32 deviceSpace, u32 pcs);  // error 3 unless the latter has three channels
  u32 GetPCS() const { return pcs_; }

  BVArray<BVICCNamedColor> GetColors() const;
  // Values are taken as being of the two colour spaces. Names are cut to 31 bytes.
  void SetColors(const BVArray<BVICCNamedColor>& colors);
  // The same as a chart. Patches that have no colorimetric data get them from those of the device.
  BVColorChart GetColorChart() const;
  void SetNamedColors(const BVColorChart& chart);

  void Dump(BVXStream& text) const override;  // as CGATS text
  void SetText(const BVString& text) override;

 private:
  BVVector GetHighestPCS() const;

  u32 deviceSpace_ = 0;
  u32 pcs_;
};
