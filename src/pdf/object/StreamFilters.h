// The filters of a stream as its dictionary names them, and the dictionaries of images, whose
// inline form abbreviates the keys.
#pragma once

#include "pdf/object/Obj.h"

// The short key of inline images, or the key itself when it has none.
PDFAtom GetInlineImageKey(PDFAtom key);
// Of a key in both its forms only the long one stays.
void RemoveDoubleImageKeys(const PDFObj& image);
// A null entry counts as missing, so that its abbreviation is tried if that is asked for.
const PDFObj& GetImageDictEntry(const PDFObj& dictionary, PDFAtom key, bool orAbbreviation);
// With `likeAbbreviation` an entry under the short key is replaced there.
void SetImageDictEntry(const PDFObj& dictionary, PDFAtom key, const PDFObj& value,
                       bool likeAbbreviation);

// Whether "Filter" has that full name, or its abbreviation.
bool PDFFilterListContains(const PDFObj& filter, PDFAtom name);

// The values of "Filter" and "DecodeParms" as a chain, see FilterChain.h. A filter that is neither
// a name nor an array of names is PDF error 14.
BVPtr<BVStream> NewPDFDecodeChain(BVPtr<BVStream> inner, const PDFObj& filter,
                                  const PDFObj& parameters, const PDFObj& dictionary, bool byteWise,
                                  bool fail);
BVPtr<BVStream> NewPDFEncodeChain(BVPtr<BVStream> output, const PDFObj& filter,
                                  const PDFObj& dictionary, bool fail);

// A new stream object with a copy of the bytes, packed with Flate when the document is saved, or
// not at all. Answers its reference.
PDFObj NewPDFStreamObject(PDFDoc* doc, const void* bytes, u64 length, bool flate);
