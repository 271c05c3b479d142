// Steps that only find out what a document holds. An entry that cannot be read costs no more than
// itself: it counts as missing, and the log gets a line.
#pragma once

#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "base/core/Debug.h"
#include "base/core/Error.h"

// Whether an error tells of damaged data. All others end the job: those about its settings, and
// whatever number a host stops it with.
inline bool IsPDFDamage(const BVError& error) {
  for (const i32 code : {BVError::PDFError, BVError::IndexError, BVError::PtrInvalid,
                         BVError::FormatErr, BVError::DecodeErr, BVError::DimMismatch}) {
    if (error.GetCode() == code) return true;
  }
  const auto isFrom = [&error](std::initializer_list<const char*> sources) {
    return std::any_of(sources.begin(), sources.end(), [&error](const char* source) {
      return std::strcmp(error.GetFile(), source) == 0;
    });
  };
  // These mean something else elsewhere, such as a result that its format cannot hold.
  switch (error.GetCode()) {
    case BVError::OutOfRange:
      return isFrom({"PDFTools", "PDFShading", "ReadAll"});
    case BVError::GeneralErr:
    case BVError::EOFReached:
      return isFrom({"PDFFilter", "ASCII85Decode", "ASCIIHexDecode", "RunLengthDecode", "JPXDecode",
                     "JPEG2000"});
    default:
      return false;
  }
}

// Whether the step came to its end.
template <class Step>
bool TryPDFEntry(const Step& step) {
  const BVErrorProbe probe;
  try {
    step();
    return true;
  } catch (const BVError& error) {
    if (error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr) throw;
    BVDebug::Printf(BVDebug::kPDFEngine, "An entry of the document is left out: %s",
                    error.GetText());
    return false;
  }
}

template <class List, class Step>
void ForEachGoodEntry(const List& list, const Step& step) {
  for (const auto& entry : list) TryPDFEntry([&] { step(entry); });
}
