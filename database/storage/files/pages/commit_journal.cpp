// The journal in the file:
//
//    0  8  "KRVUNDO1"
//    8  8  size of the parts, all together
//   16  4  their CRC32
//   20 36  ID of the system's start in which it was written, as text
//   56     the parts: position in the file (8 bytes), size (4 bytes), content
//
// The last part is the header of the database before the commit. Each journal overwrites the one before. When the power
// fails, the file's header may have reached the disk before the journal that it names. Then the commit counter in the
// last part is an older one.

#include "commit_journal.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "crc32.h"
#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"
#include "system_start.h"

namespace krv {
namespace {

constexpr std::string_view kSignature = "KRVUNDO1";
constexpr size_t kStartIDPlace = 20;
constexpr size_t kHeaderSize = kStartIDPlace + kSystemStartIDSize, kPartHeaderSize = 12;
constexpr size_t kChunkSize = 1 << 20;

// Whether the journal that ends at `end` was written by the commit that follows number `counter`.
bool IsOfCommit(TKRVDatabaseFile& file, int64_t end, int64_t start, int32_t counter) {
  std::array<std::byte, kPartHeaderSize + DatabaseHeader::kSize> part;
  file.ReadBuffer(part, errors::LoadPage, end - std::ssize(part));
  return Load<int64_t>(part, 0) == start && Load<uint32_t>(part, 8) == DatabaseHeader::kSize &&
         Load<int32_t>(part, kPartHeaderSize + DatabaseHeader::kCommitCounterOffset) == counter;
}

}  // namespace

void TKRVCommitJournal::Begin(int64_t place, size_t pageSize) {
  place_ = place;
  pageSize_ = static_cast<int64_t>(pageSize);
  written_ = 0;
  crc_ = 0;
  buffer_.assign(kHeaderSize, std::byte{0});
}

std::span<std::byte> TKRVCommitJournal::AddPart(int64_t position, size_t size) {
  if (buffer_.size() >= kChunkSize) WriteOut();
  // When the file grows over an old journal, kept pages in it must not look like pages of the file. So they never stand
  // where a page begins: an empty part before them shifts their place. Its position is never looked up.
  const int64_t content = place_ + written_ + std::ssize(buffer_) + int64_t{kPartHeaderSize};
  if (size > 0 && (content - position) % pageSize_ == 0) AddPart(place_, 0);
  const size_t at = buffer_.size();
  buffer_.resize(at + kPartHeaderSize + size);
  Store(&buffer_[at], position);
  Store(&buffer_[at + 8], static_cast<uint32_t>(size));
  return std::span(buffer_).subspan(at + kPartHeaderSize);
}

void TKRVCommitJournal::Keep(int64_t position, size_t size) {
  file_.ReadBuffer(AddPart(position, size), errors::LoadPage, position);
}

void TKRVCommitJournal::Keep(int64_t position, std::span<const std::byte> content) {
  std::ranges::copy(content, AddPart(position, content.size()).begin());
}

void TKRVCommitJournal::WriteOut() {
  crc_ = CRC32(crc_, std::span(buffer_).subspan(written_ == 0 ? kHeaderSize : 0));
  file_.WriteBuffer(buffer_, errors::SavePage, place_ + written_);
  written_ += static_cast<int64_t>(buffer_.size());
  buffer_.clear();
}

int64_t TKRVCommitJournal::Finish() {
  std::array<std::byte, kHeaderSize> header = {};
  const auto fillIn = [&](int64_t size, uint32_t crc) {
    std::memcpy(header.data(), kSignature.data(), kSignature.size());
    Store(header, 8, size - static_cast<int64_t>(kHeaderSize));
    Store(header, 16, crc);
    std::memcpy(&header[kStartIDPlace], GetSystemStartID().data(), kSystemStartIDSize);
  };
  if (written_ == 0) {  // as a rule: one write for all
    fillIn(static_cast<int64_t>(buffer_.size()), CRC32(0, std::span(buffer_).subspan(kHeaderSize)));
    std::ranges::copy(header, buffer_.begin());
    file_.WriteBuffer(buffer_, errors::SavePage, place_);
    return static_cast<int64_t>(buffer_.size());
  }
  WriteOut();
  fillIn(written_, crc_);
  file_.WriteBuffer(header, errors::SavePage, place_);
  return written_;
}

bool TKRVCommitJournal::IsAt(TKRVDatabaseFile& file, int64_t place) {
  std::array<std::byte, kSignature.size()> bytes;
  if (place > file.GetSize() - std::ssize(bytes)) return false;
  file.ReadBuffer(bytes, errors::LoadPage, place);
  return std::memcmp(bytes.data(), kSignature.data(), bytes.size()) == 0;
}

std::optional<TKRVCommitJournal::Content> TKRVCommitJournal::Find(TKRVDatabaseFile& file,
                                                                  int64_t start,
                                                                  const DatabaseHeader& database) {
  const int64_t place = database.journal, fileSize = file.GetSize();
  if (place <= 0 || place > fileSize - static_cast<int64_t>(kHeaderSize)) return {};
  int64_t at = place + static_cast<int64_t>(kHeaderSize);
  std::vector<std::byte> header(kHeaderSize), content;
  file.ReadBuffer(header, errors::LoadPage, place);
  const auto size = Load<int64_t>(header, 8);
  if (std::memcmp(header.data(), kSignature.data(), kSignature.size()) != 0 ||
      size < static_cast<int64_t>(kPartHeaderSize + DatabaseHeader::kSize) || size > fileSize - at)
    return {};

  const int64_t end = at + size;
  if (!IsOfCommit(file, end, start, database.commitCounter)) return {};
  uint32_t crc = 0;
  for (int64_t from = at; from < end; from += static_cast<int64_t>(content.size())) {
    content.resize(static_cast<size_t>(std::min<int64_t>(kChunkSize, end - from)));
    file.ReadBuffer(content, errors::LoadPage, from);
    crc = CRC32(crc, content);
  }
  if (crc != Load<uint32_t>(header, 16)) return {};

  Content found;
  found.isFromBeforeRestart =
      std::memcmp(&header[kStartIDPlace], GetSystemStartID().data(), kSystemStartIDSize) != 0;
  std::array<std::byte, kPartHeaderSize> part;
  while (end - at >= static_cast<int64_t>(kPartHeaderSize)) {
    file.ReadBuffer(part, errors::LoadPage, at);
    at += static_cast<int64_t>(kPartHeaderSize);
    const auto position = Load<int64_t>(part, 0);
    const int64_t partSize = Load<uint32_t>(part, 8);
    if (position < 0 || partSize > end - at || position > place - partSize) return {};
    found.parts.push_back({position, partSize, at});
    at += partSize;
  }
  constexpr auto kDatabaseHeaderSize = static_cast<int64_t>(DatabaseHeader::kSize);
  if (found.parts.empty() || found.parts.back().position != start ||
      found.parts.back().size != kDatabaseHeaderSize)
    return {};
  return found;
}

TKRVCommitJournal::Result TKRVCommitJournal::Restore(TKRVDatabaseFile& file, int64_t start,
                                                     DatabaseHeader& database) {
  const auto found = Find(file, start, database);
  if (!found) return Result::NotWhole;
  std::vector<std::byte> content;
  for (const Part& part : found->parts) {
    content.resize(static_cast<size_t>(part.size));
    file.ReadBuffer(content, errors::LoadPage, part.place);
    if (&part != &found->parts.back()) file.WriteBuffer(content, errors::SavePage, part.position);
  }
  database = DatabaseHeader::Read(std::span(content).first<DatabaseHeader::kSize>());
  return found->isFromBeforeRestart ? Result::AfterRestart : Result::Restored;
}

}  // namespace krv
