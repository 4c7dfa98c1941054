#include "system_converter.h"

namespace kerjet {

SystemConverter::SystemConverter(const char* from, const char* to)
    : converter_(from && to ? iconv_open(to, from) : kNotOpen) {}

SystemConverter::~SystemConverter() {
  if (converter_ != kNotOpen) iconv_close(converter_);
}

size_t SystemConverter::Convert(CodeBytes character, std::span<uint8_t> output) const {
  constexpr size_t kFailed = -1;
  if (converter_ == kNotOpen) return 0;
  char* from = const_cast<char*>(reinterpret_cast<const char*>(character.data()));
  char* to = reinterpret_cast<char*>(output.data());
  size_t inputLeft = character.size();
  size_t outputLeft = output.size();
  // Some character sets hold a letter back, as an accent may follow. The second call releases it.
  const bool isWhole = iconv(converter_, &from, &inputLeft, &to, &outputLeft) != kFailed &&
                       iconv(converter_, nullptr, nullptr, &to, &outputLeft) != kFailed;
  if (!isWhole) iconv(converter_, nullptr, nullptr, nullptr, nullptr);
  return isWhole ? output.size() - outputLeft : 0;
}

}  // namespace kerjet
