/*
 * Turns process colours with spot inks beside them into 16-bit colours of one mixing space. The
 * constructor does the slow work once: it converts the 256 tints of each ink and stores the part
 * of the light that each lets through. Mix then converts the process channels, or starts from bare
 * paper, and multiplies by one stored factor for each spot and component.
 */
#include "spot_mixer.h"

#include <algorithm>

namespace color_engine {

SpotMixer::SpotMixer(const IccProfile::Ptr& process, std::span<const SpotInk> spots,
                     const IccProfile::Ptr& mixing, uint32_t intent)
    : keepsProcess_(process == mixing), space_(mixing->Space()), spots_(spots.size()) {
  const size_t components = ComponentsOf(space_);
  if (process) process_.emplace(process, mixing, intent, true);
  paper_.assign(components, Flipped(0xFFFF));
  // White in XYZ is D50, not the largest value, which encodes almost 2.
  if (space_ == TEQSpaceXYZ) cmsFloat2XYZEncoded(paper_.data(), cmsD50_XYZ());

  for (const SpotInk& spot : spots) {
    Require(spot.alternate && spot.tints.size() == 256 * ComponentsOf(spot.alternate->Space()));
    std::vector<uint16_t> colors = spot.tints;
    if (spot.alternate != mixing) {
      colors.resize(256 * components);
      ProfileChain(spot.alternate, mixing, intent, true)
          .Convert(spot.tints.data(), colors.data(), 256);
    }
    // Relative to the first tint, so that no ink makes no difference at all.
    for (size_t i = 0; i < colors.size(); ++i) {
      // A tint at least as light as the first passes everything. This also covers a first tint of
      // 0, by which nothing could be divided.
      const float light = Flipped(colors[i]), paper = Flipped(colors[i % components]);
      passed_.push_back(light < paper ? light / paper : 1);
    }
  }
}

void SpotMixer::Mix(const uint8_t* from, uint16_t* to, size_t pixels) const {
  const size_t given = Components(), process = ProcessComponents(), components = paper_.size();
  std::vector<uint16_t> wide;
  wide.reserve(pixels * process);
  for (size_t i = 0; i < pixels; ++i)
    for (size_t c = 0; c < process; ++c)
      wide.push_back(static_cast<uint16_t>(from[i * given + c] * 257));
  // Process colours already in the mixing space keep their numbers.
  if (keepsProcess_)
    std::ranges::copy(wide, to);
  else if (process_)
    process_->Convert(wide.data(), to, pixels);

  for (size_t i = 0; i < pixels; ++i, from += given, to += components) {
    for (size_t c = 0; c < components; ++c) {
      // Light is what multiplies, so CMYK is flipped first and flipped back at the end. Two inks
      // that each pass 0.5 leave a quarter.
      float light = Flipped(process_ ? to[c] : paper_[c]);
      for (size_t spot = 0; spot < spots_; ++spot)
        light *= passed_[(spot * 256 + from[process + spot]) * components + c];
      to[c] = Flipped(static_cast<uint16_t>(light + 0.5f));
    }
  }
}

}  // namespace color_engine
