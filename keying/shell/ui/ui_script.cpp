// Inflates what pack_script.py made of the files in script/:
//
//   4 bytes   the length of the text, least significant byte first
//   the rest  the text as a zlib stream

#include "ui_script.h"

#include <embedded/UiScript.h>
#include <zlib.h>

#include <new>
#include <stdexcept>

namespace kvx {

std::string InflateUiScript() {
  constexpr size_t kLengthBytes = 4;
  const auto* const packed = reinterpret_cast<const Bytef*>(embedded::UiScript.data());
  uLongf length = 0;
  for (size_t i = kLengthBytes; i-- > 0;) length = length << 8 | packed[i];

  std::string text(length, '\0');
  const int status = uncompress(reinterpret_cast<Bytef*>(text.data()), &length,
                                packed + kLengthBytes, embedded::UiScript.size() - kLengthBytes);
  if (status == Z_MEM_ERROR) throw std::bad_alloc();
  if (status != Z_OK) throw std::runtime_error("the script of the editing window is damaged");
  return text;
}

}  // namespace kvx
