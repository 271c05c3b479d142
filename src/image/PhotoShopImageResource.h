// What Photoshop keeps in image files beside the pixels: numbered blocks of data, among them the
// names and colours of the channels beyond those of the colour space. Copies share the data.
#pragma once

#include "base/core/Object.h"
#include "color/space/PhotoShopColor.h"

class BVStream;

// How a further channel is shown.
struct PhotoShopDisplayInfo {
  enum Kind : u8 { kSelected = 0, kMasked = 1, kSpot = 2 };

  PhotoShopColor color;
  u16 opacity = 0;  // percent
  u8 kind = kSelected;

  BVVector GetColor() const { return ColorFromPhotoShopColor(color); }  // empty without a colour
};

// How a picture is turned: from its old right or lower side on, and then with columns for rows.
struct PictureTurn {
  bool fromRight = false, fromBottom = false, isLying = false;
};

class BVPhotoShopImageResource : public BVObject {
 public:
  BV_CLASS_NAME(BVPhotoShopImageResource, BVObject)

  enum ID : u16 {
    kResolution = 1005,
    kChannelNames = 1006,
    kDisplayInfo = 1007,
    kWorkPath = 1025,
    kIPTC = 1028,
    kGuides = 1032,
    kOldThumbnail = 1033,
    kThumbnail = 1036,
    kProfile = 1039,
    kUnicodeChannelNames = 1045,
    kChannelIDs = 1053,
    kVersionInfo = 1057,
    kExif = 1058,
    kXMP = 1060,
    kNewDisplayInfo = 1077,
    kFirstPath = 2000,
    kLastPath = 2998,
  };

  // The rest of the stream, or `size` bytes. What is cut short or no resource ends the list.
  void Read(BVStream* stream, u64 size);
  void Write(BVStream* stream) const;

  i32 GetCount() const { return blocks_.GetCount(); }
  bool Has(u16 id) const { return Find(id) >= 0; }
  BVArray<u8> GetData(u16 id) const;  // empty without such a resource
  void SetData(u16 id, const BVArray<u8>& data);
  void Remove(u16 id);

  // Of the channels beyond those of the colour space, in their order.
  BVArray<BVString> GetChannelNames() const;
  void SetChannelNames(const BVArray<BVString>& names);
  BVArray<PhotoShopDisplayInfo> GetDisplayInfo() const;
  void SetDisplayInfo(const BVArray<PhotoShopDisplayInfo>& infos);

  // The program that wrote the file, with its merged picture.
  BVString GetWriter() const;
  void SetWriter(const BVString& name);

  // Dots per inch; false without a resolution.
  bool GetResolution(double& x, double& y) const;
  void SetResolution(double x, double y);

  // Paths, guides and slices go with a picture that had this size when it is turned, and the last
  // two with one that becomes so many times as large.
  void Turn(const PictureTurn& turn, i32 width, i32 height);
  void Scale(double x, double y);

 private:
  struct Block {
    using BVRelocatable = Block;
    u32 signature;
    u16 id;
    BVString name;
    BVArray<u8> data;
  };

  i32 Find(u16 id) const;

  BVArray<Block> blocks_;
};
