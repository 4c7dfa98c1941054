/*
 * Holds the passes of a key as a constant table, in the order in which they run, and answers
 * questions about that order. Each row says under which controls its pass is on, which buffers it
 * writes and how a Pipeline runs it. A pass reads what earlier rows left in the buffers, so a row
 * can't be moved without checking its inputs. The functions at the end turn buffers into places in
 * this order and back, with the composite one place after the last row. Mistakes in what rows
 * claim to write are caught at compile time.
 */
#include "pass_table.h"

#include "log.h"
#include "passes.h"
#include "pipeline.h"

namespace kvx {
namespace {

using Controls = ControlTable;

// Fits both isOn and spreads. Other rows answer spreads from a blur, a shrink or a radius, the
// settings that make a pixel depend on its neighbours.
bool Always(const Controls&) { return true; }

// Decides between the two MainMatte rows, which exclude each other and fill the same two buffers.
bool IsSoftEdge(const Controls& controls) { return controls.GetAlgorithm() == kSoftEdgeAlgorithm; }

// The whole classic render, which takes in the garbage and holdout mattes too.
void RunClassic(Pipeline& key) {
  const Controls& controls = key.GetControls();
  // There is no background because this pass makes a matte and a processed foreground, not a
  // composite. The two targets must agree with the matte and processed fields of the LinearMatte
  // row.
  const ClassicImages images{.foreground = key.At(kForeground),
                             .cleanPlate = key.IfOn(controls.GetCleanPlate(), kCleanPlate),
                             .background = nullptr,
                             .garbage = key.IfOn(controls.GetGarbage(), kGarbageMatte),
                             .holdout = key.IfOn(controls.GetHoldout(), kHoldoutMatte),
                             .matte = &key.At(kMainMatte),
                             .output = key.At(kFlareForeground)};
  ClassicRender(key.Context(), images);
}

// Shared by the PrelimMatte row and the overlay, which needs the region even when the screen
// correction is off.
void FindClearRegion(Pipeline& key) {
  ComputeClearRegion(key.Context(), key.Shot(), key.CleanPlate(),
                     key.IfOn(key.GetControls().GetHoldout(), kHoldoutMatte), key.At(kClearRegion),
                     key.At(kCrudeMatte));
  // The crude matte is a by-product and not the image of a row, so it is kept explicitly, as the
  // shadow channel and the shadow matte are by their passes.
  key.Keep(kCrudeMatte);
}

// Clears one region in bytes that may hold bits of others. A region's order is the mask of its
// bit: with 0x04, others is 0xFB and a byte of 0x07 becomes 0x03.
void ClearBitPlane(const KelImg& region) {
  const auto others = static_cast<uint8_t>(~region.order);
  // Goes by the stride and not the width, so whole rows of memory are covered. This calls for a
  // full image with a positive stride, not a view of a part.
  const int bytes = region.rowStride;
  for (int y = 0; y < region.height; ++y) {
    auto* const row = reinterpret_cast<uint8_t*>(RowAddress(region, y));
    for (int x = 0; x < bytes; ++x) row[x] &= others;
  }
}

void RenderOverlay(Pipeline& key) {
  const Controls& controls = key.GetControls();
  // Without the screen correction the clear region serves the overlay only.
  const bool isOwnRegion = !controls.GetScreenCorrect();
  // With the screen correction on, the PrelimMatte row has made the region already, and it must
  // not be cleared below because the interpolation reads it.
  if (isOwnRegion) FindClearRegion(key);
  const size_t region =
      controls.GetOverlayMode() == kSubjectOverlay ? kSubjectRegion : kClearRegion;
  RenderForegroundOverlay(key.Context(), key.At(kForeground),
                          key.IfOn(controls.GetGarbage(), kGarbageMatte), key.At(region),
                          key.At(kOverlay));
  if (isOwnRegion) {
    LogPrintf("Clearing overlay");
    // The matte and spill passes ask for the clear region later. What was found for the overlay
    // alone must not reach them, so the bits are removed from the full image and the empty region
    // is kept.
    ClearBitPlane(*key.Full(kClearRegion));
    key.Keep(kClearRegion);
  }
}

// Runs at the end of both MainMatte rows and changes their two buffers in place. It has no row of
// its own, so a change of its control has to repeat the main matte.
void BalanceTransparency(Pipeline& key) {
  if (key.GetControls().GetRedCorrect())
    TransparencyBalance(key.Context(), key.At(kMainMatte), key.At(kMainForeground));
}

// A field that a row leaves out holds kForeground, which stands for no buffer. Buffers that a pass
// fills besides its image or stages belong in alsoWrites, working memory such as kDistance
// included.
constexpr Pass kPasses[] = {
    {.label = "CompressionCorrection",
     .task = "Computing Compression Corrected FG",
     .node = "DeCompress",
     .isOn = [](const Controls& controls) { return controls.GetCompressionCorrection() != 0; },
     .image = kCorrectedForeground,
     .alsoWrites = {kCorrectedCleanPlate},
     .run = [](Pipeline& key) { key.CorrectWholeFrame(); }},

    {.label = "SubjectRegion",
     .task = "Computing Subject Region",
     .node = "SubjectOverlay",
     .isOn = [](const Controls& controls) { return controls.GetRedCorrect() != 0; },
     .spreads = Always,
     .image = kSubjectRegion,
     .run =
         [](Pipeline& key) {
           ComputeSubjectRegion(key.Context(), key.At(kForeground), key.At(kSubjectRegion));
         }},

    // The red correction has nothing to do after the compression correction, which makes the same
    // buffer.
    {.label = "RedCorrect",
     .task = "Computing Red Corrected FG",
     .node = "RedCorrect",
     .isOn = [](const Controls& controls) { return controls.GetRedCorrect() != 0; },
     .spreads = Always,
     .image = kCorrectedForeground,
     .run =
         [](Pipeline& key) {
           // Reads the region that the row above makes; both rows hang on the same control, so one
           // is never on without the other.
           RedCorrectFG(key.Context(), key.At(kForeground), key.At(kSubjectRegion),
                        key.At(kCorrectedForeground));
         }},

    {.label = "PrelimMatte",
     .task = "Computing Clear Region",
     .node = "ScreenOverlay",
     .isOn = [](const Controls& controls) { return controls.GetScreenCorrect() != 0; },
     .spreads = Always,
     .image = kClearRegion,
     .alsoWrites = {kCrudeMatte},
     .run = FindClearRegion},

    {.label = "RenderOverlay",
     .task = "Rendering Foreground Overlay",
     .isOn = [](const Controls& controls) { return controls.GetGUI() != 0; },
     .spreads = Always,
     .image = kOverlay,
     .alsoWrites = {kClearRegion, kCrudeMatte},
     .run = RenderOverlay},

    {.label = "Interpolate",
     .task = "Computing KVX_BG_REF",
     .node = "Interp",
     .isOn = [](const Controls& controls) { return controls.GetScreenCorrect() != 0; },
     .spreads = Always,
     .image = kReference,
     .alsoWrites = {kShadowChannel, kDistance},
     .run =
         [](Pipeline& key) {
           InterpolateBGRef(key.Context(), key.Shot(), key.At(kClearRegion), key.At(kDistance),
                            key.At(kReference));
           // Has to follow the interpolation, since it is computed from the reference just made.
           ComputeShadowChannel(key.Context(), key.At(kReference), key.At(kShadowChannel));
           // ShadowFilter reads the channel many rows later. The distances are not kept:
           // ClearFrame and the soft edge matte write their own into the same buffer.
           key.Keep(kShadowChannel);
         }},

    {.label = "ClearFrame",
     .task = "Computing KVX_FINAL_BG_REF",
     .node = "Clearf",
     .isOn =
         [](const Controls& controls) {
           // The plate alone is not enough, because this pass refines the reference that
           // Interpolate makes under the screen correction.
           return controls.GetCleanPlate() && controls.GetScreenCorrect();
         },
     .input = kCleanPlate,
     .spreads = Always,
     .image = kCleanPlateReference,
     .alsoWrites = {kShadowChannel, kDistance},
     .reworks = kReference,  // which takes the plate's detail
     .run =
         [](Pipeline& key) {
           // Followed without a test: the row counts on a plate being there, as isOn asks for its
           // control and input names its slot.
           const KelImg& plate = *key.CleanPlate();
           // The plate is interpolated over the same clear region as the shot, so that the next
           // step has the plate both with and without its detail.
           InterpolateBGRef(key.Context(), plate, key.At(kClearRegion), key.At(kDistance),
                            key.At(kCleanPlateReference));
           // Changes kReference in place. A second run must therefore start from the reference as
           // Interpolate leaves it, which is what reworks declares.
           FinalBGRef(key.Context(), plate, key.At(kCleanPlateReference), key.At(kReference),
                      key.At(kShadowChannel));
         }},

    {.label = "MainMatte",
     .task = "Computing Matte and PFG",
     .node = "MPFG",
     .isOn = [](const Controls& controls) { return !IsSoftEdge(controls); },
     .spreads = [](const Controls& controls) { return controls.GetKernelRadius() > 0; },
     .matte = kMainMatte,
     .processed = kMainForeground,
     .run =
         [](Pipeline& key) {
           ComputeMatteAndPFG(key.Context(), key.Shot(), key.Reference(), key.ClearRegion(),
                              key.At(kMainForeground), key.At(kMainMatte));
           // Needs both results of the line above, so it can't come earlier.
           BalanceTransparency(key);
         }},

    {.label = "MainMatte",
     .task = "Computing Matte and PFG",
     .node = "MPFG",
     .isOn = IsSoftEdge,
     .spreads = Always,
     .matte = kMainMatte,
     .processed = kMainForeground,
     .alsoWrites = {kOpaqueRegion, kBackingRegion, kBetweenRegion, kDistance},
     .run =
         [](Pipeline& key) {
           // The three regions and the distances are working memory of this algorithm; they are
           // listed in alsoWrites but not kept.
           ComputeDerivativeMatte(key.Context(), key.Shot(), key.Reference(), key.ClearRegion(),
                                  {.opaque = key.At(kOpaqueRegion),
                                   .backing = key.At(kBackingRegion),
                                   .between = key.At(kBetweenRegion),
                                   .distance = key.At(kDistance)},
                                  key.At(kMainForeground), key.At(kMainMatte));
           BalanceTransparency(key);
         }},

    {.label = "Spill",
     .task = "Computing Flare Corrected PFG",
     .node = "Flare",
     .isOn = [](const Controls& controls) { return controls.SuppressesSpill(); },
     .processed = kFlareForeground,
     .run =
         [](Pipeline& key) {
           // Only the colours get a new stage here. The matte stays the one of an earlier pass,
           // and later passes go on reading it through Matte().
           FlareCorrectPass(key.Context(), key.Processed(), key.Matte(), key.ClearRegion(),
                            key.At(kFlareForeground));
         }},

    {.label = "ColorCorrect",
     .task = "Computing Color Conformed PFG",
     .node = "ColorC",
     .isOn = [](const Controls& controls) { return controls.GetColorConform() != 0; },
     .processed = kConformForeground,
     .run =
         [](Pipeline& key) {
           ColorConformPass(key.Context(), key.Processed(), key.Matte(),
                            key.At(kConformForeground));
         }},

    {.label = "CleanUp",
     .task = "Computing Cleanup Matte and PFG",
     .node = "CleanUp",
     .isOn = [](const Controls& controls) { return controls.GetCleanup() != 0; },
     .spreads =
         [](const Controls& controls) { return controls.GetCUShrink() || controls.GetCUBlur(); },
     .matte = kCleanupMatte,
     .processed = kCleanupForeground,
     .run =
         [](Pipeline& key) {
           // Processed() and Matte() give the newest stages before this pass, whichever rows made
           // them, so the optional passes above can be switched off without a change here.
           CleanupPass(key.Context(), key.Processed(), key.Matte(), key.At(kCleanupForeground),
                       key.At(kCleanupMatte));
         }},

    {.label = "ShadowFilter",
     .task = "Computing Shadow Enhanced Matte and PFG",
     .node = "Shadow",
     .isOn =
         [](const Controls& controls) {
           // The shadow channel comes from the interpolated reference, so without the screen
           // correction there would be nothing to filter.
           return controls.GetShadow() && controls.GetScreenCorrect();
         },
     .spreads = [](const Controls& controls) { return controls.GetShadowBlur() != 0; },
     .matte = kShadowedMatte,
     .processed = kShadowForeground,
     .alsoWrites = {kShadowMatte},
     .run =
         [](Pipeline& key) {
           ShadowPass(key.Context(), key.Processed(), key.Matte(), key.At(kShadowChannel),
                      key.At(kShadowForeground), key.At(kShadowedMatte), key.At(kShadowMatte));
           // Kept because the host may choose the filtered shadow itself as its output, and
           // WriteOutput expands it only while it is valid.
           key.Keep(kShadowMatte);
         }},

    {.label = "LinearMatte",
     .task = "Computing Classic Matte",
     .isClassic = true,
     .isOn = Always,
     .spreads =
         [](const Controls& controls) {
           return controls.GetClassicShrink() || controls.GetClassicBlur();
         },
     .matte = kMainMatte,
     .processed = kFlareForeground,
     .run = RunClassic},
};

// Tries every slot against every row, so a row that names a reserved number or an image of the
// host stops the build.
static_assert(std::ranges::all_of(kPasses,
                                  [](const Pass& pass) {
                                    for (size_t slot = 0; slot < kBuffers; ++slot)
                                      if (pass.Writes(slot) && !HasMemory(slot)) return false;
                                    return true;
                                  }),
              "What a pass writes has a shape in buffer_list.def");
// Reads as "no matte, or also a processed foreground". Spill, with colours alone, passes; a row
// with a matte alone would not compile.
static_assert(std::ranges::all_of(kPasses,
                                  [](const Pass& pass) { return !pass.matte || pass.processed; }),
              "Colours are multiplied by their matte: a pass that makes a new one makes both");

}  // namespace

// The span points into the constant table, so pointers to its rows stay good for the whole run and
// can be compared to tell which comes first.
std::span<const Pass> Passes() { return kPasses; }

// Equals the number of rows: with 14 passes at places 0 to 13, the composite is at 14.
size_t CompositePlace() { return std::size(kPasses); }

// Maps each stage of a matte or processed foreground to the first of its kind: kCleanupMatte gives
// kMainMatte, and kConformForeground gives kMainForeground. Other buffers come back unchanged.
size_t FirstStageOf(size_t buffer) {
  for (const auto stage : {&Pass::matte, &Pass::processed}) {
    const auto isStage = [&](const Pass& pass) { return pass.*stage != kForeground; };
    // The test for a buffer other than 0 keeps kForeground from matching the rows that have no
    // such stage.
    const auto isIt = [&](const Pass& pass) { return buffer && pass.*stage == buffer; };
    if (std::ranges::any_of(kPasses, isIt)) return std::ranges::find_if(kPasses, isStage)->*stage;
  }
  return buffer;
}

// Several rows may write one buffer, and the first counts whether it is on or not:
// kCorrectedForeground gives 0, though RedCorrect at place 2 makes it too. A buffer that no pass
// makes gives kNoPlace.
size_t FirstPlaceOf(size_t buffer) {
  if (buffer == kComposite) return CompositePlace();
  const Pass* const pass =
      std::ranges::find_if(kPasses, [&](const Pass& made) { return made.Writes(buffer); });
  return pass == std::end(kPasses) ? kNoPlace : size_t(pass - kPasses);
}

size_t BufferMadeAt(size_t place) {
  // kBuffers is one more than the last slot, so it can't be mistaken for a buffer, but must not be
  // used as an index either.
  if (place > CompositePlace()) return kBuffers;
  if (place == CompositePlace()) return kComposite;
  const Pass& pass = kPasses[place];
  // A row with both stages is named by its matte: place 7 gives kMainMatte, while Spill at place 9
  // has colours only and gives kFlareForeground. FirstPlaceOf doesn't always lead back, as place 2
  // gives a buffer first made at 0.
  return pass.image != kForeground   ? pass.image
         : pass.matte != kForeground ? pass.matte
                                     : pass.processed;
}

}  // namespace kvx
