/*
 * Answers from a small table that is searched from its start; a pair of use and type that is not
 * in it gives null.
 */
#include "match/ColorMatcher.h"

BVPtr<BVTrafo> BVSimpleColorMatcher::GetTrafo(u32 use, u32 type) {
  for (const Entry& entry : entries_) {
    if (entry.use == use && entry.type == type) return entry.trafo;
  }
  return nullptr;
}

BVPtr<BVTrafo> BVSimpleColorMatcher::GetColorSpaceTrafo(BVColorSpaceRequest& request) {
  if (request.embedded) request.type = request.embedded->GetColorSpace();
  return GetTrafo(request.use, request.type);
}

// Replacing the entry in place keeps one for each pair, so the first match is the only one.
void BVSimpleColorMatcher::SetTrafo(u32 use, u32 type, const BVPtr<BVTrafo>& trafo) {
  for (i32 i = 0; i < entries_.GetCount(); ++i) {
    const Entry& entry = entries_.GetAt(i);
    if (entry.use == use && entry.type == type) {
      entries_.ElementAt(i).trafo = trafo;
      return;
    }
  }
  entries_.Add({use, type, trafo});
}
