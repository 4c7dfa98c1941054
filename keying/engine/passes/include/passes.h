// The passes that key a frame, in the order in which the renderer runs them. Each has a file of its
// own. PassContext says what holds for all of them.
//
// "Processed foreground" is the shot with the backing taken out: composited, it is added to the new
// background. A matte has one component, full scale on the subject and 0 on clean backing. Regions
// are one-bit images. Images that a pass writes come last.
#pragma once

#include "controls.h"
#include "kel_image.h"
#include "pass_context.h"

namespace kvx {

// subject_region.cpp: the inside of what is certainly subject.
void ComputeSubjectRegion(const PassContext& pass, const KelImg& foreground, const KelImg& subject);

// compression_correction.cpp: rebuilds colours that video compression stored once for several
// pixels. Works on the whole frame. `controls` tells how the picture was compressed, and is told
// what the pass finds out about it.
void CorrectCompression(const PassContext& pass, ControlTable& controls, const KelImg& source,
                        const KelImg& destination);

// red_correction.cpp: evens out specks outside the subject region.
void RedCorrectFG(const PassContext& pass, const KelImg& source, const KelImg& subject,
                  const KelImg& destination);
// After the matte: takes the tint out of transparent parts of the processed foreground.
void TransparencyBalance(const PassContext& pass, const KelImg& matte, const KelImg& processed);

// clear_region.cpp: the pixels that are certainly clean backing. The crude matte is a by-product of
// a clean plate. Clean plate and holdout matte may be null.
void ComputeClearRegion(const PassContext& pass, const KelImg& foreground, const KelImg* cleanPlate,
                        const KelImg* holdout, const KelImg& clear, const KelImg& crudeMatte);

// foreground_overlay.cpp: the shot with a region, and what a garbage matte (may be null) removes,
// tinted.
void RenderForegroundOverlay(const PassContext& pass, const KelImg& foreground,
                             const KelImg* garbage, const KelImg& region, const KelImg& overlay);

// background_reference.cpp: what the backing looks like behind the subject, guessed from the clear
// region around it. `distance` has one component of 16 bits.
void InterpolateBGRef(const PassContext& pass, const KelImg& source, const KelImg& clear,
                      const KelImg& distance, const KelImg& reference);
// How much darker the reference is than the backing colour.
void ComputeShadowChannel(const PassContext& pass, const KelImg& reference, const KelImg& shadow);
// Gives the reference the detail of a clean plate, whose own interpolation is `interpolated`.
void FinalBGRef(const PassContext& pass, const KelImg& cleanPlate, const KelImg& interpolated,
                const KelImg& reference, const KelImg& shadow);

// main_matte.cpp: the matte and the processed foreground, against the backing colour or, with
// ScreenCorrect or CleanPlate, against the reference picture.
void ComputeMatteAndPFG(const PassContext& pass, const KelImg& foreground, const KelImg& reference,
                        const KelImg* clear, const KelImg& processed, const KelImg& matte);

// derivative_matte.cpp: the same where edges are soft, with a treatment of their own for the pixels
// between subject and backing.
struct DerivativeRegions {
  const KelImg& opaque;
  const KelImg& backing;
  const KelImg& between;
  const KelImg& distance;  // one component of 16 bits
};
void ComputeDerivativeMatte(const PassContext& pass, const KelImg& foreground,
                            const KelImg& reference, const KelImg* clear,
                            const DerivativeRegions& regions, const KelImg& processed,
                            const KelImg& matte);

// classic_matte.cpp: matte, spill suppression and output in one, with simpler colour arithmetic.
struct ClassicImages {
  const KelImg& foreground;
  const KelImg* cleanPlate;  // null: the backing colour
  const KelImg* background;  // null unless the output is the composite
  const KelImg* garbage;     // may be null
  const KelImg* holdout;     // may be null
  const KelImg* matte;       // null: only the output is wanted
  const KelImg& output;
};
void ClassicRender(const PassContext& pass, const ClassicImages& images);

// flare_correction.cpp: replaces the backing's light on the subject by that of the surroundings.
void FlareCorrectPass(const PassContext& pass, const KelImg& input, const KelImg& matte,
                      const KelImg* clear, const KelImg& output);

// color_conform.cpp: brings the subject's colours to those of the new background.
void ColorConformPass(const PassContext& pass, const KelImg& input, const KelImg& matte,
                      const KelImg& output);
// auto_conform.cpp: finds the curves that make the sampled background colour of the foreground
// colour.
void AutoConformColors(ControlTable& controls);

// cleanup.cpp: removes what faint backing a key leaves.
void CleanupPass(const PassContext& pass, const KelImg& input, const KelImg& inputMatte,
                 const KelImg& output, const KelImg& outputMatte);

// shadow.cpp: keeps the shadows that the subject casts on the backing.
void ShadowPass(const PassContext& pass, const KelImg& input, const KelImg& inputMatte,
                const KelImg& shadowChannel, const KelImg& output, const KelImg& outputMatte,
                const KelImg& shadowMatte);

// composite.cpp: lays the processed foreground over a plain colour, a grey ramp, a picture or a
// checkerboard.
void CompositeSolid(const PassContext& pass, const KelImg& processed, const KelImg& matte,
                    const KelImg& composite);
void CompositeRamp(const PassContext& pass, const KelImg& processed, const KelImg& matte,
                   const KelImg& composite);
void CompositeBackground(const PassContext& pass, const KelImg& processed, const KelImg& matte,
                         const KelImg& background, const KelImg& composite);
void CompositeChecker(const PassContext& pass, const KelImg& processed, const KelImg& matte,
                      const KelImg& composite);

}  // namespace kvx
