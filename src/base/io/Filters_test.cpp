/*
 * Runs the decoders and encoders over short known texts, over random data there and back, and
 * against libtiff. Decode and Encode wrap the usual course: set the stream, read or write in
 * pieces of a chosen size, and for encoders Finish. The later tests look at the surroundings
 * instead: where a decoder leaves its inner stream, and what Finish does to stacked encoders.
 */
#include "base/io/Filters.h"

#include <gtest/gtest.h>
#include <random>
#include <string>
#include <tiffio.h>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"

namespace {

using std::string;

string Contents(const BVBuffer& buffer) {
  return string(reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize());
}

string ReadAll(BVStream& stream, u64 piece) {
  string text, bytes(piece, 0);
  for (;;) {
    const u64 done = stream.Read(bytes.data(), piece);
    text.append(bytes, 0, done);
    // A short read counts as the end. Text that fills its last piece costs one more read, which
    // must answer 0 and not raise an error.
    if (done < piece) return text;
  }
}

template <class Decoder>
string Decode(const string& text, u64 piece = 64) {
  Decoder decoder;
  decoder.SetStream(new BVBuffer(text.data(), text.size()), true);
  return ReadAll(decoder, piece);
}

template <class Encoder>
string Encode(const string& text, u64 piece = UINT64_MAX) {
  BVBuffer target;
  Encoder encoder;
  encoder.SetStream(&target);
  for (u64 done = 0; done < text.size(); done += std::min(piece, text.size() - done)) {
    encoder.Write(text.data() + done, std::min(piece, text.size() - done));
  }
  encoder.Finish();
  // The second Finish must add nothing, neither another end mark nor more padding.
  encoder.Finish();
  return Contents(target);
}

// Data with runs of all lengths.
string MakeData(std::mt19937& random, u32 size) {
  string data;
  // Seven times in eight this appends one byte, otherwise a run of 0 to 299, so that some runs
  // pass the 128 bytes one record can hold.
  while (data.size() < size)
    data.append(random() % 8 ? 1 : random() % 300, static_cast<char>(random()));
  return data.substr(0, size);
}

TEST(ASCII85, DecodesWhatThereIs) {
  EXPECT_EQ(Decode<ASCII85Decode>("9jqo^~>"), "Man ");
  EXPECT_EQ(Decode<ASCII85Decode>(" 9j\nq\to\r^z~>rest"), string("Man \0\0\0\0", 8));
  EXPECT_EQ(Decode<ASCII85Decode>("9j~>"), "M");
  EXPECT_EQ(Decode<ASCII85Decode>("~>"), "");
  EXPECT_ERROR(BVError::DecodeErr, Decode<ASCII85Decode>("9~>"));
  EXPECT_ERROR(BVError::DecodeErr, Decode<ASCII85Decode>("9z~>"));
  EXPECT_ERROR(BVError::DecodeErr, Decode<ASCII85Decode>("9jqo^~x"));
  EXPECT_ERROR(BVError::DecodeErr, Decode<ASCII85Decode>("9jqo^\x7F"));
  try {
    Decode<ASCII85Decode>("v");
  } catch (const BVError& error) {
    EXPECT_STREQ(error.GetMessage(), "ASCII85Decode: Invalid character 118");
  }
  // The bytes 0 to 255 by another encoder.
  string bytes;
  for (i32 i = 0; i < 256; ++i) bytes += static_cast<char>(i);
  EXPECT_EQ(
      Decode<ASCII85Decode>(
          R"(!!*-'"9eu7#RLhG$k3[W&.oNg'GVB"(`=52*$$(B+<_pR,UFcb-n-Vr/1iJ-0JP==1c70M3&s#]4?Ykm)"
          R"(5X@_(6q'R884cEH9MJ8X:f1+h<)lt#=BSg3>[:ZC?t!MSA7]@cBPD3sCi+'.E,fo>FEMbNG^4U^I!pHn)"
          R"(J:W<)KS>/9Ll%"IN/`jYOHG]iPa.Q$R$jD4S=Q7DTV8*TUnsrdW2ZetXKAY/Yd(L?['d?O\@K2_]Y2%o)"
          R"(^qmn*`5Ta:aN;TJbg"GZd*^:jeCE.%f\,!5gtgiEi8N\UjQ5OekiqBum-X60nF?)@o_%qPq"ad`r;HWp)"
          R"(~>)"),
      bytes);
}

TEST(ASCII85, ReadingOnWithoutAnEndMarkFails) {
  ASCII85Decode decoder;
  char bytes[4];
  EXPECT_ERROR(BVError::PtrInvalid, decoder.Read(bytes, 1));
  decoder.SetStream(new BVBuffer("9jqo", 4), true);
  // Four digits make three bytes, and the decoder meets the end of the input while it makes them.
  // The error must wait until all three are out.
  for (char expected : {'M', 'a', 'n'}) {  // one by one, none is lost
    EXPECT_EQ(decoder.Read(bytes, 1), 1u);
    EXPECT_EQ(bytes[0], expected);
  }
  EXPECT_ERROR(BVError::EOFReached, decoder.Read(bytes, 1));
}

TEST(ASCIIHex, DecodesWhatThereIs) {
  EXPECT_EQ(Decode<ASCIIHexDecode>("4D61 6e>41"), "Man");
  EXPECT_EQ(Decode<ASCIIHexDecode>("4D6>41", 1), "M`");
  // Without > the first read comes back short, and ReadAll stops before the read that would raise
  // the error; the decoder below goes on to that one.
  EXPECT_EQ(Decode<ASCIIHexDecode>("4D"), "M");
  EXPECT_ERROR(BVError::EOFReached, Decode<ASCIIHexDecode>("4G>"));
  EXPECT_ERROR(BVError::EOFReached, Decode<ASCIIHexDecode>("4"));
  ASCIIHexDecode decoder;
  char bytes[2];
  decoder.SetStream(new BVBuffer("4D", 2), true);
  EXPECT_EQ(decoder.Read(bytes, 2), 1u);
  EXPECT_ERROR(BVError::EOFReached, decoder.Read(bytes, 2));
}

TEST(ASCIIHex, EncodesLinesOf80) {
  string line;
  for (i32 i = 0; i < 40; ++i) line += "ab";
  // Pieces of 7 bytes end in the middle of a line, so the line length must last from one Write to
  // the next.
  EXPECT_EQ(Encode<ASCIIHexEncode>(string(41, '\xAB'), 7), line + "\nab>");
}

TEST(Base64, EncodesAsEverybody) {
  EXPECT_EQ(Encode<BVBase64Encode>("Man"), "TWFu");
  EXPECT_EQ(Encode<BVBase64Encode>("Ma", 1), "TWE=");
  EXPECT_EQ(Encode<BVBase64Encode>("M"), "TQ==");
  EXPECT_EQ(Encode<BVBase64Encode>("\xFB\xEF\xBE\xFF\xFF\xFF"), "++++////");
  string lines;
  // 120 bytes make 40 groups of four characters. Twenty fill a line, so the newline stands before
  // the group with index 20, and none follows the last.
  for (i32 i = 0; i < 40; ++i) lines += i == 20 ? "\nAAAA" : "AAAA";
  EXPECT_EQ(Encode<BVBase64Encode>(string(120, '\0')), lines);
}

TEST(RunLength, RecordsAreThoseOfTheFormat) {
  // The literal 1, 2 has the length byte 1, the four threes have 257 - 4 = 253, octal 375, and the
  // 4 is a literal of one byte with length byte 0. That zero byte is why the string needs its
  // size.
  EXPECT_EQ(Encode<RunLengthEncode>("\1\2\3\3\3\3\4"), string("\1\1\2\375\3\0\4", 7));
  EXPECT_EQ(Encode<RunLengthEncode>("\3\3\3\3"), "\375\3");
  // A run stops at 128 bytes, with length byte 129, octal 201; the byte left over is a literal.
  EXPECT_EQ(Encode<RunLengthEncode>(string(129, 'a')), string("\201a\0a", 4));
  EXPECT_EQ(Decode<RunLengthDecode>("\375a\200\1bc"), "aaaa");
  EXPECT_ERROR(BVError::GeneralErr, Decode<RunLengthDecode>("\3abc"));
  EXPECT_ERROR(BVError::GeneralErr, Decode<RunLengthDecode>("\375"));
  RunLengthDecode decoder;
  char bytes[9];
  EXPECT_ERROR(BVError::ArgErr, decoder.Read(bytes, 1));
  decoder.SetStream(new BVBuffer("\375a\200\1bc", 6), true);
  EXPECT_EQ(decoder.Read(bytes, 9), 4u);
  EXPECT_EQ(decoder.Read(bytes, 9), 2u);  // behind the end mark
}

TEST(Filters, RandomDataComeBack) {
  // A fixed seed gives the same data each time, so a failure can be repeated.
  std::mt19937 random(1);
  for (i32 i = 0; i < 300; ++i) {
    const string data = MakeData(random, random() % 3000);
    const u64 in = 1 + random() % 500, out = 1 + random() % 500;
    ASSERT_EQ(Decode<RunLengthDecode>(Encode<RunLengthEncode>(data, in), out), data);
    ASSERT_EQ(Decode<ASCIIHexDecode>(Encode<ASCIIHexEncode>(data, in), out), data);
  }
}

using RunLengthFiles = TestFolder;

// The run-length packing is PackBits, so libtiff must read ours and we its.
TEST_F(RunLengthFiles, AreThePackBitsOfTIFF) {
  std::mt19937 random(2);
  const string path = folder + "packbits.tif";
  constexpr u32 kRows = 40, kWidth = 500;
  string ours, packed(2 * kRows * kWidth, 0), read(kRows * kWidth, 0);
  const string data = MakeData(random, kRows * kWidth);
  for (bool byTIFF : {false, true}) {
    TIFF* file = TIFFOpen(path.c_str(), "w");
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, kWidth);
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, kRows);
    // All rows go into one strip, so strip 0 is the whole picture.
    TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, kRows);
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    TIFFSetField(file, TIFFTAG_COMPRESSION, COMPRESSION_PACKBITS);
    ours = byTIFF ? data : Encode<RunLengthEncode>(data);
    // The raw call stores our packed bytes as they are, while the encoded one has libtiff pack the
    // plain data.
    const auto write = byTIFF ? TIFFWriteEncodedStrip : TIFFWriteRawStrip;
    ASSERT_EQ(write(file, 0, ours.data(), static_cast<tmsize_t>(ours.size())), ssize(ours));
    TIFFClose(file);

    file = TIFFOpen(path.c_str(), "r");
    if (byTIFF) {
      const auto size = TIFFReadRawStrip(file, 0, packed.data(), ssize(packed));
      EXPECT_EQ(Decode<RunLengthDecode>(packed.substr(0, static_cast<u64>(size))), data);
    } else {
      EXPECT_EQ(TIFFReadEncodedStrip(file, 0, read.data(), ssize(read)), ssize(read));
      EXPECT_EQ(read, data);
    }
    TIFFClose(file);
  }
}

// What follows encoded data in a stream belongs to somebody else.
template <class Decoder>
void ExpectRest(const string& text) {
  // The first round reads from the buffer itself, the second through a BVSeekableStream, which
  // refuses to seek to the start.
  for (bool canSeek : {true, false}) {
    auto buffer = BVNew<BVBuffer>((text + "rest").data(), text.size() + 4);
    auto forward = BVNew<BVSeekableStream>();
    forward->SetStream(buffer.Get());
    BVStream* inner = canSeek ? static_cast<BVStream*>(buffer.Get()) : forward.Get();
    Decoder decoder;
    decoder.SetStream(inner);
    EXPECT_EQ(ReadAll(decoder, 100), "aaaa");
    EXPECT_EQ(ReadAll(*inner, 100), "rest");
  }
}

TEST(Filters, DecodersStopBehindTheEndMark) {
  ExpectRest<ASCII85Decode>("@:<SQ~>");
  ExpectRest<ASCIIHexDecode>("61616161>");
  ExpectRest<RunLengthDecode>("\375a\200");
}

TEST(Filters, AReleasedDecoderGivesBackWhatItDidNotUse) {
  auto buffer = BVNew<BVBuffer>("\375a\1bcrest", 9);
  char bytes[6];
  {
    // Nothing marks an end here, so the decoder may have read on into the rest; its destruction at
    // the end of the block has to give that back.
    RunLengthDecode decoder;
    decoder.SetStream(buffer.Get());
    EXPECT_EQ(decoder.Read(bytes, 6), 6u);
  }
  EXPECT_EQ(ReadAll(*buffer, 100), "rest");
}

TEST(Filters, FinishEndsTheWholeStackOnce) {
  BVBuffer target;
  auto inner = BVNew<ASCIIHexEncode>();
  inner->SetStream(&target);
  RunLengthEncode outer;
  outer.SetStream(inner.Get());
  outer.Write("aaaa", 4);
  // The four bytes are still held as an open run. Finish on the outer encoder writes fd 61 through
  // the inner one and finishes that too, which adds the >.
  EXPECT_EQ(target.GetSize(), 0u);
  outer.Finish();
  outer.Finish();
  inner->Finish();
  EXPECT_EQ(Contents(target), "fd61>");
  BVBuffer abandoned;
  {
    RunLengthEncode encoder;
    encoder.SetStream(&abandoned);
    encoder.Write("aaaa", 4);
  }
  // Without Finish the held run is dropped; the destructor does not write it.
  EXPECT_EQ(abandoned.GetSize(), 0u);
}

}  // namespace
