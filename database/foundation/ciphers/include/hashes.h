// Hashes that turn passwords into keys.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

#include "protection.h"

namespace krv {

// Call Reset, any number of Updates, then Final: Digest holds the result until the next Reset or
// Update. The destructor overwrites it.
class THash : public TProtection {
 public:
  virtual void Reset() = 0;
  virtual void Update(std::span<const std::byte> data) = 0;
  virtual void Final() = 0;
  virtual std::span<std::byte> Digest() = 0;

  void BeginProcess(TCodingAction action) override;
  void ProcessBlock(std::span<std::byte> buffer, TCodingAction action) override;
  void EndProcess(TCodingAction action) override;
};

struct THashClass {
  std::string_view Name;
  std::unique_ptr<THash> (*Create)();
};

extern const THashClass THash_MD4, THash_RipeMD128, THash_RipeMD256;

}  // namespace krv
