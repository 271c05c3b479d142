// Finds a smooth spectrum that has a given XYZ. There are many; this one starts from a reference
// and is changed in three broad bands only, and no sample leaves 0..reference.
//
// Threads may share an object that nobody changes.
#pragma once

#include "color/cie/Spectra.h"

class BVXYZ2Emission {
 public:
  // The reference is the spectrum of D50.
  explicit BVXYZ2Emission(const BVMatrix& observer = GetObserver2Table());

  void SetReference(const BVVector& spectrum) { reference_ = spectrum; }
  void SetObserver(const BVMatrix& table);
  void Setup();  // follows a change in the shape of the reference
  // A colour that no such spectrum has gives one that comes near. `start` is used in place of the
  // reference when it has as many samples.
  BVVector Convert(const BVVector& xyz, const BVVector& start = BVVector()) const;

 private:
  BVMatrix observer_;
  BVVector reference_;
  double correction_[kSpectrumSize][3];  // how an error in XYZ changes the spectrum
};

// From daylight of 5000 K, as bright as the colour needs.
BVVector XYZ2Emis(const BVVector& xyz, const BVMatrix& observer);

// A spectrum of the reference's kind with the colour of another value: the reference, changed as
// little as that takes. A spectrum as the colour, or a reference that is none, leaves the colour.
BVVector AdaptColorValue(const BVVector& reference, const BVVector& color);
