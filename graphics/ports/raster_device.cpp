/*
 * Manages the pixels of a page or group together with the RasterPipeline made for their format.
 * Both constructors go through SetUp; later, Reset takes a new image and pipeline, while ResetLite
 * only points the present pipeline at other memory. bounds_ and the pipeline's rows must agree, so
 * methods that change one change the other. A device whose image has no pixels gets a
 * ContextSurface, whose memory PixelAccess lends to the pipeline between Open and Close.
 */
#include "raster_device.h"

#include <cstring>
#include <functional>
#include <span>

#include "color_mgr.h"
#include "context_surface.h"
#include "raster_pipeline.h"

namespace olm {

bool LookupNamedDevice(const char* name, DeviceKind& kind) {
  static constexpr const char* kNames[] = {"QUENNEL_WinDCDevice", "QUENNEL_WinHiResDCDevice",
                                           "QUENNEL_WinPrinter", "QUENNEL_LowResMemDevice",
                                           "QUENNEL_HiResMemDevice"};
  for (size_t i = 0; i < std::size(kNames); ++i) {
    // Only the length of `name` is compared, so a shortened name finds the first entry that begins
    // with it: "QUENNEL_WinHi" gives index 1.
    if (std::strncmp(kNames[i], name, std::strlen(name)) != 0) continue;
    // The order of kNames must therefore follow that of DeviceKind.
    kind = static_cast<DeviceKind>(i);
    return true;
  }
  return false;
}

namespace {

// A group's device keeps what its flags ask for before each pixel's colour.
PixelRows RowsOf(const ImageObj& image, const GroupFlags& flags) {
  PixelRows rows = image.Rows();
  rows.format.hasShape = flags.keepsShape;
  return rows;
}

}  // namespace

RasDev::RasDev(DeviceKind kind, Ref<ImageObj> image) : kind_(kind), image_(std::move(image)) {
  SetUp();
}

RasDev::RasDev(Ref<RasDev> parent, Ref<ImageObj> image, GroupFlags flags)
    : kind_(DeviceKind::LowResMemory),
      group_(flags),
      image_(std::move(image)),
      parent_(std::move(parent)) {
  SetUp();
}

void RasDev::SetUp() {
  // Only a device of the desktop may lack pixels; it draws on the surface made below.
  if (!image_ || (!image_->Pixels() && !IsOfDesktop()))
    throw OLMInternalException("the page has no pixels");
  if (!image_->CanDecodePage())
    throw OLMInternalException("a page can't have components of which only some are inverted");
  palette_ = image_->GetColorSpace();
  const PixelRows rows = RowsOf(*image_, group_);
  pipeline_ = RasterPipeline::Make(rows, IsHighResolution(), !group_.isolated);
  // The bounds are looked at only to choose the message.
  if (!pipeline_)
    throw OLMInternalException(
        Contains(kPageRange, rows.bounds)
            ? "a page can't have pixels of this colour space, size and encoding"
            : "a page can't reach farther than 16,383 pixels from the origin");
  bounds_ = rows.bounds;
  if (!image_->Pixels())
    surface_ = std::make_unique<ContextSurface>(rows.format, kind_ == DeviceKind::Printer);
}

RasDev::~RasDev() = default;

// Uses surface_ without a check, so the device must have one.
Rect16 RasDev::ReachOnSurface() const {
  Rect16 reach;
  IntersectRect(bounds_, surface_->Visible(), reach);
  return reach;
}

bool RasDev::HasAlpha() const { return pipeline_->Rows().format.hasAlpha; }

void RasDev::MoveBy(int dx, int dy) {
  bounds_ = MovedRect(bounds_, dx, dy);
  pipeline_->MoveTo(bounds_);
}

bool RasDev::SharesMemoryWith(const ImageObj& image) const {
  const std::span<const uint8_t> own = surface_ ? surface_->Memory() : pipeline_->Rows().Memory();
  const std::span<const std::byte> memory = image.Memory();
  const auto* other = reinterpret_cast<const uint8_t*>(memory.data());
  // std::less orders pointers into unrelated blocks, which the plain operator needn't do. Two
  // ranges overlap when each begins before the other ends: 100 to 199 and 150 to 249 do, 100 to
  // 199 and 200 to 299 don't.
  const std::less<const uint8_t*> isBefore;
  return other && isBefore(other, own.data() + own.size()) &&
         isBefore(own.data(), other + memory.size());
}

// The plane has one byte a pixel and no padding. With bounds from (10, 5) and a width of 100,
// pixel (12, 7) lies at 2 * 100 + 2 = 202. The point must lie within the bounds.
const uint8_t* RasDev::BackdropAlpha(int x, int y) const {
  if (!backdrop.alpha) return nullptr;
  const auto width = static_cast<size_t>(bounds_.right - bounds_.left);
  return backdrop.alpha.get() + static_cast<size_t>(y - bounds_.top) * width + (x - bounds_.left);
}

const uint8_t* RasDev::InitialRow(int y) const {
  if (!backdrop.Pixels()) return nullptr;
  // The kept pixels have rows as long as the image's, counted from the top of the bounds.
  return backdrop.Pixels() + static_cast<size_t>(y - bounds_.top) * image_->RowBytes();
}

bool RasDev::Reset(Ref<ImageObj> image) {
  // All tests, and the making of the new pipeline, come before the first change, so a refusal
  // leaves the device as it was.
  if (IsOfDesktop() || !image || !image->Pixels() || !image->CanDecodePage()) return false;
  const PixelRows rows = RowsOf(*image, group_);
  const PixelFormat& old = pipeline_->Rows().format;
  // The negations compare only whether both formats have a palette, not which one.
  if (rows.format.family != old.family || rows.format.hasAlpha != old.hasAlpha ||
      !rows.format.palette != !old.palette)
    return false;
  std::unique_ptr<RasterPipeline> pipeline =
      RasterPipeline::Make(rows, IsHighResolution(), !group_.isolated);
  if (!pipeline) return false;
  pipeline_ = std::move(pipeline);
  image_ = std::move(image);
  palette_ = image_->GetColorSpace();
  bounds_ = rows.bounds;
  // Lets go of memory that an earlier ResetLite took over; the pipeline no longer points to it.
  buffer_ = {};
  return true;
}

bool RasDev::ResetLite(const Rect16& bounds, zev::TZEVSharedBuffer pixels, size_t rowBytes) {
  if (IsOfDesktop()) return false;
  PixelRows rows = pipeline_->Rows();
  const size_t width = static_cast<size_t>(bounds.right - bounds.left);
  const size_t height = static_cast<size_t>(bounds.bottom - bounds.top);
  // A row of 10 pixels of 1 bit needs (10 + 7) / 8 = 2 bytes. This test also rules out a rowBytes
  // of 0 before the division below.
  if (bounds.IsEmpty() || !Contains(kPageRange, bounds) || !pixels.data() ||
      rowBytes < (width * rows.format.bitsPerPixel + 7) / 8)
    return false;
  // Buffers over memory that a client manages itself state a size of 0 or 1.
  if (pixels.size() > 1 && pixels.size() / rowBytes < height) return false;
  rows.bounds = bounds;
  rows.base = reinterpret_cast<uint8_t*>(pixels.data());
  rows.rowBytes = rowBytes;
  pipeline_->SetRows(rows);
  bounds_ = bounds;
  // Releases the previous buffer, so it comes after the pipeline has turned to the new one.
  buffer_ = std::move(pixels);
  return true;
}

void RasDev::SetProfile(Ref<ColorProfile> profile) {
  const ColorSpace& space = *image_->GetColorSpace();
  if (!profile || profile->GetColorSpaceFamily() != space.GetBaseFamily())
    throw OLMInternalException("a profile must be of the family of the page's colours");
  Ref<ColorSpace> calibrated = ColorSpace::NewCal(profile, space.HasAlpha(), space.GetOPM());
  // An indexed page keeps its table; only the base under it becomes calibrated.
  if (space.GetFamily() == ColorFamily::Indexed)
    calibrated =
        ColorSpace::NewIndexed(calibrated, space.IndexedTable().data(), space.IndexedEntries(),
                               space.IndexedEntryBytes(), space.IndexedEncoding());
  image_->SetColorSpace(std::move(calibrated));
  // Other devices on the same image may have cached a colour that was converted for the old
  // profile.
  if (ColorMgr* colors = GetColorMgr()) colors->NotePageProfile();
}

void PixelAccess::Open(RasDev& device, const Rect16& area, PageUse use) {
  const PixelRows rows = device.surface_->Open(area, use);
  device.pipeline_->Relocate(rows);
  // The device shrinks to the opened rows; its former bounds wait here for Close.
  bounds_ = std::exchange(device.bounds_, rows.bounds);
  // Set last, once there is something for Close to undo.
  opened_ = &device;
}

void PixelAccess::Close() noexcept {
  opened_->surface_->Close();
  // Rows without a base leave the pipeline no pointer into the closed surface.
  opened_->pipeline_->Relocate({.format = {}, .bounds = bounds_});
  opened_->bounds_ = bounds_;
}

}  // namespace olm
