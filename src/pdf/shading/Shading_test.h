// Mesh data for tests, bit by bit.
#pragma once

#include <cmath>
#include <string>
#include <vector>

#include "pdf/filter/BitStream.h"
#include "pdf/object/Doc.h"
#include "pdf/shading/FunctionTrafo_test.h"

// Elements of one flag, points from 0 to 1 and colours from 0 to 1.
struct MeshElement {
  i32 flag;  // -1 for none
  std::vector<double> points, colors;
};

// Flush ends each element at a whole byte. A lattice vertex with one colour has 60 bits and so
// takes eight bytes.
inline std::string PackMesh(const std::vector<MeshElement>& elements) {
  const BVPtr<BVBuffer> data = BVNew<BVBuffer>();
  BVBitStream bits;
  bits.SetStream(data.Get());
  for (const MeshElement& element : elements) {
    if (element.flag >= 0) bits.WriteBits(2, static_cast<u32>(element.flag));
    for (double value : element.points) {
      // The largest number of 24 bits stands for 1; 0.5 becomes 8388608 after rounding.
      bits.WriteBits(24, static_cast<u32>(std::lround(value * 16777215)));
    }
    for (double value : element.colors) {
      bits.WriteBits(12, static_cast<u32>(std::lround(value * 4095)));
    }
    bits.Flush();
  }
  return std::string(reinterpret_cast<char*>(data->GetData()), data->GetSize());
}

inline PDFObj MakeMesh(PDFDoc& doc, i32 type, i32 components,
                       const std::vector<MeshElement>& elements, const std::string& extra = "") {
  // Ranges other than 0 to 1 for the coordinates reveal a reader that applies them. The sizes
  // below must match those in PackMesh, and `extra` adds further entries to the dictionary.
  std::string decode = "/Decode[10 20 30 40";
  for (i32 i = 0; i < components; ++i) decode += " 0 1";
  return MakeStream(doc,
                    "<</ShadingType " + std::to_string(type) +
                        "/BitsPerFlag 2/BitsPerCoordinate 24/BitsPerComponent 12" + decode + "]" +
                        extra + ">>",
                    PackMesh(elements));
}
