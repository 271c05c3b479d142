// The segments that a JPEG file consists of, so that it can get another profile without its picture
// being packed anew.
#pragma once

#include "base/core/Array.h"
#include "base/core/Types.h"

class BVFileSpec;
class BVStream;

struct JpegMarker {
  using BVRelocatable = JpegMarker;

  u8 code = 0;
  // What follows the marker in the file: the length and the content of a segment, and behind the
  // start of a scan all that comes up to the next segment.
  BVArray<u8> data;
};
using JpegMarkers = BVArray<JpegMarker>;

inline constexpr i32 kMaxJpegSegment = 65533;  // bytes of content

// A file that is none, or ends too early, is error 19.
JpegMarkers ReadJpegMarkers(BVStream* stream);
JpegMarkers ReadJpegMarkers(const BVFileSpec& file);
void WriteJpegMarkers(const JpegMarkers& markers, BVStream* stream);
void WriteJpegMarkers(const JpegMarkers& markers, const BVFileSpec& file);

void RemoveICCProfileMarkers(JpegMarkers& markers);
// Behind the first segments of the file, in as many pieces as it takes; more than 255 are error 51.
void AddICCProfileMarkers(JpegMarkers& markers, const void* profile, u64 size);

// The content of the segments for a profile, to be written as APP2.
BVArray<BVArray<u8>> MakeICCProfileSegments(const void* profile, u64 size);
// Puts a profile together from the contents of APP2 segments in any order; empty when one is
// missing.
BVArray<u8> JoinICCProfileSegments(const BVArray<BVArray<u8>>& segments);
bool IsICCProfileSegment(const u8* content, u64 size);
