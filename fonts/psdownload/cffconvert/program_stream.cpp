/*
 * Builds the output text in layers. Text and binary data both end in CffOutEexec, which encrypts
 * them while a cipher is set and passes them through otherwise. Charstrings first get their own
 * encryption in a scratch buffer and then go out as binary data.
 */
#include "program_stream.h"

namespace kerjet {
namespace {

constexpr size_t kLineWidth = 64;
constexpr std::string_view kEexecLeadBytes = "mpza";
constexpr uint8_t kCharstringLeadByte = 'x';

}  // namespace

inline void ProgramStream::CffOutHex(uint8_t byte) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  text_ += kDigits[byte >> 4];
  text_ += kDigits[byte & 15];
  // A line is full after 32 bytes, which are 64 digits.
  if ((column_ += 2) >= kLineWidth) {
    text_ += kLineEnd;
    column_ = 0;
  }
}

void ProgramStream::CffOutEexec(std::span<const uint8_t> plain) {
  if (!eexec_) {
    text_ += platform::ByteView(plain).Text();
  } else if (eexecHex_) {
    for (uint8_t byte : plain) CffOutHex(eexec_->Encrypt(byte));
  } else {
    for (uint8_t byte : plain) text_ += static_cast<char>(eexec_->Encrypt(byte));
  }
}

void ProgramStream::CffOutBytes(std::span<const uint8_t> binary) {
  // Inside eexec the bytes go to the cipher as they are, since that layer writes the digits itself
  // if it needs them.
  if (!BinaryIsHex()) return CffOutEexec(binary);
  column_ = 0;
  for (uint8_t byte : binary) CffOutHex(byte);
}

void ProgramStream::AppendEncrypted(Bytes& out, std::span<const uint8_t> charstring) const {
  const size_t start = out.size();
  // The lead bytes, lenIV of them or none, are encrypted together with the code, so the cipher
  // starts at `start`.
  out.resize(start + CharstringSize(0), kCharstringLeadByte);
  PutBytes(out, charstring);
  if (lenIV_ >= 0)
    Type1Cipher(Type1Cipher::kCharstringKey).EncryptInPlace(std::span(out).subspan(start));
}

void ProgramStream::CffOutCharstring(std::span<const uint8_t> charstring) {
  charstring_.clear();
  AppendEncrypted(charstring_, charstring);
  CffOutBytes(charstring_);
}

void ProgramStream::CffBeginEexec() {
  constexpr std::string_view kStart = "currentfile eexec ";
  CffOutText(kStart);
  // The digits go on in the line of these 18 characters, so the first break comes after 23 bytes.
  StartCipher(hex_, kStart.size());
}

void ProgramStream::BeginEexecString() { StartCipher(true, 0); }

void ProgramStream::StartCipher(bool hex, size_t column) {
  // The cipher must be set before the lead bytes are written, as they are encrypted too.
  eexec_.emplace(Type1Cipher::kEexecKey);
  eexecHex_ = hex;
  column_ = column;
  CffOutText(kEexecLeadBytes);
}

}  // namespace kerjet
