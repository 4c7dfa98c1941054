// A pixel is clear when both P and Q say so: each compares the pixel with the backing as the matte
// does, with settings of its own. The region is made as a plane of bytes, 0 or 1, rid of islands
// and shrunk, and then written. Pixels of 16 bits take twice as long: their divisions do.

#include <optional>

#include "clear_model.h"
#include "color_run.h"
#include "passes.h"
#include "plane_filter.h"

namespace kvx {
namespace {

// Densities and glosses come as percents and become ratios; tolerances are divided by the greatest
// component, as the pixels are before a vote. The controls with a 2 in their names belong to P,
// those without it to Q.
struct ClearSettings {
  ClearSettings(const ControlTable& controls, int maxValue)
      : full(maxValue),
        densityP(controls.GetOuterMatteDensity2Raw() / 100.0),
        densityQ(controls.GetOuterMatteDensityRaw() / 100.0),
        glossP(controls.GetOuterBlackGloss2Raw() / 100.0),
        glossQ(controls.GetOuterBlackGlossRaw() / 100.0) {
    const Triple tolerances = controls.GetToleranceRaw();
    for (int role = 0; role < 3; ++role) tolerance[role] = tolerances[role] / full;
  }
  double full, densityP, densityQ, glossP, glossQ;
  double tolerance[3];
};

template <typename T>
class Classifier {
 public:
  // The control decides whether the plate is used, not the pointer. The foreground stands in for a
  // plate that is not given, so that plate_ and plateAt_ have an image to be made from. Both
  // images are read as components of type T.
  Classifier(const PassContext& pass, const KelImg& foreground, const KelImg* cleanPlate)
      : pass_(pass),
        set_(pass.controls, pass.maxValue),
        shot_(foreground),
        plate_(cleanPlate ? *cleanPlate : foreground),
        at_(GetRoleOffsets(foreground, pass.controls.GetColorIndex())),
        plateAt_(
            GetRoleOffsets(cleanPlate ? *cleanPlate : foreground, pass.controls.GetColorIndex())),
        hasPlate_(pass.controls.GetCleanPlate()),
        isMono_(pass.controls.GetMono()) {
    const Triple color = pass.controls.GetBackingColorRaw();
    for (int role = 0; role < 3; ++role) {
      backing_[role] = color[role] / set_.full;
      density_[role] = pass.controls.GetMonoRotoDensityRaw()[role] / 100.0;
      gloss_[role] = pass.controls.GetMonoRotoGlossRaw()[role] / 100.0;
    }
    // Without a plate the backing is the same for the whole frame, so a vote depends on two bytes
    // alone, 65,536 pairs, and can be looked up. Two components of 16 bits would make over four
    // billion pairs, so those are left to Compute, as are pixels with a plate.
    if constexpr (sizeof(T) == 1) {
      if (!hasPlate_ && !isMono_) {
        const ClearSide sideP = SideP(backing_[0], backing_[2]),
                        sideQ = SideQ(backing_[1], backing_[2]);
        const auto votes = [full = set_.full](const ClearSide& side) {
          return [side, full](double other, double s) {
            return static_cast<uint8_t>(side.Vote(other / full, s / full));
          };
        };
        PairTable<uint8_t>::FillTwo(pass.workers, byP_.emplace(), votes(sideP), byQ_.emplace(),
                                    votes(sideQ));
      }
    }
  }

  // Writes 1 for the clear pixels of a row, else 0.
  void Row(int y, uint8_t* clear) const {
    ColorRun<T> colors, plate;
    ForRuns(pass_.width, [&](int x, int count) {
      colors.Load(shot_, x, y, count);
      if (hasPlate_) plate.Load(plate_, x, y, count);
      const T *p = colors[at_.p], *q = colors[at_.q], *s = colors[at_.s];
      uint8_t found[kRun];
      if (isMono_) {
        Grey({p, q, s}, {plate[plateAt_.p], plate[plateAt_.q], plate[plateAt_.s]}, found);
      } else if (byP_) {
        Look(p, q, s, found);
      } else {
        Compute(p, q, s, plate, found);
      }
      // The helpers fill all kRun places whatever the count is. Copying only count of them keeps
      // the last run from writing past the end of the row.
      std::copy_n(found, count, clear + x);
    });
  }

  // The same for the crude matte, which compares a pixel with the clean plate alone: it is clear
  // where the difference is backing and nothing else.
  void CrudeRow(int y, uint8_t* clear) const {
    ColorRun<T> colors, plate;
    ForRuns(pass_.width, [&](int x, int count) {
      colors.Load(shot_, x, y, count);
      plate.Load(plate_, x, y, count);
      const T *p = colors[at_.p], *q = colors[at_.q], *s = colors[at_.s];
      const T *pp = plate[plateAt_.p], *pq = plate[plateAt_.q], *ps = plate[plateAt_.s];
      uint8_t found[kRun];
      // In component units: a pixel that equals the plate is clear, whatever the tolerance.
      const double tolerance = pass_.controls.GetToleranceRaw()[2];
      // The pixel's s must lead p and q by at least the plate's lead less the tolerance. With a
      // plate of p 30 and s 200 and a tolerance of 10, the lead over p must be 160: s 200 with p
      // 40 passes, while s 190 with p 60 gives 130 / 160 and fails. The floor of 1 keeps the
      // divisor positive where the plate has no such lead.
      for (int i = 0; i < kRun; ++i) {
        const double byP = (s[i] - p[i]) / Max(ps[i] - tolerance - pp[i], 1.0);
        const double byQ = (s[i] - q[i]) / Max(ps[i] - tolerance - pq[i], 1.0);
        found[i] = Min(byP, byQ) >= 1;
      }
      std::copy_n(found, count, clear + x);
    });
  }

 private:
  ClearSide SideP(double backing, double key) const {
    return {backing + set_.tolerance[0], key, set_.densityP, set_.glossP};
  }
  ClearSide SideQ(double backing, double key) const {
    return {backing + set_.tolerance[1], key, set_.densityQ, set_.glossQ};
  }

  void Compute(const T* p, const T* q, const T* s, const ColorRun<T>& plate,
               uint8_t* __restrict found) const {
    const double full = set_.full;
    int32_t votes[kRun];
    if (hasPlate_) {
      const T *pp = plate[plateAt_.p], *pq = plate[plateAt_.q], *ps = plate[plateAt_.s];
      const ClearSettings set = set_;
      for (int i = 0; i < kRun; ++i) {
        const double key = ps[i] / full;
        // The plate gives each pixel a backing of its own, so both sides are made anew here; with
        // a single backing colour they are made once, before the loop.
        const ClearSide sideP(pp[i] / full + set.tolerance[0], key, set.densityP, set.glossP);
        const ClearSide sideQ(pq[i] / full + set.tolerance[1], key, set.densityQ, set.glossQ);
        votes[i] = sideP.Vote(p[i] / full, s[i] / full) & sideQ.Vote(q[i] / full, s[i] / full);
      }
    } else {
      const ClearSide sideP = SideP(backing_[0], backing_[2]);
      const ClearSide sideQ = SideQ(backing_[1], backing_[2]);
      for (int i = 0; i < kRun; ++i)
        votes[i] = sideP.Vote(p[i] / full, s[i] / full) & sideQ.Vote(q[i] / full, s[i] / full);
    }
    // The plane must hold exactly 0 or 1, because RemoveIslands adds the bytes up and turns them
    // with an exclusive or.
    for (int i = 0; i < kRun; ++i) found[i] = votes[i] != 0;
  }

  void Look(const T* p, const T* q, const T* s, uint8_t* __restrict found) const {
    if constexpr (sizeof(T) == 1) {
      uint8_t other[kRun];
      byP_->Look(p, s, found);
      byQ_->Look(q, s, other);
      for (int i = 0; i < kRun; ++i) found[i] = (found[i] & other[i]) != 0;
    }
  }

  // A pixel is clear when the weakest of its three roles still reaches 1. With density 1, gloss 1
  // and tolerance 0.05, a distance of 0.04 gives 0.96 + 0.05 = 1.01 and passes, while 0.1 gives
  // 0.95 and fails. Being lighter or darker than the backing counts alike.
  void Grey(const std::array<const T*, 3>& color, const std::array<const T*, 3>& plate,
            uint8_t* __restrict found) const {
    for (int i = 0; i < kRun; ++i) {
      double least = 2;
      for (int role = 0; role < 3; ++role) {
        const double backing = hasPlate_ ? plate[role][i] / set_.full : backing_[role];
        const double distance = std::abs(color[role][i] / set_.full - backing);
        least = Min(least, density_[role] * (1 - gloss_[role] * distance) + set_.tolerance[role]);
      }
      found[i] = least >= 1;
    }
  }

  const PassContext& pass_;
  const ClearSettings set_;
  const Pixels<const T> shot_, plate_;
  const RoleOffsets at_, plateAt_;
  const bool hasPlate_, isMono_;
  double backing_[3], density_[3], gloss_[3];
  std::optional<PairTable<uint8_t>> byP_, byQ_;
};

// Inverts pixels that differ from at least `count` of their eight neighbours. Neighbours beyond the
// edge of the frame are replaced by those on the other side of the pixel, so that noise goes there,
// too.
void RemoveIslands(const PassContext& pass, int count, FilterPlane<uint8_t>& plane) {
  const int width = pass.width, last = width - 1;
  // A frame one pixel wide or high has no neighbour on the other side to use instead, so it stays
  // as it is.
  if (width < 2 || pass.height < 2) return;
  plane.ByRows([&](int y, const uint8_t* row, uint8_t* __restrict out) {
    // Rows lie width apart in the plane, so the neighbours can be reached from row itself. Results
    // go to out, so a pixel that was turned does not sway the next one.
    const uint8_t* const above = y > 0 ? row - width : row + width;
    const uint8_t* const below = y < pass.height - 1 ? row + width : row - width;
    const auto turn = [&](int x, int left, int right) {
      const int set = above[left] + above[x] + above[right] + row[left] + row[right] + below[left] +
                      below[x] + below[right];
      // A clear pixel with two clear neighbours is unlike six of them: a count of 6 turns it, a
      // count of 7 keeps it.
      const int unlike = row[x] ? 8 - set : set;
      out[x] = row[x] ^ (unlike >= count);
    };
    // In a corner the diagonal neighbour counts four times and the two beside the pixel twice
    // each, which keeps the total at eight.
    turn(0, 1, 1);
    for (int x = 1; x < last; ++x) turn(x, x - 1, x + 1);
    turn(last, last - 1, last - 1);
  });
}

void Write(const PassContext& pass, FilterPlane<uint8_t>& plane, const KelImg& image) {
  const Region region(image);
  pass.workers.ForRows(pass.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) region.Write(y, plane.Row(y), pass.width);
  });
}

}  // namespace

void ComputeClearRegion(const PassContext& pass, const KelImg& foreground, const KelImg* cleanPlate,
                        const KelImg* holdout, const KelImg& clear, const KelImg& crudeMatte) {
  const ControlTable& controls = pass.controls;
  const int shrink = std::clamp(controls.GetOuterShrinkRaw(), 0, 0xFFFF);
  const bool hasCrude = controls.GetCleanPlate() && !controls.GetMono();
  FilterPlane<uint8_t> plane(pass);
  WithComponentType(foreground, [&](auto zero) {
    using T = decltype(zero);
    const Classifier<T> classifier(pass, foreground, cleanPlate);
    if (hasCrude) {
      pass.workers.ForRows(pass.height, [&](int first, int last) {
        for (int y = first; y < last; ++y) classifier.CrudeRow(y, plane.Row(y));
      });
      // The crude matte is shrunk by one more than the region. It must be written now, because the
      // loop below fills the same plane again and reads the crude matte back from its image.
      plane.Shrink(shrink + 1, shrink + 1);
      Write(pass, plane, crudeMatte);
    }

    const Region crude(crudeMatte);
    // Without a holdout this refers to the foreground just to have an image, and is not read. A
    // holdout must have the foreground's component type.
    const Pixels<const T> held(holdout ? *holdout : foreground);
    const int alpha = holdout ? GetChannelOffsets(*holdout).a : 0;
    pass.workers.ForRows(pass.height, [&](int first, int last) {
      const int width = pass.width;
      for (int y = first; y < last; ++y) {
        uint8_t* const row = plane.Row(y);
        classifier.Row(y, row);
        if (hasCrude) {
          const uint8_t* const bits = crude.Row(y);
          for (int x = 0; x < width; ++x) row[x] |= crude.Test(bits, x);
        }
        if (holdout) {
          const T* hold = held.Row(y) + alpha;
          // Any holdout other than 0 takes the pixel out of the region. This comes after the crude
          // matte is joined, which could otherwise make held pixels clear again.
          for (int x = 0; x < width; ++x, hold += held.step) row[x] &= *hold == 0;
        }
      }
    });
  });
  // Islands go before the shrink, which would widen a lone pixel that is not clear into a larger
  // hole.
  if (controls.GetIslands() > kKeepIslands) RemoveIslands(pass, controls.GetIslands(), plane);
  plane.Shrink(shrink, shrink);
  Write(pass, plane, clear);
}

}  // namespace kvx
