// Writes colour spaces for named inks into a document: Separation for one, DeviceN for several. The
// function that says what their mixtures look like is either a table or, for many inks, a program
// in which each ink filters the light that the others leave.
//
// The results are references to new objects. What an error leaves behind in the document is used by
// nothing.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/linear/Vector.h"
#include "pdf/object/Doc.h"

class BVTrafo;

// Grid points of the table for each ink, or one of these.
enum PDFTintSampling : i32 {
  kTintAutomatic = 0,  // three for up to 9 inks, two for up to 16, a program for more
  kTintProgram = -1,
  kTintCoarse = -2,  // two for up to 16 inks, a program for more
};

// `values` are the colours of the inks; one without a type stands for the process ink of that name,
// or for half a black. The alternate space is the device space of the target type, or Lab when
// there is none. For 'CMYK' inks mix like filters on its channels. Too few colours are error 7.
PDFObj CreatePDFSpotColorSpace(const BVInkColorSpace& inks, const BVArray<BVVector>& values,
                               PDFDoc* doc, u32 targetType, i32 sampling);
// A single ink.
PDFObj CreatePDFSeparationColorSpace(const BVString& ink, const BVVector& value, PDFDoc* doc);

// `names` is a name or an array of names. The transform goes from amounts of them, 0 to 100, or 255
// for the channels of RGB, to colours of the target type. Without a transform the space has neither
// alternate nor function. A null alternate is the device space of the target type, or Lab. A table
// for more than 30 inks, or with more samples than a document may have, is error 51.
PDFObj WritePDFTintTransform(BVTrafo* trafo, u32 targetType, const PDFObj& alternate, PDFDoc& doc,
                             const PDFObj& names, i32 sampling);

// The names of inks as WritePDFTintTransform takes them.
PDFObj MakePDFInkNames(const BVInkColorSpace& inks, PDFDoc& doc);
