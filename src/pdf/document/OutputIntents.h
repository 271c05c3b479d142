// The printing condition that a PDF/X document was made for: its output intent, and the profile
// that this one holds, refers to or only names.
#pragma once

#include "icc/profile/ProfileSpec.h"
#include "pdf/object/Obj.h"

class BVDataBase;
class BVReport;

bool IsPDFXOutputIntent(const PDFObj& value);
// The first intent for PDF/X of a catalog or page, as the array holds it, or null.
PDFObj FindPDFXOutputIntent(const PDFObj& holder);
// Whether a page has an intent of its own.
bool HasPagePDFXOutputIntents(PDFDoc* doc);

// The profile of the intent, in memory; without one in the document, the installed profile of that
// characterization, which `openListed` reads too. Nothing is defined when there is none. The report
// gets what the intent says, and may be null.
BVProfileSpec GetPDFXOutputProfile(PDFDoc* doc, bool openListed, BVReport* report);
// The same for a file. Profiles that the document refers to are looked for beside it.
BVProfileSpec ReadPDFXOutputProfile(const BVFileSpec& file, bool openListed, BVReport* report,
                                    const BVString& passwords);
// Whether the file says that it is PDF/X, and brings its profile.
bool IsPDFXWithOutputProfile(const BVFileSpec& file);

// The data of a file specification: embedded, or a file below the folder that the document may read
// from. Null when there are none.
BVPtr<BVStream> OpenPDFFileSpecStream(const PDFObj& fileSpec);

// How many bytes the profiles of a document may unpack to, all together.
u64 GetPDFProfileBudget(const PDFDoc& doc);
// The profile that a stream of a document holds. It takes its bytes from the budget; more than that
// are error 51.
BVPtr<BVICCProfile> ReadPDFProfile(const PDFObj& stream, u64& budget);

// Compares the profile of a PDF file ("OutputIntent") or image file ("EmbeddedProfile") with the
// one that is expected, a path or the name of a listed one, and stores under that key what differs.
void VerifyOutputProfiles(const BVFileSpec& file, const BVDataBase& expected, BVDataBase& result,
                          const BVString& passwords = BVString());

// What an intent takes as "DestOutputProfile", a stream, or for a profile with more than four inks
// as "DestOutputProfileRef", a dictionary with "URLs". Null for a profile of any other kind.
PDFObj MakeOutputIntentProfile(PDFDoc* doc, BVProfileSpec profile);
