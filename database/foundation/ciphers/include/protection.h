// TProtection, the base of ciphers and hashes: objects that transform bytes in place, alone or in a
// chain.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace krv {

class TKRVStream;

enum class TCodingAction : uint8_t { actEncode, actDecode, actScramble, actDigest, actWipe };

struct EProtection : std::runtime_error {
  using runtime_error::runtime_error;
};

// Called with the bytes done and the bytes to do: at the start, after each piece, and with 0 and 0
// at the end.
using TCodingProgress = void (*)(const class TProtection& sender, int64_t current, int64_t maximal);
extern TCodingProgress CodingProgress;

class TProtection {
 public:
  TProtection() = default;
  TProtection(const TProtection&) = delete;
  TProtection& operator=(const TProtection&) = delete;
  virtual ~TProtection() = default;

  // A second object that is applied together with this one: before it on the way in, after it when
  // decoding. Throws EProtection when the chain would lead back here.
  void SetChain(std::shared_ptr<TProtection> chain);
  const std::shared_ptr<TProtection>& Chain() const { return chain_; }

  // The actions that this object performs itself: all at first. The chain performs its own.
  void SetAction(TCodingAction action, bool performed);

  virtual void BeginProcess(TCodingAction action) = 0;
  virtual void ProcessBlock(std::span<std::byte> buffer, TCodingAction action) = 0;
  virtual void EndProcess(TCodingAction action) = 0;

  void ProcessMemory(std::span<std::byte> buffer, TCodingAction action);

  // Codes `size` bytes from the source's position to the destination's, or in place when there is
  // no destination. A negative size means the whole source.
  void ProcessStream(TKRVStream& source, TKRVStream* dest, int64_t size, TCodingAction action);

  // Codes a file, in place when both names mean the same file or there is no second one. A digest
  // only reads the source.
  void ProcessFile(const std::string& source, const std::string& dest, TCodingAction action);

  // Decoding takes text in the string format `format` (string_formats.h) and gives bytes; every
  // other action takes bytes and gives such text.
  std::string ProcessText(std::string_view source, TCodingAction action, int32_t format);

 protected:
  bool Performs(TCodingAction action) const {
    return actions_ >> static_cast<unsigned>(action) & 1;
  }

 private:
  std::shared_ptr<TProtection> chain_;
  uint8_t actions_ = 0x1F;
};

}  // namespace krv
