// FreeType loads a glyph upright: hinted at the size that the matrix gives an em, or unhinted at
// one pixel a font unit, which loses nothing. A Mapping takes it the rest of the way to the device.

#include "glyph_scaler.h"

#include <algorithm>
#include <cmath>

#include "composite_glyph.h"
#include "font_limits.h"
#include "scaler_library.h"
#include FT_INCREMENTAL_H
#include FT_MULTIPLE_MASTERS_H
#include FT_OUTLINE_H
#include FT_SIZES_H
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

namespace kerjet {
namespace {

constexpr int kSubpixels = 64;  // FreeType counts in 64ths of a pixel
// The sizes that are hinted, in pixels an em. Below them the pixel grid is too coarse for hints.
constexpr double kSmallestHinted = 4, kLargestHinted = 400;
// From this size on, strokes are too thick to fall between the rows of an oversampled bitmap.
constexpr double kSizeWithoutDropouts = 96;
constexpr size_t kMostContexts = 12;

struct Point {
  double x, y;
};

Point Between(Point from, Point to, double t) {
  return {from.x + (to.x - from.x) * t, from.y + (to.y - from.y) * t};
}

int32_t LoadFlags(Hinting hinting) {
  if (hinting == Hinting::None) return FT_LOAD_NO_BITMAP | FT_LOAD_NO_HINTING;
  return FT_LOAD_NO_BITMAP | FT_LOAD_NO_AUTOHINT |
         (hinting == Hinting::BiLevel ? FT_LOAD_TARGET_MONO : FT_LOAD_TARGET_NORMAL);
}

FT_F26Dot6 ToSubpixels(double pixels) { return std::lround(pixels * kSubpixels); }

// Collects contours as closed runs of lines and cubic curves. The closing line is left to Close.
class OutlineCollector {
 public:
  explicit OutlineCollector(GlyphOutline& outline) : outline_(outline) { outline.clear(); }

  void MoveTo(Point to) {
    EndContour();
    contourStart_ = outline_.size();
    Add(to, Kind::Move);
  }
  void LineTo(Point to) { Add(to, Kind::Line); }
  void QuadraticTo(Point control, Point to) {
    CurveTo(Between(current_, control, 2.0 / 3), Between(to, control, 2.0 / 3), to);
  }
  void CurveTo(Point first, Point second, Point to) {
    for (Point point : {first, second, to}) Add(point, Kind::Curve);
  }

  void EndContour() {
    if (outline_.empty()) return;
    const OutlinePoint start = outline_[contourStart_], last = outline_.back();
    if (last.kind == Kind::Line && last.x == start.x && last.y == start.y) outline_.pop_back();
    if (outline_.back().kind == Kind::Move) {
      outline_.pop_back();  // a lone point, such as an anchor for hints
    } else {
      outline_.push_back({start.x, start.y, Kind::Close});
    }
  }

 private:
  using Kind = OutlinePoint::Kind;

  void Add(Point point, Kind kind) {
    outline_.push_back({FloatToFixed(point.x), FloatToFixed(point.y), kind});
    current_ = point;
  }

  GlyphOutline& outline_;
  size_t contourStart_ = 0;
  Point current_{};
};

}  // namespace

// From the coordinates of the loaded glyph to device pixels.
struct GlyphScaler::Mapping {
  double a, b, c, d;
  double stretch = 1;  // of the outline alone: the advance of a hinted glyph is a whole number

  Point operator()(const FT_Vector* v) const {
    const auto x = stretch * static_cast<double>(v->x), y = static_cast<double>(v->y);
    return {a * x + c * y, b * x + d * y};
  }

  FixedPoint Advance(FT_Face face) const {
    const auto advance = static_cast<double>(face->glyph->metrics.horiAdvance);
    return {FloatToFixed(a * advance), FloatToFixed(b * advance)};
  }
};

struct GlyphScaler::CharstringAccess : Allocated {
  static FT_Error Get(FT_Incremental self, FT_UInt index, FT_Data* data) {
    auto& access = *reinterpret_cast<CharstringAccess*>(self);
    const bool isPart = std::exchange(access.hasLoadedGlyph, true);
    const auto charstring =
        access.source->CharstringOf(isPart ? access.source->GlyphOfStandardCode(index) : index);
    *data = {charstring.data(), static_cast<FT_UInt>(charstring.size())};
    return charstring.empty() ? FT_Err_Invalid_Glyph_Index : FT_Err_Ok;
  }
  static void Free(FT_Incremental, FT_Data*) {}

  const CharstringSource* source;
  bool hasLoadedGlyph = false;
  FT_Incremental_FuncsRec functions = {Get, Free, nullptr};
  FT_Incremental_InterfaceRec interface = {&functions, reinterpret_cast<FT_Incremental>(this)};
};

GlyphScaler::GlyphScaler(platform::ByteView program, uint32_t indexInCollection,
                         const CharstringSource* charstrings)
    : program_(program), indexInCollection_(indexInCollection) {
  if (!charstrings) return;
  charstrings_ = std::make_unique<CharstringAccess>();
  charstrings_->source = charstrings;
}

GlyphScaler::~GlyphScaler() {
  if (faceEra_ == ScalerEra()) FT_Done_Face(face_);
}

bool GlyphScaler::OpenFace() {
  if (faceEra_ == ScalerEra()) return true;
  if (unreadable_) return false;
  contexts_.clear();
  weights_.clear();
  FT_Parameter ownCharstrings = {FT_PARAM_TAG_INCREMENTAL,
                                 charstrings_ ? &charstrings_->interface : nullptr};
  FT_Open_Args source{};
  source.flags = FT_OPEN_MEMORY | (charstrings_ ? FT_OPEN_PARAMS : 0);
  source.memory_base = program_.Bytes().data();
  source.memory_size = static_cast<FT_Long>(program_.Size());
  source.num_params = charstrings_ ? 1 : 0;
  source.params = &ownCharstrings;
  unreadable_ = FT_Open_Face(ScalerLibrary(), &source, indexInCollection_, &face_) != FT_Err_Ok;
  if (unreadable_) return false;
  faceEra_ = ScalerEra();
  const auto hasTable = [this](FT_ULong tag) {
    FT_ULong size = 0;
    return FT_Load_Sfnt_Table(face_, tag, 0, nullptr, &size) == FT_Err_Ok && size;
  };
  decidesOnDropouts_ = hasTable(TTAG_prep);
  constexpr int kWholeSizes = 8;
  const auto* head = static_cast<const TT_Header*>(FT_Get_Sfnt_Table(face_, FT_SFNT_HEAD));
  hasWholeSizes_ = head && head->Flags & kWholeSizes && hasTable(TTAG_glyf);
  return true;
}

bool GlyphScaler::CanScale() {
  return OpenFace() && FT_IS_SCALABLE(face_) && face_->units_per_EM != 0;
}

bool GlyphScaler::LoadOutline(uint32_t glyph, Hinting hinting) {
  if (charstrings_) charstrings_->hasLoadedGlyph = false;
  return FT_Load_Glyph(face_, glyph, LoadFlags(hinting)) == FT_Err_Ok &&
         face_->glyph->format == FT_GLYPH_FORMAT_OUTLINE;
}

bool GlyphScaler::SelectContext(int32_t width, int32_t height, Hinting hinting) {
  const auto found = std::ranges::find_if(contexts_, [&](const ScalerContext& context) {
    return context.width == width && context.height == height && context.hinting == hinting;
  });
  if (found != contexts_.end()) {
    std::rotate(contexts_.begin(), found, found + 1);
    return FT_Activate_Size(contexts_.front().size) == FT_Err_Ok;
  }

  contexts_.reserve(kMostContexts);
  if (contexts_.size() == kMostContexts) {
    FT_Done_Size(contexts_.back().size);
    contexts_.pop_back();
  }
  FT_Size size;
  if (FT_New_Size(face_, &size) != FT_Err_Ok) return false;
  if (FT_Activate_Size(size) != FT_Err_Ok ||
      FT_Set_Char_Size(face_, width, height, 0, 0) != FT_Err_Ok) {
    FT_Done_Size(size);
    return false;
  }
  contexts_.insert(contexts_.begin(), {width, height, hinting, size});
  return true;
}

void GlyphScaler::SetScalerWeightVector(std::span<const Fixed> weights) {
  if (std::ranges::equal(weights, weights_)) return;
  weights_.assign(weights.begin(), weights.end());
  FT_Fixed wide[kMaxMasters];
  const size_t count = std::min(weights.size(), kMaxMasters);
  std::copy_n(weights.begin(), count, wide);
  // This fails only for a font in which FreeType sees no masters, and so has nothing to blend.
  FT_Set_MM_WeightVector(face_, static_cast<FT_UInt>(count), count ? wide : nullptr);
}

std::optional<GlyphScaler::Mapping> GlyphScaler::Load(const GlyphJob& job) {
  if (!CanScale()) return std::nullopt;
  const GlyphParts parts = FindParts(face_, job.glyph, knownParts_);
  if (!parts.AreFew()) return std::nullopt;
  SetScalerWeightVector(job.weights);

  const double a = FixedToDouble(job.matrix.a), b = FixedToDouble(job.matrix.b);
  const double c = FixedToDouble(job.matrix.c), d = FixedToDouble(job.matrix.d);
  const auto mappingAt = [&](double width, double height) {
    const double x = job.gridFactor / (width * kSubpixels);
    const double y = -job.gridFactor / (height * kSubpixels);
    return Mapping{a * x, b * x, c * y, d * y};
  };

  // Hints help while the baseline runs along the grid; a slant does them no harm. Turned parts need an
  // em as broad as high.
  if (job.hinting != Hinting::None && (a == 0 || b == 0)) {
    const double width = std::abs(a + b), height = std::abs(b == 0 ? d : c);
    const bool fitsParts = !parts.areTurned || ToSubpixels(width) == ToSubpixels(height);
    if (fitsParts && std::min(width, height) >= kSmallestHinted &&
        std::max(width, height) <= kLargestHinted) {
      if (LoadHinted(job, width, height)) {
        Mapping mapping = mappingAt(width, height);
        mapping.stretch = StretchToSize(width, job.hinting);
        return mapping;
      }
    }
  }
  const double unhinted = face_->units_per_EM;
  if (!SelectContext(ToSubpixels(unhinted), ToSubpixels(unhinted), Hinting::None) ||
      !LoadOutline(job.glyph, Hinting::None)) {
    return std::nullopt;
  }
  return mappingAt(unhinted, unhinted);
}

// Many TrueType fonts are hinted for whole sizes only. At 9.5 pixels their letters are those of 10, too
// broad for their places. Grey hinting fits nothing to the grid horizontally, so the width can be
// corrected.
double GlyphScaler::StretchToSize(double width, Hinting hinting) const {
  const double drawn = face_->size->metrics.x_ppem;
  return hasWholeSizes_ && hinting == Hinting::Grey && drawn > 0 ? width / drawn : 1;
}

// False when there is no hinted outline, or when a hint moved a point too far: the glyph programs
// of some fonts do that where an em is much narrower than high.
bool GlyphScaler::LoadHinted(const GlyphJob& job, double width, double height) {
  constexpr double kSquare = 0.9;
  constexpr long kFurthestMove = 2 * kSubpixels;
  if (!SelectContext(ToSubpixels(width), ToSubpixels(height), job.hinting)) return false;
  const FT_Outline& outline = face_->glyph->outline;
  Vector<FT_Vector> plain;
  if (std::min(width, height) < kSquare * std::max(width, height)) {
    if (!LoadOutline(job.glyph, Hinting::None)) return false;
    plain.assign(outline.points, outline.points + outline.n_points);
  }
  if (!LoadOutline(job.glyph, job.hinting)) return false;
  if (plain.size() != size_t(outline.n_points)) return true;
  return std::ranges::equal(plain, std::span(outline.points, plain.size()),
                            [](const FT_Vector& from, const FT_Vector& to) {
                              return std::abs(to.x - from.x) <= kFurthestMove &&
                                     std::abs(to.y - from.y) <= kFurthestMove;
                            });
}

std::optional<FixedPoint> GlyphScaler::GetAdvance(const GlyphJob& job) {
  const auto mapping = Load(job);
  return mapping ? std::optional(mapping->Advance(face_)) : std::nullopt;
}

std::optional<FixedPoint> GlyphScaler::GetGlyphJobOutline(const GlyphJob& job,
                                                          GlyphOutline& outline) {
  const auto mapping = Load(job);
  if (!mapping) return std::nullopt;

  struct Walk {
    Mapping map;
    OutlineCollector to;
    static Walk& Of(void* user) { return *static_cast<Walk*>(user); }
  } walk = {*mapping, OutlineCollector(outline)};
  using V = const FT_Vector*;
  static constexpr FT_Outline_Funcs kSteps = {
      .move_to =
          [](V end, void* user) {
            Walk& w = Walk::Of(user);
            w.to.MoveTo(w.map(end));
            return 0;
          },
      .line_to =
          [](V end, void* user) {
            Walk& w = Walk::Of(user);
            w.to.LineTo(w.map(end));
            return 0;
          },
      .conic_to =
          [](V control, V end, void* user) {
            Walk& w = Walk::Of(user);
            w.to.QuadraticTo(w.map(control), w.map(end));
            return 0;
          },
      .cubic_to =
          [](V first, V second, V end, void* user) {
            Walk& w = Walk::Of(user);
            w.to.CurveTo(w.map(first), w.map(second), w.map(end));
            return 0;
          },
      .shift = 0,
      .delta = 0,
  };
  if (FT_Outline_Decompose(&face_->glyph->outline, &kSteps, &walk) != FT_Err_Ok)
    return std::nullopt;
  walk.to.EndContour();
  return mapping->Advance(face_);
}

std::optional<FixedPoint> GlyphScaler::RenderGlyphJob(const GlyphJob& job, GlyphBitmap& bitmap) {
  const auto mapping = Load(job);
  if (!mapping) return std::nullopt;
  FT_Outline& outline = face_->glyph->outline;
  if (outline.n_points == 0) {
    bitmap.Clear();
    return mapping->Advance(face_);
  }

  // FreeType scans with y up. The limit only keeps the numbers in range: Reset refuses far less.
  const auto toSubpixels = [](double pixels) {
    return std::lrint(std::clamp(pixels, -1e6, 1e6) * kSubpixels);
  };
  for (FT_Vector& point : std::span(outline.points, outline.n_points)) {
    const Point mapped = (*mapping)(&point);
    point = {toSubpixels(mapped.x), toSubpixels(-mapped.y)};
  }
  FT_BBox box;
  FT_Outline_Get_CBox(&outline, &box);
  const long left = box.xMin >> 6, right = std::max((box.xMax + 63) >> 6, left + 1);
  const long bottom = box.yMin >> 6, top = std::max((box.yMax + 63) >> 6, bottom + 1);
  bitmap.Reset(left, -top, right - left, top - bottom);
  FT_Outline_Translate(&outline, -left * kSubpixels, -bottom * kSubpixels);

  const double emHeight = std::hypot(FixedToDouble(job.matrix.c), FixedToDouble(job.matrix.d));
  if (job.hinting == Hinting::Grey) {
    outline.flags &= ~FT_OUTLINE_HIGH_PRECISION;
    if (emHeight * job.gridFactor >= kSizeWithoutDropouts) outline.flags |= FT_OUTLINE_SINGLE_PASS;
  }
  // Without a 'prep' program FreeType leaves dropout control off, and thin strokes would vanish.
  if (!decidesOnDropouts_) outline.flags &= ~FT_OUTLINE_IGNORE_DROPOUTS;
  FT_Bitmap target{};
  target.rows = bitmap.rows;
  target.width = static_cast<unsigned>(right - left);
  target.pitch = bitmap.rowBytes;
  target.buffer = bitmap.bits.data();
  target.pixel_mode = FT_PIXEL_MODE_MONO;
  if (FT_Outline_Get_Bitmap(ScalerLibrary(), &outline, &target) != FT_Err_Ok) return std::nullopt;
  return mapping->Advance(face_);
}

}  // namespace kerjet
