/*
 * Checks the Flate filters against zlib, which does the opposite half of the work. For decoding,
 * MakeData's bytes are packed by zlib's compress and must come back through FlateDecode; for
 * encoding, FlateEncode packs them and uncompress gives them back. The other cases cover damaged
 * or cut input, a missing source or target, a target without room, and encoder output that may not
 * depend on cores or threads.
 */
#include "base/io/Flate.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <zlib.h>

#include "base/core/Error_test.h"
#include "base/core/Random.h"
#include "base/platform/Parallel.h"
#include "pdf/filter/Filter_test.h"

namespace {

// Runs of one byte and noise, many windows long.
std::string MakeData(int size) {
  BVRandom random;
  std::string data;
  // A size of 0 skips the loop and gives an empty string. Otherwise whole rounds are added until
  // there is enough, and the resize below cuts the surplus.
  while (static_cast<int>(data.size()) < size) {
    data.append(static_cast<size_t>(random.NextInt(0, 60000)), static_cast<char>(random.Next()));
    for (int i = 0; i < 3000; ++i) data += static_cast<char>(random.Next());
  }
  data.resize(static_cast<size_t>(size));
  return data;
}

std::string Compress(const std::string& data) {
  // compressBound gives room for the worst case. compress then replaces `size` with the length it
  // used, and the string is cut to that.
  uLongf size = compressBound(data.size());
  std::string packed(size, 0);
  EXPECT_EQ(compress(reinterpret_cast<Bytef*>(packed.data()), &size,
                     reinterpret_cast<const Bytef*>(data.data()), data.size()),
            Z_OK);
  packed.resize(size);
  return packed;
}

TEST(FlateDecode, InflatesAndStopsBehindTheData) {
  for (int size : {0, 1, 1 << 16, 1000000}) {
    const std::string data = MakeData(size), packed = Compress(data);
    for (bool byteWise : {false, true}) {
      FlateDecode filter;
      filter.SetByteWiseInput(byteWise);
      // The four bytes behind the packed data stand for content that belongs to somebody else.
      // With byte-wise input the filter may not take one of them, so the position must equal the
      // packed size.
      auto stream = MakeStream(packed + "EI Q");
      filter.SetStream(stream.Get());
      EXPECT_TRUE(ReadToEnd(filter, byteWise ? 1 << 16 : 777) == data) << size;
      // Reading on after the end gives nothing, although the stream still holds the bytes behind
      // the data.
      EXPECT_EQ(ReadToEnd(filter), "");
      if (byteWise) {
        EXPECT_EQ(stream->Tell(), packed.size()) << size;
      }
    }
  }
}

TEST(FlateDecode, KeepsWhatADamagedEndAllows) {
  const std::string data = MakeData(200000), packed = Compress(data);
  std::string badSum = packed;
  // A zlib stream ends with its checksum, so this flips one bit there and leaves the compressed
  // data whole. All of the data must still come out.
  badSum.back() ^= 1;
  FlateDecode filter;
  EXPECT_TRUE(Decode(filter, badSum) == data);
  EXPECT_TRUE(Decode(filter, badSum + "\r\n") == data) << "bytes behind a wrong checksum";
  EXPECT_TRUE(Decode(filter, packed) == data) << "the same filter on another stream";

  // Half of the packed bytes must still give a good part of the data, and what comes out must be
  // an exact beginning of it.
  const std::string cut = Decode(filter, packed.substr(0, packed.size() / 2));
  EXPECT_GT(cut.size(), 50000u);
  EXPECT_TRUE(data.starts_with(cut));
  EXPECT_EQ(Decode(filter, ""), "");

  // The first byte, 'n', is 0x6E. Its low four bits are 14, where a zlib header has 8 for deflate.
  // Such a start is an error, unlike the empty stream above, which gives an empty result.
  EXPECT_ERROR(BVError::GeneralErr, Decode(filter, "no Flate data"));
  filter.ReleaseStream();
  EXPECT_ERROR(BVError::ArgErr, ReadToEnd(filter));
}

TEST(FlateEncode, DeflatesWhatZlibInflates) {
  // The third last begins to use all cores, the next one fills their blocks.
  for (int size : {0, 1, 700000, 1100011, 1000010 + (4 << 20), 9000000}) {
    SCOPED_TRACE(size);
    std::string data = MakeData(size);
    if (size > 5000000) {  // blocks without anything to see
      // Zeros fill the bytes from 2000000 to 3500000 and 0xFF those up to 5000000. Both fit into
      // the smaller of the two sizes that come here, 5194314.
      std::fill_n(data.begin() + 2000000, 1500000, '\0');
      std::fill_n(data.begin() + 3500000, 1500000, '\xFF');
    }
    auto packed = BVNew<BVBuffer>();
    FlateEncode filter;
    EXPECT_ERROR(BVError::ArgErr, filter.Write("a", 1));
    filter.SetStream(packed.Get());
    // The odd portion keeps the writes from falling on round block limits. Size 0 writes nothing
    // at all, and Finish alone must then make a valid stream.
    for (size_t at = 0; at < data.size(); at += 100001) {
      const size_t count = std::min<size_t>(100001, data.size() - at);
      EXPECT_EQ(filter.Write(data.data() + at, count), count);
    }
    filter.Finish();
    const u64 packedSize = packed->GetSize();
    filter.Finish();
    EXPECT_EQ(packed->GetSize(), packedSize) << "the second end writes nothing";
    // One byte more than expected: a result that is too long by one shows in the size, and a
    // longer one makes uncompress fail.
    std::string unpacked(data.size() + 1, 0);
    uLongf unpackedSize = unpacked.size();
    ASSERT_EQ(uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &unpackedSize,
                         packed->GetData(), packedSize),
              Z_OK);
    unpacked.resize(unpackedSize);
    EXPECT_TRUE(unpacked == data);
  }
}

TEST(FlateEncode, SameResultOnAnyNumberOfCores) {
  const std::string data = MakeData(3000000);
  for (const size_t portion : {size_t{700}, size_t{60000}, data.size()}) {
    // The first result for a portion size is the measure for the other three combinations of cores
    // and thread. Results of different portion sizes are not compared with each other.
    std::string first;
    for (const i32 cores : {1, 5}) {
      for (const bool useSecondThread : {false, true}) {
        SetWorkerLimit(cores);
        auto packed = BVNew<BVBuffer>();
        FlateEncode filter;
        filter.SetStream(packed.Get());
        if (useSecondThread) filter.UseSecondThread();
        for (size_t i = 0; i < data.size(); i += portion) {
          filter.Write(data.data() + i, std::min(portion, data.size() - i));
        }
        filter.Finish();
        const std::string result(reinterpret_cast<char*>(packed->GetData()), packed->GetSize());
        if (first.empty()) first = result;
        EXPECT_TRUE(result == first) << portion << " bytes, " << cores << " cores";
      }
    }
  }
  // The limit is set outside the filter and would otherwise stay at 5 for the tests that follow.
  SetWorkerLimit(0);
}

TEST(FlateEncode, RaisesWhatTheTargetRefuses) {
  FlateEncode filter;
  filter.SetStream(new BVBuffer(nullptr, 3), true);  // has no room
  // This write must pass: three bytes wait in the filter, and the target's refusal comes out in
  // Finish. A zlib stream needs six bytes for header and checksum alone, so three cannot hold one.
  filter.Write("abc", 3);
  EXPECT_ERROR(BVError::BufferTooSmall, filter.Finish());
}

}  // namespace
