// Where levels change fast, a pixel is neither subject nor backing. Such pixels are measured anew
// between what the subject and what the backing near them have as their levels: both are carried in
// from the settled pixels around. Finding these, once for each side, takes most of the time.

#include <algorithm>
#include <vector>

#include "matte_rows.h"
#include "passes.h"
#include "plane_filter.h"
#include "region_spread.h"

namespace kvx {
namespace {

// The controls that apply here: the only reference is that of the screen correction, and the
// backing is taken off without a change by the veiling.
struct PlainControls {
  explicit PlainControls(const ControlTable& controls) {
    std::copy_n(controls.GetBlock(), KEL_CONTROLS, block);
    table.SetCleanPlate(0);
    table.SetMono(kColoredBacking);
    table.SetVeilingRaw(100, 100, 100);
  }
  ControlBlock block;
  ControlTable table{block};
};

template <typename T>
class DerivativeMatte {
 public:
  DerivativeMatte(const PassContext& pass, const Shot<T>& shot, const KelImg* clear,
                  const DerivativeRegions& regions)
      : pass_(pass),
        shot_(shot),
        clear_(shot.hasReference ? clear : nullptr),
        regions_(regions),
        levels_(pass.planes.Get(2)),
        onSubject_(pass.planes.Get(3)),
        onBacking_(pass.planes.Get(4)) {}

  void Run(const KelImg& processed, const KelImg& matte) {
    FindLevels();
    FindBetween();
    Carry(regions_.opaque, onSubject_);
    Carry(regions_.backing, onBacking_);
    Write(processed, matte);
  }

 private:
  int32_t* LevelRow(int y) const { return levels_ + size_t(y) * pass_.width; }

  void FindLevels() const {
    pass_.workers.ForRows(pass_.height, [&](int first, int last) {
      Levels<T> levels(shot_);
      for (int y = first; y < last; ++y) std::copy_n(levels.Row(y), pass_.width, LevelRow(y));
    });
  }

  // Regions are told by whole levels of 8 bits, however deep the pixels are: one pixel that changes
  // sides changes the matte all around it.
  static constexpr int32_t kStep = kFull<T> / 255;
  static bool IsOpaque(int32_t level) { return level < kStep; }

  // A stretch of steep pixels: how long it is, and whether both its ends lie on the subject.
  static constexpr uint8_t kOnSubject = 1, kLength = 2, kMostLength = 0x7F;
  static uint8_t Stretch(ptrdiff_t length, bool onSubject) {
    return static_cast<uint8_t>(std::min<ptrdiff_t>(length, kMostLength) * kLength | onSubject);
  }

  // Notes the stretches of a row; 0 for other pixels.
  void MarkStretches(const uint8_t* steep, const int32_t* level, uint8_t* marks) const {
    std::fill_n(marks, pass_.width, 0);
    const uint8_t* const end = steep + pass_.width;
    for (const uint8_t* first = std::find(steep, end, 1); first != end;) {
      const uint8_t* const last = std::find(first, end, 0);
      const bool onSubject = IsOpaque(level[first - steep]) && IsOpaque(level[last - 1 - steep]);
      std::fill(marks + (first - steep), marks + (last - steep), Stretch(last - first, onSubject));
      first = std::find(last, end, 1);
    }
  }

  // Whether a pixel is only a texture of the subject, such as the line where two of its colours meet.
  // Of its stretches along the row and the column, the shorter one runs across the line and tells:
  // the other may follow it until it meets the backing.
  static uint8_t IsTexture(uint8_t across, uint8_t down) {
    const int lengthAcross = across / kLength, lengthDown = down / kLength;
    const int shorter = lengthAcross == lengthDown  ? across & down
                        : lengthAcross < lengthDown ? across
                                                    : down;
    return shorter & kOnSubject;
  }

  // Marks the pixels between subject and backing: those with a large range of levels around them
  // that are no texture.
  void FindBetween() const {
    const int height = pass_.height;
    auto* const steep = reinterpret_cast<uint8_t*>(pass_.planes.Get(0));
    auto* const texture = reinterpret_cast<uint8_t*>(pass_.planes.Get(1));
    pass_.workers.ForRows(height, [&](int first, int last) {
      const int width = pass_.width;
      const int32_t threshold =
          Max(ToInt(pass_.controls.GetDerivativeThresholdRaw() / 100.0 * 255), 0);
      std::vector<int32_t> least(width + 2), greatest(width + 2);  // of a column of three
      for (int y = first; y < last; ++y) {
        const int32_t *above = LevelRow(std::max(y - 1, 0)), *level = LevelRow(y);
        const int32_t* const below = LevelRow(std::min(y + 1, height - 1));
        int32_t *const low = least.data(), *const high = greatest.data();
        for (int x = 0; x < width; ++x) {
          low[x + 1] = Min(Min(above[x], level[x]), below[x]);
          high[x + 1] = Max(Max(above[x], level[x]), below[x]);
        }
        low[0] = low[1], high[0] = high[1];
        low[width + 1] = low[width], high[width + 1] = high[width];
        uint8_t* const row = steep + size_t(y) * width;
        for (int x = 0; x < width; ++x) {
          const int32_t highest = Max(Max(high[x], high[x + 1]), high[x + 2]);
          const int32_t lowest = Min(Min(low[x], low[x + 1]), low[x + 2]);
          row[x] = highest / kStep - lowest / kStep > threshold;
        }
        MarkStretches(row, level, texture + size_t(y) * width);
      }
    });
    // Along the columns, for many of them side by side.
    constexpr int kBlock = 256;
    pass_.workers.ForRows(
        (pass_.width + kBlock - 1) / kBlock,
        [&](int firstBlock, int lastBlock) {
          const int width = pass_.width;
          for (int left = firstBlock * kBlock; left < std::min(lastBlock * kBlock, width); ++left) {
            for (int y = 0; y < height; ++y) {
              if (!steep[size_t(y) * width + left]) continue;
              int last = y;
              while (last + 1 < height && steep[size_t(last + 1) * width + left]) ++last;
              const bool onSubject = IsOpaque(LevelRow(y)[left]) && IsOpaque(LevelRow(last)[left]);
              const uint8_t down = Stretch(last + 1 - y, onSubject);
              for (; y <= last; ++y) {
                uint8_t& mark = texture[size_t(y) * width + left];
                mark = IsTexture(mark, down);
              }
            }
          }
        },
        1);
    pass_.workers.ForRows(height, [&](int first, int last) {
      const int width = pass_.width;
      for (int y = first; y < last; ++y) {
        uint8_t* const isBetween = steep + size_t(y) * width;
        uint8_t* const settled = texture + size_t(y) * width;
        const int32_t* const level = LevelRow(y);
        for (int x = 0; x < width; ++x) isBetween[x] &= !settled[x];
        Region(regions_.between).Write(y, isBetween, width);
        for (int x = 0; x < width; ++x) settled[x] = !isBetween[x] & IsOpaque(level[x]);
        Region(regions_.opaque).Write(y, settled, width);
        for (int x = 0; x < width; ++x) settled[x] = !isBetween[x] & !IsOpaque(level[x]);
        Region(regions_.backing).Write(y, settled, width);
      }
    });
  }

  // Levels of a region, carried into the rest of the picture. Without any they are 0.
  void Carry(const KelImg& region, int32_t* carried) const {
    const RegionSpread spread(pass_, region, regions_.distance);
    const int32_t *const nearest = spread.Nearest(), *const levels = levels_;
    pass_.workers.ForRows(pass_.height, [&](int first, int last) {
      const size_t end = size_t(last) * pass_.width;
      for (size_t i = size_t(first) * pass_.width; i < end; ++i)
        carried[i] = nearest[i] < 0 ? 0 : levels[nearest[i]];
    });
    spread.Smooth({&carried, 1});
  }

  void Write(const KelImg& processed, const KelImg& matte) const {
    pass_.workers.ForRows(pass_.height, [&](int first, int last) {
      const int width = pass_.width;
      constexpr int64_t kMost = kFull<T>;
      const Region between(regions_.between);
      ForegroundWriter<T> writer(shot_, processed, clear_);
      std::vector<LevelOf<T>> levels(width + kRun);
      for (int y = first; y < last; ++y) {
        const uint8_t* const bits = between.Row(y);
        const int32_t* const measured = LevelRow(y);
        const int32_t* const low = onSubject_ + size_t(y) * width;
        const int32_t* const high = onBacking_ + size_t(y) * width;
        for (int x = 0; x < width; ++x) {
          int64_t level = measured[x];
          if (between.Test(bits, x) && low[x] <= level && level <= high[x])
            level =
                high[x] == low[x] ? 0 : high[x] * (level - low[x]) / (int64_t{high[x]} - low[x]);
          levels[x] = static_cast<LevelOf<T>>(Limit<int64_t>(level, 0, kMost));
        }
        writer.Write(y, levels.data());
        // The backing nearby may be brighter than the one that the levels are counted by.
        for (int x = 0; x < width; ++x) {
          if (between.Test(bits, x) && high[x] > kMost)
            levels[x] = static_cast<LevelOf<T>>(kMost * levels[x] / high[x]);
        }
        WriteMatte(shot_, y, levels.data(), matte, clear_);
      }
    });
  }

  const PassContext& pass_;
  const Shot<T>& shot_;
  const KelImg* const clear_;
  const DerivativeRegions& regions_;
  int32_t *const levels_, *const onSubject_, *const onBacking_;
};

}  // namespace

void ComputeDerivativeMatte(const PassContext& pass, const KelImg& foreground,
                            const KelImg& reference, const KelImg* clear,
                            const DerivativeRegions& regions, const KelImg& processed,
                            const KelImg& matte) {
  WithComponentType(foreground, [&](auto zero) {
    using T = decltype(zero);
    const PlainControls controls(pass.controls);
    PassContext plain{controls.table, pass.workers, pass.planes,
                      pass.width,     pass.height,  pass.maxValue};
    const Shot<T> shot(plain, foreground, reference);
    DerivativeMatte<T>(pass, shot, clear, regions).Run(processed, matte);
  });
}

}  // namespace kvx
