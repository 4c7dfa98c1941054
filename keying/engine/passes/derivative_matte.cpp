// Where levels change fast, a pixel is neither subject nor backing. Such pixels are measured anew
// between what the subject and what the backing near them have as their levels: both are carried in
// from the settled pixels around.

#include <algorithm>
#include <limits>
#include <vector>

#include "backing_model.h"
#include "passes.h"
#include "plane_filter.h"
#include "region_spread.h"

namespace kvx {
namespace {

template <typename T>
class DerivativeMatte {
 public:
  DerivativeMatte(const PassContext& pass, const KelImg& foreground, const KelImg& reference,
                  const KelImg* clear, const DerivativeRegions& regions)
      : pass_(pass),
        shot_(foreground),
        reference_(reference),
        at_(GetRoleOffsets(foreground, pass.controls.GetColorIndex())),
        referenceAt_(GetRoleOffsets(reference, pass.controls.GetColorIndex())),
        hasReference_(pass.controls.GetScreenCorrect()),
        settings_(pass.controls, pass.maxValue),
        color_(pass.controls.GetBackingColorRaw()),
        clear_(hasReference_ ? clear : nullptr),
        regions_(regions),
        levels_(pass.planes.Get(2)),
        onSubject_(pass.planes.Get(3)),
        onBacking_(pass.planes.Get(4)) {}

  void Run(const KelImg& processed, const KelImg& matte) {
    FindLevels();
    FindBetween();
    Carry(regions_.opaque, onSubject_);
    Carry(regions_.backing, onBacking_);
    Recombine();
    Write(processed, matte);
  }

 private:
  template <typename Body>
  void ForRows(Body body) const {
    pass_.workers.ForRows(pass_.height, [&](int first, int last) {
      for (int y = first; y < last; ++y) body(y);
    });
  }
  int32_t* LevelRow(int y) const { return levels_ + size_t(y) * pass_.width; }
  bool IsClear(int x, int y) const {
    return clear_ && Region(*clear_).Test(Region(*clear_).Row(y), x);
  }

  void FindLevels() const {
    ForRows([&](int y) {
      const Backing constant(color_[0], color_[1], color_[2], settings_);
      const T *pixel = shot_.Row(y), *behind = reference_.Row(y);
      int32_t* const level = LevelRow(y);
      for (int x = 0; x < pass_.width; ++x, pixel += shot_.step, behind += reference_.step) {
        const Backing backing = hasReference_
                                    ? Backing(behind[referenceAt_.p], behind[referenceAt_.q],
                                              behind[referenceAt_.s], settings_)
                                    : constant;
        level[x] = ToInt(settings_.full * BackingFraction(pixel[at_.p], pixel[at_.q], pixel[at_.s],
                                                          backing, settings_));
      }
    });
  }

  // Marks the stretches of a row that begin and end on the subject.
  void MarkTexture(const uint8_t* steep, const int32_t* level, uint8_t* marks) const {
    std::fill_n(marks, pass_.width, 0);
    const uint8_t* const end = steep + pass_.width;
    for (const uint8_t* first = std::find(steep, end, 1); first != end;) {
      const uint8_t* const last = std::find(first, end, 0);
      if (level[first - steep] < 1 && level[last - 1 - steep] < 1)
        std::fill(marks + (first - steep), marks + (last - steep), 1);
      first = std::find(last, end, 1);
    }
  }

  // Marks the pixels between subject and backing: those with a large range of levels around them.
  // But a stretch of them that begins and ends on the subject, along its row as along its column,
  // is only a texture of the subject.
  void FindBetween() const {
    const int width = pass_.width, height = pass_.height;
    const int threshold =
        ToInt(pass_.controls.GetDerivativeThresholdRaw() / 100.0 * pass_.maxValue);
    auto* const steep = reinterpret_cast<uint8_t*>(pass_.planes.Get(0));
    auto* const texture = reinterpret_cast<uint8_t*>(pass_.planes.Get(1));
    pass_.workers.ForRows(height, [&](int first, int last) {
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
          const int64_t range = int64_t{Max(Max(high[x], high[x + 1]), high[x + 2])} -
                                Min(Min(low[x], low[x + 1]), low[x + 2]);
          row[x] = range > threshold;
        }
        MarkTexture(row, level, texture + size_t(y) * width);
      }
    });
    // Along the columns, for many of them side by side.
    constexpr int kBlock = 256;
    pass_.workers.ForRows(
        (width + kBlock - 1) / kBlock,
        [&](int firstBlock, int lastBlock) {
          for (int left = firstBlock * kBlock; left < std::min(lastBlock * kBlock, width); ++left) {
            for (int y = 0; y < height; ++y) {
              if (!steep[size_t(y) * width + left]) continue;
              int last = y;
              while (last + 1 < height && steep[size_t(last + 1) * width + left]) ++last;
              const bool onSubject = LevelRow(y)[left] < 1 && LevelRow(last)[left] < 1;
              for (; y <= last; ++y) texture[size_t(y) * width + left] &= onSubject;
            }
          }
        },
        1);
    ForRows([&](int y) {
      uint8_t* const row = steep + size_t(y) * width;
      uint8_t* const other = texture + size_t(y) * width;
      for (int x = 0; x < width; ++x) row[x] &= !other[x];
      Region(regions_.between).Write(y, row, width);
      for (int x = 0; x < width; ++x) other[x] = !row[x] && LevelRow(y)[x] <= 0;
      Region(regions_.opaque).Write(y, other, width);
      for (int x = 0; x < width; ++x) other[x] = !row[x] && LevelRow(y)[x] > 0;
      Region(regions_.backing).Write(y, other, width);
    });
  }

  // Levels of a region, carried into the rest of the picture. Without any they are 0.
  void Carry(const KelImg& region, int32_t* carried) const {
    const RegionSpread spread(pass_, region, regions_.distance);
    ForRows([&](int y) {
      for (size_t i = size_t(y) * pass_.width; i < size_t(y + 1) * pass_.width; ++i)
        carried[i] = spread.Nearest()[i] < 0 ? 0 : levels_[spread.Nearest()[i]];
    });
    spread.Smooth({&carried, 1});
  }

  void Recombine() const {
    const int64_t full = pass_.maxValue;
    ForRows([&](int y) {
      const Region between(regions_.between);
      const uint8_t* const bits = between.Row(y);
      for (int x = 0; x < pass_.width; ++x) {
        const size_t i = size_t(y) * pass_.width + x;
        const int64_t low = onSubject_[i], high = onBacking_[i];
        int64_t level = levels_[i];
        if (between.Test(bits, x) && !IsClear(x, y) && low <= level && level <= high)
          level = high == low ? 0 : high * (level - low) / (high - low);
        levels_[i] = static_cast<int32_t>(std::clamp<int64_t>(level, 0, full));
      }
    });
  }

  void Write(const KelImg& processed, const KelImg& matte) const {
    const Pixels<T> colors(processed), opacities(matte);
    const RoleOffsets to = GetRoleOffsets(processed, pass_.controls.GetColorIndex());
    const int alpha = GetChannelOffsets(processed).a;
    constexpr int64_t kFull = std::numeric_limits<T>::max();
    ForRows([&](int y) {
      const Region between(regions_.between);
      const uint8_t* const bits = between.Row(y);
      const T *pixel = shot_.Row(y), *behind = reference_.Row(y);
      T *out = colors.Row(y), *opacity = opacities.Row(y);
      for (int x = 0; x < pass_.width; ++x) {
        const size_t i = size_t(y) * pass_.width + x;
        const bool isClear = IsClear(x, y);
        int64_t level = isClear ? kFull : levels_[i];
        const auto rest = [&](int color, int64_t backing) {
          // Rounded up, as the rest is cut.
          const int64_t part = level * backing;
          const int64_t left = color - part / kFull - (part % kFull > 0);
          return static_cast<T>(isClear ? 0 : std::clamp<int64_t>(left, 0, kFull));
        };
        if (colors.channels == 4) out[alpha] = static_cast<T>(kFull);
        out[to.p] = rest(pixel[at_.p], hasReference_ ? behind[referenceAt_.p] : color_[0]);
        out[to.q] = rest(pixel[at_.q], hasReference_ ? behind[referenceAt_.q] : color_[1]);
        out[to.s] = rest(pixel[at_.s], hasReference_ ? behind[referenceAt_.s] : color_[2]);

        // The backing nearby may be brighter than the one that the levels are counted by.
        if (between.Test(bits, x) && !isClear && onBacking_[i] > kFull)
          level = kFull * level / onBacking_[i];
        *opacity = static_cast<T>(kFull - level);
        pixel += shot_.step;
        behind += reference_.step;
        out += colors.step;
        opacity += opacities.step;
      }
    });
  }

  const PassContext& pass_;
  const Pixels<const T> shot_, reference_;
  const RoleOffsets at_, referenceAt_;
  const bool hasReference_;
  const MatteSettings settings_;
  const Triple color_;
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
    DerivativeMatte<decltype(zero)>(pass, foreground, reference, clear, regions)
        .Run(processed, matte);
  });
}

}  // namespace kvx
