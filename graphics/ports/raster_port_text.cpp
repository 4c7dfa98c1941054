// Text on a raster port. The font servers are asked for bitmaps of the glyphs, which are united in
// one shape; that is painted, clipped by or hit like the shape of a path. Strokes, and text for
// which there are no bitmaps, go through outlines (text_outlines.cpp).

#include <algorithm>
#include <cmath>

#include "constant_paint_server.h"
#include "glyph_maps.h"
#include "image_paint_server.h"
#include "raster_pipeline.h"
#include "raster_port.h"
#include "striped_text.h"
#include "text_runs.h"

namespace olm {

// What one call to Show or InShow hands from step to step. The runs form a list that ends with
// null. The start stays empty when the path has no current point, and the end is set by whichever
// of bitmaps and outlines lays out the text.
struct RasterPort::Text {
  const OLMTextRun* runs;
  FloatMatrix textMatrix;
  uint32_t mode;
  std::optional<FloatPoint> start, end;  // on the device
};

namespace {

// The glyphs of a text together: the pixels that they can touch, and how much they cover of them.
struct GlyphShape {
  RunBuffer run;
  IRasterPaint mask;  // empty: the run says it all
};

// `asRun`: coverage is wanted in the run, not as a mask.
GlyphShape ShapeOf(const GlyphMaps& glyphs, const Rect16& visible, bool asRun) {
  // With a remainder the glyphs' bounds aren't yet in device space, so they can't be cut to the
  // visible area. The coverage of all glyphs becomes an image that the matrix takes to the device,
  // and the run is the transformed box around it.
  if (const FloatMatrix* remainder = glyphs.Remainder(); remainder && !glyphs.Bounds().IsEmpty()) {
    const Ref<PaintServer> mask =
        New<ImagePaintServer>(glyphs.ToCoverage(glyphs.Bounds()), *remainder, 0);
    return {RunBuffer(RectCast<float>(glyphs.Bounds()), *remainder), IRasterPaint(mask)};
  }
  Rect16 area;
  // An empty run paints nothing, and as a clip it lets nothing through.
  if (!IntersectRect(glyphs.Bounds(), visible, area)) return {RunBuffer(NewEmptyRun()), {}};
  if (glyphs.AreAll(GlyphKind::Bits)) return {RunBuffer(glyphs.ToBitmapRun(area)), {}};
  const Ref<ImageObj> coverage = glyphs.ToCoverage(area);
  if (asRun) return {RunBuffer(CoverageMaskToRun(coverage->Rows().base, area)), {}};
  // The run is the plain rectangle here, and the shape of the glyphs is in the mask alone. Whoever
  // uses the run without the mask would paint a solid box.
  return {RunBuffer(NewRectRun(area)), IRasterPaint::OfMask(coverage)};
}

// Decides by the colour values alone. In CMYK white is the absence of all inks, while black needs
// just the fourth ink in full, so 0.3, 0, 0, 1 counts as black. Other families and paints that
// aren't constant give false.
bool IsBlackOrWhite(const PaintServer& paint) {
  if (paint.Kind() != PaintKind::Constant) return false;
  const std::span<const float> color =
      static_cast<const ConstantPaintServer&>(paint).GetColorValues();
  const auto areAll = [&](float value) {
    return std::ranges::count(color, value) == std::ssize(color);
  };
  switch (paint.GetColorSpace()->GetFamily()) {
    case ColorFamily::Gray:
    case ColorFamily::RGB:
      return areAll(0) || areAll(1);
    case ColorFamily::CMYK:
      return areAll(0) || color[3] == 1;
    default:
      return false;
  }
}

// Translates the options of a port into those for a font server.
uint32_t GlyphOptionsOf(uint32_t portOptions) {
  // Each pair holds a port option and its counterpart for glyphs. The bits needn't have the same
  // values, and port options without a pair are dropped.
  constexpr std::pair<uint32_t, uint32_t> kMeanings[] = {
      {OLMOptionAntiAliasText, OLMGlyphsAntiAlias},
      {OLMOptionTextAsOutlines, OLMGlyphsPreferOutlines},
      {OLMOptionHintedAdvances, OLMGlyphsHintedAdvances},
      {OLMOptionTextNotOversampled, OLMGlyphsNoOversampling},
      {OLMOptionForFontServer, OLMGlyphsServerOption},
  };
  uint32_t options = 0;
  for (const auto& [port, glyphs] : kMeanings)
    if (portOptions & port) options |= glyphs;
  return options;
}

// Tells whether a point may be turned into fixed numbers. NaN fails as well, since comparisons
// with it are false.
bool FitsFixed(FloatPoint point) {
  constexpr float kFarthest = 32767;
  return std::abs(point.x) <= kFarthest && std::abs(point.y) <= kFarthest;
}

bool HasAbsoluteRun(const OLMTextRun* runs) {
  for (; runs; runs = runs->next)
    if (runs->flags & OLMRunAbsolute) return true;
  return false;
}

// Joins the hits on fill and stroke. They must agree to be Whole or Outside; a rectangle that
// holds all of the one and none of the other has hit a part.
HitResult Together(HitResult a, HitResult b) { return a == b ? a : HitResult::Part; }

}  // namespace

// ---- Operations ----

void RasterPort::Show(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) {
  GiveBackRoom();
  Text text{runs, matrix, flags, {}, {}};
  // Without a place nothing happens at all: no paint, no change of the clip and no move of the
  // current point.
  if (!FindStart(text)) return;
  if (flags & (OLMShowFill | OLMShowStroke)) {
    // Each member of a composite paints the text from the same start, which was read once above.
    if (State().colorServer->Kind() == PaintKind::CompositeOfPaints)
      PaintMembers([&] { PaintText(text); });
    else
      PaintText(text);
  }
  // The clip comes after the paint, which is still cut by the old clip alone. It also comes before
  // the advance, because clipping drops the path and with it a current point set earlier.
  if (flags & OLMShowClip) ClipToText(text);
  if (flags & OLMShowAdvance && text.end) {
    // The end is already in device space, as are the points of the path, so it is added directly
    // instead of through MoveTo and the matrix. The state then has to be told of the change.
    State().Path().AddPoint(text.end->x, text.end->y, PathCode::Move);
    State().PathChanged();
  }
}

void RasterPort::TextClip(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) {
  // Naming the class calls this very Show even where a derived port overrides it. The flags are
  // cut down so that a clip neither paints nor advances.
  RasterPort::Show(runs, matrix, OLMShowClip | (flags & OLMShowClipAsRun));
}

HitResult RasterPort::InShow(const Rect16& rect, const OLMTextRun* runs, uint32_t flags) {
  Text text{runs, {}, flags & (OLMShowFill | OLMShowStroke), {}, {}};
  // Invisible text can't be hit.
  if (!FindStart(text) || !State().HasClip() || DeviceReach().IsEmpty()) return HitResult::Outside;
  const auto hitOutlines = [&](uint32_t mode) {
    // The outlines replace the current path only until the saved state returns at the end of the
    // lambda. InFill suits strokes too, since their outlines arrive as shapes to be filled.
    const SavedState saved(*this);
    DrawOutlines(text, mode, false);
    return InFill(rect, FillRule::NonZero);
  };
  std::optional<HitResult> hit;
  if (flags & OLMShowFill) {
    GlyphMaps glyphs;
    if (CollectGlyphs(text, GlyphOptionsOf(GetPortOptions()), glyphs)) {
      hit = HitGlyphs(glyphs, rect);
    } else {
      hit = hitOutlines(OLMShowFill);
    }
  }
  if (flags & OLMShowStroke) {
    const HitResult stroke = hitOutlines(OLMShowStroke);
    // If only the stroke was asked for, it is joined with itself and stays as it is.
    hit = Together(hit.value_or(stroke), stroke);
  }
  return hit.value_or(HitResult::Outside);
}

// The shape is made only where the rectangle and the clip meet: a long text may reach far beyond.
HitResult RasterPort::HitGlyphs(const GlyphMaps& glyphs, const Rect16& rect) {
  const Run& clip = *CurrentClipRun();
  if (const FloatMatrix* remainder = glyphs.Remainder(); remainder && !glyphs.Bounds().IsEmpty()) {
    const RunBuffer box(RectCast<float>(glyphs.Bounds()), *remainder);
    const HitResult hit = InCache(rect, *box.get());
    // The box may be hit where the clip hides it, so a Part is checked again with the box cut to
    // the clip. Only the box is tested here, not the glyphs in it.
    const bool isHidden = hit == HitResult::Part &&
                          InCache(rect, *RunIntersect(*box.get(), clip)) == HitResult::Outside;
    return isHidden ? HitResult::Outside : hit;
  }
  if (glyphs.AreWithin(rect)) return HitResult::Whole;
  Rect16 area;
  if (!IntersectRect(rect, clip.bounds, area)) return HitResult::Outside;
  // Coverage is wanted in the run, because a mask would come with a solid rectangle that is hit
  // even between the letters.
  const GlyphShape shape = ShapeOf(glyphs, area, true);
  return RunIntersect(*shape.run.get(), clip)->IsEmpty() ? HitResult::Outside : HitResult::Part;
}

// False when the text has no place.
bool RasterPort::FindStart(Text& text) const {
  if (FloatPoint point; State().Path().GetLastPoint(point)) text.start = point;
  // Only the first run is looked at: if it is absolute, the text needs no current point.
  return text.runs && (text.start || text.runs->flags & OLMRunAbsolute);
}

void RasterPort::PaintText(Text& text) {
  const RasterDrawScope scope(*this, groupDepth_);
  if (!State().HasClip()) return;
  if (text.mode & OLMShowFill) {
    uint32_t options = GlyphOptionsOf(GetPortOptions());
    // Every device must be of the one family, so a mixture of RGB and grey gets no coloured
    // glyphs.
    const bool hasLight = IsPageOf(ColorFamily::RGB) || IsPageOf(ColorFamily::Gray);
    if (text.mode & OLMShowSolidHint && hasLight && IsBlackOrWhite(*State().colorServer))
      options |= OLMGlyphsColor;
    GlyphMaps glyphs;
    if (CollectGlyphs(text, options, glyphs))
      PaintGlyphs(glyphs);
    else
      DrawOutlines(text, OLMShowFill, true);
  }
  // The stroke is drawn last and so lies over the fill.
  if (text.mode & OLMShowStroke) DrawOutlines(text, OLMShowStroke, true);
}

void RasterPort::ClipToText(Text& text) {
  if (!State().HasClip()) return;
  try {
    GlyphMaps glyphs;
    if (!CollectGlyphs(text, GlyphOptionsOf(GetPortOptions()), glyphs))
      return DrawOutlines(text, OLMShowClip, true);
    Rect16 visible = glyphs.Reach();
    FindClip(visible);
    // If nothing is visible the shape is empty, and RunClip below then leaves an empty clip, as it
    // should for text out of sight.
    const GlyphShape shape = ShapeOf(glyphs, visible, text.mode & OLMShowClipAsRun);
    NewPath();
    RunClip(shape.run.get());
    // The mask stays in the state as part of the clip, unlike in PaintGlyphs, where it is popped
    // after one paint.
    if (shape.mask) State().PushMaskPaint(shape.mask);
  } catch (...) {
    State().InvalidateClip();  // rather nothing than everything
    throw;
  }
}

// The area beyond which glyphs may be left out. Uses the clip only where it is already made.
Rect16 RasterPort::ClipBounds() {
  Rect16 area = DeviceReach();
  // A clip that isn't made yet counts only with its bounds. These may be too wide, which costs
  // some glyphs that are then cut away, but none that show are left out.
  if (State().HasClipIn(area))
    FindClip(area);
  else
    IntersectRect(area, State().ClipBounds(), area);
  return area;
}

// ---- Bitmaps ----

bool RasterPort::CollectGlyphs(Text& text, uint32_t options, GlyphMaps& glyphs) {
  if (text.mode & OLMShowAdvance) options |= OLMGlyphsAdvance;
  // Only a text of a single run may be reduced.
  if (!text.runs->next) options |= OLMGlyphsMayReduce;
  const RasDev* first = NthDevice(0, 0);
  GlyphRequest request{.matrix = FloatMatrix::Concat(text.textMatrix, GetMatrix()),
                       .clip = {},
                       .options = options,
                       .gridSize = options & OLMGlyphsAntiAlias ? 1 : std::max(textGridSize, 1),
                       .deviceLeft = first ? first->Bounds().left : 0,
                       .deviceTop = first ? first->Bounds().top : 0};
  request.clip = ClipBounds();
  // Without a current point the pen begins at 0, 0, which serves texts whose first run is
  // absolute.
  FloatPoint pen = text.start.value_or(FloatPoint());
  // On failure the end is left unset, so that DrawOutlines can fill it in.
  if (!glyphs.Collect(text.runs, request, pen)) return false;
  text.end = pen;
  return true;
}

// Whether all that is painted on has colours of this family, and no alpha.
bool RasterPort::IsPageOf(ColorFamily family) {
  for (int i = 0; const RasDev* device = NthDevice(i, groupDepth_); ++i) {
    const PixelFormat& format = device->Pipeline().Rows().format;
    if (format.family != family || format.hasAlpha) return false;
  }
  return true;
}

// Whether text can be painted with subpixel rendering, which covers the parts of a pixel one by
// one.
bool RasterPort::TakesStripes() {
  const RasterGState& state = State();
  // Paint that doesn't meet all of these conditions goes by way of ordinary coverage in
  // PaintGlyphs.
  const PaintServer& color = *state.colorServer;
  return color.Kind() == PaintKind::Constant && !color.HasAlpha() && !state.transfer &&
         !state.xorMode && state.blendMode == OLMBlendNormal && IsPageOf(ColorFamily::RGB);
}

void RasterPort::PaintGlyphs(const GlyphMaps& glyphs) {
  Rect16 area = glyphs.Reach();
  if (glyphs.Bounds().IsEmpty() || !FindClip(area)) return;
  RasterGState& state = State();
  if (glyphs.AreAll(GlyphKind::Color32) && !glyphs.Remainder() && TakesStripes()) {
    if (!IntersectRect(glyphs.Bounds(), area, area)) return;
    // A copy, so that the striped colour is used for this paint and the state keeps its own.
    PaintState paint = state;
    paint.color = NewStripedText(glyphs.ToColors(area), paint.color);
    if (!FetchSoftMasks(paint, area)) return;
    const CursorGuard cursor(*this, groupDepth_, area);
    return PaintRun(RectRun(area), area, paint);
  }
  const GlyphShape shape = ShapeOf(glyphs, area, false);
  if (!shape.mask) return PaintShape(*shape.run.get());
  state.PushMaskPaint(shape.mask);
  // A destructor pops the mask even when PaintShape throws. Left behind, it would cut every later
  // paint to this text.
  struct Popping {
    RasterGState& state;
    ~Popping() { state.PopMaskPaint(); }
  } const popping{state};
  PaintShape(*shape.run.get());
}

// ---- Outlines ----

void RasterPort::DrawOutlines(Text& text, uint32_t mode, bool paints) {
  const uint32_t options = GetPortOptions();
  // Outlines are painted as paths, so the option for smooth text has to stand in for the one for
  // paths. The port's own options return when this object goes.
  const KeptOptions kept(*this);
  PortOptions(options & OLMOptionAntiAliasText ? OLMOptionsAdd : OLMOptionsClear,
              OLMOptionAntiAliasPaths);
  FloatMatrix textMatrix = text.textMatrix;
  FloatMatrix toDevice = FloatMatrix::Concat(textMatrix, GetMatrix());
  FloatMatrix fromDevice = toDevice;
  const bool isFlat = !fromDevice.Invert();  // as of a font of size 0
  const FloatPoint start = text.start.value_or(FloatPoint());
  FloatPoint pen = isFlat ? FloatPoint() : fromDevice.TransformPoint(start);
  // A pen beyond 32767 has no place in fixed numbers. At a scale of 1 and a start of 40000, the
  // matrix takes up the 40000 and the pen becomes 0, which lands on the same pixel. Absolute runs
  // forbid this, as their positions are counted from the original origin.
  if (!FitsFixed(pen) && !HasAbsoluteRun(text.runs)) {  // the text's space begins at its start
    textMatrix = FloatMatrix::Concat({1, 0, 0, 1, pen.x, pen.y}, textMatrix);
    toDevice = FloatMatrix::Concat(textMatrix, GetMatrix());
    pen = {};
  }
  OLMFixedPoint origin = ToFixed(pen);
  DrawTextOutlines(text.runs,
                   {.textMatrix = textMatrix,
                    .mode = mode | (text.mode & OLMShowAdvance),
                    .options = GlyphOptionsOf(options),
                    .paints = paints,
                    .hidesOverlaps = HidesOverlaps(State()),
                    .triesDeviceSpace = !(options & OLMOptionOutlinesInTextSpace),
                    .cull = ClipBounds()},
                   origin);
  // An end found earlier, as by the bitmaps of the fill, is kept.
  if (text.end) return;
  text.end = toDevice.TransformPoint(ToFloat(origin));
  // A flat matrix has no inverse, so the pen began at 0 and not at the start. If everything lands
  // on 5, 0 and the start is 100, 50, the end becomes 5 - 5 + 100, 0 - 0 + 50, which is the start
  // again.
  if (isFlat)
    text.end = FloatPoint{text.end->x - toDevice.tx + start.x, text.end->y - toDevice.ty + start.y};
}

}  // namespace olm
