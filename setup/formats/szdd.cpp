//   offset  size  content
//        0     8  signature
//        8     1  method, "A"
//        9     1  last character of the file's name, not used
//       10     4  expanded size
//       14        groups of a flag byte and eight items, lowest bit first. A set bit is one literal
//                 byte. A clear bit is two bytes: 12 bits of position in the window (the high four
//                 in the second byte's upper half) and 4 bits of length, less 3.
//
// The window is a ring of 4096 bytes, blanks at first, whose writing begins 16 before its end. Here
// it is the 4096 bytes in front of the output position, so a position becomes a distance.

#include "szdd.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace dorwin {

bool ExpandSzdd(platform::LittleEndianView file,
                const std::function<bool(std::string_view)>& write) try {
  constexpr size_t kWindow = 4096, kFirstPosition = kWindow - 16, kBlock = 1 << 18;
  constexpr size_t kShortest = 3, kLongest = 18, kGroup = 8;
  if (file.U8(8) != 'A') return false;
  const size_t size = file.U32(10);
  std::string buffer(kWindow + kBlock + kLongest, ' ');
  char* const block = buffer.data() + kWindow;

  size_t in = 14;
  unsigned flags = 1;  // the bits still to use, below a marker bit
  for (size_t done = 0; done < size;) {
    size_t filled = 0;
    for (const size_t wanted = std::min(kBlock, size - done); filled < wanted; flags >>= 1) {
      if (flags == 1) {
        // Data that doesn't compress is group after group of literals.
        for (; wanted - filled > kGroup && file.U8(in) == 0xFF; in += 1 + kGroup, filled += kGroup)
          std::memcpy(block + filled, file.Slice(in + 1, kGroup).Text().data(), kGroup);
        flags = 0x100 | file.U8(in++);
      }
      if (flags & 1) {
        block[filled++] = static_cast<char>(file.U8(in++));
        continue;
      }
      const size_t low = file.U8(in), high = file.U8(in + 1);
      in += 2;
      const size_t position = low | (high & 0xF0) << 4, length = (high & 0x0F) + kShortest;
      const size_t distance = (kFirstPosition + done + filled - position - 1) % kWindow + 1;
      char* const to = block + filled;
      const char* const from = to - distance;
      if (distance >= kLongest)
        std::memcpy(to, from, kLongest);
      else
        for (size_t i = 0; i < length; ++i) to[i] = from[i];
      filled += length;
    }
    if (!write({block, std::min(filled, size - done)})) return false;
    std::memmove(buffer.data(), buffer.data() + filled, kWindow);
    done += filled;
  }
  return true;
} catch (const platform::DamagedData&) {
  return false;
}

}  // namespace dorwin
