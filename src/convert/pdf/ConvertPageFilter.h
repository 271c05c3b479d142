// Converts one content stream: that of a page, a form or a pattern. Its elements are collected and
// go through a chain of filters; then they are written anew, with the colours converted. Long
// contents are written in batches.
//
// The parts stand in files of their own: the life of a filter in ConvertPageFilter.cpp, the chain
// in _elements, layers, soft masks and objects over each other in _layers, _masks and _composite,
// the beginning of a page in _begin, the writer in _write, colours and overprint in _colors.
#pragma once

#include "convert/pdf/ColorProcessor.h"
#include "pdf/document/LayerRules.h"

struct PDFCompositePaint;
struct PDFPaintedColor;

class PDFConvertPageFilter : public PDFPageFilter {
 public:
  BV_CLASS_NAME(PDFConvertPageFilter, PDFPageFilter)

  PDFConvertPageFilter(const PDFObj& content, PDFColorProcessor& processor,
                       const PDFGraphicState& state, PDFPageFilter* parent);
  ~PDFConvertPageFilter() override;

  PDFColorProcessor& GetProcessor() const { return processor_; }
  PDFElementList& GetElements() { return elements_; }
  BVReport* GetReport() const { return report_.GetOrNull(); }

 protected:
  void Begin() override;
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    HandleOperator(op, operands, true);
  }
  void End() override;
  void ElementAdded() override;
  void OnDamage(const BVString& what) override { processor_.ReportDamage(what, content_); }

 private:
  // Read once, since every element asks for them.
  struct Options {
    explicit Options(const BVDataBase& options);

    // The new method runs the chain over whole batches, and gives elements no numbers.
    bool newMethod, handlePaintElements, handleCompositePaint;
    i32 maxElementCount;
    bool removeUnusedOverprint, clipElements, handleClippedImages, reportCompositePaint,
        handleRGBSpot, handleBlackOrWhiteSMask;
    bool convertTransparencies, preserveText, removeForms, removeImages;
    PDFRect clipBox;
    PDFPageRange keptElements;
    bool limitsElements;
  };

  // A layer that an element belongs to, or a name that rules know certain elements by.
  struct Layer {
    BVString name;
    PDFObj group;  // null for a mere name
  };

  struct RemovedText {
    BVPtr<PDFElement> place, text;  // what stands in the list for it, and the text itself
  };

  // The beginning of a content.
  void SetUpConvertBox();
  bool IsInConvertBox(const PDFPaintElement& element) const;
  void SimulatePaperWhite();
  void InheritColorSpaces();
  void InheritPatterns();
  void HandleDefaultColorSpaces();
  void AddDummyTransparency();

  // The chain. Each step answers whether it took the element, which ends the chain for it.
  bool FilterElement(i32 index);
  bool RunFilters(i32 index);
  bool ClipElement(i32 index);
  bool PreserveText(i32 index);
  bool CheckBlendMode(i32 index);
  bool CheckConvertBox(i32 index);
  bool HandleLayers(i32 index);
  bool RemoveSpotColorElement(i32 index);
  bool HandleBlackOrWhiteSMask(i32 index);
  void ReportClippedImage(i32 index);
  bool HandleCompositePaint(i32 index);
  bool HandleRGBSpot(i32 index);
  const PDFPaintElement& GetPaintElement(i32 index) const;
  void RemoveElement(i32 index);  // a path stays, since it may clip
  void RemoveText(i32 index);
  void KeepPlaceOfText(i32 index);
  bool KeepColors(i32 index, const char* reason);  // true
  static BVInkColorSpace GetInks(const PDFPaintElement& element);

  i32 FindPaintingBelow(i32 index) const;
  bool IsOnSameLayer(i32 below, i32 above) const;
  bool HasInheritedColor(const PDFPaintElement& element) const;
  bool MayCoverInks(i32 index) const;
  void ReportCompositePaint(const PDFPaintElement& below, const PDFPaintElement& above,
                            const PDFCompositePaint& result);
  void SurroundWithColors(i32 index, const PDFGraphicState& colorsAfter);
  void InsertColors(i32 index, const PDFPaintElement& element, const PDFGraphicState& colors);

  void SetUpLayerRules();
  const BVArray<PDFObj>& GetLayerGroups();
  BVArray<Layer> GetLayers(const PDFPaintElement& element);

  // Writing in batches.
  i32 CountFinishedElements();
  void FlushElements(bool isLast, i32 count);
  i32 FilterPendingElements(i32 count);
  void ReportPaintElements(i32 first, i32 count);
  void RemoveUnusedOverprint();
  void FinishContent();
  void FollowMarkedContent(const PDFElement& element);
  void BeginLayer(const BVString& name);
  void WriteLayerBegin(PDFAtom name);
  void EndLayer(const BVString& name);
  void ConvertInlineImages(i32 first, i32 count);
  void ConvertInlineImage(PDFPaintElement& element);

  // The writer.
  void WriteElements(i32 first, i32 count);
  void WriteElement(PDFElement& element);
  void WritePlain(const PDFElement& element);
  void WritePath(bool withClip);
  void MovePath();
  void WritePaintedPath(const PDFPaintElement& element);
  void WriteFillThenStroke(const PDFPaintElement& element);
  void WriteObject(PDFElement& element);
  PDFObj ConvertObject(const PDFObj& object, const PDFPaintElement& element);
  void SelectExtGState(const PDFElement& element);

  // The colour, overprint and overprint mode of a side, as far as they differ from what the output
  // has.
  void EmitColor(i32 side, const PDFPaintElement& element);
  void WriteHiddenText(const PDFPaintElement& element);
  void EmitTextColors(const PDFPaintElement& element);
  BVArray<PDFObj> ConvertColorValues(const PDFPaintedColor& source, const PDFObj& dstSpace,
                                     BVTrafo& trafo);
  void WriteColor(i32 side, const PDFPaintedColor& color);
  void WriteOverprint(i32 side, bool overprint);
  void WriteOverprintMode(u32 mode);
  void SelectOwnExtGState(const BVString& name, PDFAtom key, const PDFObj& value);
  void ResetWrittenColor(i32 side);
  void ColorChanged(i32 side);
  bool IsInheritedColor(i32 side, const PDFGraphicState& state) const;
  void ResetConvertedColors();  // since they may be converted in another way from here on
  void NoteOverprintUse(i32 side);
  // The name under which the content uses the converted space, and its transform.
  PDFAtom ConvertResourceColorSpace(PDFAtom name, const PDFColorUse& use, BVPtr<BVTrafo>& trafo,
                                    bool searchParent);

  PDFColorProcessor& processor_;
  const Options options_;
  BVArray<PDFAtom> openLayers_;            // begun in the output, the innermost last
  PDFGraphicState outputState_;            // in effect where the output stands
  BVArray<PDFGraphicState> outputStates_;  // saved there by "q"
  PDFGraphicState drawnState_{nullptr};    // with which a form begins
  BVArray<BVPtr<PDFElement>> heldPath_;    // not yet written
  PDFMatrix pathMatrix_;                   // which the numbers of that path go through
  PDFRect convertBox_;                     // not set for the whole page
  BVArray<RemovedText> removedTexts_;      // of the line of text that is being looked at
  bool isPage_ = false, hasWritten_ = false;
  const PDFLayerRulesLib* layerRules_ = nullptr;  // null when there are none
  bool rulesNameInks_ = false, hasLayerGroups_ = false;
  BVArray<PDFObj> layerGroups_, layerContent_;  // the groups, and the marked content that has them
  Position batchPosition_;  // where the first element stands that is not yet written
  i32 nextFlushCount_;      // of elements; the search for a place to cut is not free
};
