// Profiles for tests, and all that can be asked of one.
#pragma once

#include <regex>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "base/io/XStream.h"
#include "icc/profile/ICCProfileBasic.h"

constexpr const char* kTestProfiles[] = {"display", "printer", "version4", "colors"};

inline std::string GetTestProfile(const char* name) {
  return std::string(TINTORA_SOURCE_DIR "/tests/data/icc/") + name;
}

inline BVArray<u8> ReadTestProfile(const char* name) {
  BVFile file(BVFileSpec((GetTestProfile(name) + ".icc").c_str()), BVFile::kRead);
  return file.ReadBytes();
}

inline BVICCProfileBasic ParseProfile(const BVArray<u8>& bytes) {
  BVBuffer buffer(bytes.GetData(), static_cast<u64>(bytes.GetCount()));
  BVICCProfileBasic profile;
  profile.Read(&buffer);
  return profile;
}

inline BVArray<u8> WriteProfile(BVICCProfileBasic& profile, u32 versionFlags = 0, bool sort = false,
                                bool layout = false) {
  BVBuffer buffer;
  profile.Write(&buffer, versionFlags, sort, layout);
  return buffer.GetBytes();
}

// Everything in the profile as text. What a tag refuses stands in its place as the error's code.
inline BVString DumpProfile(const BVICCProfileBasic& profile) {
  BVBuffer buffer;
  BVXStream text(&buffer);
  profile.DumpHeader(text);
  for (i32 i = 0; i < profile.GetTagCount(); ++i) {
    const BVICCTag* tag = profile.GetTagAt(i);
    text.Printf("\n[%s] %s%s, %u bytes\n", BVString().FromSignature(tag->GetSignature()).CStr(),
                BVString().FromSignature(tag->GetTypeSignature()).CStr(),
                tag->IsCompatible() ? "" : " (not allowed)", tag->GetSize());
    try {
      text.WriteString("(" + tag->GetSummary() + ")\n");
      BVBuffer contents;
      BVXStream stream(&contents);
      tag->Dump(stream);
      // Charts bear the time when they were written.
      text.WriteString(
          std::regex_replace(contents.GetString().CStr(), std::regex("CREATED .*\n"), "").c_str());
    } catch (const BVError& error) {
      text.Printf("error %d", error.GetCode());
    }
    text.WriteString("\n");
  }
  return buffer.GetString();
}
