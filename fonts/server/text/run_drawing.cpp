// The font server's entries that give a run's glyphs out: as maps while they are small, otherwise
// as outlines, and as bounds.

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "code_pages.h"
#include "font_server.h"
#include "glyph_locations.h"
#include "ink_bounds.h"
#include "olm.h"
#include "run_geometry.h"
#include "zev_holders.h"

namespace kerjet {
namespace {

// Ems larger than these, in pixels, are not drawn from maps of their own size.
constexpr Fixed kLargestSmoothMap = IntToFixed(100);  // also if emboldened
constexpr Fixed kLargestBiLevelMap = IntToFixed(400);
constexpr Fixed kTallestMap = IntToFixed(1000);  // of a narrow font

// Answers `failure` when `body` throws.
template <typename Result, typename Body>
Result OrElse(Result failure, Body body) noexcept {
  try {
    return static_cast<Result>(body());
  } catch (...) {
    return failure;
  }
}

// How a run is best drawn.
struct DrawingChoice {
  enum Way { kMaps, kReducedMaps, kOutlines };

  DrawingChoice(const RunGeometry& geometry, uint32_t options);

  Way way = kMaps;
  Fixed largestMap;
  bool hasOutlines = true;
  bool isBold;

 private:
  void Consider(const KJFontDict& font, uint32_t glyph);
  bool WantsOutlines(const FixedMatrix& m, uint32_t options) const;

  bool hasSystemFace_ = false;
};

DrawingChoice::DrawingChoice(const RunGeometry& geometry, uint32_t options)
    : isBold(geometry.Font().Has(kFontSyntheticBold)) {
  KJFontDict& font = geometry.Font();
  if (font.technology() == Technology::System) {
    Consider(font, 0);
    for (const KJGlyphEntry& entry : geometry.Glyphs()) Consider(font, entry.glyph);
  } else if (font.technology() == Technology::Rearranged) {
    const auto rearranged = font.Get<RearrangedComponents>(key::kj_rearrangedprogram);
    if (!rearranged) throw StatusError(Status::BadFont);
    const std::span components = rearranged->Components();
    for (const KJGlyphEntry& entry : geometry.Glyphs()) {
      const size_t index = ComponentOfGlyph(entry.glyph);
      if (index < components.size() && components[index].font)
        Consider(*components[index].font, GlyphInComponent(entry.glyph));
    }
  }
  if (options & OLMGlyphsNoOutlines) hasOutlines = false;

  const FixedMatrix& m = geometry.Combined();
  largestMap = options & OLMGlyphsAntiAlias || isBold ? kLargestSmoothMap : kLargestBiLevelMap;
  const bool tooLarge =
      LargestEntry({m.a, m.b, 0, 0}) > largestMap || LargestEntry(m) > kTallestMap;
  if (hasOutlines && (tooLarge || WantsOutlines(m, options))) {
    way = kOutlines;
  } else if (tooLarge && options & OLMGlyphsMayReduce) {
    way = kReducedMaps;
  }
}

void DrawingChoice::Consider(const KJFontDict& font, uint32_t glyph) {
  if (font.technology() != Technology::System) return;
  hasSystemFace_ = true;
  if (!font.fontRecord.hasOutlines || IsShiftJISUserCode(glyph)) hasOutlines = false;
}

bool DrawingChoice::WantsOutlines(const FixedMatrix& m, uint32_t options) const {
  if (hasSystemFace_ && (m.b != 0 || m.c != 0 || m.a != m.d)) return true;
  return options & OLMGlyphsPreferOutlines && !isBold;
}

RasterMode ModeOf(uint32_t options, bool reduced) {
  if (!(options & OLMGlyphsAntiAlias)) return RasterMode::BiLevel;
  if (options & OLMGlyphsNoOversampling) return RasterMode::GreyFineHints;
  return options & OLMGlyphsColor && !reduced ? RasterMode::Color : RasterMode::Grey;
}

// The run's end as the origin of the next run. If it is too large for 16.16 numbers, only its
// fractions are kept.
FixedPoint EndAsOrigin(DoublePoint end) {
  if (!end.FitsFixed()) end = {end.x - std::trunc(end.x), end.y - std::trunc(end.y)};
  return end.RoundedDown();
}

int16_t ToCoordinate(double value) {
  return std::isnan(value) ? 0
                           : static_cast<int16_t>(std::clamp<double>(value, INT16_MIN, INT16_MAX));
}

// The graphics manager's view of a map begins after the offsets.
const OLMGlyphMap* Served(const KJGlyphMap* map) {
  return reinterpret_cast<const OLMGlyphMap*>(&map->rowBytes);
}

// Makes the maps of a run. A glyph that can't be drawn is left out, and the others are drawn.
class RunMaps {
 public:
  RunMaps(FontInstanceCache& instance, bool hasOutlines)
      : instance_(instance), hasOutlines_(hasOutlines) {}

  // Null for a glyph without a map. Throws when its outline may be drawn instead, as for a glyph
  // too large for any map.
  const KJGlyphMap* Make(const KJGlyphEntry& entry) {
    if (IsBlank(entry)) return nullptr;
    try {
      const KJGlyphMap* map = instance_.MakeGlyphMap(entry.glyph, entry.x, NibbleOrder::HighFirst);
      anyFits_ = true;
      return map;
    } catch (const StatusError& error) {
      const bool isTooLarge = error.status == Status::Refused;
      if (hasOutlines_ && (isTooLarge || error.status == Status::NotDrawn))
        throw StatusError(Status::NotDrawn);
      anyTooLarge_ |= isTooLarge;
    } catch (const platform::DamagedData&) {
    }
    return nullptr;
  }

  // When no glyph fits into a map, it is the text that is too large.
  void Finish() const {
    if (anyTooLarge_ && !anyFits_) throw StatusError(Status::Refused);
  }

 private:
  FontInstanceCache& instance_;
  bool hasOutlines_;
  bool anyFits_ = false, anyTooLarge_ = false;
};

// Answers how many maps touch `clip`.
size_t PlaceMaps(FontInstanceCache& instance, const RunGeometry& geometry, bool hasOutlines,
                 const OLMDeviceRect& clip, OLMPlacedGlyphMap* placed) {
  constexpr float kOutOfSight = 100000;
  const FixedPoint rounding = instance.Raster().PhaseRounding();
  const std::span<const KJGlyphEntry> glyphs = geometry.Glyphs();
  const std::span farOffsets(geometry.FarOffsets());
  const size_t firstFar = glyphs.size() - farOffsets.size();
  RunMaps maps(instance, hasOutlines);
  size_t count = 0;
  for (size_t i = 0; i < glyphs.size(); ++i) {
    const KJGlyphEntry& entry = glyphs[i];
    int64_t x = 0, y = 0;
    if (i >= firstFar) {
      const auto& [farX, farY] = farOffsets[i - firstFar];
      if (!(std::abs(farX) < kOutOfSight && std::abs(farY) < kOutOfSight)) continue;
      x = static_cast<int64_t>(farX);
      y = static_cast<int64_t>(farY);
    }
    const KJGlyphMap* map = maps.Make(entry);
    if (!map) continue;
    x += ((int64_t{entry.x} + rounding.x) >> 16) - map->xOffset;
    y += ((int64_t{entry.y} + rounding.y) >> 16) - map->yOffset;
    if (x < clip.x1 && y < clip.y1 && x + 8 * map->rowBytes > clip.x0 && y + map->rows > clip.y0 &&
        x >= INT16_MIN && y >= INT16_MIN) {
      placed[count++] = {static_cast<int16_t>(x), static_cast<int16_t>(y), Served(map)};
    }
  }
  maps.Finish();
  return count;
}

// Places the maps in the space that `remainder` transforms to the device.
size_t PlaceReducedMaps(FontInstanceCache& instance, const RunGeometry& geometry,
                        const DoubleMatrix& remainder, OLMPlacedGlyphMap* placed) {
  const DoubleMatrix back = remainder.Inverted();
  RunMaps maps(instance, false);
  size_t count = 0;
  for (size_t i = 0; i < geometry.Glyphs().size(); ++i) {
    const DoublePoint at = back.TransformPoint(geometry.PlaceOf(i));
    if (!at.FitsFixed()) continue;
    const KJGlyphMap* map = maps.Make(geometry.Glyphs()[i]);
    if (!map) continue;
    placed[count++] = {ToCoordinate(at.x - map->xOffset), ToCoordinate(at.y - map->yOffset),
                       Served(map)};
  }
  maps.Finish();
  return count;
}

using Box = std::array<double, 4>;

// The box around the boxes that `measure` gives the glyphs, each at its place as `matrix` transforms
// that. Inside out for an empty run.
template <typename Measure>
Box UniteBounds(const RunGeometry& geometry, const DoubleMatrix& matrix, Measure measure) {
  const Locked instance = GetFontInst(geometry.Font(), nullptr, geometry.Design());
  Box all = {HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
  for (size_t i = 0; i < geometry.Glyphs().size(); ++i) {
    if (IsBlank(geometry.Glyphs()[i])) continue;
    const Box box =
        MeasureOrNothing([&] { return measure(*instance, geometry.Glyphs()[i].glyph); });
    const DoublePoint at = matrix.TransformPoint(geometry.PlaceOf(i));
    all = {std::min(all[0], at.x + box[0]), std::min(all[1], at.y + box[1]),
           std::max(all[2], at.x + box[2]), std::max(all[3], at.y + box[3])};
  }
  return all;
}

Box ToBox(const FixedBox& box) {
  return {FixedToDouble(box[0]), FixedToDouble(box[1]), FixedToDouble(box[2]),
          FixedToDouble(box[3])};
}

// Measures the ink of transformed glyphs by their outlines. Each glyph of a text is measured once,
// however often it occurs.
class InkMeasure {
 public:
  InkMeasure(const FixedMatrix& matrix, bool isBold) : matrix_(matrix), isBold_(isBold) {}

  Box operator()(FontInstanceCache& ofEms, uint32_t glyph) {
    const auto [known, isNew] = known_.try_emplace(glyph);
    if (isNew) known->second = Measure(ofEms, glyph);
    return known->second;
  }

  // How far the pixels of small glyphs may reach beyond their outlines: hints move edges, those of
  // accents on capitals by two pixels, maps lie on whole pixels, and those of bold glyphs are
  // thickened to the right and downwards.
  Box PixelMargin() const {
    constexpr double kHints = 2.5;
    const bool isStroked = LargestEntry({matrix_.a, matrix_.b, 0, 0}) > kLargestSmoothMap;
    const auto thickened = [&](Fixed byWidth, Fixed byHeight) {
      if (!isBold_ || isStroked) return kHints;
      return kHints +
             kBoldLine * (std::abs(FixedToDouble(byWidth)) + std::abs(FixedToDouble(byHeight)) / 2);
    };
    return {kHints, kHints, thickened(matrix_.a, matrix_.c), thickened(matrix_.b, matrix_.d)};
  }

 private:
  static constexpr double kBoldLine = 0.027;  // ems

  Box Measure(FontInstanceCache& ofEms, uint32_t glyph) {
    const auto& [a, b, c, d] = matrix_;
    const FixedBox inEms = ofEms.GetGlyphBounds(glyph, Direction::Horizontal);
    const bool staysBox = (b == 0 && c == 0) || (a == 0 && d == 0);
    if (inEms == FixedBox{} || (staysBox && !isBold_)) return ToBox(TransformBox(inEms, matrix_));
    ofEms.GetGlyphOutline(glyph, /*hinted=*/false, /*allowOutlineless=*/true, outline_);
    const double em = ofEms.Key().matrix.a;
    const auto ink = MeasureInk(outline_, {a / em, b / em, c / em, d / em, 0, 0},
                                isBold_ ? kBoldLine * em / kFixedOne : 0);
    return {ink.xMin, ink.yMin, ink.xMax, ink.yMax};
  }

  FixedMatrix matrix_;
  bool isBold_;
  GlyphOutline outline_;
  HashMap<uint32_t, Box> known_;
};

// The methods by which an outline is added to a port's path. The port may be a host's own.
struct PathMethods {
  OLMPortMoveToProc* MoveTo;
  OLMPortLineToProc* LineTo;
  OLMPortCurveToProc* CurveTo;
  OLMPortClosePathProc* ClosePath;

  static constexpr ZEVProcName kProcs[] = {{"MoveTo", "OLMPortMoveToProc"},
                                           {"LineTo", "OLMPortLineToProc"},
                                           {"CurveTo", "OLMPortCurveToProc"},
                                           {"ClosePath", "OLMPortClosePathProc"}};
};

DoublePoint OriginOf(const OLMTextRun& run) {
  return DoublePoint::FromFixed({run.originX, run.originY});
}

}  // namespace

// ---- Maps ----

uint8_t FontServerGetGlyphMaps(void** lock, const OLMTextRun* run, const OLMMatrix* device,
                               const OLMDeviceRect* clip, int32_t* count, OLMPlacedGlyphMap* maps,
                               OLMFixedPoint* origin, uint32_t options, int32_t, int32_t, int32_t,
                               OLMMatrix* remainder) try {
  *lock = nullptr;
  const DoubleMatrix toDevice = DoubleMatrix::From(*device);
  if (!toDevice.WithoutTranslation().FitsFixed()) return OLMGlyphMapsFailed;
  RunGeometry geometry(*run, toDevice);
  const std::span glyphs = geometry.Glyphs();
  if (std::ssize(glyphs) > *count) {
    *count = static_cast<int32_t>(glyphs.size());
    return OLMGlyphMapsNeedRoom;
  }

  const DrawingChoice choice(geometry, options);
  if (choice.way == DrawingChoice::kOutlines) return OLMGlyphMapsUseOutlines;
  const bool reduced = choice.way == DrawingChoice::kReducedMaps;
  const RasterMode mode = ModeOf(options, reduced);
  const DoublePoint end =
      geometry.Place(DoublePoint::FromFixed(*origin), options & OLMGlyphsHintedAdvances, mode);
  // The run's end doesn't fit into the 16.16 numbers of `origin`. Drawn as outlines, the run
  // reports it in user space, where it may fit.
  if (options & OLMGlyphsAdvance && !end.FitsFixed()) return OLMGlyphMapsUseOutlines;
  geometry.AdjustForVerticalText();

  const FixedMatrix& m = geometry.Combined();
  const FixedMatrix mapMatrix =
      reduced ? FixedMatrix{choice.largestMap, 0, 0, choice.largestMap} : m;
  Locked instance = GetFontInst(geometry.Font(), &mapMatrix, geometry.Design(), mode);
  if (reduced) {
    const double size = choice.largestMap;
    const DoubleMatrix rest = {m.a / size, m.b / size, m.c / size, m.d / size};
    *remainder = rest.ToFloats();
    *count = static_cast<int32_t>(PlaceReducedMaps(*instance, geometry, rest, maps));
  } else {
    *count = static_cast<int32_t>(PlaceMaps(*instance, geometry, choice.hasOutlines, *clip, maps));
  }
  if (options & OLMGlyphsAdvance) *origin = EndAsOrigin(end);

  const int depth = instance->Raster().depth;
  *lock = instance.Yield();
  return (depth == 32  ? OLMGlyphMaps32Bit
          : depth == 4 ? OLMGlyphMaps4Bit
                       : OLMGlyphMaps1Bit) |
         (reduced ? OLMGlyphMapsReduced : 0);
} catch (const StatusError& error) {
  // The engine's own statuses would read as kinds of maps here. As outlines, the glyphs around a
  // damaged or missing one can still be drawn.
  return IsAboutGlyph(error.status) ? OLMGlyphMapsUseOutlines : OLMGlyphMapsFailed;
} catch (const platform::DamagedData&) {
  return OLMGlyphMapsUseOutlines;
} catch (...) {
  return OLMGlyphMapsFailed;
}

void FontServerReleaseGlyphMaps(void* lock, const OLMTextRun*) {
  ReleaseFontInst(static_cast<FontInstanceCache*>(Live(lock)));
}

// ---- Bounds ----

uint8_t FontServerGetTextBounds(const OLMTextRun* run, const OLMMatrix* device,
                                OLMDeviceRect* bounds) {
  return OrElse<uint8_t>(OLMGlyphMapsFailed, [&]() -> uint8_t {
    const DoubleMatrix toDevice = DoubleMatrix::From(*device);
    const DoublePoint origin = toDevice.TransformPoint(OriginOf(*run));
    if (!toDevice.WithoutTranslation().FitsFixed() ||
        !(std::abs(origin.x) <= INT32_MAX && std::abs(origin.y) <= INT32_MAX)) {
      return OLMGlyphMapsUseOutlines;
    }
    RunGeometry geometry(*run, toDevice);
    geometry.Place(origin);
    geometry.AdjustForVerticalText();
    InkMeasure measure(geometry.Combined(), geometry.Font().Has(kFontSyntheticBold));
    const Box ink = UniteBounds(geometry, {}, std::ref(measure)), margin = measure.PixelMargin();
    *bounds = {
        ToCoordinate(std::floor(ink[0] - margin[0])), ToCoordinate(std::floor(ink[1] - margin[1])),
        ToCoordinate(std::ceil(ink[2] + margin[2])), ToCoordinate(std::ceil(ink[3] + margin[3]))};
    return 0;
  });
}

uint8_t FontServerGetRunOutlinePath(const OLMTextRun* run, const OLMMatrix* device, OLMRect* bounds,
                                    OLMMatrix* matrix) {
  return OrElse<uint8_t>(OLMGlyphMapsFailed, [&]() -> uint8_t {
    const DoubleMatrix toDevice = DoubleMatrix::From(*device);
    if (!toDevice.FitsFixed()) return OLMGlyphMapsUseOutlines;
    RunGeometry geometry(*run, {});
    geometry.Place(OriginOf(*run));
    const DoubleMatrix toUser = DoubleMatrix::FromFixed(run->matrix);
    const Box box = UniteBounds(geometry, toUser.Inverted(), [&](auto& ofEms, uint32_t glyph) {
      return ToBox(ofEms.GetGlyphBounds(glyph, geometry.TextDirection()));
    });
    const auto edge = [&](int i) {
      return static_cast<float>(FixedToDouble(FloatToFixed(box[i])));
    };
    *bounds = {edge(0), edge(1), edge(2), edge(3)};
    *matrix = toUser.Then(toDevice).ToFloats();
    return 0;
  });
}

// ---- Outlines ----

uint32_t FontServerNewOutlineIterEx(const OLMTextRun* run, OLMFixedPoint* origin,
                                    const OLMMatrix* device, uint32_t options, void** iterator) {
  *iterator = nullptr;
  uint32_t failure = OLMOutlinesInexact;  // until the request is accepted
  try {
    // The whole pixels of the translation are added last, as floats, so that they may be many.
    DoubleMatrix toDevice = device ? DoubleMatrix::From(*device) : DoubleMatrix();
    const KJFloatOutlineIter::Point whole = {std::trunc(float(toDevice.tx)),
                                             std::trunc(float(toDevice.ty))};
    toDevice.tx -= whole.x;
    toDevice.ty -= whole.y;
    if (!toDevice.FitsFixed() || options & OLMGlyphsNoOutlines) return failure;
    RunGeometry geometry(*run, toDevice);
    const DrawingChoice choice(geometry, options & ~OLMGlyphsPreferOutlines);
    if (choice.way == DrawingChoice::kReducedMaps) return failure;

    failure = OLMGlyphMapsFailed;
    const RasterMode mode = ModeOf(options, false);
    const DoublePoint end = geometry.Place(toDevice.TransformPoint(DoublePoint::FromFixed(*origin)),
                                           options & OLMGlyphsHintedAdvances, mode);
    geometry.AdjustForVerticalText();
    *iterator = new KJFloatOutlineIter(
        geometry.Font(), &geometry.Combined(), geometry.Design(), geometry.Glyphs(),
        {.hinted = device != nullptr, .allowOutlineless = true, .mode = mode}, whole,
        geometry.FarOffsets());
    if (!device || options & OLMGlyphsAdvance)
      *origin = EndAsOrigin(toDevice.Inverted().TransformPoint(end));
    return (choice.hasOutlines ? 0 : OLMOutlinesInexact) | (choice.isBold ? OLMOutlinesStroked : 0);
  } catch (...) {
    return failure;
  }
}

uint8_t FontServerNewOutlineIter(const OLMTextRun* run, OLMFixedPoint* origin, void** iterator) {
  return FontServerNewOutlineIterEx(run, origin, nullptr, 0, iterator) == 0;
}

uint8_t FontServerAppendOutline(ZEVContainer* port, void* iterator, uint8_t whole) {
  if (!port || !Live(iterator)) return true;
  return OrElse<uint8_t>(true, [&] {
    const zev::TZEVContainerBase<PathMethods> path(port);
    if (!path) return true;
    for (std::array<KJFloatOutlineIter::Point, 3> p;;) {
      switch (static_cast<KJFloatOutlineIter*>(iterator)->NextSegment(p)) {
        case Segment::GlyphStart:
          break;
        case Segment::Move:
          path.Call<&PathMethods::MoveTo>(p[0].x, p[0].y);
          break;
        case Segment::Line:
          path.Call<&PathMethods::LineTo>(p[0].x, p[0].y);
          break;
        case Segment::Curve:
          path.Call<&PathMethods::CurveTo>(p[0].x, p[0].y, p[1].x, p[1].y, p[2].x, p[2].y);
          break;
        case Segment::Close:
          path.Call<&PathMethods::ClosePath>();
          break;
        case Segment::GlyphEnd:
          if (!whole) return false;
          break;
        case Segment::End:
          return true;
      }
    }
  });
}

uint8_t FontServerDeleteOutlineIter(const OLMTextRun*, void* iterator) {
  delete static_cast<KJFloatOutlineIter*>(Live(iterator));
  return true;
}

}  // namespace kerjet
