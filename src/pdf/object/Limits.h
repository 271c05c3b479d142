// What the PDF code accepts from files of strangers, beside what a job may hold in memory (see
// JobMemory.h). Each limit is a global option of the given name, so that a host which trusts its
// files may raise it; without the option the value here holds. Get takes a lock: ask once for each
// document, stream or image, not in a loop.
#pragma once

#include "base/core/Types.h"

struct PDFLimit {
  const char* option;
  i64 value;

  i64 Get() const;
};

// The highest object number; the cross-reference table never grows beyond it.
inline constexpr PDFLimit kPDFMaxObjectNumber{"PDFMaxObjectNumber", 8388607};
// Arrays and dictionaries within each other.
inline constexpr PDFLimit kPDFMaxNesting{"PDFMaxNesting", 500};
// Steps from reference to reference until a value must be reached.
inline constexpr PDFLimit kPDFMaxReferenceSteps{"PDFMaxReferenceSteps", 32};
// Filters of one stream.
inline constexpr PDFLimit kPDFMaxFilters{"PDFMaxFilters", 16};
// Bytes of one stream whose decoded data are held in memory as a whole, and of one row of an image.
inline constexpr PDFLimit kPDFMaxDecodedBytes{"PDFMaxDecodedBytes", i64{1} << 30};
// Bytes of objects and metadata that each byte of a file may unpack to, on top of kPDFFreeUnpacking
// bytes. A byte of PDF syntax takes up to 60 bytes of memory, and a kilobyte of packed data can
// hold a gigabyte of it.
inline constexpr PDFLimit kPDFMaxUnpacking{"PDFMaxUnpacking", 100};
inline constexpr i64 kPDFFreeUnpacking = i64{16} << 20;
// The same for each page content, which is not held. A map that draws a symbol again and again,
// without a form, has up to 150. More is free: the first for each content, the second for all that
// are read of a document.
inline constexpr PDFLimit kPDFMaxContentUnpacking{"PDFMaxContentUnpacking", 200};
inline constexpr u64 kPDFFreeContent = u64{32} << 20, kPDFFreeContents = u64{128} << 20;
// Bytes that each byte of a stream may unpack to where filters stand upon filters, on top of some
// that are free: blank images take much room, but a byte of page content up to 60 bytes of memory.
// One filter alone reaches no more; each further one multiplies it.
inline constexpr PDFLimit kPDFMaxRepacking{"PDFMaxRepacking", 1400};
inline constexpr i64 kPDFFreeRepacking = kPDFFreeUnpacking + (2 << 20),
                     kPDFFreeImageRepacking = i64{128} << 20;
// Numbers that a function may hold, with all functions within it: samples and steps of programs.
inline constexpr PDFLimit kPDFMaxFunctionValues{"PDFMaxFunctionValues", 1 << 25};
// The text of a calculator function.
inline constexpr PDFLimit kPDFMaxCalculatorBytes{"PDFMaxCalculatorBytes", 1 << 20};
// Bytes of calculator functions that a document may read, or as much work for tables and gradients:
// each colour space takes its functions anew. So many are free, a second of work. Each byte of the
// file brings more: a gradient with a program of its own pays for its conversion with its bytes,
// and many that share one do not.
inline constexpr i64 kPDFFreeCalculatorBytes = i64{64} << 20, kPDFMostCalculatorBytes = 200;
// Work for tables that are finer than others, since they show the edges of a gradient. Without it
// these are blurred; no bytes of a program can pay for them. Some seconds, or a few dozen tables.
inline constexpr i64 kPDFFreeFineTables = 800'000'000;
// Steps that all long programs of a document may take together.
inline constexpr i64 kPDFMaxCalculatorSteps = 100'000'000;
// Bytes of memory that the meshes of a document may take, one after the other: so many are free,
// and more for each byte of the file. A vertex takes some hundred, and real ones have several
// bytes.
inline constexpr i64 kPDFFreeMeshes = i64{256} << 20, kPDFMostMeshes = 100;
// Profiles of a document's own colour spaces that are converted by links of their own: so many, and
// one more for so many bytes of the file. Colours of others take the way through the nearest one.
inline constexpr i64 kPDFFreeOwnProfiles = 100, kPDFBytesOfOwnProfile = 20'000;
// Objects that a document may name without data for them: further ones take half a byte each.
inline constexpr i64 kPDFFreeObjects = 100'000;
// Bytes that an image codec may use for one image.
inline constexpr PDFLimit kPDFMaxCodecMemory{"PDFMaxCodecMemory", i64{2} << 30};
// Scans of a progressive JPEG image: each costs a pass over the whole image.
inline constexpr PDFLimit kPDFMaxJPEGScans{"PDFMaxJPEGScans", 500};
// Operators that each packed byte of page content may stand for, on top of some that are free for
// all contents of a document together. What paints counts twice. Real pages have one or two, and
// ten where they repeat large symbols; hostile ones have fifty, each of which costs a microsecond.
inline constexpr PDFLimit kPDFMaxOperators{"PDFMaxOperators", 10};
inline constexpr i64 kPDFFreeOperators = 4000000;
