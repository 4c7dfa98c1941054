// The paint of one colour. Clients make it more often than any other, many for a single shape, so
// it takes one block of memory, its raster server included.
#pragma once

#include <cstddef>
#include <span>

#include "paint_server.h"
#include "raster_paint.h"

namespace olm {

// The alpha, if the space has one, comes first.
class ConstantPaintServer final : public PaintServer {
 public:
  ConstantPaintServer(Ref<ColorSpace> space, const float* values);

  std::span<const float> GetValues() const {  // clamped to the space's range
    return {more_.empty() ? few_ : more_.data(), count_};
  }
  std::span<const float> GetColorValues() const {  // without the alpha
    return GetValues().subspan(hasAlpha_);
  }
  // The alpha of the colour or, in Indexed spaces, of its palette entry; 1 without one.
  float GetConstantAlpha() const { return hasAlpha_ ? GetValues()[0] : entryAlpha_; }
  // Whether both have the same space object and the same colour. The alpha isn't compared.
  bool SameColor(const ConstantPaintServer& other) const;
  // Sets all of `color` but its generation. `port` may be null.
  void Convert(const Ref<ColorSpace>& deviceSpace, const PlateOwner* port, SolidColor& color) const;

  bool HasAlpha() const override { return hasAlpha_ || entryAlpha_ < 1; }
  bool UsesTransparency() const override;
  bool HasIntermediateValues() const override;
  Ref<RasterPaintServer> MakeRasterServer() override;

 private:
  class RasterServer final : public RasterPaintServer {
   public:
    explicit RasterServer(const ConstantPaintServer& paint);
    const Ref<ColorSpace>& GetColorSpace() const override { return paint_.GetColorSpace(); }
    void Prepare(Rect16& device, const FloatMatrix&, const FloatMatrix&, PaintContext& context,
                 bool asAlpha) override;
    void PaintRow(const RowRequest& request, RowResult& result) override;

   private:
    const ConstantPaintServer& paint_;
  };

  bool hasAlpha_, isInBytes_;
  uint8_t bytes_[4] = {};  // the colour in bytes of its own space, for devices that have this space
  size_t count_;
  float entryAlpha_ = 1;  // of an Indexed space
  float few_[5];          // up to five values
  Vector<float> more_;    // more than five
  RasterServer rasterServer_;
};

inline const ConstantPaintServer* IRasterPaint::Constant() const {
  return paint_ && paint_->Kind() == PaintKind::Constant
             ? static_cast<const ConstantPaintServer*>(paint_.get())
             : nullptr;
}

}  // namespace olm
