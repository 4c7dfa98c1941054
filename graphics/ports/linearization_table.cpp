/*
 * Turns a function that rises from 0 to 1 into 16-bit tables that convert 8-bit codes both ways.
 * SetFunction has Build sample the function twice through Curve: at the codes themselves, and
 * halfway between neighbours for the thresholds. The ink tables are mirrored from the light ones.
 * FillStarts comes last, as it needs the final, ascending thresholds.
 */
#include "linearization_table.h"

#include <algorithm>

#include "olm_errors.h"

namespace olm {
namespace {

constexpr float kNearZero = 0.0001f, kNearOne = 0.9999f;

bool StartsAtZero(std::span<const float> pair) { return pair.size() >= 2 && pair[0] <= kNearZero; }
bool EndsAtOne(std::span<const float> pair) { return pair.size() >= 2 && pair[1] >= kNearOne; }

// One rising curve, filled from its start on.
class Curve {
 public:
  Curve(const Function& function, uint16_t* samples) : function_(function), samples_(samples) {}

  // False when the function doesn't rise here. The samples do in any case.
  bool Add(int i, double at) {
    const float in = static_cast<float>(at);
    float out = 0;
    function_.Evaluate(&in, &out);
    const float value = std::clamp(out, 0.0f, 1.0f);
    const bool rises = value > last_;
    last_ = value;
    const int sample = static_cast<int>(value * 65535.0 + 0.5);
    const int least = i > 0 ? samples_[i - 1] + 1 : 0;
    // Rounding would merge dark codes: for a power of 2.2, code 1 gives about 0.33, which rounds
    // to 0 like code 0, and is raised to 1.
    samples_[i] = static_cast<uint16_t>(std::min(std::max(sample, least), 65535));
    return rises;
  }
  float Last() const { return last_; }

 private:
  const Function& function_;
  uint16_t* samples_;
  float last_ = -1;
};

// Finds the code of each value s * 256.
void FillStarts(GammaTable& table) {
  int code = 0;
  for (int s = 0; s < 256; ++s) {
    while (code < 255 && table.threshold[code + 1] <= s * 256) ++code;
    table.start[s] = static_cast<uint8_t>(code);
  }
}

}  // namespace

void LinearizationTable::SetFunction(Ref<Function> function) {
  if (function == function_) return;
  // Build overwrites the tables in place, so after a rejected function they hold nothing usable
  // and valid_ stays false.
  valid_ = false;
  function_ = nullptr;
  if (function && Build(*function)) {
    function_ = std::move(function);
    valid_ = true;
  }
}

bool LinearizationTable::Build(const Function& function) {
  if (function.DimIn() != 1 || function.DimOut() != 1) return false;
  const std::span<const float> domain = function.Domain(), range = function.Range();
  if (!StartsAtZero(domain) || !EndsAtOne(domain)) return false;
  if (!range.empty() && (!StartsAtZero(range) || !EndsAtOne(range))) return false;

  Curve forward(function, light_.forward), threshold(function, light_.threshold);
  bool rises = true;
  for (int i = 0; i < 256; ++i) {
    rises &= forward.Add(i, i / 255.0);
    if (i == 0) rises &= forward.Last() <= kNearZero;
    // Code i begins half a step below its own point: for the identity, code 1 begins near 129 and
    // has the sample 257.
    rises &= threshold.Add(i, i ? (i - 0.5) / 255.0 : 0.0);
  }
  if (!rises || !(forward.Last() >= kNearOne)) return false;

  // Black must come back as black, also where the function starts a little above 0.
  light_.threshold[0] = ink_.threshold[0] = 0;
  // Ink code c begins where light code 256 - c does: ink 1 at the border between light 254 and
  // 255.
  for (int code = 0; code < 256; ++code) {
    ink_.forward[code] = static_cast<uint16_t>(65535 - light_.forward[255 - code]);
    if (code > 0)
      ink_.threshold[code] = static_cast<uint16_t>(65535 - light_.threshold[256 - code]);
  }
  FillStarts(light_);
  FillStarts(ink_);
  return true;
}

}  // namespace olm
