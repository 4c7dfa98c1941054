// The file is a hash table. Numbers are little-endian.
//
//   header    0  u16  0x6512          8  u16  size of a block
//             2  u16  version, 4     12  u32  offset of the buckets
//             6  u16  not 0          16  u16  their size in bytes     18  u16  their number
//   bucket       u16  offset of its block, divided by 4; 0: empty
//   block        u16  number of entries; the entries; their names, each ended by a zero byte
//   entry        u16  offset of its name in the block, 0 if unused; 10 PANOSE digits
#include "panose_database.h"

#include <algorithm>
#include <utility>

#include "byte_view.h"
#include "engine_file.h"
#include "name_words.h"
#include "shared_folders.h"

namespace kerjet {
namespace {

using platform::LittleEndianView;

constexpr size_t kMaxFileBytes = size_t{1} << 24;
constexpr size_t kHeaderSize = 20, kEntrySize = 12;
constexpr uint16_t kMagic = 0x6512, kVersion = 4;

struct Header {
  explicit Header(LittleEndianView file)
      : blockSize(file.U16(8)), buckets(file.U32(12)), bucketCount(file.U16(18)) {}
  size_t blockSize, buckets, bucketCount;
};

bool HasGoodHeader(LittleEndianView file) {
  if (!file.Has(0, kHeaderSize)) return false;
  const Header header(file);
  return file.U16(0) == kMagic && file.U16(2) == kVersion && file.U16(6) && header.blockSize &&
         header.buckets && header.bucketCount && file.U16(16) == 2 * header.bucketCount &&
         file.Has(header.buckets, 2 * header.bucketCount);
}

uint32_t HashOfName(std::string_view name) {
  uint32_t hash = 0;
  for (char c : name) hash = hash * 131 + static_cast<signed char>(c);
  return hash;
}

}  // namespace

PanoseDatabase::PanoseDatabase(String file) {
  if (HasGoodHeader(LittleEndianView(std::string_view(file)))) file_ = std::move(file);
}

std::optional<PanoseDatabase> PanoseDatabase::OfSharedFolders() {
  const std::optional<String> path = FindInSharedFolders("QuennelPanose.db");
  if (!path) return PanoseDatabase();
  std::optional<String> file = ReadWholeFile(path->c_str(), kMaxFileBytes);
  return file ? std::optional(PanoseDatabase(std::move(*file))) : std::nullopt;
}

std::optional<Panose> PanoseDatabase::LookupPanoseByName(std::string_view name) const try {
  if (file_.empty()) return std::nullopt;
  const LittleEndianView file{std::string_view(file_)};
  const Header header(file);
  const size_t bucket = file.U16(header.buckets + 2 * (HashOfName(name) % header.bucketCount));
  if (!bucket) return std::nullopt;
  const LittleEndianView block = file.Slice(4 * bucket, header.blockSize);
  for (size_t i = 0; i < block.U16(0); ++i) {
    const LittleEndianView entry = block.Slice(2 + i * kEntrySize, kEntrySize);
    if (!entry.U16(0)) continue;
    const std::string_view text = block.From(entry.U16(0)).Text();
    if (text.starts_with(name) && text.find('\0') == name.size()) {
      return CopyPanose(entry.From(2).Bytes().data());
    }
  }
  return std::nullopt;
} catch (const platform::DamagedData&) {
  return std::nullopt;
}

std::optional<Panose> PanoseDatabase::LookupPanoseOfFamily(std::string_view name,
                                                           const FaceStyle& style) const {
  // Documents bring names of any length, but those in the file are of PostScript fonts.
  constexpr size_t kShortestFamily = 3, kLongestFamily = 127;
  const auto isSmall = [](char c) { return c >= 'a' && c <= 'z'; };
  const auto isCapital = [](char c) { return c >= 'A' && c <= 'Z'; };
  const auto lookup = [&](const String& family) {
    auto panose = style.IsBold() ? LookupPanoseByName(family + "-Bold") : std::nullopt;
    if (!panose) panose = LookupPanoseByName(family);
    return panose && style != FaceStyle() ? WithStyle(*panose, style) : panose;
  };
  String family(name);
  std::erase(family, ' ');
  const String whole = family;
  family.resize(std::min(family.size(), kLongestFamily));
  for (char next = whole.c_str()[family.size()]; family.size() >= kShortestFamily;
       family.pop_back()) {
    // A word ends before a capital, as in "FamilyBold"; a name like "SegoeUI" before a hyphen.
    const char follower = std::exchange(next, family.back());
    const bool isWhole = !isSmall(follower) && (isSmall(family.back()) || !isCapital(follower));
    const auto panose = isWhole ? lookup(family) : std::nullopt;
    if (!panose) continue;
    // "RobotoMono" isn't of the design of "Roboto".
    const std::string_view other = FontOfDesignWords(std::string_view(whole).substr(family.size()));
    const auto ofWords = other.empty() ? std::nullopt : lookup(String(other));
    return ofWords ? ofWords : panose;
  }
  return std::nullopt;
}

}  // namespace kerjet
