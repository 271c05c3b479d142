/*
 * Checks the stream filters against small BVBuffer streams in memory: reference counts and the
 * refusals of the plain BVFilter, progress reports, stepping back, echoing and line prefixes. The
 * tests hang a filter on a buffer, move a few bytes through it and compare what came out or which
 * error was raised. Recorder keeps the fractions that a progress display would be given.
 */
#include "base/io/Filter.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"

namespace {

class Recorder : public BVProgress {
 public:
  void SetProgress(double fraction) override { fractions.push_back(fraction); }
  std::vector<double> fractions;
};

TEST(Filter, OffersNothingByItself) {
  auto buffer = BVNew<BVBuffer>("a", 1);
  BVFilter filter;
  filter.SetStream(buffer.Get());
  EXPECT_EQ(buffer->GetRefCount(), 2u);
  char byte;
  EXPECT_ERROR(BVError::UndefProc, filter.Read(&byte, 1));
  EXPECT_ERROR(BVError::UndefProc, filter.Write(&byte, 1));
  EXPECT_FALSE(filter.CanSeek());
  // Taking another stream must drop the reference to the first one.
  filter.SetStream(new BVBuffer, true);
  EXPECT_EQ(buffer->GetRefCount(), 1u);
}

TEST(Filter, ProgressFollowsTheReading) {
  Recorder recorder;
  BVProgressFilter filter(&recorder);
  EXPECT_ERROR(BVError::ArgErr, filter.SetStream(nullptr));
  filter.SetStream(new BVBuffer(nullptr, 4000), true);
  std::string bytes(1500, 0);
  filter.Read(bytes.data(), 999);
  filter.Read(bytes.data(), 1);
  filter.Seek(-1, BVStream::kFromHere);
  filter.Read(bytes.data(), 1);
  filter.Read(bytes.data(), 1500);
  // The read of 999 bytes reports nothing. The next byte makes 1000 of 4000, which is 0.25; after
  // the step back it reports 0.25 again, and 1500 more give 2500 / 4000 = 0.625.
  EXPECT_EQ(recorder.fractions, std::vector<double>({0.25, 0.25, 0.625}));
}

TEST(Filter, SeekableStreamTakesOneByteBack) {
  BVSeekableStream stream;
  stream.SetStream(new BVBuffer("abc", 3), true);
  char bytes[3] = {};
  EXPECT_ERROR(BVError::ArgErr, stream.Seek(-1, BVStream::kFromHere));
  stream.Read(bytes, 1);
  stream.Seek(-1, BVStream::kFromHere);
  EXPECT_EQ(stream.Tell(), 0u);
  EXPECT_ERROR(BVError::ArgErr, stream.Seek(-1, BVStream::kFromHere));
  EXPECT_EQ(stream.Read(bytes, 2), 2u);
  EXPECT_EQ(std::string(bytes), "ab");
  EXPECT_EQ(stream.Tell(), 2u);
  EXPECT_ERROR(BVError::ArgErr, stream.Seek(0, BVStream::kFromStart));
}

TEST(Filter, EchoGetsWhatIsRead) {
  BVBuffer echo;
  BVEchoStream stream;
  stream.SetStream(new BVBuffer("abcdef", 6), true);
  stream.SetEchoStream(&echo);
  char bytes[4];
  stream.Read(bytes, 4);
  EXPECT_EQ(echo.GetString(), "abcd");
}

TEST(Filter, PrefixBeginsEveryLine) {
  BVBuffer target;
  BVPrefixStream stream(&target, false, "  ");
  // The cuts do not fall on line ends: b and c come in separate calls yet share one prefix.
  for (const char* text : {"a\nb", "c\n", "\nd"}) stream.PutText(text);
  EXPECT_EQ(target.GetString(), "  a\n  bc\n  \n  d");
}

}  // namespace
