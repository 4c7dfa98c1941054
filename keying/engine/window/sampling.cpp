// The mouse tools: from clicked points to controls. Every tool reads the pixels under its points,
// hands their colours to a set-up, marks what that made stale and shows the window the new values.

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <span>
#include <utility>

#include "control_text.h"
#include "log.h"
#include "slider_banks.h"
#include "window_operations.h"

namespace kvx {
namespace {

using enum Control;

// Sums of colours, for their mean.
struct Mean {
  // 64 bits because a drag may collect many points: 16-bit components of 65535 would overflow a
  // 32-bit sum after 32768 of them.
  std::array<int64_t, 3> sums{};
  int64_t count = 0;

  void Add(const Triple& color) {
    for (int i = 0; i < 3; ++i) sums[i] += color[i];
    ++count;
  }
  // Needs at least one colour, or it divides by zero. The scale goes in before the division, so
  // that the fraction counts: components 1 and 2 with scale 257 give 771 / 2 = 385, where scaling
  // the truncated mean would give 257.
  Triple Get(int scale = 1) const {
    return {int32_t(sums[0] * scale / count), int32_t(sums[1] * scale / count),
            int32_t(sums[2] * scale / count)};
  }
};

// Leaves at most `most` of the points from `first` on, evenly spread.
void KeepEvenly(std::vector<ClearPoint>& points, size_t first, size_t most) {
  // Rounded up, so that what remains can't exceed `most`: 1200 new points with a limit of 500 give
  // step 3 and leave 400, and 501 give step 2 and leave 251. Without new points the step is 0, but
  // then the loop below doesn't run.
  const size_t step = (points.size() - first + most - 1) / most;
  size_t end = first;
  // Compacts in place. `end` can't overtake `i`, as the step is at least 1 here, so no point is
  // overwritten before it is read. Points before `first` stay untouched.
  for (size_t i = first; i < points.size(); i += step) points[end++] = points[i];
  points.resize(end);
}

// The last made of the buffers that a tool reads; none when it doesn't sample.
std::optional<Buffer> LastBufferRead(int tool) {
  // samplesToIntelligence takes the answer as what must be current before a tool runs, and ignores
  // tools without one. A new tool has to be entered here as well as in Run.
  switch (tool) {
    case kSampleBacking:
      return kForeground;
    case kAddClear:
    case kRemoveClear:
    case kSampleOpaque:
    case kHoldDetail:
    case kRemoveNoise:
      return kMainMatte;
    case kMatchColor:
    case kRemoveSpill:
    case kRestoreSpill:
    case kTintShadow:
    case kSolidBackground:
      return kComposite;
    default:
      return std::nullopt;
  }
}

}  // namespace

// One evaluation of the clicked points.
class WindowOperations::Sampler {
 public:
  // `clicked` has at least one point.
  Sampler(WindowOperations& window, std::vector<Point> clicked, const KelImg* picked)
      : w_(window),
        clicked_(std::move(clicked)),
        renderer_(window.renderer_),
        controls_(window.controls_),
        picked_(picked),
        step_(controls_.ProxyStep()),
        foreground_{renderer_.GetFullImage(kForeground), 1},
        matte_(SourceOr(kMainMatte, foreground_)),
        shadow_(SourceOr(kShadowChannel, foreground_)),
        processed_(IsValid(kMainForeground) ? SourceOr(kMainForeground, foreground_) : foreground_),
        newest_(IsValid(kFlareForeground) ? SourceOr(kFlareForeground, processed_) : processed_),
        background_(picked ? Source{picked, 1}
                    : controls_.GetBGMode() == kOverImage
                        ? SourceOr(kBackground, SourceOr(kComposite, foreground_))
                        : SourceOr(kComposite, foreground_)),
        cleanPlate_{controls_.GetCleanPlate() ? renderer_.GetFullImage(kCleanPlate) : nullptr, 1},
        fullScale_(std::max(controls_.GetPixMax(), 1)) {}

  // Applies the tool. Returns the text for the history list; null when there is nothing to tell.
  const char* Run(int tool);

 private:
  // An image, and which of its pixels can be read. Buffers hold those that were computed: with
  // Proxy 4, every fourth.
  struct Source {
    const KelImg* image;
    // Distance between readable pixels in both directions; 1 when every pixel counts.
    int step;
  };

  bool IsValid(size_t slot) const { return renderer_.GetBufferNames().IsValid(slot); }
  // Slots before kCorrectedForeground are read pixel by pixel, the later ones on the proxy grid. A
  // missing image is replaced by `other` together with its step, since the step belongs to the
  // image and not to the slot.
  Source SourceOr(size_t slot, const Source& other) const {
    const KelImg* image = renderer_.GetFullImage(slot);
    return image ? Source{image, slot < kCorrectedForeground ? 1 : step_} : other;
  }

  // Rounds down to the last computed pixel: with step 4, a click at x = 25 reads column 24. The
  // limit to the last column and row comes first, as a picked image may be smaller than the frame;
  // one of a single pixel gives that pixel for every point.
  int ReadAt(const Source& source, Point at, int component) const {
    const auto& [image, step] = source;
    return ToInt(ReadComponent(*image, std::min(at.x, image->width - 1) / step * step,
                               std::min(at.y, image->height - 1) / step * step, component));
  }
  // Red, green, blue.
  Triple ColorAt(const Source& source, Point at) const {
    const ChannelOffsets offsets = GetChannelOffsets(*source.image);
    return {ReadAt(source, at, offsets.r), ReadAt(source, at, offsets.g),
            ReadAt(source, at, offsets.b)};
  }
  // The two other channels, then that of the backing.
  Triple RolesAt(const Source& source, Point at) const {
    // The order depends on the present ColorIndex, so colours read before and after a change of
    // the backing's channel can't be compared.
    const RoleOffsets offsets = GetRoleOffsets(*source.image, controls_.GetColorIndex());
    return {ReadAt(source, at, offsets.p), ReadAt(source, at, offsets.q),
            ReadAt(source, at, offsets.s)};
  }
  // With a clean plate the backing differs from point to point. Otherwise the one sampled colour
  // serves the whole frame; it is stored in role order already, so both ways give the same order.
  Triple BackingAt(Point at) const {
    return cleanPlate_.image ? RolesAt(cleanPlate_, at) : controls_.GetBackingColorRaw();
  }
  // The factor from picked colours to the range of the foreground's pixels: the colour box of the
  // window has 8 bits.
  int PickScale() const {
    // 257 takes 255 exactly to 65535. Without a picked image, or when both have the same depth,
    // colours stay as they are.
    return picked_ && picked_->type == KEL_8_BIT && foreground_.image->type != KEL_8_BIT ? 257 : 1;
  }
  // The matte holds opacity, so 0 there gives fullScale_, which is fully transparent.
  int TransparencyAt(const Source& matte, Point at) const {
    return fullScale_ - ReadAt(matte, at, 0);
  }
  // The point is moved to the proxy grid, as in ReadAt. Without a region nothing counts as clear.
  bool IsClear(Point at) const {
    const KelImg* image = renderer_.GetFullImage(kClearRegion);
    if (!image) return false;
    const Region region(*image);
    return region.Test(region.Row(at.y / step_ * step_), at.x / step_ * step_);
  }
  // Whether the clear region is that of the present controls.
  bool HasClearRegion() const { return controls_.GetScreenCorrect() && !controls_.IsClassic(); }
  // Where the clear region lies, the key sees no subject, so what darkens the backing there is
  // treated as shadow. A region left from other controls doesn't count.
  bool IsShadow(Point at) const { return HasClearRegion() && IsClear(at); }

  // Shows the new value of a control on its slider.
  void Sync(Control control) const {
    w_.window_.Send("sync_auto_%s\t%s", InfoOf(control).key,
                    ValuesText(controls_, control).c_str());
  }

  const char* SampleBacking();
  const char* MatchColor();
  const char* SampleClearRegion(bool add);
  const char* SampleOpaque();
  const char* HoldDetail();
  const char* RemoveNoise();
  const char* SampleSpill(bool remove);
  const char* TintShadow();
  const char* PickSolidBackground();

  WindowOperations& w_;
  const std::vector<Point> clicked_;
  kvxRenderer& renderer_;
  ControlTable& controls_;
  const KelImg* picked_;
  // Members are initialised in the order of their declaration, and SourceOr uses renderer_ and
  // step_, while the later sources fall back on the earlier ones. Moving a source up would read a
  // member that isn't set yet.
  int step_;
  Source foreground_, matte_, shadow_;
  Source processed_;   // the main matte's
  Source newest_;      // after spill correction, if there is one
  Source background_;  // where background colours are picked
  Source cleanPlate_;  // no image while none is used
  // At least 1, so it can be divided by.
  int fullScale_;
};

// The default stands for kSolidBackground: samplesToIntelligence lets no tool through that
// LastBufferRead doesn't know, and the others have their own case.
const char* WindowOperations::Sampler::Run(int tool) {
  switch (tool) {
    case kSampleBacking:
      return SampleBacking();
    case kMatchColor:
      return MatchColor();
    case kAddClear:
    case kRemoveClear:
      return SampleClearRegion(tool == kAddClear);
    case kSampleOpaque:
      return SampleOpaque();
    case kHoldDetail:
      return HoldDetail();
    case kRemoveNoise:
      return RemoveNoise();
    case kRemoveSpill:
    case kRestoreSpill:
      return SampleSpill(tool == kRemoveSpill);
    case kTintShadow:
      return TintShadow();
    default:
      return PickSolidBackground();
  }
}

// Takes the mean of the colours as the backing and the mean of the positions as the place of the
// sample. Clicks at (0, 31) and (10, 1) are kept as SampleX 5 and SampleY 16.
const char* WindowOperations::Sampler::SampleBacking() {
  Mean color, place;
  for (const Point at : clicked_) {
    color.Add(ColorAt(foreground_, at));
    place.Add({at.x, at.y, 0});
  }
  const auto [r, g, b] = color.Get();
  w_.setBackingColor(r, g, b);
  w_.enableMatte();
  w_.ShowComposite();
  LogPrintf("samplesToIntelligence");
  controls_.SetSampleX(place.Get()[0]);
  controls_.SetSampleY(place.Get()[1]);
  // The tool works once, so that the next click doesn't replace the backing. The control is
  // compared because the points carry their own tool, and another one may have been chosen since
  // they were taken.
  if (controls_.GetMouseTool() == kSampleBacking) controls_.SetMouseTool(kPointer);
  Sync(BackingColor);
  controls_.SetUpdateThumbs(1);
  return "Sample backing color";
}

// Sorts the points into two means by the matte: more than half transparent is background, the rest
// subject. At 8 bits the limit is 127, so a transparency of 200 goes to the background. A picked
// colour is background wherever the point lies.
const char* WindowOperations::Sampler::MatchColor() {
  LogPrintf("samplesToIntelligence::Sample Color Correct");
  Mean foreground, background;
  for (const Point at : clicked_) {
    if (picked_ || TransparencyAt(matte_, at) > fullScale_ / 2) {
      background.Add(ColorAt(background_, at));
    } else {
      foreground.Add(ColorAt(newest_, at));
    }
  }
  // A side that wasn't clicked keeps its earlier sample, so subject and background can come from
  // two separate clicks. The test also keeps Get from dividing by zero.
  if (foreground.count) {
    const auto [r, g, b] = foreground.Get();
    controls_.SetFGSample(r, g, b);
    LogPrintf("samplesToIntelligence::Color Correct FG %d %d %d", r, g, b);
  }
  if (background.count) {
    const auto [r, g, b] = background.Get(PickScale());
    controls_.SetBGSample(r, g, b);
    LogPrintf("samplesToIntelligence::Color Correct BG %d %d %d", r, g, b);
  }
  w_.EnableColorConform();
  renderer_.InvalidateFrom(kConformForeground);
  SyncSliders(controls_, w_.window_);
  return nullptr;
}

// Extends the list of one kind by the clicked points, next to those that stand at this place of
// the history, and fits the region's controls to both lists. The lists are looked up anew each
// time, so samples that were undone have no influence.
const char* WindowOperations::Sampler::SampleClearRegion(bool add) {
  LogPrintf("samplesToIntelligence Sample Clear Begin...");
  if (cleanPlate_.image) LogPrintf("samplesToIntelligence will use clean plate sample points");
  // Must be read before CountSamples, which records a change and so moves on to the next state.
  const size_t before = w_.StateOfSamples(RotoYesPoints);
  std::vector<ClearPoint> yes = w_.yesPoints_.At(before), no = w_.noPoints_.At(before);
  std::vector<ClearPoint>& extended = add ? yes : no;
  // From this index on the points are new. Thinning, the step for the history and the set-up all
  // rely on it.
  const size_t known = extended.size();
  // Points that the region treats right already tell nothing new once there are some of both kinds.
  const bool hasBoth = !yes.empty() && !no.empty();
  bool isRight = true;
  for (const Point at : clicked_) {
    // Right means clear for the adding tool and not clear for the removing one. While there is no
    // region of the present controls, no point counts as right, so each one is kept.
    const bool isRightHere = HasClearRegion() && IsClear(at) == add;
    isRight &= isRightHere;
    if (isRightHere && hasBoth) continue;
    extended.push_back({RolesAt(foreground_, at), BackingAt(at)});
  }
  // The set-up compares each point of one list with each of the other.
  constexpr size_t kMostOfDrag = 500;
  // Thins the new points and leaves the earlier samples alone. `isRight` has been settled before,
  // from all clicked points.
  KeepEvenly(extended, known, kMostOfDrag);
  // A copy, since the set-up below still needs the whole list after this part has moved into the
  // history.
  std::vector<ClearPoint> added(extended.begin() + known, extended.end());
  w_.CountSamples(RotoYesPoints, yes.size(), RotoNoPoints, no.size());
  // Both kinds get a step from `before` to `after`, one of them empty, because both lists are
  // looked up with the same state.
  const size_t after = w_.StateOfSamples(RotoYesPoints);
  (add ? w_.noPoints_ : w_.yesPoints_).AddStep(before, after, {});
  (add ? w_.yesPoints_ : w_.noPoints_).AddStep(before, after, std::move(added));
  LogPrintf("samplesToIntelligence::calling autoPrelim::%d yes points, %d no points, skp size = %d",
            int(yes.size()), int(no.size()), int(std::max(yes.size(), no.size())));
  for (const auto& [name, points] : {std::pair{"yes", &yes}, {"no", &no}}) {
    // An empty list has no last point to report.
    if (points->empty()) continue;
    const auto [r, g, b] = points->back().color;
    LogPrintf("samplesToIntelligence:: %s point r = %d g = %d b = %d", name, r, g, b);
  }

  // The controls are fitted again when at least one clicked point was treated wrongly; otherwise
  // they stay, and the click just makes sure that the stage is on. Backings without a colour have
  // a set-up of their own.
  const bool mono = controls_.GetMono();
  if (!isRight && mono) {
    autoPrelim(yes, no, add, controls_);
  } else if (!isRight) {
    ColorClearRegionSetup(yes, no, std::span(extended).subspan(known), add, controls_);
  }
  w_.EnableClearRegion();
  renderer_.InvalidateFrom(kClearRegion);
  if (mono) {
    Sync(MonoRotoDensity);
  } else {
    for (const Control control : {Tolerance, OuterBlackGloss, OuterBlackGloss2}) Sync(control);
  }
  return add ? "Add overlay" : "Remove overlay";
}

// Each point that is more transparent than all before it is fitted. With transparencies of 100, 40
// and 180, the first and the third are used. A point that is fully opaque already changes no
// control, as `most` starts at 0.
const char* WindowOperations::Sampler::SampleOpaque() {
  LogPrintf("samplesToIntelligence Sample Opaque");
  const bool mono = controls_.GetMono();
  int most = 0;
  for (const Point at : clicked_) {
    const int transparency = TransparencyAt(matte_, at);
    if (transparency <= most) continue;
    most = transparency;
    const Triple color = RolesAt(foreground_, at);
    if (mono) {
      MonoOpaqueSetup(color, controls_);
    } else {
      // Both algorithms get the sample, whichever is in force, so it still holds after a switch
      // between them. The sliders further down are updated for the one in force.
      ClassicOpaqueSetup(color, controls_);
      MainOpaqueSetup(color, controls_);
    }
  }
  w_.enableMatte();
  renderer_.InvalidateFrom(kMainForeground);
  if (mono) {
    for (const Control control : {MonoDensity, MonoGloss}) Sync(control);
  } else if (controls_.IsClassic()) {
    for (const Control control : {ClassicMatteDensity, ClassicBlackGloss}) Sync(control);
  } else {
    for (const Control control : {MatteDensity, BlackGloss}) Sync(control);
  }
  return "Fill matte";
}

// Decides for the whole stroke whether it is about shadow or about detail of the subject, then
// fits that stage to the points of the winning kind.
const char* WindowOperations::Sampler::HoldDetail() {
  // A stroke along hair touches clear backing, too, and doesn't ask for the shadows there.
  const auto inShadow = std::ranges::count_if(clicked_, [&](Point at) { return IsShadow(at); });
  // Takes a strict majority: 5 shadow points of 8 make it a shadow stroke, 4 of 8 don't.
  const bool holdsShadow = 2 * inShadow > std::ssize(clicked_);
  // Can't stay empty: a shadow majority has at least one shadow point, and otherwise at least half
  // of the points, of which there is one or more, are not in shadow. The maximum below depends on
  // that.
  std::vector<int> held;
  for (const Point at : clicked_)
    if (IsShadow(at) == holdsShadow)
      held.push_back(TransparencyAt(holdsShadow ? shadow_ : matte_, at));
  if (holdsShadow) {
    // The most transparent of the points is the faintest shadow that was clicked.
    HoldShadowSetup(std::ranges::max(held), controls_);
    w_.EnableShadow();
  } else {
    // The clean-up stays off if it is: all detail shows then.
    DetailCleanupSetup(held, controls_);
    ClassicDetailSetup(held, controls_);
    ShowBank(kCleanupBank, controls_, w_.window_);
  }
  renderer_.InvalidateFrom(kCleanupForeground);
  for (const Control control : {CUThreshold, CleanUp, ShadowLo}) Sync(control);
  return holdsShadow ? "Hold Shadow" : "Restore Detail";
}

// Fits the clean-up to the most opaque noise under the stroke, point by point, or the shadow
// controls where shadows are on and the point is in the clear region.
const char* WindowOperations::Sampler::RemoveNoise() {
  const bool mono = controls_.GetMono();
  // Starting from full transparency, a point that is clear already asks for nothing. Then each
  // lower value is fitted in turn: of 240, 200 and 220, the first two.
  int leastShadow = fullScale_, leastMatte = fullScale_;
  // A stroke along faint haze may graze the subject: fitted to that, the clean-up would make holes in all of it.
  const auto isFaint = [&](Point at) { return TransparencyAt(matte_, at) > fullScale_ / 4 * 3; };
  // At 8 bits, a point is faint above 189. When more than half are, points below 85 are skipped as
  // grazed subject. A stroke that lies mostly on denser parts is taken at its word, and all its
  // points count.
  const bool isAlongHaze = 2 * std::ranges::count_if(clicked_, isFaint) > std::ssize(clicked_);
  for (const Point at : clicked_) {
    const int shadow = TransparencyAt(shadow_, at), matte = TransparencyAt(matte_, at);
    if (isAlongHaze && matte < fullScale_ / 3) continue;
    if (mono) {
      // Needs colour and backing at the point instead of its transparency, so each remaining point
      // is passed on without comparing it with the others.
      MonoNoiseSetup(RolesAt(foreground_, at), BackingAt(at), controls_);
    } else if (controls_.GetShadow() && IsShadow(at) && shadow < leastShadow) {
      // Shadows that nobody asked for would bring the uneven light of the backing back.
      leastShadow = shadow;
      ShadowNoiseSetup(shadow, controls_);
      w_.EnableShadow();
    } else if (matte < leastMatte) {
      leastMatte = matte;
      NoiseCleanupSetup(matte, controls_);
      ClassicNoiseSetup(matte, controls_);
      w_.EnableCleanup();
    }
  }
  renderer_.InvalidateFrom(kCleanupForeground);
  if (mono) {
    for (const Control control : {MonoDensity, MonoGloss}) Sync(control);
  } else {
    for (const Control control : {CleanUp, ShadowHi}) Sync(control);
  }
  return "Remove noise";
}

// Spill to remove and spill to restore share one list, told apart by a flag, and the controls are
// fitted to all standing samples at once. A new click therefore refines the earlier ones instead
// of replacing them.
const char* WindowOperations::Sampler::SampleSpill(bool remove) {
  const size_t before = w_.StateOfSamples(FlareYesPoints);
  std::vector<FlareSample> samples = w_.flareSamples_.At(before), added;
  for (const Point at : clicked_) {
    // A picked colour lies nowhere in the frame: it is taken for one of the subject.
    Triple color = RolesAt(picked_ ? Source{picked_, 1} : processed_, at);
    for (int32_t& component : color) component *= PickScale();
    // As a fraction, 0 for opaque and 1 for clear, whatever the depth of the pixels.
    const double transparency = picked_ ? 0 : double(TransparencyAt(matte_, at)) / fullScale_;
    // The model is computed with the controls as they are before this fit, for all points of the
    // stroke alike.
    added.push_back(
        {color, transparency, FlareSampleModel(color, transparency, controls_), remove});
  }
  samples.insert(samples.end(), added.begin(), added.end());
  const size_t removed = std::ranges::count(samples, true, &FlareSample::remove);
  // Comes before the second StateOfSamples, which must see the state that this change creates.
  // What isn't to be removed counts as restored.
  w_.CountSamples(FlareYesPoints, removed, FlareNoPoints, samples.size() - removed);
  w_.flareSamples_.AddStep(before, w_.StateOfSamples(FlareYesPoints), std::move(added));
  FitFlareControls(samples, controls_);
  renderer_.InvalidateFrom(kFlareForeground);
  w_.window_.Send("flip_down_fc");
  for (const Control control : {Gate2, Gate1, WhiteBalance, BlackBalance}) Sync(control);
  return remove ? "Remove spill" : "Restore spill";
}

// Uses the last point alone, so a drag ends on the colour that is wanted.
const char* WindowOperations::Sampler::TintShadow() {
  auto [r, g, b] = ColorAt(background_, clicked_.back());
  for (int* component : {&r, &g, &b}) *component *= PickScale();
  // Darkens in steps of 15 percent until the sum of the three is at most half of full scale. A
  // pick of 200, 180, 160 has a sum of 540 and is brought down to 127 or less. A common factor
  // keeps the proportions, apart from rounding.
  while (r + g + b > fullScale_ / 2) {
    for (int* component : {&r, &g, &b}) *component = ToInt(*component * 0.85);
  }
  controls_.SetShadowTint(r, g, b);
  w_.EnableShadow();
  renderer_.InvalidateFrom(kShadowForeground);
  Sync(ShadowTint);
  return "Tint shadow";
}

const char* WindowOperations::Sampler::PickSolidBackground() {
  const auto [r, g, b] = ColorAt(background_, clicked_.back());
  // The setter takes 8-bit values and brings them to the range of the shot, so 180 in a 16-bit
  // shot is stored as 46260 and PickScale isn't applied here. Deeper pixels are in that range
  // already and are stored raw.
  if (background_.image->type == KEL_8_BIT) {
    controls_.SetSolidBGColor(r, g, b);
  } else {
    controls_.SetRaw(SolidBGColor, controls_.Storable({r, g, b}));
  }
  renderer_.InvalidateFrom(kComposite);
  return nullptr;
}

void WindowOperations::AddSamplePoint(int x, int y) {
  if (!renderer_.GetFullImage(kForeground)) return;
  // Dragging collects points with every tool, also those that don't sample.
  const int tool = controls_.GetMouseTool();
  // Points of another tool are dropped, so that a drag with the pointer can't mix into the next
  // sample.
  if (tool != clicked_.tool) clicked_ = {tool, {}};
  // A drag may leave the picture: in a frame of 64 by 32, (-5, 10000) becomes (0, 31).
  clicked_.points.push_back(
      {std::clamp(x, 0, renderer_.GetWidth() - 1), std::clamp(y, 0, renderer_.GetHeight() - 1)});
}

// Drops points that don't fit the frame, checks that the tool has what it needs, brings the
// buffers it reads up to date, and only then lets a Sampler evaluate the points. Changed controls
// are recorded after that. The early returns lose the points, as they were taken from the
// collection before.
void WindowOperations::samplesToIntelligence(Clicked clicked, const KelImg* picked) {
  LogPrintf("inside kvxRenderer::samplesToIntelligence");
  // Points may be left from a frame of another size.
  std::erase_if(clicked.points, [&](Point at) {
    // Without a foreground all points go, and the test for an empty list below ends the call.
    const KelImg* const frame = renderer_.GetFullImage(kForeground);
    return !frame || at.x >= frame->width || at.y >= frame->height;
  });
  const int tool = clicked.tool;
  const std::optional<Buffer> read = LastBufferRead(tool);
  if (!read || clicked.points.empty()) return;
  // Buffers behind the foreground mean nothing before there is a backing. A picked colour needs
  // none of them and passes.
  if (!picked && read != kForeground && !controls_.HasBacking()) {
    window_.Send(
        "helptext {Sample the backing first: there is no key yet that this tool could refine}");
    return;
  }
  if (tool == kTintShadow && (!controls_.GetScreenCorrect() || controls_.IsClassic())) {
    window_.Send("helptext {Tint shadows: switch on Matte and Screen first}");
    return;
  }

  // Buffers that are not on display may come from old controls, or from another frame.
  const bool setsCleanup = tool == kHoldDetail || tool == kRemoveNoise;
  // These two tools have to see the opacity that the clean-up takes away, so with the classic
  // algorithm the picture is rendered without it, even if the buffers are current.
  if (setsCleanup && controls_.IsClassic() && controls_.GetCleanup()) {
    renderer_.process(RenderGoal::Uncleaned);
  } else if (!picked && read != kForeground && !renderer_.IsCurrent(*read)) {
    renderer_.process(RenderGoal::Samples);
  }

  // Created after the rendering, as its constructor looks up the images and which of them are
  // valid. The text outlives it, being a literal.
  const char* const text = Sampler(*this, std::move(clicked.points), picked).Run(tool);
  RecordChangedControls();
  if (text) window_.Send("appendHistory 176 Auto %s", text);
}

// Chooses the channel that keys, or a mode without one, from the colour, then stores the colour
// and brings along the controls that depend on it. Everything is stale afterwards; rendering is
// left to the caller.
void WindowOperations::setBackingColor(int r, int g, int b) {
  LogPrintf("inside kvxRenderer::setBackingColor");
  const int fullScale = controls_.GetPixMax();
  // Read before the index may change, since FollowBacking needs the former one.
  const int indexBefore = controls_.GetColorIndex();
  MonoBacking mono = kColoredBacking;
  // Nearly equal channels have no key colour. At 8 bits, 120, 122, 118 differ by 2 + 4 = 6, below
  // the limit of 25, and their mean of 120 is below 127: a black backing. 200, 200, 50 differs
  // enough, but no channel is highest alone, so it ends in the last branch. Without a colour the
  // index stays as it was.
  if (std::abs(r - g) + std::abs(b - g) < fullScale / 10) {
    mono = (r + g + b) / 3 < fullScale / 2 ? kBlackBacking : kWhiteBacking;
  } else if (b > r && b > g) {
    controls_.SetColorIndex(kBlueBacking);
    window_.Send("set cindex blue\n");
  } else if (g > r && g > b) {
    controls_.SetColorIndex(kGreenBacking);
    window_.Send("set cindex green\n");
  } else if (r > g && r > b) {
    controls_.SetColorIndex(kRedBacking);
    window_.Send("set cindex red\n");
  } else {
    mono = kGreyBacking;
  }
  controls_.SetMono(mono);
  if (mono) controls_.SetAlgorithm(kMainAlgorithm);
  renderer_.Record(ColorIndex);
  const int index = controls_.GetColorIndex();
  LogPrintf("setBackingColor::color index = %d, backing = %d %d %d", index, r, g, b);

  // BackingColor and Reflected are kept in role order.
  const Triple backing = {r, g, b}, surroundings = controls_.GetSolidBGColorRaw();
  // For green, 30, 200, 40 becomes 30, 40, 200: the channel that keys goes last.
  const auto inRoles = [&](const Triple& color) {
    return Triple{color[KeyChannelIndex(index, 0)], color[KeyChannelIndex(index, 1)],
                  color[KeyChannelIndex(index, 2)]};
  };
  controls_.SetRaw(BackingColor, inRoles(backing));
  controls_.SetRaw(Reflected, inRoles(surroundings));
  // Comes after the new index is set, and before the loop that records the gates.
  controls_.FollowBacking(indexBefore);
  controls_.SetReferenceWidth(renderer_.GetWidth() * 1000);
  controls_.SetReferenceHeight(renderer_.GetHeight() * 1000);
  for (const Control control : {SampleX, SampleY, Gate1, Gate2, ClassicGate1, ClassicGate2,
                                YCrCbVal, BackingColor, Reflected}) {
    renderer_.Record(control);
  }
  window_.Send(" sync_auto_BackingColor %s", ValuesText(controls_, BackingColor).c_str());
  window_.Send("relabel");
  renderer_.InvalidateAll();
}

}  // namespace kvx
