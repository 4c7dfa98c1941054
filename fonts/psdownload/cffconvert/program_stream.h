// The text of a font program while it is written, with its layers: eexec encryption, charstring
// encryption, and hexadecimal in place of binary data.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "charstring_code.h"
#include "postscript_text.h"
#include "type1_cipher.h"

namespace kerjet {

class ProgramStream {
 public:
  ProgramStream(bool hex, int lenIV) : hex_(hex), lenIV_(lenIV) {}

  String Take() { return std::move(text_); }
  int LenIV() const { return lenIV_; }
  // Whether binary data appears to the interpreter as hexadecimal digits.
  bool BinaryIsHex() const { return hex_ && !eexec_; }

  // A text alone is written as it is; with arguments it is a format of FormatText.
  void CffOutText(std::string_view text) { CffOutEexec(BytesOf(text)); }
  template <typename... Arguments>
  void CffOutText(std::string_view format, const Arguments&... arguments) {
    scratch_.clear();
    FormatTextArgs(scratch_, format, {FormatArgument(arguments)...});
    CffOutText(scratch_);
  }
  template <typename... Arguments>
  void CffOutLine(std::string_view format, const Arguments&... arguments) {
    CffOutText(format, arguments...);
    CffOutText(kLineEnd);
  }

  void CffOutBytes(std::span<const uint8_t> binary);
  size_t CharstringSize(size_t plainSize) const { return plainSize + std::max(lenIV_, 0); }
  void AppendEncrypted(Bytes& out, std::span<const uint8_t> charstring) const;
  void CffOutCharstring(std::span<const uint8_t> charstring);

  // Writes "currentfile eexec " and encrypts what follows.
  void CffBeginEexec();
  // Encrypts what follows, as hexadecimal digits, for a string that is given to eexec.
  void BeginEexecString();
  void CffEndEexec() { eexec_.reset(); }

 private:
  void CffOutEexec(std::span<const uint8_t> plain);
  void CffOutHex(uint8_t byte);
  void StartCipher(bool hex, size_t column);

  const bool hex_;
  const int lenIV_;
  String text_;
  std::optional<Type1Cipher> eexec_;
  bool eexecHex_ = false;
  size_t column_ = 0;
  String scratch_;
  Bytes charstring_;
};

}  // namespace kerjet
