// Device links: one transform from device to device as a profile, which may name the profiles that
// it was made from.
#pragma once

#include "icc/profile/ICCProfile.h"

class BVMatrix;
class BVProgress;
class BVRefTrafo;

class BVICCProfileLink : public BVICCProfile {
 public:
  BVICCProfileLink();

  virtual void SetSequenceDescription();  // of the link alone, as long as nothing else is known
  // What the link was made from; null profiles, and files without a name, are left out.
  virtual void SetSequenceIdentifiers(const BVICCProfile* first, const BVICCProfile* second,
                                      const BVICCProfile* third);
  virtual void SetSequenceIdentifiersFromFiles(const BVFileSpec& first, const BVFileSpec& second,
                                               const BVFileSpec& third);
};

// The link as a profiler fills it.
class BVICCDeviceProfileLink : public BVICCProfileLink {};

// Makes the table, and sets the colour spaces; nothing for a null transform. `gridSize` may be a
// request of CalcGridPoints. With `linearise` curves move the grid points to where the colours
// change most.
void SetDeviceLinkLut(BVICCProfileLink& link, BVTrafo* trafo, i32 inputEntries, i32 outputEntries,
                      i32 gridSize, bool linearise, BVProgress* progress = nullptr);
// A table with the same values, of which those are computed that transforms ask for
// (AddLutTagOnDemand).
void SetDeviceLinkLutOnDemand(BVICCProfileLink& link, BVTrafo& trafo, i32 inputEntries,
                              i32 outputEntries, i32 gridSize);
// The same from pairs of colours, one in each column. `reference` may change the results, and
// learns the colour that went in; null for none. With `linearise` links between equal inks are made
// of curves as far as these explain them, unless there is a reference.
void SetDirectLinkLut(BVICCProfileLink& link, const BVMatrix& source, const BVMatrix& destination,
                      const BVPtr<BVRefTrafo>& reference, i32 inputEntries, i32 outputEntries,
                      i32 gridSize, bool linearise, BVProgress* progress = nullptr);
