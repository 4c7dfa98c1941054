// A program is clear text up to "eexec", then an encrypted part, in binary or hexadecimal, with the
// Private dictionary and the charstrings. A PFB file cuts it into segments:
//
//   offset  size  content
//        0     1  0x80
//        1     1  1 text, 2 binary, 3 the end (which has no length)
//        2     4  length, little-endian
//        6     *  the bytes

#include "type1_file.h"

#include <algorithm>

#include "ps_scanner.h"
#include "type1_cipher.h"

namespace kerjet {
namespace {

using platform::ByteView;

constexpr uint8_t kSegmentMark = 0x80;
constexpr size_t kSegmentHeaderSize = 6;
enum SegmentType : uint8_t { kTextSegment = 1, kBinarySegment = 2, kLastSegment = 3 };

// The bytes behind the segment's header, no more than the file holds.
ByteView SegmentBytes(ByteView segment) {
  const size_t length = platform::LittleEndianView(segment.Bytes()).U32(2);
  const ByteView rest = segment.From(kSegmentHeaderSize);
  return rest.Slice(0, std::min(length, rest.Size()));
}

bool IsSound(ByteView segment) {
  return segment.U8(0) == kSegmentMark &&
         (segment.U8(1) == kTextSegment || segment.U8(1) == kBinarySegment) &&
         SegmentBytes(segment).Size() == platform::LittleEndianView(segment.Bytes()).U32(2);
}

}  // namespace

bool IsSegmented(ByteView file) {
  return file.Size() >= kSegmentHeaderSize && file.U8(0) == kSegmentMark;
}

ByteView FirstTextSegment(ByteView file) {
  return IsSegmented(file) && file.U8(1) == kTextSegment ? SegmentBytes(file) : file;
}

String JoinSegments(ByteView file, DamagedSegments damaged) {
  if (!IsSegmented(file)) return String(file.Text());
  String text;
  text.reserve(file.Size());
  while (file.Size() >= kSegmentHeaderSize && file.U8(1) != kLastSegment) {
    if (damaged == DamagedSegments::Refuse && !IsSound(file)) throw platform::DamagedData();
    if (file.U8(0) != kSegmentMark) break;
    const ByteView bytes = SegmentBytes(file);
    text += bytes.Text();
    file = file.From(kSegmentHeaderSize + bytes.Size());
  }
  return text;
}

String DecryptEexec(std::string_view section, bool isHex) {
  String plain = isHex ? DecodeHex(section) : String(section);
  Type1Cipher(Type1Cipher::kEexecKey)
      .DecryptInPlace({reinterpret_cast<uint8_t*>(plain.data()), plain.size()});
  return plain;
}

}  // namespace kerjet
