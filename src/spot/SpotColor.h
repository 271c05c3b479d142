// A colour that is printed with an ink of its own, known by its name: the measured colour of the
// full tone and, where they were measured, those of lighter tints and of the ink over black.
// Libraries of spot colours hold such items.
#pragma once

#include "base/settings/Lib.h"
#include "math/linear/Matrix.h"

class BVColorChart;

// How colours are written into records; empty for none.
BVString ColorToRecordText(const BVVector& color);

class BVSpotColor : public BVObject {
 public:
  BV_CLASS_NAME(BVSpotColor, BVObject)

  enum Background : i32 { kOverPaper = 0, kOverBlack = 1 };

  BVSpotColor() = default;
  explicit BVSpotColor(const BVString& name) : BVObject(name) {}

  // Tints run to 100. A colour may have been measured more than once, each time in a record of its
  // own; -1 is the first. A tint that the record has already is replaced.
  void AddMeasurement(double tint, const BVVector& color, i32 background = kOverPaper,
                      i32 record = -1);
  void SetColor(const BVVector& color, i32 background = kOverPaper, i32 record = -1) {
    AddMeasurement(100, color, background, record);
  }
  // The strongest tint, or an empty colour.
  BVVector GetColor(i32 record = -1, i32 background = kOverPaper) const;
  // A row of tints and their colours, in Lab or as spectra, from light to full.
  BVMatrix GetTints(BVMatrix& colors, i32 record = -1) const;

  // How much the ink hides what lies below, from 0 to 1. Unless it is set, measurements over black
  // tell it; an ink without them hides nothing.
  void SetOpacity(double opacity) { opacity_ = opacity; }
  double GetOpacity() const;
  // Names something else than a colour, such as a cutting line: it is never converted.
  bool IsMarker() const { return isMarker_; }

  void ReadFromDataBase(const BVDataBase& record);
  void WriteToDataBase(BVDataBase& record) const;
  i32 GetHash() const;
  friend bool operator==(const BVSpotColor& a, const BVSpotColor& b);

 private:
  struct Patch {
    i32 record, background;
    double tint;
    BVVector color;
  };

  const BVVector* FindTint(double tint, i32 background) const;

  BVArray<Patch> patches_;  // by record, background and tint
  double opacity_ = -1;
  bool isMarker_ = false;
};

class BVSpotColorsLib : public BVLib<BVSpotColor> {
 public:
  // Adds the patches of a chart. Those of one ink or of one name are tints of one colour; patches
  // without a name belong to `name`. Answers how many colours are new.
  i32 ReadFromChart(const BVString& name, const BVColorChart& chart);
  // Measurements, swatches and named-colour profiles.
  i32 ReadFromFile(const BVFileSpec& file);
};

// What a press really printed for some device value: it tells how to do better.
class BVSpotMeasurement : public BVObject {
 public:
  BVVector device, color;

  void ReadFromDataBase(const BVDataBase& record);
  void WriteToDataBase(BVDataBase& record) const;
  friend bool operator==(const BVSpotMeasurement& a, const BVSpotMeasurement& b);
};

class BVSpotMeasurementsLib : public BVLib<BVSpotMeasurement> {
 public:
  void ReadFromDataBase(const BVDataBase& store, u32 flags = 0, i32 index = -1,
                        i32* conflicts = nullptr, BVProgress* progress = nullptr) override;
  void WriteToDataBase(BVDataBase& store, u32 flags = 0) override;
};
