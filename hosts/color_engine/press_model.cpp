// Tints follow the Neugebauer equations with the Yule-Nielsen correction: each combination of inks
// counts by the area that it covers. The inks for a colour are found by iteration, one ink after
// the other; black replaces part of what the three colour inks have in common. Colours are relative
// to the paper.

#include "press_model.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace color_engine {
namespace {

using Inks = std::array<double, 4>;
using Triple = std::array<double, 3>;

// Converts between inks and Lab, both ways, with one table of the 16 combinations of full inks.
// Bits 1, 2, 4 and 8 of an index stand for C, M, Y and K, so 0 is bare paper. The colours are XYZ
// relative to the paper, raised to 1 / gamma; in that form a tint is a plain weighted mean, which
// ColorOf evaluates and InksOf searches.
class PressModel {
 public:
  explicit PressModel(const TEQCalCMYK& cal) : gamma_(cal.gamma) {
    // The overprints of the record, with a bit for each of C, M, Y and K.
    constexpr size_t kOverprints[] = {3, 5, 9, 6, 10, 12, 7, 11, 13, 14, 15};
    // The paper, three colour inks, black and eleven overprints fill all 16 places, so no pointer
    // stays null.
    const double* colors[16] = {cal.paper};
    for (size_t ink = 0; ink < 3; ++ink) colors[1 << ink] = cal.colorInks + 3 * ink;
    colors[8] = cal.blackInk;
    for (size_t i = 0; i < std::size(kOverprints); ++i)
      colors[kOverprints[i]] = cal.overprints + 3 * i;
    // Dividing by the paper makes index 0 equal 1 in each component. An ink with 0.2 on paper with
    // 0.8 gives 0.25, which a gamma of 2 stores as 0.5.
    for (size_t c = 0; c < 3; ++c) {
      // Both are divisors below. The comparisons also reject a NaN.
      Require(gamma_ > 0 && cal.paper[c] > 0);
      for (size_t inks = 0; inks < 16; ++inks)
        corners_[inks][c] = std::pow(std::max(colors[inks][c] / cal.paper[c], 0.0), 1 / gamma_);
    }
  }

  // Undoes the power and scales to D50, which is also the white that Little CMS takes for the null
  // pointer. Without ink the mix is 1, 1, 1, so paper comes out as L 100 with a and b 0.
  cmsCIELab ColorOf(const Inks& inks) const {
    const Triple mixed = Mix(inks);
    const cmsCIEXYZ xyz{std::pow(mixed[0], gamma_) * cmsD50X, std::pow(mixed[1], gamma_) * cmsD50Y,
                        std::pow(mixed[2], gamma_) * cmsD50Z};
    cmsCIELab lab;
    cmsXYZ2Lab(nullptr, &lab, &xyz);
    return lab;
  }

  Inks InksOf(const cmsCIELab& lab) const {
    cmsCIEXYZ xyz;
    cmsLab2XYZ(nullptr, &xyz, &lab);
    Triple wanted{xyz.X / cmsD50X, xyz.Y / cmsD50Y, xyz.Z / cmsD50Z};
    // Some Lab values have a negative X or Z, of which a fractional power would be NaN.
    for (double& value : wanted) value = std::pow(std::max(value, 0.0), 1 / gamma_);
    Inks inks{};
    // The first fit uses no black, to learn how much the three inks have in common.
    Fit(wanted, inks);
    const double common = std::min({inks[0], inks[1], inks[2]});
    // The square keeps black out of light colours: 0.2 in common gives 0.04 black, 0.5 gives 0.25,
    // and 1 gives 1.
    inks[3] = common * common;
    // Black has darkened the mix, so the colour inks are fitted again, starting from their former
    // amounts.
    Fit(wanted, inks);
    return inks;
  }

 private:
  // Folds away one ink at a time, black first, halving the 16 colours until one is left. With C
  // and M at 0.5 and no other ink, paper, C, M and C+M each count 0.25.
  Triple Mix(const Inks& inks) const {
    std::array<Triple, 16> mixed = corners_;
    // Writes only the lower half, so each upper entry is still unchanged when it is read.
    for (size_t ink = 4; ink-- > 0;)
      for (size_t i = 0, half = size_t{1} << ink; i < half; ++i)
        mixed[i] = Between(mixed[i], mixed[i + half], inks[ink]);
    return mixed[0];
  }

  // Changes the three colour inks. The mix is linear in each, so each step finds that ink's best.
  void Fit(const Triple& wanted, Inks& inks) const {
    constexpr int kMostRounds = 40;
    constexpr double kUnseen = 1e-6;  // of an ink
    std::array<Triple, 8> mixed;      // of the colour inks' combinations, on so much black
    // Black is fixed during a fit, so folding it once leaves eight colours for all rounds.
    for (size_t i = 0; i < mixed.size(); ++i)
      mixed[i] = Between(corners_[i], corners_[i + 8], inks[3]);
    double change = 1;
    for (int round = 0; round < kMostRounds && change > kUnseen; ++round) {
      change = 0;
      for (size_t ink = 0; ink < 3; ++ink) {
        // mixFrom gives the colour at the present amounts of the two other inks, with this ink
        // absent or full. For ink 0 it mixes entries 0, 2, 4 and 6, or 1, 3, 5 and 7.
        const size_t one = (ink + 1) % 3, other = (ink + 2) % 3;
        const auto mixFrom = [&](size_t i) {
          const size_t j = i + (size_t{1} << other), step = size_t{1} << one;
          return Between(Between(mixed[i], mixed[i + step], inks[one]),
                         Between(mixed[j], mixed[j + step], inks[one]), inks[other]);
        };
        const Triple without = mixFrom(0), with = mixFrom(size_t{1} << ink);
        // Projects the wanted colour on the line from `without` to `with`, which gives the least
        // squared error. If each component goes from 1 to 0.2 and 0.6 is wanted, the ink is 0.5.
        double along = 0, squared = 0;
        for (size_t c = 0; c < 3; ++c) {
          along += (wanted[c] - without[c]) * (with[c] - without[c]);
          squared += (with[c] - without[c]) * (with[c] - without[c]);
        }
        // An ink that changes nothing has 0 for both sums; testing `along` first avoids dividing
        // by that 0.
        const double best = along > 0 ? std::min(along / squared, 1.0) : 0;
        change = std::max(change, std::abs(best - inks[ink]));
        // Set at once, so the next ink in this round already allows for it.
        inks[ink] = best;
      }
    }
  }

  static Triple Between(const Triple& from, const Triple& to, double part) {
    Triple between;
    for (size_t c = 0; c < 3; ++c) between[c] = from[c] + part * (to[c] - from[c]);
    return between;
  }

  double gamma_;
  std::array<Triple, 16> corners_;
};

int SampleColor(const cmsUInt16Number* in, cmsUInt16Number* out, void* model) {
  Inks inks;
  for (size_t i = 0; i < 4; ++i) inks[i] = in[i] / 65535.0;
  const cmsCIELab lab = static_cast<PressModel*>(model)->ColorOf(inks);
  cmsFloat2LabEncoded(out, &lab);
  return TRUE;
}

// Fit keeps the colour inks from 0 to 1 and black is a square of one of them, so each product fits
// 16 bits.
int SampleInks(const cmsUInt16Number* in, cmsUInt16Number* out, void* model) {
  cmsCIELab lab;
  cmsLabEncoded2Float(&lab, in);
  for (const double ink : static_cast<PressModel*>(model)->InksOf(lab))
    *out++ = static_cast<cmsUInt16Number>(std::lround(ink * 65535));
  return TRUE;
}

// Builds identity curves, a grid and identity curves again, an arrangement that the table types of
// version 4 can store.
void WriteTable(cmsHPROFILE profile, cmsTagSignature tag, cmsUInt32Number inputs,
                cmsUInt32Number outputs, cmsSAMPLER16 sample, PressModel& model) {
  const std::unique_ptr<cmsPipeline, decltype(&cmsPipelineFree)> pipeline(
      Require(cmsPipelineAlloc(nullptr, inputs, outputs)), cmsPipelineFree);
  // The pipeline owns the stage; the pointer returned is only lent, for sampling the grid.
  const auto append = [&](cmsStage* stage) {
    Require(cmsPipelineInsertStage(pipeline.get(), cmsAT_END, Require(stage)));
    return stage;
  };
  append(cmsStageAllocToneCurves(nullptr, inputs, nullptr));
  // Four inputs at 9 points make 6561 nodes, and three at 17 make 4913, so both tables stay of
  // similar size.
  cmsStage* grid =
      append(cmsStageAllocCLut16bit(nullptr, inputs == 4 ? 9 : 17, inputs, outputs, nullptr));
  append(cmsStageAllocToneCurves(nullptr, outputs, nullptr));
  Require(cmsStageSampleCLut16bit(grid, sample, &model, 0));
  Require(cmsWriteTag(profile, tag, pipeline.get()));
}

}  // namespace

// Compares each field that PressModel reads, so equal records give equal tables. A NaN makes a
// record differ even from itself.
bool IsSamePress(const TEQCalCMYK& a, const TEQCalCMYK& b) {
  return std::ranges::equal(a.paper, b.paper) && std::ranges::equal(a.blackInk, b.blackInk) &&
         std::ranges::equal(a.colorInks, b.colorInks) &&
         std::ranges::equal(a.overprints, b.overprints) && a.gamma == b.gamma;
}

cmsHPROFILE NewPressProfile(const TEQCalCMYK& cal) {
  PressModel model(cal);
  std::unique_ptr<void, decltype(&cmsCloseProfile)> profile(
      Require(cmsCreateProfilePlaceholder(nullptr)), cmsCloseProfile);
  // The samplers write and read the 16-bit Lab encoding of version 4, which differs from that of
  // version 2.
  cmsSetProfileVersion(profile.get(), 4.3);
  cmsSetDeviceClass(profile.get(), cmsSigOutputClass);
  cmsSetColorSpace(profile.get(), cmsSigCmykData);
  cmsSetPCS(profile.get(), cmsSigLabData);
  // The tables treat paper as white, so its real colour is kept in this tag alone.
  const cmsCIEXYZ paper{cal.paper[0], cal.paper[1], cal.paper[2]};
  Require(cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, &paper));
  WriteTable(profile.get(), cmsSigAToB0Tag, 4, 3, SampleColor, model);
  WriteTable(profile.get(), cmsSigBToA0Tag, 3, 4, SampleInks, model);
  // Until here a failure closes the profile; now that falls to the caller.
  return profile.release();
}

}  // namespace color_engine
