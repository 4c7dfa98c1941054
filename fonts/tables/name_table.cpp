//   offset  size  content
//        0     2  format
//        2     2  number of entries
//        4     2  offset of the strings
//        6  12 n  platform, encoding, language, name id, length, offset among the strings

#include "name_table.h"

namespace kerjet {

bool NameEntry::IsUtf16() const {
  constexpr uint16_t kPrc = 3, kWansung = 5;
  if (platform == kWindows) return encoding < kPrc || encoding > kWansung;
  return platform == kUnicode;
}

bool NameEntry::IsEnglish() const {
  constexpr uint16_t kPrimaryLanguage = 0x3FF, kWindowsEnglish = 9;
  return platform == kWindows ? (language & kPrimaryLanguage) == kWindowsEnglish : language == 0;
}

Vector<NameEntry> ReadNameTable(platform::ByteView table) {
  constexpr size_t kHeaderSize = 6, kEntrySize = 12;
  Vector<NameEntry> entries;
  if (table.Size() < kHeaderSize) return entries;
  const size_t end = kHeaderSize + table.U16(2) * kEntrySize;
  const size_t strings = table.U16(4);
  for (size_t at = kHeaderSize; at < end && table.Has(at, kEntrySize); at += kEntrySize) {
    const size_t length = table.U16(at + 8);
    const size_t offset = strings + table.U16(at + 10);
    if (length == 0 || !table.Has(offset, length)) continue;
    entries.push_back({table.U16(at), table.U16(at + 2), table.U16(at + 4),
                       NameId{table.U16(at + 6)}, table.Slice(offset, length)});
  }
  return entries;
}

}  // namespace kerjet
