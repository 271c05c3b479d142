// Photoshop documents, also large ones: the picture that all layers make together, with 8 or 16
// bits. Bitmaps, palettes and real numbers become one of these when they are read.
//
// Programs may leave that picture out, and store a white area: to read it is error 19. Some leave a
// black one and do not say so: `codec.lacksPicture` tells where the layers have other colours.
//
// Layers are left out unless the caller wishes for them: `codec.keepsLayers` takes them along as
// they are, for a document that is written again without a change to its pixels;
// `codec.readsLayers` reads them for ConvertPSLayers. Those that cannot be read are left out, and
// `codec.hasDamagedLayers` tells so. `codec.hasLostLayers`: a file was written without its layers.
//
// Documents are transparent by their layers: a transparent picture without any is written as one.
#pragma once

#include "image/codec/PixMapCodec.h"
#include "image/codec/PSDLayers.h"
#include "image/codec/PSDPlanes.h"

class BVReport;

class BVPixMapPSD : public BVPixMapCodec {
 public:
  BV_CLASS_NAME(BVPixMapPSD, BVPixMapCodec)

  BVPixMapPSD();

  // The code of the document's mode (PSDColorMode). One that was not set follows from the colours.
  i32 GetColorMode() const;
  void SetColorMode(i32 mode) { colorMode_ = mode; }

  // As stored: below 0 when the first channel behind the colours is the transparency of the
  // picture.
  i32 GetLayerCount() const { return layerCount_; }
  bool HasMergedTransparency() const { return layerCount_ < 0; }
  PSDLayers* GetLayers() const { return layers_.GetOrNull(); }  // lent; null without
  void SetLayers(const BVPtr<PSDLayers>& layers) { layers_ = layers; }

  // Whether the file that was read or written last is of the kind for large documents (PSB), which
  // fewer programs know; and whether this one need not be.
  bool IsLarge() const { return isLarge_; }
  bool IsNeedlesslyLarge() const;
  // Tests have shorter files be such.
  void SetMaxSmallSize(u64 bytes) { maxSmallSize_ = bytes; }

  // Flags of 0 leave the pixels unpacked; all others pack runs.
  void WriteStream(BVStream* stream, BVProgress* progress = nullptr) override;

 protected:
  void Load(BVStream* stream, bool withPixels, BVProgress* progress) override;

 private:
  struct Header;

  void ReadResources(BVStream* stream);
  void ReadLayers(BVStream* stream, Header& header);
  void ReadPixels(BVStream* stream, const Header& header, BVProgress* progress);
  // Hands over each row of each colour, with its opacity and what white is there, on all cores.
  template <class Use>
  void VisitColors(const Use& use) const;
  bool IsOnPaper(BVStream* stream, const Header& header) const;
  bool LacksPicture(BVStream* stream, const Header& header) const;
  void TakeFromPaper();
  bool IsTransparent() const;  // by the first channel behind its colours
  void WriteOwnLayer(BVStream* stream, bool isLarge) const;
  BVPhotoShopImageResource MakeResources() const;
  u64 EstimateSize() const;
  bool NeedsLargeFile() const;

  i32 colorMode_ = -1, layerCount_ = 0;
  u64 maxSmallSize_ = INT32_MAX;
  bool isLarge_ = false;
  bool isMerged_ = true;  // whether there is a picture beside the layers
  BVPtr<PSDLayers> layers_;
};

// Tells an image that is about to get converted pixels what its channels are going to be: the inks
// of n colours or CMY, in the colours of the destination's profile, which may be null, and the mode
// of a document. To be called behind CopyAttachments and before the pixels come.
void SetResultChannels(BVPixMap& output, const BVPixMap& source, u32 colorType,
                       const BVInkColorSpace& inks, const BVICCProfile* destination);

// Gives the output the layers of the source in its own colours. Layers that cannot be converted are
// left out, and the report, which may be null, says so.
void ConvertPSLayers(BVPixMapPSD& output, const BVPixMapPSD& source, BVTrafo* trafo,
                     BVReport* report);
