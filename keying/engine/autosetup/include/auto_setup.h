// Sets controls from pixels that the user clicked: "this should be solid", "this is still noisy".
//
// Colours are in role order: the two other channels, then that of the backing, in the range of the
// pixels. A set-up changes controls only as far as the sample asks for, so that samples add up.
// Formulas that would divide by zero leave their control alone.
#pragma once

#include <span>
#include <vector>

#include "controls.h"

namespace kvx {

// spill_setup.cpp: remove and restore the backing's light on the subject.

// How much backing light the flare pass sees in a colour, all as shares of full scale.
struct FlareLevels {
  double level;  // the smaller of two estimates
  double gated;  // with the difference of the two, weighed by the gates
};

struct FlareSample {
  Triple color;
  double transparency;  // 0 to 1
  FlareLevels levels;   // with the controls at the time of the click
  bool remove;          // else restore
};

FlareLevels FlareSampleModel(const Triple& color, double transparency,
                             const ControlTable& controls);

// Fits the spill controls to all samples so far.
void FitFlareControls(const std::vector<FlareSample>& samples, ControlTable& controls);

// opaque_setup.cpp: make a colour of the subject opaque. False when it already was.
bool MainOpaqueSetup(const Triple& color, ControlTable& controls);
void ClassicOpaqueSetup(const Triple& color, ControlTable& controls);
void MonoOpaqueSetup(const Triple& color, ControlTable& controls);

// noise_setup.cpp: samples are transparencies, 0 to full scale, of the matte or the shadow channel.
void HoldShadowSetup(int transparency, ControlTable& controls);
void ShadowNoiseSetup(int transparency, ControlTable& controls);
void NoiseCleanupSetup(int transparency, ControlTable& controls);
void ClassicNoiseSetup(int transparency, ControlTable& controls);
// From all pixels of a stroke.
void DetailCleanupSetup(std::span<const int> transparencies, ControlTable& controls);
void ClassicDetailSetup(std::span<const int> transparencies, ControlTable& controls);
void MonoNoiseSetup(const Triple& color, const Triple& backing, ControlTable& controls);

// clear_region_setup.cpp: which pixels count as clean backing, from points that do and don't.
struct ClearPoint {
  Triple color;
  Triple reference;  // of the clean plate there, or the backing colour
};

// `latest`: the points that the last stroke has added, to `yes` if `growing`, else to `no`. If
// `growing`, the region is made a little larger than the points need, else a little smaller.
void ColorClearRegionSetup(const std::vector<ClearPoint>& yes, const std::vector<ClearPoint>& no,
                           std::span<const ClearPoint> latest, bool growing,
                           ControlTable& controls);
// For black, grey and white backings.
void autoPrelim(const std::vector<ClearPoint>& yes, const std::vector<ClearPoint>& no, bool growing,
                ControlTable& controls);

}  // namespace kvx
