/*
 * Drives the interpretation of one content stream. Run attaches the streams, works out how many
 * operators the content may have, and calls Begin, ReadContent and End in turn. Reading gathers
 * operands until an operator comes, counts it and hands both to OnOperator. Errors in reading
 * values become notes of damage, so that the rest is still read, except for those that stop the
 * job. The limits on work are kept here too, as small files can ask for a great deal.
 */
#include "pdf/content/PageFilter.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/core/AskHost.h"
#include "base/io/Filter.h"
#include "base/settings/Report.h"
#include "pdf/content/ParsedContent.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/ObjectWriter.h"
#include "pdf/object/Output.h"
#include "pdf/object/PDFError.h"

namespace {

constexpr char kSource[] = "PDFPageFilter";

// Called while the members are initialized, before the limit for inline images asks the document
// for its size.
PDFDoc* NeedOwner(const PDFObj& content) {
  if (!content.GetOwner()) BVRaise(BVError::PtrInvalid, "PDFObj", 434);
  return content.GetOwner();
}

// Bytes of the file that hold what a page, form or pattern draws.
u64 MeasurePacked(const PDFObj& content) {
  const u64 inputSize = content.GetOwner()->GetInputSize();
  u64 size = 0;
  TryPDFEntry([&] {  // who reads it finds out
    const bool isPage = content.GetType() != PDFObj::kStream;
    for (const PDFObj& stream :
         GetPDFPageStreams(isPage ? PDFObj(content.DictGet("Contents"_pdf)) : content)) {
      // Each stream counts for no more than the whole file, whatever length it claims.
      size += std::min(stream.AsStream()->Measure(), inputSize);
    }
  });
  return std::min(size, inputSize);  // one stream may stand there many times
}

}  // namespace

// Inline images are written as text, and blank ones of a gigabyte fit into some kilobytes.
PDFPageFilter::PDFPageFilter(const PDFObj& content, const PDFGraphicState& initialState,
                             PDFPageFilter* parent)
    : content_(content),
      doc_(NeedOwner(content)),
      parent_(parent),
      initialState_(initialState),
      maxNesting_(static_cast<i32>(kPDFMaxNesting.Get())),
      inlineBytesLeft_(
          std::min(kPDFMaxDecodedBytes.Get(),
                   kPDFFreeImageRepacking +
                       kPDFMaxUnpacking.Get() * static_cast<i64>(doc_->GetInputSize()))),
      maxOperators_(kPDFMaxOperators.Get()) {}

PDFPageFilter::~PDFPageFilter() = default;

void PDFPageFilter::SetReport(BVReport* report, bool adopt) {
  report_.Set(report, adopt);
}

PDFPageFilter::ContentKind PDFPageFilter::GetContentKind() const {
  if (content_.DictGet("Type"_pdf).IsName("Page"_pdf)) return kPage;
  if (content_.DictGet("Subtype"_pdf).IsName("Form"_pdf)) return kForm;
  if (content_.DictGet("PatternType"_pdf).GetType() == PDFObj::kInt) return kPattern;
  BVRaise(BVError::GeneralErr, kSource, 682, "neither a page nor a form or pattern");
}

const PDFObj& PDFPageFilter::GetPageObject() const {
  const PDFPageFilter* filter = this;
  while (filter->parent_) filter = filter->parent_;
  return filter->content_;
}

void PDFPageFilter::Begin() {
  state_ = initialState_;
  // Pages and patterns start from the defaults, and only forms keep the given state with their own
  // matrix in front.
  if (GetContentKind() != kForm) return state_.SetDefaults();
  const PDFMatrix matrix = ReadPDFMatrix(content_.DictGet("Matrix"_pdf));
  if (!(matrix == PDFMatrix())) state_.ConcatMatrix(matrix);
}

PDFPageFilter::Position PDFPageFilter::GetPosition() const {
  return {state_,        savedStates_,   path_,
          textPosition_, markedContent_, compatibilityDepth_,
          pendingClip_,  inText_,        clippingText_};
}

// Exchanges instead of copying, so a second call with the same object puts everything back. A new
// field of Position has to be added here and in GetPosition, which fills the fields in the order
// of their declaration.
void PDFPageFilter::SwapPosition(Position& position) {
  std::swap(state_, position.state);
  std::swap(savedStates_, position.savedStates);
  std::swap(path_, position.path);
  std::swap(textPosition_, position.textPosition);
  std::swap(markedContent_, position.markedContent);
  std::swap(compatibilityDepth_, position.compatibilityDepth);
  std::swap(pendingClip_, position.pendingClip);
  std::swap(inText_, position.inText);
  std::swap(clippingText_, position.clippingText);
}

void PDFPageFilter::Run(BVStream* input, BVStream* output) {
  static constexpr u64 kRoom = 1 << 12;
  // Streams are let go of whatever happens.
  struct Attachment {
    Attachment(PDFPageFilter& filter, BVStream* input, BVStream* output) : filter(filter) {
      if (output) {
        room.SetSize(kRoom);
        filter.output_ = BVNew<PDFOutput>(output, room.GetBuffer(), kRoom, false);
      }
      // Nobody else reads the rest of the input, so it need not go back there.
      filter.input_.SetStream(input, true);
    }
    ~Attachment() {
      filter.input_.Drop();
      filter.input_.SetStream(nullptr);
      // Let go of here, while the buffer it writes into still exists: members such as room are
      // destroyed only after this body.
      filter.output_ = nullptr;
    }
    PDFPageFilter& filter;
    BVArray<char> room;
  };
  // Declared before the attachment and so released after it, which keeps both streams alive until
  // the filter has let go of them.
  const BVPtr<BVStream> held(input, false), heldOutput(output, false);
  const Attachment attachment(*this, input, output);
  operatorCount_ = damageCount_ = errorCount_ = 0;
  // Each packed byte pays for a number of operators. Later CountOperator draws on this sum.
  operatorsPaid_ = static_cast<i64>(MeasurePacked(content_)) * maxOperators_;
  Begin();
  ReadContent();
  End();
  if (output_) output_->Flush();
}

// Where a value cannot be read, its place is kept by null, so that others keep theirs. What a
// derived filter injects takes effect at once, in the midst of other operands if need be.
PDFObj PDFPageFilter::ReadObject(BVByteReader& input, bool& found) {
  try {
    const BVErrorProbe probe;
    // Goes on until a value is found or nothing is left, and only then turns to the input.
    while (injected_.GetRemaining() > 0) {
      BVByteReader reader(&injected_);
      PDFObj value = doc_->ParseObject(reader, &found);
      if (found) return value;
    }
    return doc_->ParseObject(input, &found);
  } catch (const BVError& error) {
    // This throws again when the job was stopped or memory ran out, so neither of them turns into
    // a null operand.
    NoteDamage(PDFAtom(), error);
    found = true;
    return PDFObj();
  }
}

void PDFPageFilter::ReadContent() {
  // Content that is already parsed needs no reading of its syntax. Text injected between two
  // operations is read with an empty input behind it, so operands left over there are dropped and
  // do not reach the next operation.
  if (PDFParsedContent* const parsed = BVCast<PDFParsedContent>(input_.GetStream())) {
    BVByteReader nothing;
    for (const auto& [op, operands] : parsed->ReadOperations()) {
      if (injected_.GetRemaining() > 0) ReadOperators(nothing);
      if (!CountOperator()) return;
      OnOperator(op, operands);
    }
  }
  // For parsed content this also reads what the last operation injected.
  ReadOperators(input_);
}

void PDFPageFilter::ReadOperators(BVByteReader& input) {
  BVArray<PDFObj> operands;
  operands.Reserve(64);
  for (;;) {
    bool found;
    PDFObj value = ReadObject(input, found);
    if (!found) return;
    // A keyword that passes for an oddly written number is an operand and must not end the list.
    if (!value.IsKeyword() || ReadOddPDFNumber(value)) {
      operands.Add(std::move(value));
      continue;
    }
    const PDFAtom op = value.GetName();
    if (!CountOperator()) return;
    OnOperator(op, operands);
    // These two may stand between an operator and its operands.
    if (op == "BX"_pdf || op == "EX"_pdf) continue;
    operands.SetSize(0, operands.GetCapacity());
  }
}

bool PDFPageFilter::CountOperator() {
  constexpr i64 kPortion = 1024;
  ++operatorCount_;
  // The costly part runs once in 1024 units of work. If the content has paid for 5000, four
  // portions leave 904 and the fifth makes it -120. From then on each portion needs free operators
  // from the document, and without them the content ends.
  if (++work_ < kPortion) return true;
  AskHost();
  const i64 done = std::exchange(work_, 0);
  operatorsPaid_ -= done;
  if (operatorsPaid_ >= 0 || doc_->TakeFreeOperators(done)) return true;
  NoteDamage(PDFAtom(), "the content ends where a few bytes draw far too much");
  return false;
}

void PDFPageFilter::NoteDamage(PDFAtom op, const char* reason) {
  constexpr i32 kMaxNotes = 1000;
  // Beyond this number OnDamage hears nothing more, but errors are still counted by the other
  // overload.
  if (damageCount_ == kMaxNotes) return;
  ++damageCount_;
  const BVString name = op ? ", " + PDFNameToString(op) : BVString();
  const BVString place = BVString::Format("operator %lld", static_cast<long long>(operatorCount_));
  OnDamage(place + name + ": " + reason);
}

// Who stops the job is no damage. An error takes a thousand times as long as an operator.
void PDFPageFilter::NoteDamage(PDFAtom op, const BVError& error) {
  constexpr i32 kMaxErrors = 100000;
  if (error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr) throw error;
  // The first 100000 errors in a run are tolerated, and the next one ends it with an exception.
  if (++errorCount_ > kMaxErrors) {
    ThrowPDFError(pdfErrBadData, "Too much of the content is damaged", kSource, __LINE__);
  }
  const char* reason = *error.GetMessage() ? error.GetMessage() : error.GetText();
  // Asking for an operand beyond the end of the list raises this code, so its general text is
  // replaced by one that fits content.
  if (error.GetCode() == BVError::IndexError) reason = "an operand is missing";
  if (std::strncmp(reason, "pdfErrExpected", 14) == 0) reason = "an operand has the wrong type";
  NoteDamage(op, reason);
}

void PDFPageFilter::WriteOperator(PDFAtom op) {
  if (!output_) return;
  output_->Put(BVTextRef(op.CStr(), op.GetLength()));
  output_->Put('\n');
}

// Call this before WriteOperator: "0.5 " and then "w" with its line feed make one complete
// operation.
void PDFPageFilter::WriteOperands(const BVArray<PDFObj>& operands) {
  if (!output_) return;
  PDFObjectWriter writer(doc_, *output_, 0, maxNesting_);
  for (const PDFObj& operand : operands) {
    writer.Write(operand, true, 0);
    output_->Put(' ');
  }
}
