// A constant colour is converted once for a device and stays there while the port's colour is the
// same one.

#include "constant_paint_server.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "fixed_point.h"
#include "zev_holders.h"

namespace olm {

ConstantPaintServer::ConstantPaintServer(Ref<ColorSpace> space, const float* values)
    : PaintServer(PaintKind::Constant, space),
      hasAlpha_(space->HasAlpha()),
      count_(static_cast<size_t>(space->NumComponents())),
      rasterServer_(*this) {
  if (count_ > std::size(few_)) more_.resize(count_);
  space->ClampToRange(values, more_.empty() ? few_ : more_.data());
  if (space->GetFamily() == ColorFamily::Indexed && space->GetBase()->HasAlpha() &&
      !space->IndexedTable().empty()) {
    // An Indexed colour has its alpha in the palette entry. Clamping came first because the first
    // value is used as an index here. An alpha byte of 51 gives 51 / 255 = 0.2.
    const std::byte* entry = space->IndexedEntry(RoundToInt(GetValues()[0]));
    entryAlpha_ = static_cast<float>(entry[space->ComponentOrder()[0]]) / 255;
  }
  // An index isn't an amount of colour, so Indexed spaces get no ready bytes and go through the
  // converter in Convert.
  isInBytes_ = space->GetFamily() != ColorFamily::Indexed &&
               space->NumColorComponents() <= std::ssize(bytes_);
  if (isInBytes_) ToBytes(*space, GetColorValues().data(), bytes_);
}

bool ConstantPaintServer::SameColor(const ConstantPaintServer& other) const {
  return GetColorSpace() == other.GetColorSpace() &&
         std::ranges::equal(GetColorValues(), other.GetColorValues());
}

bool ConstantPaintServer::UsesTransparency() const {
  return GetConstantAlpha() > 0 && GetConstantAlpha() < 1;
}
// Only plain gray at exactly 0 or 1 is free of them: gray 0.5 has them, and a colour of any other
// space counts as if it had.
bool ConstantPaintServer::HasIntermediateValues() const {
  const bool plainGray = GetColorSpace()->GetFamily() == ColorFamily::Gray && !HasAlpha();
  return !plainGray || (GetValues()[0] != 0 && GetValues()[0] != 1);
}

// ---- As pixels ----

void ConstantPaintServer::Convert(const Ref<ColorSpace>& deviceSpace, const PlateOwner* port,
                                  SolidColor& color) const {
  // The caller reuses color from one colour to the next, so the mask is reset first. The converter
  // gets a pointer to it; on the shortcut it keeps its defaults.
  ChannelMask& channels = color.channels = {};
  bool isConverted = false;
  if (isInBytes_ && GetColorSpace()->SameColors(*deviceSpace)) {
    std::memcpy(color.components, bytes_, sizeof bytes_);
  } else {
    const ColorConverter converter(GetColorSpace(), deviceSpace, port, &channels);
    converter.ConvertOneToBytes(GetColorValues().data(), color.components);
    isConverted = converter.NeedsConversion();
  }
  // Process colours paint every channel, except by the overprint mode of CMYK.
  channels.converted = true;
  const auto haveNoInk = [](const auto& inks) {
    return std::ranges::all_of(inks, [](auto ink) { return ink == 0; });
  };
  const bool ownMode = GetColorSpace()->GetOPM();
  const Ref<ColorSpace> process = deviceSpace->ProcessSpace();
  if (process->GetFamily() == ColorFamily::Separation)  // a spot ink's plate
    channels.paintsNothing = ownMode && haveNoInk(GetColorValues());
  if (!channels.paintsAll || process->GetBaseFamily() != ColorFamily::CMYK) return;
  std::array<uint8_t, 4> inks;
  std::ranges::copy(color.components, inks.begin());
  // color.components then holds the amount for one plate, but paintsNothing depends on all four
  // inks. For inks 0, 1, 0, 0 the cyan plate gets 0, yet paintsNothing stays false because the
  // magenta byte is 255.
  if (process != deviceSpace) {  // the plate of one of its inks
    ChannelMask ofProcess;
    const ColorConverter converter(GetColorSpace(), process, port, &ofProcess);
    if (!ofProcess.paintsAll) return;
    converter.ConvertOneToBytes(GetColorValues().data(), inks.data());
    isConverted = converter.NeedsConversion();
  }
  // The paint's own overprint mode counts only for colours that reach the process space
  // unconverted: a zero that comes out of a conversion doesn't mean that the ink was left out on
  // purpose.
  channels.overprintMode = process->GetOPM() || (ownMode && !isConverted);
  channels.paintsNothing = channels.overprintMode && haveNoInk(inks);
}

Ref<RasterPaintServer> ConstantPaintServer::MakeRasterServer() {
  return Ref<RasterPaintServer>(&rasterServer_);
}

// The first reference is the paint's own: the server ends with it.
ConstantPaintServer::RasterServer::RasterServer(const ConstantPaintServer& paint)
    : RasterPaintServer(nullptr), paint_(paint) {
  // The server is a member of the paint. Without this reference, the count would fall to zero when
  // the last user lets go, and the member would be deleted like an object of its own.
  AddRef();
}

void ConstantPaintServer::RasterServer::Prepare(Rect16& device, const FloatMatrix&,
                                                const FloatMatrix&, PaintContext& context,
                                                bool asAlpha) {
  if (asAlpha) {
    const float value = paint_.GetColorValues()[0];
    context.usesTransparency |= value > 0 && value < 1;
    return;
  }
  context.usesAlpha |= paint_.HasAlpha();
  context.usesTransparency |= paint_.UsesTransparency();
  SolidColor& solid = *context.solid;
  if (solid.generation != context.colorGeneration) {
    paint_.Convert(context.deviceSpace, context.port, solid);
    // Set after Convert, so that a conversion that throws is tried again next time.
    solid.generation = context.colorGeneration;
  }
  // Makes the rectangle empty, as no channel takes this colour.
  if (solid.channels.onlyNone) device.right = device.left;
}

// As a soft mask, a constant gives every pixel the same coverage: its value.
void ConstantPaintServer::RasterServer::PaintRow(const RowRequest& request, RowResult& result) {
  request.color[0] = UnitToByte(paint_.GetColorValues()[0]);
  // Only one byte is written, and a stride of 0 repeats it along the row.
  result.colorStride = 0;
}

namespace {

constinit zev::Lasting<Ref<PaintServer>> defaultColorServer;

}  // namespace

// Made on first use. The result refers into the holder, so nobody may use it after
// ReleaseDefaultColorServer.
const Ref<PaintServer>& GetDefaultColorServer() {
  if (!defaultColorServer.get()) {
    constexpr float kBlack = 0;
    defaultColorServer.Emplace(New<ConstantPaintServer>(ColorSpace::DeviceGray(), &kBlack));
  }
  return *defaultColorServer.get();
}

void ReleaseDefaultColorServer() { defaultColorServer.Terminate(); }

}  // namespace olm
