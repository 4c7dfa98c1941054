// Raster devices: where the pixels of a port go.
//
// A device draws into the pixels of an image, or on a device context that an image without pixels
// describes. Clients hold devices by plain pointers and count them through AddRef and Release.
#pragma once

#include <cstdint>
#include <memory>

#include "image.h"
#include "olm_object.h"
#include "rect.h"

namespace olm {

class ContextSurface;
class RasterPipeline;
enum class PageUse : uint8_t;

// The kinds that clients name. The first three are a desktop's.
enum class DeviceKind : uint8_t { Screen, HighResScreen, Printer, LowResMemory, HighResMemory };

// "QUENNEL_WinDCDevice" and its kin. A leading part of a name is enough; the first match counts.
bool LookupNamedDevice(const char* name, DeviceKind& kind);

struct GroupFlags {
  bool isolated = true;
  bool knockout = false;
  bool keepsShape = false;  // pixels carry a shape byte before the alpha
};

class RasDev : public Allocated {
 public:
  // Throws OLMInternalException for pixels that no device can have.
  RasDev(DeviceKind kind, Ref<ImageObj> image);
  // The device of a transparency group over `parent`. If that is null: a page with the flags of a
  // group.
  RasDev(Ref<RasDev> parent, Ref<ImageObj> image, GroupFlags flags);
  ~RasDev();
  RasDev(const RasDev&) = delete;
  RasDev& operator=(const RasDev&) = delete;

  void AddRef() { ++references_; }
  void Release() {
    if (--references_ <= 0 && memory_.IsCurrent()) delete this;
  }

  // Reset and ResetLite make the device draw into other pixels from now on. They return false, and
  // change nothing, when the pixels have another colour family or an unsuitable format, and for the
  // devices of a desktop.
  bool Reset(Ref<ImageObj> image);
  bool ResetLite(const Rect16& bounds, zev::TZEVSharedBuffer pixels, size_t rowBytes);

  // Gives the device's colours a profile. OLMInternalException when its family is another.
  void SetProfile(Ref<ColorProfile> profile);

  // Moves the pixels in device space: the screen has another origin for every window.
  void MoveBy(int dx, int dy);

  // The backdrop of a group that isn't isolated, for each of its pixels. MakeReady fills it in together with the
  // pixels.
  struct Backdrop {
    ByteBlock alpha;               // null: opaque
    zev::TZEVSharedBuffer pixels;  // of a knockout group: its own rows as they were at the start
    uint8_t* Pixels() const { return reinterpret_cast<uint8_t*>(pixels.data()); }  // may be null
  };
  Backdrop backdrop;
  bool HasBackdropAlpha() const { return backdrop.alpha != nullptr; }
  const uint8_t* BackdropAlpha(int x, int y) const;  // null without any
  const uint8_t* InitialRow(int y) const;            // likewise

  // The pixels of a group are initialised only where they are about to be painted or read: most
  // groups are far larger than what is drawn in them. Everything that touches pixels calls
  // MakeReady first, or has a PixelAccess.
  void MakeReady(const Rect16& area) {
    if (!Contains(ready_, area)) StartPixels(area);
  }
  const Rect16& Ready() const { return ready_; }
  void BeginUnready() { ready_ = {}; }  // the pixels have no values yet

  const Ref<ImageObj>& Image() const { return image_; }
  const Rect16& Bounds() const { return bounds_; }
  RasDev* Parent() const { return parent_.get(); }
  void SetParent(Ref<RasDev> parent) { parent_ = std::move(parent); }
  const GroupFlags& Group() const { return group_; }
  bool HasAlpha() const;
  // Whether painting here may change the pixels of an image, as it does where a page is drawn on itself.
  bool SharesMemoryWith(const ImageObj& image) const;
  RasterPipeline& Pipeline() const { return *pipeline_; }
  ContextSurface* Surface() const { return surface_.get(); }  // null: the image has the pixels
  Rect16 Reach() const { return surface_ ? ReachOnSurface() : bounds_; }  // what can be drawn on
  bool IsOfDesktop() const { return kind_ < DeviceKind::LowResMemory; }
  bool IsPrinter() const { return kind_ == DeviceKind::Printer; }
  bool IsHighResolution() const {  // decides how 1-bit gray is dithered
    return kind_ != DeviceKind::Screen && kind_ != DeviceKind::LowResMemory;
  }

  uintptr_t userData = 0;  // a client's word

 private:
  friend class PixelAccess;

  void SetUp();
  Rect16 ReachOnSurface() const;
  void StartPixels(const Rect16& area);  // group_device.cpp

  const MemoryMark memory_;
  DeviceKind kind_;
  GroupFlags group_;
  Rect16 bounds_;
  Rect16 ready_ = kWholeRange;
  int32_t references_ = 0;
  Ref<ImageObj> image_;
  // Owns the palette that the pipeline reads: the image may get another colour space.
  Ref<ColorSpace> palette_;
  Ref<RasDev> parent_;
  zev::TZEVSharedBuffer buffer_;  // in place of the image's pixels
  std::unique_ptr<RasterPipeline> pipeline_;
  std::unique_ptr<ContextSurface> surface_;
};

// Scope guard around all work on a device's pixels. The pixels of a device context are in the
// pipeline only during the scope. The device's bounds then are those of these pixels, which hold at
// least `area`. PageUse::Mixes throws OLMInternalException for a printer.
class PixelAccess {
 public:
  PixelAccess(RasDev& device, const Rect16& area, PageUse use) {
    device.MakeReady(area);
    if (device.Surface()) Open(device, area, use);
  }
  PixelAccess(const PixelAccess&) = delete;
  ~PixelAccess() {
    if (opened_) Close();
  }

 private:
  void Open(RasDev& device, const Rect16& area, PageUse use);
  void Close() noexcept;

  RasDev* opened_ = nullptr;
  Rect16 bounds_;  // the device's own
};

}  // namespace olm
