#include "icc/profile/ICCProfileBasic.h"

#include <atomic>
#include <filesystem>
#include <functional>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "base/core/MD5.h"
#include "base/io/Dump_test.h"
#include "base/platform/Platform_test.h"
#include "icc/profile/ICCDigest.h"
#include "icc/profile/ICCProfile_test.h"
#include "icc/tag/ICCNumberTags.h"
#include "icc/tag/ICCTextTags.h"
#include "icc/tag/TagData.h"

namespace {

// Inlined, GCC 14 takes the array for one that may be null.
[[gnu::noinline]] BVArray<u8> Edit(BVArray<u8> bytes, i32 position, u32 value) {
  WriteU32(bytes.GetBuffer() + position, value);
  return bytes;
}

bool IsSame(const BVArray<u8>& a, const BVArray<u8>& b) {
  return a.GetCount() == b.GetCount() &&
         std::memcmp(a.GetData(), b.GetData(), static_cast<u32>(a.GetCount())) == 0;
}

BVArray<u8> GetTagBytes(const BVICCProfileBasic& profile, u32 signature) {
  return profile.FindTag(signature)->GetData();
}

TEST(ICCProfileBasic, ContentsOfProfiles) {
  for (const char* name : kTestProfiles) {
    ExpectDump(DumpProfile(ParseProfile(ReadTestProfile(name))),
               (GetTestProfile(name) + ".txt").c_str());
  }
}

TEST(ICCProfileBasic, WritesWhatItRead) {
  for (const char* name : kTestProfiles) {
    BVArray<u8> bytes = ReadTestProfile(name);
    BVICCProfileBasic profile = ParseProfile(bytes);
    if (profile.GetColorSpace() == FourCC("4CLR")) bytes = Edit(bytes, 16, FourCC("4CLR"));
    EXPECT_TRUE(IsSame(WriteProfile(profile), bytes)) << name;

    // Anywhere in a stream, and with data of its own for each tag.
    const BVArray<u8> laidOut = WriteProfile(profile, 0, false, true);
    BVBuffer buffer;
    buffer.PutText("something before");
    BVStream::WriteBytes(&buffer, laidOut.GetData(), static_cast<u32>(laidOut.GetCount()));
    buffer.Seek(16, BVStream::kFromStart);
    BVICCProfileBasic again;
    again.Read(&buffer);
    EXPECT_EQ(again.GetSourceName().Find(buffer.GetName() + "\tPos:16"), 0);
    ASSERT_EQ(again.GetTagCount(), profile.GetTagCount());
    for (i32 i = 0; i < profile.GetTagCount(); ++i) {
      EXPECT_TRUE(again.GetTagAt(i)->IsSameData(*profile.GetTagAt(i))) << name << " " << i;
    }
  }
}

// Transforms are kept under these names, and headers do not tell all profiles apart.
TEST(ICCProfileBasic, SourcesAreNamedByTheirData) {
  BVArray<u8> bytes = ReadTestProfile(kTestProfiles[0]);
  const BVString name = ParseProfile(bytes).GetSourceName();
  EXPECT_EQ(ParseProfile(bytes).GetSourceName(), name);
  ++bytes[bytes.GetCount() - 5];
  EXPECT_NE(ParseProfile(bytes).GetSourceName(), name);
}

// Who can calculate a hash backwards gives a profile of his own the number of any other one.
TEST(ICCProfileBasic, NoProfileCanBeMadeToPassForAnother) {
  constexpr u64 kFactor = 0xc6a4a7935bd1e995;  // of std::hash, which takes 8 bytes at a time
  u64 inverse = 1;
  for (int i = 0; i < 6; ++i) inverse *= 2 - kFactor * inverse;
  const auto mix = [](u64 word, u64 factor) {
    word *= factor;
    return (word ^ word >> 47) * factor;
  };
  const auto getWord = [](const BVArray<u8>& bytes, i32 place) {
    u64 word;
    std::memcpy(&word, bytes.GetData() + place, sizeof word);
    return word;
  };
  const auto hash = [](const BVArray<u8>& bytes) {
    const char* const data = reinterpret_cast<const char*>(bytes.GetData());
    return std::hash<std::string_view>()({data, static_cast<size_t>(bytes.GetCount())});
  };
  const BVArray<u8> profile = ReadTestProfile(kTestProfiles[0]);
  BVArray<u8> other = profile;
  const i32 last = profile.GetCount() / 8 * 8 - 8;
  ++other[last - 1];
  u64 difference = 0;
  for (const BVArray<u8>* const bytes : {&profile, &std::as_const(other)}) {
    u64 state = 0xc70f6907 ^ static_cast<u64>(bytes->GetCount()) * kFactor;
    for (i32 i = 0; i < last; i += 8) state = (state ^ mix(getWord(*bytes, i), kFactor)) * kFactor;
    difference ^= state;
  }
  const u64 word = mix(mix(getWord(profile, last), kFactor) ^ difference, inverse);
  std::memcpy(other.GetBuffer() + last, &word, sizeof word);
  ASSERT_EQ(hash(other), hash(profile));
  EXPECT_FALSE(ParseProfile(other).GetSourceName() == ParseProfile(profile).GetSourceName());
}

// A tag as the table of a profile finds it: signature, size and all bytes.
std::string GetEntry(const BVArray<u8>& profile, u32 index) {
  const u8* entry = profile.GetData() + 132 + 12 * index;
  const u32 offset = ReadU32(entry + 4), size = ReadU32(entry + 8);
  if (u64{offset} + size > static_cast<u64>(profile.GetCount())) return "outside";
  return std::string(entry, entry + 4) +
         std::string(profile.GetData() + offset, profile.GetData() + offset + size);
}

// Many programs made these.
TEST(ICCProfileBasic, RewritesInstalledProfiles) {
  i32 checked = 0;
  std::error_code error;
  for (const auto& file :
       std::filesystem::recursive_directory_iterator("/usr/share/color", error)) {
    const BVString extension = BVString(file.path().extension().c_str()).ToLower();
    if (!(extension == ".icc") && !(extension == ".icm")) continue;
    SCOPED_TRACE(file.path());
    BVFile stream(BVFileSpec(file.path().c_str()), BVFile::kRead);
    const BVArray<u8> before = stream.ReadBytes();
    BVICCProfileBasic profile = ParseProfile(before);
    const BVArray<u8> after = WriteProfile(profile);
    EXPECT_EQ(ReadU32(after.GetData()), static_cast<u32>(after.GetCount()));
    EXPECT_EQ(std::memcmp(before.GetData() + 4, after.GetData() + 4, 80), 0);
    ASSERT_EQ(ReadU32(before.GetData() + 128), ReadU32(after.GetData() + 128));
    for (u32 i = 0; i < ReadU32(after.GetData() + 128); ++i) {
      EXPECT_TRUE(GetEntry(before, i) == GetEntry(after, i)) << "tag " << i;
    }
    ++checked;
  }
  if (checked == 0) GTEST_SKIP() << "no profiles are installed";
}

TEST(ICCProfileBasic, ReadsAsDeepAsAsked) {
  const BVArray<u8> bytes = ReadTestProfile("display");
  BVBuffer buffer(bytes.GetData(), static_cast<u32>(bytes.GetCount()));
  BVICCProfileBasic profile;
  profile.Read(&buffer, BVICCProfileBasic::kHeader);
  EXPECT_EQ(profile.GetTagCount(), 0);
  EXPECT_EQ(buffer.Tell(), 128u);
  buffer.Seek(0, BVStream::kFromStart);
  profile.Read(&buffer, BVICCProfileBasic::kTagTable);
  EXPECT_EQ(profile.FindTag(FourCC("lumi"))->GetSize(), 20u);
  EXPECT_ERROR(BVError::MissingICCTagData, WriteProfile(profile));  // not a profile without colours
}

TEST(ICCProfileBasic, RefusesWhatIsNoProfile) {
  const BVArray<u8> good = ReadTestProfile("display");
  const BVArray<u8> files[] = {
      BVArray<u8>(),
      BVArray<u8>(good.GetData(), 127),
      BVArray<u8>(good.GetData(), 128),
      Edit(good, 36, FourCC("acsq")),
      Edit(good, 128, 1001),
      Edit(good, 136, 0xFFFFFFF0),  // the first tag begins behind the end
      Edit(good, 140, 0xFFFFFFFF),  // or is longer than all memory
  };
  for (const BVArray<u8>& bytes : files) EXPECT_ERROR(BVError::FormatErr, ParseProfile(bytes));

  // A thousand tags of a megabyte each, in a file of a megabyte.
  BVArray<u8> bytes = good;
  bytes.SetSize(1 << 20);
  bytes = Edit(bytes, 128, 1000);
  for (i32 i = 0; i < 1000; ++i) {
    WriteU32(bytes.GetBuffer() + 132 + 12 * i, FourCC("aaaa") + static_cast<u32>(i));
    WriteU32(bytes.GetBuffer() + 136 + 12 * i, static_cast<u32>(i));
    WriteU32(bytes.GetBuffer() + 140 + 12 * i, (1 << 20) - 1000);
  }
  EXPECT_ERROR(BVError::FormatErr, ParseProfile(bytes));
}

// Whatever a file says, reading and using it ends, in a result or in an error.
TEST(ICCProfileBasic, SurvivesBrokenFiles) {
  const BVErrorProbe probe;
  i32 refused = 0, read = 0;
  const auto use = [&](const BVArray<u8>& bytes) {
    try {
      BVICCProfileBasic profile = ParseProfile(bytes);
      DumpProfile(profile);
      ++read;
      WriteProfile(profile, BVICCProfileBasic::kVersion4);
    } catch (const BVError&) {
      ++refused;
    }
  };
  for (const char* name : kTestProfiles) {
    const BVArray<u8> good = ReadTestProfile(name);
    for (i32 size = 0; size < good.GetCount(); size += 4) use(BVArray<u8>(good.GetData(), size));
    for (i32 position = 128; position + 4 <= good.GetCount(); position += 4) {
      for (const u32 value : {0u, 1u, 0x7FFFFFEDu, 0x80000000u, 0xFFFFFFFFu}) {
        use(Edit(good, position, value));
      }
    }
  }
  EXPECT_GT(refused, 0);
  EXPECT_GT(read, 0);
}

TEST(ICCProfileBasic, KeepsOneTagOfASignature) {
  // A table that names a signature twice: the later one counts.
  BVICCProfileBasic profile = ParseProfile(Edit(ReadTestProfile("display"), 132, FourCC("cprt")));
  EXPECT_EQ(profile.GetTagCount(), 11);
  EXPECT_EQ(profile.GetText(FourCC("cprt")), "nobody\nat all");

  profile.AddTag(nullptr);
  profile.AddTag(BVNew<BVICCTextTag>(FourCC("cprt")));
  EXPECT_EQ(profile.GetTagCount(), 11);
  EXPECT_EQ(profile.GetTagAt(10)->GetSignature(), FourCC("cprt"));
  EXPECT_ERROR(BVError::IndexError, profile.GetTagAt(11));

  profile.RemoveTags({FourCC("cprt"), FourCC("wtpt"), FourCC("none")}, false);
  EXPECT_EQ(profile.GetTagCount(), 2);
  profile.RemoveTags({FourCC("cprt")}, true);
  EXPECT_EQ(profile.GetTagAt(0)->GetSignature(), FourCC("wtpt"));
}

// Tags that were read from shared data, or moved, must come out whole however the profile changed.
TEST(ICCProfileBasic, ChangedProfilesAreWrittenWhole) {
  BVICCProfileBasic profile = ParseProfile(ReadTestProfile("display"));
  BVICCProfileBasic copy = profile;
  profile.RemoveTag(FourCC("desc"));
  profile.FindTag(FourCC("gTRC"))->SetData(BVArray<u8>(4));  // shared its data with 'rTRC'
  const BVString longText("a text that is longer than the one before");
  profile.SetText(FourCC("cprt"), longText);
  const BVICCProfileBasic again = ParseProfile(WriteProfile(profile));
  ASSERT_EQ(again.GetTagCount(), profile.GetTagCount());
  for (i32 i = 0; i < again.GetTagCount(); ++i) {
    EXPECT_TRUE(again.GetTagAt(i)->IsSameData(*profile.GetTagAt(i))) << i;
  }
  // The copy shares the changed tags, and still has the one that was removed.
  const BVICCProfileBasic copyAgain = ParseProfile(WriteProfile(copy));
  EXPECT_EQ(copyAgain.GetText(FourCC("cprt")), longText);
  EXPECT_EQ(copyAgain.GetText(FourCC("desc")), "Écran 😀");
  EXPECT_TRUE(IsSame(GetTagBytes(copyAgain, FourCC("gTRC")), BVArray<u8>(4)));
}

// Copies share their tags, and each may be written while others are used.
TEST(ICCProfileBasic, ThreadsShareTags) {
  const BVICCProfileBasic profile = ParseProfile(ReadTestProfile("printer"));
  const BVString text = DumpProfile(profile);
  BVICCProfileBasic copy = profile;
  const BVArray<u8> packed = WriteProfile(copy), laidOut = WriteProfile(copy, 0, false, true);
  std::atomic<i32> wrong = 0;
  std::vector<std::thread> threads;
  for (i32 i = 0; i < 3; ++i) {
    threads.emplace_back([&, i, own = profile]() mutable {
      for (i32 round = 0; round < 20; ++round) {
        if (i == 0) wrong += !(DumpProfile(own) == text);
        if (i == 1) wrong += !IsSame(WriteProfile(own), packed);
        if (i == 2) wrong += !IsSame(WriteProfile(own, 0, false, true), laidOut);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(ICCProfileBasic, EmptyProfile) {
  BVICCProfileBasic profile;
  const BVArray<u8> bytes = WriteProfile(profile);
  ASSERT_EQ(bytes.GetCount(), 132);
  EXPECT_EQ(ReadU32(bytes.GetData()), 132u);
  EXPECT_GT(profile.GetHeader().date[0], 2000);
}

TEST(ICCProfileBasic, SortsTheBestKnownTagsFirst) {
  BVICCProfileBasic profile;
  for (const u32 signature : {FourCC("zzz1"), FourCC("zzz2"), FourCC("desc")}) {
    profile.AddTag(BVNew<BVICCTag>(signature));
  }
  EXPECT_ERROR(BVError::UndefProc, WriteProfile(profile, 0, true, false));
  WriteProfile(profile, 0, true, true);
  const u32 expected[] = {FourCC("desc"), FourCC("zzz2"), FourCC("zzz1")};
  for (i32 i = 0; i < 3; ++i) EXPECT_EQ(profile.GetTagAt(i)->GetSignature(), expected[i]) << i;
}

TEST(ICCProfileBasic, VersionsKeepTheTexts) {
  BVICCProfileBasic profile = ParseProfile(ReadTestProfile("display"));
  struct {
    u32 flags, version, desc, cprt;
  } const steps[] = {
      {0, 0x02400000, FourCC("desc"), FourCC("text")},
      {BVICCProfileBasic::kVersion4, 0x04200000, FourCC("mluc"), FourCC("mluc")},
      {1, 0x04200000, FourCC("mluc"), FourCC("mluc")},
      {6, 0x02400000, FourCC("desc"), FourCC("text")},
  };
  for (const auto& [flags, version, desc, cprt] : steps) {
    profile = ParseProfile(WriteProfile(profile, flags));
    EXPECT_EQ(profile.GetHeader().version, version);
    EXPECT_EQ(profile.FindTag(FourCC("desc"))->GetTypeSignature(), desc);
    EXPECT_EQ(profile.FindTag(FourCC("cprt"))->GetTypeSignature(), cprt);
    EXPECT_EQ(profile.GetText(FourCC("desc")), "Écran 😀");
    EXPECT_EQ(profile.GetText(FourCC("cprt")), "nobody\nat all");
  }
}

TEST(ICCProfileBasic, CopyrightsOfVersion2AreASCII) {
  BVICCProfileBasic profile;
  const BVPtr<BVICCTag> tag = BVNew<BVICCMLUCTag>(FourCC("cprt"));
  tag->SetText("© Größe");
  profile.AddTag(tag);
  profile.UpdateDescriptionTags(BVICCProfileBasic::kVersion2);
  EXPECT_EQ(profile.GetText(FourCC("cprt")), "(c) Grose");
}

TEST(ICCProfileBasic, HeaderAsText) {
  const BVICCProfileBasic profile = ParseProfile(ReadTestProfile("display"));
  BVBuffer buffer;
  BVXStream text(&buffer);
  profile.DumpHeader(text);
  BVICCProfileBasic other;
  other.SetHeaderFromText(buffer.GetString());
  BVICCHeader expected = profile.GetHeader();
  expected.size = 0;
  EXPECT_EQ(std::memcmp(&other.GetHeader(), &expected, sizeof expected), 0);

  // What is missing or incomplete changes nothing.
  other.SetHeaderFromText("Attributes:\t00000007\nModel:\tx\nFlags:\t\nCMM:\tabcd");
  EXPECT_EQ(std::memcmp(&other.GetHeader(), &expected, sizeof expected), 0);
}

class ICCProfileFile : public TestFolder {};

TEST_F(ICCProfileFile, CarriesItsID) {
  const BVFileSpec file((folder + "a.icc").c_str());
  BVICCProfileBasic profile = ParseProfile(ReadTestProfile("version4"));
  profile.GetHeader().flags = 3;
  profile.SetRenderingIntent(12);  // a kind of absolute colorimetric
  profile.WriteFile(file);
  const std::string text = Text("a.icc");
  EXPECT_EQ(text[67], 3);

  std::string counted = text;
  for (const auto& [position, size] : {std::pair(44, 4), {64, 4}, {84, 16}}) {
    counted.replace(static_cast<u32>(position), static_cast<u32>(size),
                    std::string(static_cast<u32>(size), '\0'));
  }
  MD5Context context;
  u8 expected[16], id[16], digest[16];
  MD5Init(context);
  MD5Update(context, counted.data(), counted.size());
  MD5Final(expected, context);
  EXPECT_EQ(text.substr(84, 16), std::string(reinterpret_cast<char*>(expected), 16));

  ComputeICCFileDigests(file, id, digest);
  EXPECT_EQ(std::memcmp(id, expected, 16), 0);
  EXPECT_NE(std::memcmp(digest, expected, 16), 0);
  Put("a.icc", counted);
  WriteICCProfileID(file);
  EXPECT_EQ(Text("a.icc").substr(84, 16), text.substr(84, 16));
}

TEST_F(ICCProfileFile, FailureKeepsTheOldFile) {
  const BVFileSpec file(Put("a.icc", "precious").c_str());
  BVICCProfileBasic profile;
  EXPECT_ERROR(BVError::UndefProc, profile.WriteFile(file, 0, true, false));
  EXPECT_EQ(Text("a.icc"), "precious");
}

}  // namespace
