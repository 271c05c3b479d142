// The images of a document. Each is converted once for all places that paint it, in place or, with
// the option "DuplicateImages", as a new image for each rendering intent. The samples themselves
// are converted while the document is saved; that is also when the ink that they take is added up.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <unordered_map>

#include "convert/pdf/ColorSpaces.h"

class PDFImages {
 public:
  explicit PDFImages(PDFColorProcessor& processor) : processor_(processor) {}

  // Answers the image to paint in its place. The resources are the colour spaces of the content,
  // and may be null. With the option "HandleCompositePaint" images wait for the end of the pages.
  PDFObj Convert(const PDFObj& image, const PDFGraphicState& state,
                 const PDFObj& colorSpaceResources);
  // An image that stands in the content. `isDecoded` says that its data are not packed any more;
  // others keep their samples.
  PDFObj ConvertInline(const PDFObj& image, const PDFGraphicState& state,
                       const PDFObj& colorSpaceResources, bool isDecoded);
  void ConvertPending();  // those that waited for the end of the pages
  void Clear();           // at the end of the document
  // Whether an image could not be read as a whole, since this was asked last. Most are read when
  // the document is saved.
  bool TakeDamage() { return damage_->exchange(false); }

 private:
  class Conversion;
  struct Record {
    PDFObj source, result;  // the result is null while the image waits
    PDFGraphicState state;
    PDFAtom intent;
    PDFObj colorSpaceResources;
  };
  struct Palette {
    PDFObj base;
    i32 highest, first, last;
    PDFObj space;
  };

  i32 Find(const PDFObj& image, PDFAtom intent) const;  // or -1
  void Add(const Record& record);
  // A single channel of so many colours, from one value to another, as an Indexed space.
  PDFObj GetPalette(const Palette& wanted);

  PDFObj ConvertNew(const PDFObj& image, const PDFGraphicState& state,
                    const PDFObj& colorSpaceResources, u32 kind);

  // Samples that were mixed with a colour, the matte of their soft mask. The first one takes the
  // colour out of them, or answers false when there is none. Where that fails, the second one
  // converts the matte.
  bool RemoveMatte(const PDFObj& image);
  void ConvertMatte(const PDFObj& image, const PDFObj& space, const PDFConvertedSpace& converted);
  // Gives the image a copy of its soft mask, since images that stay as they are may share it. The
  // first one for that purpose is new.
  PDFObj TakeOwnMask(const PDFObj& image, bool keepsMatte, bool& isNew);

  // Fewer pixels and sharper ones, where the settings of the job ask for it.
  void Process(const PDFObj& image, const PDFGraphicState& state, u32 srcType);
  void ResizeMatteMask(const PDFObj& image);

  PDFColorProcessor& processor_;
  BVArray<Record> records_;
  std::unordered_multimap<u64, i32> places_;  // of the records, by the hashes of their images
  BVArray<Palette> palettes_;
  std::map<std::pair<u32, bool>, PDFObj> ownMasks_;  // by the originals, and by their purpose
  const std::shared_ptr<std::atomic<bool>> damage_ = std::make_shared<std::atomic<bool>>();
};
