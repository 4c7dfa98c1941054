// A pixel's level says how much of it is backing: full scale where it is clean, 0 on the subject,
// less where the subject is more than opaque. Levels are made from the colours (backing_model.h)
// and stretched around edges (level_stretch.h). The processed foreground is the pixel less the
// backing in proportion to its level, the matte is full scale less the level.
//
// All of that happens row by row, so that the levels of a row are still at hand when the next step
// wants them; no plane of levels is ever written. Before one backing colour, levels of 8-bit pixels
// come out of tables. Deeper pixels, and those before a reference, take several divisions each,
// which is why they are slower.

#include <memory>
#include <optional>

#include "level_stretch.h"
#include "matte_rows.h"
#include "passes.h"

namespace kvx {
void ComputeMatteAndPFG(const PassContext& pass, const KelImg& foreground, const KelImg& reference,
                        const KelImg* clear, const KelImg& processed, const KelImg& matte) {
  // A window as large as this takes longer than it can be worth.
  constexpr int kMostRadius = 255;
  const int radius = std::clamp(pass.controls.GetKernelRadiusRaw(), 0, kMostRadius);
  WithComponentType(foreground, [&](auto zero) {
    using T = decltype(zero);
    const auto shot = std::make_shared<const Shot<T>>(pass, foreground, reference);
    const auto pull = [=, region = clear ? std::optional(*clear) : std::nullopt](int first,
                                                                                 int last) {
      const int width = shot->width, height = shot->height;
      const KelImg* const cleared = region ? &*region : nullptr;
      Levels<T> levels(*shot);
      ForegroundWriter<T> writer(*shot, processed, cleared);
      using Low = LevelStretch<StretchTo::Zero, LevelOf<T>, Levels<T>>;
      if (shot->hasReference) {
        Low low(levels, width, height, radius, first, kFull<T>, cleared);
        for (int y = first; y < last; ++y) {
          const LevelOf<T>* row = low.Row(y);
          writer.Write(y, row);
          WriteMatte(*shot, y, row, matte, cleared);
        }
        return;
      }
      Low low(levels, width, height, radius, std::max(first - radius, 0), kFull<T>, cleared);
      LevelStretch<StretchTo::FullScale, LevelOf<T>, Low> high(low, width, height, radius, first,
                                                               kFull<T>, cleared);
      for (int y = first; y < last; ++y) {
        // The matte is stretched twice, the foreground made with the levels before the second time.
        WriteMatte<T>(*shot, y, high.Row(y), matte, nullptr);
        writer.Write(y, high.SourceRow(y));
      }
    };
    // Every strip computes the rows around it again, so that low strips would waste time.
    pass.workers.ForRowsLater(pass.height, pull, 8 * std::max(radius, 1));
  });
}

}  // namespace kvx
