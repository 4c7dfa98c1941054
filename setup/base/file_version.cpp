/*
 * Finds the version of a file, trying three sources in turn: the version resource of an
 * executable, a tagged record among the file's bytes, and, where the caller allows it, the time of
 * the last change. GetVersion does this search and keeps a record or time stamp in record_, so
 * HasVersion and GetDate call it before they look at the result. Failures are raised as file
 * errors that carry the path. The functions at the end write a version as text.
 */
#include "file_version.h"

#include <unistd.h>

#include <cerrno>
#include <sstream>

#include "named_file.h"
#include "option_parser.h"
#include "paths.h"
#include "texts.h"

namespace dorwin {
namespace {

using namespace message;

CBsrFile OpenForReading(const std::string& path) {
  CBsrFile file(path);
  file.Open(FileAccess::Read);
  return file;
}

// Reads in windows that overlap by more than a record. For one pass over a large file that is
// faster than faulting in the pages of its mapping.
std::optional<VersionRecord> SearchFile(const std::string& path, std::string_view tag) {
  // The second window starts at 131072 - 512 = 130560. A record that begins in the last byte of
  // the first window thus lies whole in the second, at offset 511.
  constexpr size_t kWindow = 1 << 17, kOverlap = 512;
  const CBsrFile file = OpenForReading(path);
  std::string window(kWindow, '\0');
  for (off_t start = 0;;) {
    const ssize_t count = pread(file.Handle().Get(), window.data(), kWindow, start);
    if (count < 0) RaiseFileError(path, kCannotRead, SystemErrorOf(errno));
    const std::string_view bytes(window.data(), static_cast<size_t>(count));
    const auto record = FindVersionRecord(platform::LittleEndianView(bytes), tag);
    // Once a file has been read to its end, the next window holds just the 512 bytes of overlap,
    // which were searched before. Stopping there also keeps the step below above zero.
    if (record || bytes.size() <= kOverlap) return record;
    start += static_cast<off_t>(bytes.size() - kOverlap);
  }
}

uint16_t Word(auto number) { return static_cast<uint16_t>(number); }

}  // namespace

// Both ends belong to the range, and build and level don't count: a high end of 3.10 includes
// 3.10.2.500. The pair compares numbers, so 3.9 is below 3.10.
bool VersionRange::InRange(Version version) const {
  const auto key = [](Version v) { return std::pair(v.majorNumber, v.minorNumber); };
  return key(low) <= key(version) && key(version) <= key(high);
}

// Members are initialised in the order of their declaration, so file_ must be declared before
// resource_, which is read from its view. The error is checked afterwards to catch a failure
// during that reading too.
CBsrFileVersion::CBsrFileVersion(const std::string& path, TimeStamp timeStamp, std::string tags)
    : path_(path),
      timeStamp_(timeStamp),
      tags_(std::move(tags)),
      file_(OpenForReading(path).Handle()),
      resource_(PeResources(file_.View()).Version()) {
  if (Failed(file_.Error())) RaiseFileError(path_, kCannotRead, file_.Error());
}

Version CBsrFileVersion::GetVersion() {
  // A block size of 0 means that the resource has no fixed block, and the search goes on with the
  // record. Another unexpected size is an error.
  if (resource_ && resource_->fixedBlockSize != 0) {
    if (resource_->fixedBlockSize != VersionResource::kFixedBlockSize)
      RaiseFileError(path_, kFileCorrupt, SystemError::None);
    const uint32_t high = resource_->high, low = resource_->low;
    // Each half holds two numbers, the first in its upper 16 bits: a high of 0x0003000A gives
    // 3.10.
    return {Word(high >> 16), Word(high), Word(low >> 16), Word(low)};
  }
  if (!record_) record_ = FindRecord();
  if (!record_) {
    if (timeStamp_ == TimeStamp::Refused) RaiseFileError(path_, kFileCorrupt, SystemError::None);
    record_ = FromTimeStamp();
    isFromTimeStamp_ = true;
  }
  return record_->version;
}

// Where time stamps are refused, a file without a version makes this throw instead of returning
// false.
bool CBsrFileVersion::HasVersion() {
  GetVersion();
  return !isFromTimeStamp_;
}

std::optional<Date> CBsrFileVersion::GetDate() {
  GetVersion();
  // A version from the resource leaves record_ empty, so there is no date then.
  return record_ ? std::optional(record_->date) : std::nullopt;
}

std::optional<VersionRecord> CBsrFileVersion::FindRecord() const {
  std::istringstream tags(tags_);
  // The tags are separated by tabs and stand in order of preference: the whole file is searched
  // for the first one before the second gets its turn.
  for (std::string tag; std::getline(tags, tag, '\t');)
    if (const auto record = SearchFile(path_, tag)) return record;
  return std::nullopt;
}

// The local time serves as the version and the day as its date: a file written at 03:10 has
// version 3.10.
VersionRecord CBsrFileVersion::FromTimeStamp() const {
  const time_t written = CBsrFile(path_).GetAttributes().written.tv_sec;
  tm local = {};
  localtime_r(&written, &local);
  return {{Word(local.tm_hour), Word(local.tm_min)},
          {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday}};
}

std::string CBsrFileVersion::GetStringValue(const std::string& name,
                                            const std::string& block) const {
  if (resource_) {
    const auto found = resource_->texts.find(block + '\\' + name);
    if (found != resource_->texts.end()) return found->second;
  }
  RaiseUnreadable();
}

VersionRange CBsrFileVersion::GetLanguageVersion() {
  if (!GetExecutableKind().isPe) {
    // Other files don't state a lowest version, so the range starts at their own major number:
    // 3.10 gives 3.0 to 3.10.
    const Version own = GetVersion();
    return {{own.majorNumber}, own};
  }
  CBsrOptionParser parser(GetStringValue("DuvoLangVersion"));
  Version low;
  // The numbers are limited to hours and minutes, as in a version that comes from a time stamp.
  const bool parsed = Succeeds([&] {
    low.majorNumber = Word(parser.ReadDecimal(0, 23));
    parser.ExpectChar('.');
    low.minorNumber = Word(parser.ReadDecimal(0, 59));
  });
  if (!parsed) RaiseUnreadable();
  return {low, GetVersion()};
}

// The try block encloses the whole body, so damage that is found while the headers are read
// becomes a file error with the path.
CBsrExeFile CBsrFileVersion::GetExecutableKind() const try {
  return CBsrExeFile::Read(file_.View());
} catch (const platform::DamagedData&) {
  RaiseUnreadable();
}

void CBsrFileVersion::RaiseUnreadable() const {
  RaiseFileError(path_, kCannotRead, SystemError::InvalidData);
}

// The minor number gets at least two digits: 3 and 1 give "3.01", 3 and 10 give "3.10".
std::string FormatMajorAndMinor(Version version) {
  return std::to_string(version.majorNumber) + (version.minorNumber < 10 ? ".0" : ".") +
         std::to_string(version.minorNumber);
}

std::string FormatVersion(Version version, bool programStyle) {
  constexpr int kFirstRelease = 400, kLastRelease = 500;
  const auto [majorNumber, minorNumber, build, level] = version;
  if (!programStyle)
    return FormatText("%u.%u.%u.%u", {std::to_string(majorNumber), std::to_string(minorNumber),
                                      std::to_string(build), std::to_string(level)});
  std::string text = FormatMajorAndMinor(version);
  // Levels above 500 become a letter: 501 is "a", 502 is "b", and from 526 on it stays "z". The
  // plus sign makes 'z' an int, as std::min needs two equal types.
  if (level > kLastRelease)
    text += static_cast<char>(std::min('a' + level - kLastRelease - 1, +'z'));
  // The hundreds choose the word and the rest is the number: 250 gives the third word and level
  // 50. Levels from 400 to 500 add nothing to the text.
  if (level < kFirstRelease)
    text += GetText(kFirstMaturityWord + level / 100) + " (" + GetText(kLevelWord) + ' ' +
            std::to_string(level % 100) + ')';
  return text;
}

}  // namespace dorwin
