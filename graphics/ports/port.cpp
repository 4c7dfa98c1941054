/*
 * Implements what ports have in common: plates, the recorded error, and drawing calls that are
 * composed of other calls. An image becomes a fill of its outline with the image as paint, under a
 * saved state. Float text becomes a list of 16.16 runs for Show; numbers that are too large or too
 * small are scaled by a power of 2, which the matrix undoes. Changes to the plates or the process
 * space raise plateRevision_.
 */
#include "port.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>
#include <optional>

#include "image_outline.h"
#include "image_paint_server.h"
#include "olm.h"
#include "text_runs.h"
#include "zev_client.h"

namespace olm {

BasePort::BasePort(PortType type, CallbackDataDestructor* destructor)
    : OLMObject(ObjectClass::Port), type_(type), destructor_(destructor) {}

BasePort::~BasePort() {
  if (destructor_) destructor_(callbackData);
}

void BasePort::RecordError(const CZEVError& error) {
  // The silent error (cancel without a message) isn't recorded.
  if (const auto* errors = zev::GetInterfaceProcs<_t_ZEVErrorInterface>();
      errors && error.Error() && errors->GetID(error.Error()) == ZEVErrorSilent) {
    const auto* strings = zev::GetInterfaceProcs<_t_ZEVStringInterface>();
    // Only a silent error of the component "HVN" is dropped. One from another component, or
    // without a component name, replaces error_ like any other error.
    const char* component = strings->GetCString(errors->GetComponent(error.Error()));
    if (component && std::strcmp(component, "HVN") == 0) return;
  }
  error_ = error;
}

// ---- Plates ----

void BasePort::DefineSpotColorPlate(Ref<ColorSpace> space) {
  constexpr size_t kMostPlates = 60;
  // Relies on the order of ColorFamily: values below Separation are taken as process spaces,
  // values above it are refused.
  if (space->GetFamily() < ColorFamily::Separation) return SetProcessColorSpace(std::move(space));
  if (space->GetFamily() > ColorFamily::Separation)
    throw OLMInternalException("a plate must be a Separation or a process space");
  if (space->ColorantNames().empty()) return;
  const String& name = space->ColorantNames()[0];
  // These names stand for no single ink. They are ignored without an error, as are duplicates and
  // plates beyond the limit, and plateRevision_ stays the same.
  if (name == "All" || name == "None" || plates_.size() >= kMostPlates) return;
  for (const Ref<ColorSpace>& plate : plates_)
    if (plate->ColorantNames()[0] == name) return;
  plates_.push_back(space->WithAlpha(false));
  ++plateRevision_;
}

// Duplicates and the limit are dealt with by DefineSpotColorPlate. The other port's process space
// isn't taken over.
void BasePort::DefineSpotColorPlatesFrom(const BasePort& other) {
  for (const Ref<ColorSpace>& plate : other.plates_) DefineSpotColorPlate(plate);
}

void BasePort::SetProcessColorSpace(Ref<ColorSpace> space) {
  processSpace_ = std::move(space);
  // Rises even when the same space is set again.
  ++plateRevision_;
}

namespace {

bool HasColorant(const ColorSpace& space, const char* colorant) {
  return std::ranges::count(space.ColorantNames(), colorant) > 0;
}

}  // namespace

// A null name is no plate, "None" is one, and "All" depends on the port's options. Other names
// must belong to a defined plate.
bool BasePort::IsSpotColorPlate(const char* colorant, bool) const {
  if (!colorant) return false;
  if (std::strcmp(colorant, "All") == 0) return !(GetPortOptions() & OLMOptionAllIsNoPlate);
  if (std::strcmp(colorant, "None") == 0) return true;
  return std::ranges::any_of(
      plates_, [&](const Ref<ColorSpace>& plate) { return HasColorant(*plate, colorant); });
}

bool BasePort::IsColorantPlate(const char* colorant, bool isSpot) const {
  // Only a CMYK process space adds its inks here; with others the answer rests on the spot plates.
  if (colorant && processSpace_ && processSpace_->GetFamily() == ColorFamily::CMYK &&
      HasColorant(*processSpace_, colorant))
    return true;
  return IsSpotColorPlate(colorant, isSpot);
}

// The process space is searched first, so a spot plate of the same name is reached only if the
// process space lacks it. The name's position becomes the component index: the second name gives
// 1. An unknown name throws, so the result needs no null test.
Ref<ColorSpace> BasePort::GetColorantColorSpace(const char* colorant) const {
  if (processSpace_) {
    const std::span<const String> names = processSpace_->ColorantNames();
    const auto found = std::ranges::find(names, colorant);
    if (found != names.end())
      return ColorSpace::NewSeparation3(processSpace_, static_cast<int>(found - names.begin()),
                                        false);
  }
  for (const Ref<ColorSpace>& plate : plates_)
    if (HasColorant(*plate, colorant)) return plate;
  throw OLMInternalException("the port has no such colorant");
}

bool BasePort::IsSpotColorCs(const ColorSpace& space) const {
  if (space.GetFamily() == ColorFamily::DeviceN)
    throw OLMInternalException("DeviceN spaces are no plates");
  if (space.GetFamily() != ColorFamily::Separation) return false;
  const std::span<const String> names = space.ColorantNames();
  // A Separation without names is looked up as null, which is no plate.
  return IsSpotColorPlate(names.empty() ? nullptr : names[0].c_str(), space.IsSpotColor());
}

// ---- Composed of the others ----

void BasePort::Rect(float x0, float y0, float x1, float y1) {
  // Swapping one pair of coordinates reverses the direction of the outline, which a nonzero
  // winding fill can tell.
  MoveTo(x0, y0);
  LineTo(x1, y0);
  LineTo(x1, y1);
  LineTo(x0, y1);
  ClosePath();
}

void BasePort::Rotate(float degrees) {
  // 90 degrees gives about {0, 1, -1, 0, 0, 0}, which turns the x axis into the y axis.
  const double angle = degrees * (std::numbers::pi / 180);
  const float cosine = static_cast<float>(std::cos(angle));
  const float sine = static_cast<float>(std::sin(angle));
  Concat({cosine, sine, -sine, cosine, 0, 0});
}

namespace {

// The same samples, decoded the other way round.
Ref<ImageObj> Inverted(const ImageObj& image) {
  const std::span<const float> given = image.Decode();
  Vector<float> decode(2 * static_cast<size_t>(image.GetColorSpace()->NumComponents()));
  for (size_t i = 0; i < decode.size(); ++i) {
    // An empty array stands for pairs of 0 and 1. The first pair is left alone if it belongs to an
    // alpha: 0 1 0 1 becomes 0 1 1 0.
    const float value = given.empty() ? static_cast<float>(i % 2) : given[i];
    const bool isAlpha = i < 2 && image.GetColorSpace()->HasAlpha();
    decode[i] = isAlpha ? value : 1 - value;
  }
  return image.WithDecode(decode);
}

}  // namespace

void BasePort::Image(Ref<ImageObj> image, const FloatMatrix& matrix, uint32_t flags) {
  const bool isMask = flags & (OLMImageStencil | OLMImageMask);
  // With the usual decoding, a stencil paints where its samples are 0, so they must be turned
  // round to serve as alpha.
  if (flags & OLMImageStencil) image = Inverted(*image);
  // Read before `image` is moved into the paint server.
  const RectF bounds = RectCast<float>(image->Bounds());
  // The flag OLMImageMask tells the graphics state that this mask is a stencil, which doesn't
  // replace the soft mask.
  flags = isMask ? flags | OLMImageMask : flags;
  Ref<PaintServer> paint = NewImageServer(std::move(image), matrix, flags);

  const SavedState saved(*this);
  // A mask supplies only the alpha and leaves the current colour to paint with; other images
  // supply the colour.
  if (isMask)
    SetAlphaServer(std::move(paint), {}, flags & OLMImageAlphaIsShape);
  else
    SetColorServer(paint, {}, flags & OLMImageAlphaIsShape);
  NewPath();
  AddOutline(bounds, matrix, *this);
  Fill();
}

// ---- Text in floats ----
//
// Font servers take numbers of 16.16 bits. Text that reaches farther is handed to them smaller, by a
// power of 2, and the text's matrix makes up for it.

namespace {

constexpr double kFarthestFixed = 32767;

// The glyph entries of a run whose glyphs have positions of their own; none for other runs.
std::span<const OLMGlyphEntry> PlacedGlyphsOf(const OLMFloatTextRun& run) {
  // The division drops a tail that is shorter than one entry.
  if (!HavePositions(run.flags) || !run.data || run.dataLength <= 0) return {};
  return {static_cast<const OLMGlyphEntry*>(run.data),
          static_cast<size_t>(run.dataLength) / sizeof(OLMGlyphEntry)};
}

// With isFloat the 32 bits hold the pattern of a float; otherwise they are a 16.16 number, where
// 0x18000 is 1.5.
float PositionOf(OLMFixed value, bool isFloat) {
  return isFloat ? std::bit_cast<float>(value) : static_cast<float>(value) / kFixedOne;
}

// The largest entry of a run's matrix, by which its glyphs are stretched.
double SizeOf(const OLMFloatTextRun& run) {
  const OLMMatrix& m = run.matrix;
  // The sums bound how far the matrix carries a point of the unit square along each axis: 3, 4,
  // -4, 3 gives 7.
  return std::max(std::abs(double{m.a}) + std::abs(double{m.c}),
                  std::abs(double{m.b}) + std::abs(double{m.d}));
}

double FarthestPosition(const OLMFloatTextRun& run) {
  double farthest = 0;
  for (const OLMGlyphEntry& entry : PlacedGlyphsOf(run))
    for (const OLMFixed value : {entry.x, entry.y})
      farthest =
          std::max<double>(farthest, std::abs(PositionOf(value, run.flags & OLMRunFloatPositions)));
  return farthest;
}

double FarthestOrigin(const OLMFloatTextRun& run) {
  return std::max(std::abs(run.originX), std::abs(run.originY));
}

// How far a run reaches, if no glyph is wider than its size. Glyphs with positions ignore the origin.
double ReachOf(const OLMFloatTextRun& run) {
  const double size = SizeOf(run);
  if (!PlacedGlyphsOf(run).empty()) return size + FarthestPosition(run);
  // Ten bytes of one-byte glyphs at size 12 with an origin at 100 reach 12 * 10 + 100 = 220. An
  // empty run counts as one glyph.
  const size_t glyphBytes = run.flags & OLMRunGlyphEntries ? sizeof(OLMGlyphEntry) : 1;
  const size_t glyphs = static_cast<size_t>(std::max(run.dataLength, 0)) / glyphBytes;
  return size * static_cast<double>(std::max<size_t>(glyphs, 1)) + FarthestOrigin(run);
}

// The power of 2 by which text is scaled so that 16.16 numbers can hold it, and can hold the size of small text
// precisely; 1 for most text. Very small text occurs where a unit is many pixels large, as degrees on a map; the port's
// matrix wouldn't fit into 16.16 numbers otherwise.
float ScaleIntoReach(const OLMFloatTextRun* runs) {
  constexpr double kSmall = 1.0 / 64;
  double reach = 0, size = 0;
  for (const OLMFloatTextRun* run = runs; run; run = run->next) {
    // Reaches are added up, which allows for runs that follow one another; of the sizes, only the
    // largest counts.
    reach += ReachOf(*run);
    size = std::max(size, SizeOf(*run));
  }
  if (reach <= kFarthestFixed && !(size > 0 && size < kSmall)) return 1;
  // Small text is enlarged, but not beyond the range: size 0.001 with reach 10 gives min(1000,
  // 3276.7), rounded down to 512.
  if (reach <= kFarthestFixed)
    return static_cast<float>(
        std::exp2(std::floor(std::log2(std::min(1 / size, kFarthestFixed / reach)))));
  // Written with a negation so that a reach that is not a number throws too.
  if (!(reach < 0x1p60)) throw HVNException("text is too large or lies too far from the origin");
  // Rounded up so that the result fits: a reach of 100,000 is about 3.05 times the limit, so the
  // scale is 1/4 and the reach 25,000.
  return static_cast<float>(std::exp2(-std::ceil(std::log2(reach / kFarthestFixed))));
}

// Whether all numbers of the text fit into 16.16 unscaled.
bool FitsUnscaled(const OLMFloatTextRun* runs) {
  // Tests each number by itself, not the sum of the reaches, so it can accept text that
  // ScaleIntoReach would scale for its total length or its small size.
  for (const OLMFloatTextRun* run = runs; run; run = run->next)
    if (!(std::max({SizeOf(*run), FarthestPosition(*run), FarthestOrigin(*run)}) <= kFarthestFixed))
      return false;
  return true;
}

void ScalePositions(Vector<OLMGlyphEntry>& entries, bool areFloats, float scale) {
  for (OLMGlyphEntry& entry : entries)
    for (OLMFixed* value : {&entry.x, &entry.y}) {
      // Each position goes back in the form it came in, float or 16.16, so the run's flags stay
      // true.
      const float scaled = PositionOf(*value, areFloats) * scale;
      *value = areFloats ? std::bit_cast<OLMFixed>(scaled) : FloatToFixed(scaled);
    }
}

// Scales a port's line width and dashes for the length of a scope.
class ScaledLine {
 public:
  ScaledLine(BasePort& port, const StrokeParams& line, float scale)
      : port_(port), width_(line.lineWidth), phase_(line.dashPhase), dashes_(line.dashes) {
    // The members already hold copies: `line` may be the very state that the setters below change,
    // and the destructor needs the old values.
    Vector<float> dashes = dashes_;
    for (float& dash : dashes) dash *= scale;
    port_.SetLineWidth(width_ * scale);
    port_.SetLineDash(phase_ * scale, dashes);
  }
  ScaledLine(const ScaledLine&) = delete;
  ~ScaledLine() {
    port_.SetLineWidth(width_);
    port_.SetLineDash(phase_, dashes_);
  }

 private:
  BasePort& port_;
  float width_, phase_;
  Vector<float> dashes_;
};

}  // namespace

void BasePort::ShowFloat(const OLMFloatTextRun* runs, const FloatMatrix& matrix, uint32_t mode) {
  float scale = ScaleIntoReach(runs);
  std::optional<ScaledLine> line;  // the text's matrix makes lines wider, too
  if (scale != 1 && mode & OLMShowStroke) {
    // Without a graphics state the line can't be scaled along, so the text must go unscaled or be
    // refused.
    if (const BaseGState* state = GetGState())
      line.emplace(*this, state->stroke, scale);
    else if (FitsUnscaled(runs))
      scale = 1;
    else
      throw HVNException("this port strokes text only within 32,767 units of the origin");
  }
  const auto toFixed = [&](float value) { return FloatToFixed(value * scale); };

  Vector<OLMTextRun> fixedRuns;
  // These own the arrays that fixedRuns points into, and must live until Show returns.
  Vector<Vector<OLMFixed>> designVectors;
  Vector<Vector<OLMGlyphEntry>> movedEntries;
  for (const OLMFloatTextRun* run = runs; run; run = run->next) {
    Vector<OLMFixed>& design = designVectors.emplace_back();
    // Design coordinates select a font instance and are no distances, so they aren't scaled.
    for (int i = 0; run->designVector && i < run->designCount; ++i)
      design.push_back(FloatToFixed(run->designVector[i]));
    const void* data = run->data;
    if (const auto given = PlacedGlyphsOf(*run); scale != 1 && !given.empty()) {
      // The caller's entries are const, so a copy is scaled. Unscaled data is passed on where it
      // lies.
      auto& entries = movedEntries.emplace_back(given.begin(), given.end());
      ScalePositions(entries, run->flags & OLMRunFloatPositions, scale);
      data = entries.data();
    }
    const OLMMatrix& m = run->matrix;
    fixedRuns.push_back({.next = nullptr,
                         .font = run->font,
                         .encoding = run->encoding,
                         .server = run->server,
                         .data = data,
                         .dataLength = run->dataLength,
                         .matrix = {toFixed(m.a), toFixed(m.b), toFixed(m.c), toFixed(m.d), 0, 0},
                         .designVector = design.empty() ? nullptr : design.data(),
                         .designCount = static_cast<int32_t>(design.size()),
                         .flags = run->flags,
                         .originX = toFixed(run->originX),
                         .originY = toFixed(run->originY)});
  }
  // Linked only now, because growth of the vector would have moved the runs and broken earlier
  // links.
  for (size_t i = 1; i < fixedRuns.size(); ++i) fixedRuns[i - 1].next = &fixedRuns[i];
  if (fixedRuns.empty()) return;
  // At scale 1/4 a position of 100,000 was stored as 25,000, and the factor 4 brings it back. The
  // inverse of a power of 2 is exact.
  Show(fixedRuns.data(), FloatMatrix::Concat({1 / scale, 0, 0, 1 / scale, 0, 0}, matrix), mode);
}

}  // namespace olm
