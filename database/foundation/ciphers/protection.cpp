/*
 * Links protections into chains, records which actions an object performs itself, and runs memory
 * and text through the virtual process methods. ProcessText converts between text and bytes around
 * ProcessMemory, whose Processing guard calls EndProcess even when ProcessBlock throws.
 */
#include "protection.h"

#include "processing.h"
#include "string_formats.h"

namespace krv {

void TProtection::SetChain(std::shared_ptr<TProtection> chain) {
  for (const TProtection* next = chain.get(); next != nullptr; next = next->chain_.get()) {
    if (next == this) {
      throw EProtection("Circular Protection detected, Protection Object is invalid.");
    }
  }
  chain_ = std::move(chain);
}

void TProtection::SetAction(TCodingAction action, bool performed) {
  const uint8_t bit = 1 << static_cast<unsigned>(action);
  // actScramble has the value 2 and thus the bit 4: switching it off turns 0x1F into 0x1B.
  actions_ = performed ? actions_ | bit : actions_ & ~bit;
}

void TProtection::ProcessMemory(std::span<std::byte> buffer, TCodingAction action) {
  const Processing processing(*this, action);
  ProcessBlock(buffer, action);
}

std::string TProtection::ProcessText(std::string_view source, TCodingAction action,
                                     int32_t format) {
  // Nothing is begun for an empty text, so a hash keeps its earlier digest.
  if (source.empty()) return {};
  const bool decodes = action == TCodingAction::actDecode;
  std::string bytes = decodes ? DecodeFromFormat(source, format) : std::string(source);
  ProcessMemory(std::as_writable_bytes(std::span(bytes)), action);
  return decodes ? bytes : EncodeToFormat(bytes, format);
}

}  // namespace krv
