// The name of a file or folder: a path with "/", plus the four-character type and creator codes
// that go with its kind. Values like any text; nothing is opened by naming it. The process-wide
// settings of special folders may be changed and read on any thread.
#pragma once

#include "base/core/Date.h"

class BVStream;

class BVFileSpec {
 public:
  using BVRelocatable = BVFileSpec;

  // The kinds of files, as the table in FileSpec.cpp lists them with their extensions.
  enum Kind : u32 {
    kUnknown = 0,
    kText = 1,  // measurement data included
    kProfile = 2,
    kPhotoshop = 3,
    kSwatches = 4,
    kSwatchExchange = 5,
    kPICT = 6,
    kJPEG = 7,
    kTIFF = 8,
    kPNG = 9,
    kTarga = 10,
    kScitexCT = 11,
    kGIF = 12,
    kPDF = 13,
    kBinary = 14,
    kApplication = 15,
    kHTML = 16,
    kFontMetrics = 17,
    kPPM = 18,
    kLink = 19,
    kDynamicLibrary = 20,
    kJPEG2000 = 21,
    kCSC = 22,
    kScript = 23,
    kCSV = 24,
    kCCF = 25,
    kXML = 26,
    kPSN = 27,
    kMMD = 28,
    kCxF = 29,
    kIcon = 30,
    kGzip = 31,
    kDataBase = 32,
    kTrueType = 33,
    kTTX = 34,
    kOpenType = 35,
    kCurves = 36,
  };

  // Folders that a host may move with SetSpecialFolderPath. Those marked (company) get a folder of
  // the company's name inside, once one is set; all are made when they are missing.
  enum Folder : u32 {
    kNoFolder = 0,
    kProfileFolder = 1,       // the user's colour profiles, as 2 and 3
    kDataFolder = 5,          // the user's application data (company)
    kDocumentsFolder = 6,     // the user's documents
    kTemporaryFolder = 7,     // for the eyes of this user only (company)
    kSettingsFolder = 9,      // as 5 (company)
    kSharedFolder = 10,       // caches that all hosts share (company)
    kPlainDataFolder = 11,    // as 5, without the company; also 19
    kResourcesFolder = 13,    // beside the host's executable
    kApplicationFolder = 14,  // resources of the host, else its executable's; also 15 and 16
    kMakerFolder = 18,        // of this library, in the application data
    kCurrentFolder = 20,
    kFolderCount = 24
  };

  BVFileSpec() = default;
  // The path counts from the special folder, when one is given.
  explicit BVFileSpec(const BVString& path, u32 specialFolder = kNoFolder);
  explicit BVFileSpec(const char* path) : BVFileSpec(BVString(path)) {}
  // The name of a temporary file that nobody else has or can guess; the file itself is not made.
  static BVFileSpec MakeTemporary(const BVString& prefix, u32 kind);
  BVFileSpec(const BVFileSpec&) = default;
  BVFileSpec(BVFileSpec&&) noexcept = default;
  BVFileSpec& operator=(const BVFileSpec&) = default;
  BVFileSpec& operator=(BVFileSpec&&) noexcept = default;
  virtual ~BVFileSpec();

  // The same path, byte by byte, and the same draft.
  bool IsEqual(const BVFileSpec& other) const {
    return path_ == other.path_ && draft_ == other.draft_;
  }
  bool IsNotEqual(const BVFileSpec& other) const { return !IsEqual(other); }
  friend bool operator==(const BVFileSpec& a, const BVFileSpec& b) { return a.IsEqual(b); }

  const BVString& GetPath() const { return path_; }
  // As the operating system takes it: where the bytes are.
  BVString GetSystemPath() const;
  BVString GetName() const;  // behind the last "/"
  bool HasName() const;
  BVString GetFolder() const;     // up to the last "/" and with it
  BVString GetExtension() const;  // without the dot
  BVString GetBaseName() const;   // the name without its extension, if that belongs to a known kind
  static bool IsAbsolutePath(const BVString& path);

  // Folds double slashes, and takes "\" for "/" in paths of Windows: those with a drive, or without
  // any "/". The codes follow the extension, if there is one.
  void SetPath(const BVString& path);
  void SetPath(const BVString& folder, const BVString& name);  // an absolute name stands alone
  void SetName(const BVString& name);
  void SetFolder(const BVString& folder);
  void SetBaseName(const BVString& baseName);  // keeps the extension
  void SetExtension(const BVString& extension);

  // A file that is not complete yet keeps the name that people know, and may change it, while its
  // bytes wait elsewhere. What a draft is, platform::NewDraft tells; an empty one ends that.
  // Another path or folder ends it, too.
  const BVString& GetDraft() const { return draft_; }
  void SetDraft(const BVString& draft) { draft_ = draft; }

  u32 GetType() const { return type_; }
  u32 GetCreator() const { return creator_; }
  void SetType(u32 type) { type_ = type; }
  void SetCreator(u32 creator) { creator_ = creator; }
  u32 GetFileKind() const;  // by the type code alone
  // Sets the codes and the extension of a kind; 0 sets the codes by the extension.
  void SetFileKind(u32 kind);
  void SetDefaultCreator();
  void SetExtensionFromType();
  u32 DetectFileKind() const;  // by the type code, else by the first bytes of the file
  // By the first bytes of the stream, which is left where it was. Never raises; 0 when unknown.
  static u32 SniffFileKind(BVStream* stream);
  static BVString GetExtensionOfKind(u32 kind);

  // Moves the file name into a special folder. Error 3 for a folder that there is not.
  void SetSpecialFolder(u32 folder);
  static void SetSpecialFolderPath(u32 folder, const BVString& path);  // an empty path undoes it
  static BVString GetSpecialFolderPath(u32 folder);
  static void SetCompanyFolderName(const BVString& name);
  static BVString GetCompanyFolderName();

  // Any text as a file name: without blanks around it, and "_" for what separates paths or means
  // something to a shell.
  static BVString MakeFileName(const BVString& text);
  static BVString ToSlashes(const BVString& path);
  static BVString ToBackslashes(const BVString& path);

 private:
  BVString path_, draft_;
  u32 type_ = 0;
  u32 creator_ = 0;
};

// A file or folder as a folder walk finds it.
class BVFileInfo : public BVFileSpec {
 public:
  using BVRelocatable = BVFileInfo;

  BVFileInfo() = default;
  explicit BVFileInfo(const BVFileSpec& spec) : BVFileSpec(spec) {}
  explicit BVFileInfo(const BVString& path) : BVFileSpec(path) {}

  // All fields are 0 while the date is not known.
  const BVDate& GetCreationDate() const { return creationDate_; }
  void SetCreationDate(const BVDate& date) { creationDate_ = date; }
  const BVDate& GetModificationDate() const { return modificationDate_; }
  void SetModificationDate(const BVDate& date) { modificationDate_ = date; }
  bool IsFile() const { return isFile_; }  // else it is a folder
  void SetIsFile(bool isFile) { isFile_ = isFile; }
  u64 GetSize() const { return size_; }
  void SetSize(u64 size) { size_ = size; }
  // Changes whenever the file is written or replaced, also within a second; 0 when not known.
  u64 GetState() const { return state_; }
  void SetState(u64 state) { state_ = state; }
  const BVString& GetDescription() const { return description_; }
  void SetDescription(const BVString& description) { description_ = description; }

 private:
  BVDate creationDate_, modificationDate_;
  bool isFile_ = true;
  u64 size_ = 0;
  u64 state_ = 0;
  BVString description_;
};

extern template class BVArray<BVFileSpec>;
extern template class BVArray<BVFileInfo>;
