// Lays spot inks over a process colour: each ink lets a part of the light through.
#pragma once

#include <optional>

#include "profile_chain.h"

namespace color_engine {

struct SpotInk {
  IccProfile::Ptr alternate;
  std::vector<uint16_t> tints;  // 256 colours of that profile, from no ink to full
};

class SpotMixer {
 public:
  // `process` may be null. The inks mix in the space of `mixing`, which is not Lab.
  SpotMixer(const IccProfile::Ptr& process, std::span<const SpotInk> spots,
            const IccProfile::Ptr& mixing, uint32_t intent);

  uint32_t ProcessSpace() const { return process_ ? process_->SourceSpace() : 0; }
  size_t ProcessComponents() const { return process_ ? ComponentsOf(ProcessSpace()) : 0; }
  size_t Components() const { return ProcessComponents() + spots_; }
  uint32_t MixingSpace() const { return space_; }

  // Converts pixels of Components() bytes each, the process colour first.
  void Mix(const uint8_t* from, uint16_t* to, size_t pixels) const;

 private:
  // CMYK counts ink; everything else counts light.
  uint16_t Flipped(uint16_t value) const {
    return space_ == TEQSpaceCMYK ? static_cast<uint16_t>(~value) : value;
  }

  std::optional<ProfileChain> process_;
  bool keepsProcess_;  // it is in the mixing space already
  uint32_t space_;
  size_t spots_;
  std::vector<uint16_t> paper_;
  std::vector<float> passed_;  // by spot, tint and component: the part of the light that passes
};

}  // namespace color_engine
