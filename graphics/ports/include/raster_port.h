// The port that turns drawing into pixels, on one device or several at once.
#pragma once

#include "port.h"
#include "raster_device.h"

namespace olm {

enum class HitResult : int32_t { Outside, Whole, Part };      // what of a run lies in a rectangle
enum class ClipResult : int32_t { Partly, Inside, Outside };  // where a rectangle lies in the clip

class RasterPort : public GStatePort {
 public:
  // Without a device the port draws on those of the device manager.
  RasterPort(Ref<RasDev> device, CallbackDataDestructor* destructor);
  explicit RasterPort(Ref<ImageObj> image);
  // One device for each image; Separations become plates.
  explicit RasterPort(std::span<const Ref<ImageObj>> composite);
  ~RasterPort() override;

  uint32_t PortOptions(int32_t request, uint32_t bits) override;
  void DefineSpotColorPlate(Ref<ColorSpace> space) override;
  void GRestore() override;
  void SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                   Ref<Function> fourth) override;
  void SetColorServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) override;
  void SetXORMode(bool on) override;

  void Fill() override;
  void EOFill() override;
  void FillClip() override;
  void Stroke() override;
  void Clip() override;
  void EOClip() override;
  void StrokePathClip() override;
  void StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space, uint32_t flags) override;
  void EndTransparencyGroup() override;

  // ---- Runs; the port's own, until the path, the clip or the state changes; null without a clip
  // ----
  const Run* CurrentFillRun(FillRule rule, bool clipped);
  const Run* CurrentFillRun();  // by the rule of the latest one, clipped
  const Run* CurrentStrokeRun(bool clipped);
  const Run* CurrentClipRun();
  void RunFill(const Run& run);
  void RunClip(const Run* run);  // null: the error "RunClip called with NULL run"

  // Bytes of these runs for clients that cache them. 0 when there is none to be had, when the
  // matrix moves by more than 16383, and for coverage runs other than the clip.
  size_t CurrentFillCacheSize(FillRule rule, bool clipped);
  size_t CurrentStrokeCacheSize(bool clipped);
  size_t CurrentClipCacheSize();
  void CurrentFillCache(FillRule rule, bool clipped, void* bytes);
  void CurrentStrokeCache(bool clipped, void* bytes);
  void CurrentClipCache(void* bytes);

  // ---- Hit tests, of device rectangles ----
  HitResult InFill(const Rect16& rect, FillRule rule);
  HitResult InStroke(const Rect16& rect);
  HitResult InCache(const Rect16& rect, const Run& run);
  ClipResult ClipClass(const RectF& userRect);
  ClipResult ClipClassDev(const Rect16& rect);

  // ---- Devices ----
  void AddDevice(Ref<RasDev> device);  // at the present group's level
  bool RemoveDevice(const RasDev* device);
  void SetDstProfile(Ref<ColorProfile> profile, int index);  // past the last: OLMInternalException
  Ref<ImageObj> GetImage(int index, int level, bool* keepsShape);  // level -1: the present one
  Ref<ImageObj> GetImageData(int index, const Rect32& rect);

  // ---- Settings that are stored for later use ----
  void SetHalftoneOrigin(int16_t x, int16_t y);
  void SetPatternCache(uint32_t limit, uint32_t second, uint32_t third);
  using CursorProc = void(int32_t phase, const Rect16* rect, void* callbackData);
  void SetCursorProc(CursorProc* proc);

 private:
  struct DeviceEntry {
    Ref<RasDev> device;
    int level;  // of the transparency group that it belongs to
  };
  class CursorGuard {
   public:
    CursorGuard(const RasterPort& port, const Rect16& area);
    ~CursorGuard();

   private:
    CursorProc* proc_;
    void* data_;
    Rect16 area_;
  };

  void Init(Ref<RasDev> device);
  void AddPageDevice(Ref<RasDev> device);
  template <typename Visit>
  bool VisitDevices(int level, Visit visit);
  RasDev* FindDevice(int index, int level);
  RasterGState& State() const;

  HitResult HitPath(const Rect16& rect, FillRule rule, bool stroke);
  void Paint(const Run* run, FillRule rule, bool stroke);
  void PaintRun(RasterGState& state, const Run& run, const Rect16& area);
  static bool CanStrokeInPieces(const RasterGState& state);
  void StrokeInPieces(RasterGState& state, const Rect16& area);

  ScanScratch scratch_;
  Vector<DeviceEntry> devices_;
  int groupDepth_ = 0;
  bool usesDeviceManager_ = false;
  uint64_t colorGeneration_ = NewColorGeneration();
  Rect16 bounds_;  // of all devices
  int16_t halftoneX_ = 0, halftoneY_ = 0;
  uint32_t patternCache_[3] = {0x100000, 0, 1};
  CursorProc* cursorProc_ = nullptr;
};

}  // namespace olm
