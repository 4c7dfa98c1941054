// The port that turns drawing into pixels, on one device or several at once.
#pragma once

#include <functional>
#include <optional>

#include "color_mgr.h"
#include "pattern_cache.h"
#include "port.h"
#include "raster_device.h"
#include "screen_device.h"

namespace olm {

class GlyphMaps;
class ImagePaintServer;
class TileCover;

enum class HitResult : int32_t { Outside, Whole, Part };      // what of a run lies in a rectangle
enum class ClipResult : int32_t { Partly, Inside, Outside };  // where a rectangle lies in the clip

class RasterPort : public GStatePort {
 public:
  // Without a device the port draws on the screen.
  RasterPort(Ref<RasDev> device, CallbackDataDestructor* destructor);
  explicit RasterPort(Ref<ImageObj> image);
  // One device for each image; Separations become plates.
  explicit RasterPort(std::span<const Ref<ImageObj>> composite);
  ~RasterPort() override;

  uint32_t PortOptions(int32_t request, uint32_t bits) override;
  void SetXORMode(bool on) override;

  void Fill() override;
  void EOFill() override;
  void FillClip() override;
  void Stroke() override;
  void Clip() override;
  void EOClip() override;
  void StrokePathClip() override;
  void Image(Ref<ImageObj> image, const FloatMatrix& matrix, uint32_t flags) override;
  void Show(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) override;
  void TextClip(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) override;
  void StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space, uint32_t flags) override;
  void EndTransparencyGroup() override;  // nothing without an open group

  // ---- Runs ----
  // The runs belong to the port, and are valid until the path, the clip or the state changes. Null
  // without a clip.
  const Run* CurrentFillRun(FillRule rule, bool clipped);
  const Run* CurrentFillRun();  // by the rule of the latest one, clipped
  const Run* CurrentStrokeRun(bool clipped);
  const Run* CurrentClipRun();
  void RunFill(const Run& run);
  void RunClip(const Run* run);  // null: the error "RunClip called with NULL run"

  // The bytes of these runs, for clients that cache them. The size is 0 when there is no run, when
  // the matrix moves by more than 16383, and for coverage runs other than the clip.
  size_t CurrentFillCacheSize(FillRule rule, bool clipped);
  size_t CurrentStrokeCacheSize(bool clipped);
  size_t CurrentClipCacheSize();
  void CurrentFillCache(FillRule rule, bool clipped, void* bytes);
  void CurrentStrokeCache(bool clipped, void* bytes);
  void CurrentClipCache(void* bytes);

  // ---- Hit tests, of device rectangles ----
  HitResult InFill(const Rect16& rect, FillRule rule);
  HitResult InStroke(const Rect16& rect);
  HitResult InShow(const Rect16& rect, const OLMTextRun* runs, uint32_t flags);
  HitResult InCache(const Rect16& rect, const Run& run);
  ClipResult ClipClass(const RectF& userRect);
  ClipResult ClipClassDev(const Rect16& rect);

  // ---- Devices ----
  void AddDevice(Ref<RasDev> device);  // at the present group's level
  bool RemoveDevice(const RasDev* device);
  void SetDstProfile(Ref<ColorProfile> profile, int index);  // past the last: OLMInternalException
  Ref<ImageObj> GetImage(int index, int level, bool* keepsShape);  // level -1: the present one
  // For a device context: a copy of the rectangle, valid until the next call. Throws for a printer.
  Ref<ImageObj> GetImageData(int index, const Rect32& rect);

  // ---- Settings that are stored for later use ----
  void SetHalftoneOrigin(int16_t x, int16_t y);
  // The first word limits the bytes of the cells that are kept; the others have no meaning.
  void SetPatternCache(uint32_t limit, uint32_t, uint32_t) { patternCache_.SetLimit(limit); }
  // Prepares this port to draw the cell of a pattern for a fill of `outer`: the two share memory
  // and a cache of cells.
  void DrawCellFor(RasterPort& outer);

  // ---- Windows. The procs must not throw at the end ----
  enum Phase : int32_t { kBefore = 0, kAfter = 1 };
  using CursorProc = void(int32_t phase, const Rect16* rect, void* callbackData);
  using DeviceDCProc = void(Phase phase, RasDev& device, RasterPort& port);
  void SetCursorProc(CursorProc* proc) { cursorProc_ = proc; }
  // Acquires and releases the surface of each device of the page, around every operation.
  void SetDeviceDCProc(DeviceDCProc* proc) { deviceDCProc_ = proc; }
  // Where the port's (0, 0) lies on the screen. The DC proc may set it.
  void SetViewportOrigin(int16_t x, int16_t y);

 private:
  struct DeviceEntry {
    Ref<RasDev> device;
    int level;  // of the transparency group that it belongs to
  };
  // Scope guard around every operation that touches the devices of a level. For the page it
  // acquires their surfaces and moves the screen under the viewport. Scopes may nest.
  class RasterDrawScope {
   public:
    RasterDrawScope(RasterPort& port, int level) : port_(port) {
      if (level == 0 && !port.pageIsAcquired_ && (port.screen_ || port.deviceDCProc_)) Begin();
    }
    RasterDrawScope(const RasterDrawScope&) = delete;
    ~RasterDrawScope() {
      if (!acquired_.empty()) End();
    }

   private:
    void Begin();
    void End() noexcept;

    struct Acquired {
      Ref<RasDev> device;
      int dx, dy;  // by which it was moved
    };
    RasterPort& port_;
    Vector<Acquired> acquired_;
  };
  // Hides the client's cursor from the screen while something is painted under it.
  class CursorGuard {
   public:
    CursorGuard(RasterPort& port, int level, const Rect16& area);
    CursorGuard(const CursorGuard&) = delete;
    ~CursorGuard();

   private:
    CursorProc* proc_;
    void* data_;
    Rect16 area_;
  };

  void Init(Ref<RasDev> device);
  void AddPageDevice(Ref<RasDev> device);
  // The devices of a level in the order in which they are painted; null past the last.
  RasDev* NthDevice(int index, int level);
  std::span<const DeviceEntry> DevicesOf(int level) const;  // without the screen
  RasterGState& State() const;
  // Finds the clip in `area`, and cuts `area` to what the devices show in the clip's bounds. When nothing is left,
  // `area` is empty and the result null.
  ClipPart* FindClip(Rect16& area);
  // A rectangle that holds the devices of the page and of the open group; empty when none shows
  // anything.
  Rect16 DeviceReach();
  // Cuts an area to what the devices of the open level can show now; false when nothing is left.
  bool CutToReach(Rect16& area);

  // ---- Painting: raster_port.cpp ----
  HitResult HitPath(const Rect16& rect, FillRule rule, bool stroke);
  // Called at the start of each drawing. Frees the memory that a huge path took, once later paths need far less.
  void GiveBackRoom();
  void Paint(const Run* run, FillRule rule, bool stroke);
  // Calls paint with each member of a CompositeOfPaints as the colour, in a saved state.
  void PaintMembers(const std::function<void()>& paint);
  // Paints runs, text and all paths except plain ones. Must be called inside a RasterDrawScope.
  void PaintShape(const Run& run);
  bool IsSimplePatternPaint() const;
  void PaintPatternInGroup(const Run& run, const Rect16& area);
  void PaintRun(const Run& run, const Rect16& area, const PaintState& paint);
  void PaintOnDevice(RasDev& device, const IRasterPaint& shape, Rect16 area,
                     const PaintState& paint);
  PaintPort ForPainter();
  // Paints a plain path, or its stroke, without making a run. False, and nothing painted, when a run is needed.
  bool PaintPath(ClipPart& clip, const Rect16& area, FillRule rule, bool stroke);
  static bool HidesOverlaps(const RasterGState& state);
  static bool CanStrokeInPieces(const RasterGState& state);
  void StrokeInPieces(RasterGState& state, const Rect16& area);

  // ---- raster_port_images.cpp ----
  RasDev* FindPlainDevice(const ImageObj& image);
  bool FindClipRect(const Rect16& area, Rect16& visible);
  bool PaintDirect(const ImageObj& image, const FloatMatrix& matrix, uint32_t flags);
  bool PaintInOutline(const ImageObj& image, const FloatMatrix& matrix, const FloatMatrix& toDevice,
                      uint32_t flags, uint8_t alpha, RasDev& device, const Rect16& visible);

  // ---- raster_port_text.cpp ----
  struct Text;
  bool FindStart(Text& text) const;
  Rect16 ClipBounds();
  void PaintText(Text& text);
  void ClipToText(Text& text);
  bool CollectGlyphs(Text& text, uint32_t options, GlyphMaps& glyphs);  // false: use outlines
  bool IsPageOf(ColorFamily family);
  bool TakesStripes();
  void PaintGlyphs(const GlyphMaps& glyphs);
  HitResult HitGlyphs(const GlyphMaps& glyphs, const Rect16& rect);
  void DrawOutlines(Text& text, uint32_t mode, bool paints);

  // ---- raster_port_fetched_images.cpp ----
  // False, and nothing painted, when the image is too large to be fetched at once, or isn't plain.
  bool PaintVirtualImage(const Ref<ImageObj>& image, const FloatMatrix& matrix, uint32_t flags);
  RunBuffer RunOf(const RectF& rect, const FloatMatrix& matrix, const Rect16& area, bool antiAlias);
  bool ShowsPaint(const ImagePaintServer& color, const Run& run, const Rect16& area);
  void PaintWithImages(PaintState& paint, const Run& run, const Rect16& area);
  // Fetches the pixels of soft masks. False when nothing is left to paint.
  bool FetchSoftMasks(PaintState& paint, const Rect16& area);
  bool IsOnPage(const ImageObj& image);
  IRasterPaint WithoutPage(const IRasterPaint& composite);
  const ImagePaintServer* UnfetchedPaint(const IRasterPaint& paint);
  Ref<ImageObj> FetchPixels(const Ref<ImageObj>& image, const Rect32& needed,
                            const FloatMatrix& toDevice, TileCover* tiles = nullptr);

  // ---- raster_port_groups.cpp ----
  class GroupGuard;
  void StartGroup(const Rect16& area, const Ref<ColorSpace>& space, uint32_t flags);
  void EndGroup(bool alphaIsShape);
  Rect16 GroupReach();
  void LeaveGroupLevel() noexcept;  // drops its devices
  void DropGroupsAbove(int depth) noexcept override;

  ScanScratch scratch_;
  Vector<DeviceEntry> devices_;  // by levels
  int groupDepth_ = 0;
  bool hasLentGroups_ = false;          // a client may hold the pixels of an open group
  std::optional<ScreenDevice> screen_;  // of a port that was made without a device
  bool pageIsAcquired_ = false;
  int16_t halftoneX_ = 0, halftoneY_ = 0;
  int16_t viewportX_ = 0, viewportY_ = 0;
  PatternCache patternCache_;
  // While the cells of patterns are drawn for a fill, nothing in them can change. All ports that
  // draw such cells share this cache, so that patterns within them are drawn only once.
  std::shared_ptr<PatternCache> fillCache_;
  CursorProc* cursorProc_ = nullptr;
  DeviceDCProc* deviceDCProc_ = nullptr;
};

// Scope guard for a group that the port opens for itself. Unless End is called, the group is
// dropped unpainted.
class RasterPort::GroupGuard {
 public:
  GroupGuard(RasterPort& port, const Rect16& area, const Ref<ColorSpace>& space, uint32_t flags);
  GroupGuard(const GroupGuard&) = delete;
  ~GroupGuard();
  void End(bool alphaIsShape);

 private:
  void Unwind(int kept);

  RasterPort& port_;
  int depth_, stateLevel_;  // outside the group
};

}  // namespace olm
