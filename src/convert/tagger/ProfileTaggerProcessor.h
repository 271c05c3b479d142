// The profile tagger's work on a PDF document. It looks at each image that the pages draw, tests it
// once, and in the end gives it the profile that fits: only colour spaces change, no content and no
// samples. It may also choose the output intent, and put notes on the images.
//
// The tagger is lent. A processor serves one document and one thread.
#pragma once

#include <unordered_map>
#include <vector>

#include "convert/pdf/ColorProcessor.h"
#include "convert/tagger/TaggerImage.h"

class PDFProfileTaggerProcessor : public PDFColorProcessor {
 public:
  explicit PDFProfileTaggerProcessor(BVProfileTagger& tagger) : tagger_(tagger) {}

  // For the filter that goes through the contents: an image or a form that the page draws.
  void AddImage(const PDFObj& image, const PDFGraphicState& state);
  void WalkForm(const PDFObj& form, const PDFGraphicState& state, PDFPageFilter* parent);

 protected:
  void ProcessContent() override;
  void ProcessPages() override;
  void FinishDocument() override;

 private:
  static constexpr i32 kNoRecord = -1;
  struct Placement {
    i32 image;  // of images_
    PDFObj page;
    double x, y;  // of the centre
  };
  // An image as a form draws it, placed by its centre.
  struct FormImage {
    i32 image;  // of images_
    double x, y;
  };
  // Images go to the list while it lives: what a page paints behind a damaged form is its own.
  class FormScope {
   public:
    FormScope(PDFProfileTaggerProcessor& processor, std::vector<FormImage>& images)
        : processor_(processor), outer_(processor.formImages_) {
      processor.formImages_ = &images;
      ++processor.formDepth_;
    }
    FormScope(const FormScope&) = delete;
    FormScope& operator=(const FormScope&) = delete;
    ~FormScope() {
      processor_.formImages_ = outer_;
      --processor_.formDepth_;
    }

   private:
    PDFProfileTaggerProcessor& processor_;
    std::vector<FormImage>* const outer_;
  };
  // Images that would share a profile, and so could do with an output intent.
  struct Group {
    BVProfileSpec profile;
    i32 count = 0;
    u32 profileNumber = 0;
  };

  std::vector<FormImage> FindImagesOfForm(const PDFObj& form, PDFPageFilter* parent);
  bool HasEnoughImages() const;
  void PlaceImage(const FormImage& image);
  i32 AnalyzeImage(const PDFObj& image);
  void FindEmbeddedProfile(const PDFObj& space, TaggerImageInfo& info);
  void TestImage(BVPixMap& pixMap, bool isPhoto, TaggerImageInfo& info);

  void TagImages();
  void SetProfile(const TaggerImageInfo& info, BVProfileSpec profile);
  void OptimizeOutputIntent();
  std::vector<i32> GroupImages(std::vector<Group>& groups);
  i32 ChooseGroup(const std::vector<Group>& groups) const;
  bool UseAsOutputIntent(const Group& group);
  i32 FindCandidate(const BVProfileSpec& profile) const;
  void AddAnnotations();
  void UpdatePDFXVersion();

  BVProfileTagger& tagger_;
  TaggerProfiles profiles_;
  std::vector<TaggerImageInfo> images_;
  std::unordered_map<u32, i32> places_;  // in images_, by object number
  std::vector<Placement> placements_;
  std::unordered_map<u32, std::vector<FormImage>> forms_;  // by object number
  std::vector<FormImage>* formImages_ = nullptr;           // of the form that is being looked at
  size_t formImageCount_ = 0;                              // of all forms
  i32 formDepth_ = 0;
};
