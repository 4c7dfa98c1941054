// A constant colour is converted once for a device and stays there while the port's colour is the
// same one.

#include <algorithm>
#include <cstring>

#include "raster_paint.h"
#include "zev_holders.h"

namespace olm {

ConstantPaintServer::ConstantPaintServer(Ref<ColorSpace> space, const float* values)
    : PaintServer(PaintKind::Constant, space),
      values_(static_cast<size_t>(space->NumComponents())) {
  space->ClampToRange(values, values_.data());
}

std::span<const float> ConstantPaintServer::GetColorValues() const {
  return std::span(values_).subspan(HasAlpha());
}
float ConstantPaintServer::GetConstantAlpha() const { return HasAlpha() ? values_[0] : 1.0f; }

bool ConstantPaintServer::SameColor(const ConstantPaintServer& other) const {
  const std::span<const float> a = GetColorValues(), b = other.GetColorValues();
  return GetColorSpace() == other.GetColorSpace() &&
         std::memcmp(a.data(), b.data(), a.size_bytes()) == 0;
}

bool ConstantPaintServer::HasAlpha() const { return GetColorSpace()->HasAlpha(); }
bool ConstantPaintServer::UsesTransparency() const {
  return HasAlpha() && values_[0] > 0 && values_[0] < 1;
}
bool ConstantPaintServer::HasIntermediateValues() const {
  const bool plainGray = GetColorSpace()->GetFamily() == ColorFamily::Gray && !HasAlpha();
  return !plainGray || (values_[0] != 0 && values_[0] != 1);
}

namespace {

class RasterConstantPaintServer : public RasterPaintServer {
 public:
  using RasterPaintServer::RasterPaintServer;

  void Prepare(Rect16& device, const FloatMatrix&, const FloatMatrix&, PaintContext& context,
               bool asAlpha) override {
    if (asAlpha) return;
    const auto& paint = static_cast<const ConstantPaintServer&>(*Paint());
    context.usesAlpha |= paint.HasAlpha();
    context.usesTransparency |= paint.UsesTransparency();
    if (context.solid->generation != context.colorGeneration) Convert(paint, context);
    if (context.solid->channels.onlyNone) device.right = device.left;
  }

  // As a soft mask a constant lets everything pass by its value.
  void PaintRow(const RowRequest& request, RowResult& result) override {
    const auto& paint = static_cast<const ConstantPaintServer&>(*Paint());
    request.color[0] = UnitToByte(paint.GetColorValues()[0]);
    result.colorStride = 0;
  }

 private:
  static void Convert(const ConstantPaintServer& paint, PaintContext& context) {
    SolidColor solid;
    const ColorConverter converter(paint.GetColorSpace(), context.deviceSpace, context.port,
                                   &solid.channels);
    converter.ConvertOneToBytes(paint.GetColorValues().data(), solid.components);
    // Process colours paint every channel, except by the overprint mode of CMYK.
    const ColorSpace& deviceSpace = *context.deviceSpace;
    solid.channels.converted = true;
    solid.channels.overprintMode =
        solid.channels.paintsAll && deviceSpace.GetBaseFamily() == ColorFamily::CMYK &&
        (deviceSpace.GetOPM() || (paint.GetColorSpace()->GetOPM() && !converter.NeedsConversion()));
    solid.generation = context.colorGeneration;
    *context.solid = solid;
  }
};

constinit zev::Lasting<Ref<PaintServer>> defaultColorServer;

}  // namespace

Ref<RasterPaintServer> ConstantPaintServer::MakeRasterServer() {
  return New<RasterConstantPaintServer>(Ref<PaintServer>(this));
}

const Ref<PaintServer>& GetDefaultColorServer() {
  if (!defaultColorServer.get()) {
    constexpr float kBlack = 0;
    defaultColorServer.Emplace(New<ConstantPaintServer>(ColorSpace::DeviceGray(), &kBlack));
  }
  return *defaultColorServer.get();
}

void ReleaseDefaultColorServer() { defaultColorServer.Terminate(); }

}  // namespace olm
