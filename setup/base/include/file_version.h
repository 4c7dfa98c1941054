// The version of a file: from its version resource, else from a version record among its bytes,
// else, where that is allowed, from its time stamp. Failures are CBsrException.
#pragma once

#include <optional>
#include <string>

#include "exe_file.h"
#include "mapped_file.h"
#include "pe_resources.h"
#include "product.h"
#include "version_record.h"

namespace dorwin {

// The language modules that fit a file. Only the major and minor numbers count.
struct VersionRange {
  Version low, high;
  bool InRange(Version version) const;
};

class CBsrFileVersion {
 public:
  // With a time stamp allowed, a file written at 03:10 local time has the version 3.10.
  enum class TimeStamp { Refused, Allowed };

  // Opens the file. `tags` are those of the records to look for, separated by tabs.
  CBsrFileVersion(const std::string& path, TimeStamp timeStamp, std::string tags = kVersionTag);

  // A file without a version, or with a damaged one, is the file error "file is corrupt".
  Version GetVersion();
  // Whether the version comes from the file's content, and not from its time stamp.
  bool HasVersion();
  // The date of the version record or time stamp; nothing when the version came from a resource.
  std::optional<Date> GetDate();

  // A text of the version resource; its absence is the error "cannot read from file".
  std::string GetStringValue(const std::string& name,
                             const std::string& block = kEnglishVersionBlock) const;
  // The versions of language modules that fit the file: from its text `DuvoLangVersion` up to its
  // own version. Only PE files have this text; for any other file the range begins at its own major
  // version.
  VersionRange GetLanguageVersion();

  CBsrExeFile GetExecutableKind() const;
  size_t GetSize() const { return file_.View().Size(); }

 private:
  std::optional<VersionRecord> FindRecord() const;
  VersionRecord FromTimeStamp() const;
  [[noreturn]] void RaiseUnreadable() const;

  std::string path_;
  TimeStamp timeStamp_;
  std::string tags_;
  MappedFile file_;
  std::optional<VersionResource> resource_;
  std::optional<VersionRecord> record_;
  bool isFromTimeStamp_ = false;
};

// Program style: "3.10", "3.10b", "3.10Beta (Level 50)". Otherwise all four numbers.
std::string FormatVersion(Version version, bool programStyle);
// "3.10", whatever the level.
std::string FormatMajorAndMinor(Version version);

}  // namespace dorwin
