// The layers of a Photoshop document, packed as they were read. What a layer is besides its pixels
// (blending, masks, effects, adjustments) is kept as it stands.
#pragma once

#include <vector>

#include "base/core/String.h"
#include "base/core/Templates.h"

class BVPixMap;
class BVProgress;
class BVStream;
class BVTrafo;

class PSDLayers : public BVObject {
 public:
  // Reads the layers out of the section for layers and masks of a document, which begins where the
  // stream stands and has so many bytes. `count` is negative when the first channel behind the
  // colours of the document holds the transparency of all layers together. Error 19 for what does
  // not fit the size.
  PSDLayers(BVStream* stream, u64 size, i32 colorMode, i32 depth, bool isLarge);
  // What GetCount would answer, without reading them. Leaves the stream at the first layer.
  static i32 ReadCount(BVStream* stream, u64 size, bool isLarge);
  // Whether the layer at which the stream stands, with so many bytes, has the very colours of that
  // picture, not as these look on paper. False where neither can be told.
  static bool HasBareColors(BVStream* stream, u64 size, const BVPixMap& picture, i32 colorMode,
                            bool isLarge);
  // Whether any visible one of so many layers, which begin there, shows more than black.
  static bool HasColors(BVStream* stream, u64 size, i32 count, i32 colorMode, i32 depth,
                        bool isLarge);

  // The same layers with other colours. Layers whose mode has no colours of its own are error 10.
  BVPtr<PSDLayers> Convert(BVTrafo* trafo) const;

  // The names of layers from whose settings (fills, texts and effects with colours) a program
  // paints them again.
  BVArray<BVString> FindPaintedLayers() const;

  // The same layers as large documents have them, or as others do; as they are when they hold data
  // whose form nobody knows, or too much.
  BVPtr<PSDLayers> MakeFor(bool isLarge) const;

  // The whole section without its length, and that.
  void Write(BVStream* stream) const;
  u64 GetSize() const;

  i32 GetCount() const { return isMerged_ ? -layers_.GetCount() : layers_.GetCount(); }
  u32 GetColorType() const;
  i32 GetColorMode() const { return colorMode_; }
  bool IsLarge() const { return isLarge_; }

 private:
  struct Channel {
    using BVRelocatable = Channel;
    i16 id;  // 0 and up are colours, -1 is the transparency, others are masks
    BVArray<u8> data;
  };
  struct Layer {
    using BVRelocatable = Layer;
    i32 top, left, bottom, right;
    BVArray<Channel> channels;
    BVArray<u8> blending;  // 12 bytes
    BVArray<u8> extra;
  };

  PSDLayers(const PSDLayers&) = default;

  // All but the data of the channels, which are to have so many bytes.
  static Layer ReadSettings(BVStream* stream, u64 end, bool isLarge, std::vector<u64>& sizes);
  void ReadLayers(BVStream* stream, u64 size);
  u64 GetLayersSize() const;
  u64 GetPadding() const;
  void WriteLayers(BVStream* stream) const;
  void WriteSize(BVStream* stream, u64 size) const;
  bool IsPainted(const Layer& layer, BVString& name) const;
  void ReadColors(const Layer& layer, BVPixMap& image) const;
  void ConvertLayer(Layer& layer, BVTrafo* trafo, i32 colorMode) const;

  i32 colorMode_, depth_;
  bool isLarge_, isMerged_ = false;
  BVArray<Layer> layers_;
  BVArray<u8> globalMask_;  // with its length
  BVArray<u8> others_;      // blocks that are no layers
};
