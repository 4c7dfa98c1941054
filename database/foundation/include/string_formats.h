// Encodings of bytes as printable text: hexadecimal, Base 64 and others.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <stdexcept>
#include <string>
#include <string_view>

namespace krv {

struct EStringFormat : std::runtime_error {
  using runtime_error::runtime_error;
};

// The numbers by which formats are known. Programs may register others.
enum : int32_t {
  kFormatCopy = 1,  // bytes as they are
  kFormatHex = 16,
  kFormatHexLowercase = 1016,
  kFormatMime64 = 4196,
  kFormatUU = 21845,
  kFormatXX = 22616,
};

class TStringFormat {
 public:
  virtual ~TStringFormat() = default;
  virtual int32_t FormatId() const = 0;
  virtual std::string_view DisplayName() const = 0;
  // All characters that texts in this format may hold; the coding digits come first.
  virtual std::string_view Alphabet() const = 0;
  virtual bool IsValidText(std::string_view text) const = 0;
  virtual std::string TextToBytes(std::string_view text) const = 0;
  virtual std::string BytesToText(std::string_view bytes) const = 0;
};

// Adds formats. One with the number of an existing format replaces it. The formats must outlive all
// calls below; null pointers are skipped.
void RegisterStringFormats(std::initializer_list<const TStringFormat*> formats);

// -1 means MIME Base 64. Null when there is no such format.
const TStringFormat* FindStringFormat(int32_t formatId);

// No input, or format 0, gives nothing. Both throw EStringFormat for an unknown format and for text
// that isn't in the format.
std::string EncodeToFormat(std::string_view bytes, int32_t formatId);
std::string DecodeFromFormat(std::string_view text, int32_t formatId);

}  // namespace krv
