// Constant members set their inks once. The others are either all images or all shadings, and the
// first of them gives the result its geometry.

#include "process_conversion.h"

#include <algorithm>
#include <array>

#include "composite_converter.h"
#include "composite_paint_server.h"
#include "constant_paint_server.h"
#include "image_paint_server.h"
#include "stitch_function.h"
#include "virtual_image_iterator.h"

namespace olm {
namespace {

// ---- Images ----

// Converts the tiles of its members as they are asked for.
class CompositeVirtualImageClient : public VirtualImageClient {
 public:
  // The converter is copied, not referenced, because tiles are asked for after the conversion that
  // made this client has returned. The copy keeps the inks that constant members have set.
  CompositeVirtualImageClient(Vector<Ref<ImageObj>> images, const CompositeConverter& converter)
      : images_(std::move(images)), converter_(converter) {}

  // Members with pixels of their own need no start or end. What the members' clients return is not
  // used.
  int32_t Begin(const Rect32& area) override {
    for (const Ref<ImageObj>& image : images_)
      if (image->IsVirtual()) image->VirtualClient()->Begin(area);
    return 1;
  }
  void End() override {
    for (const Ref<ImageObj>& image : images_)
      if (image->IsVirtual()) image->VirtualClient()->End();
  }

  // The first virtual member chooses the tile; the others must give the same.
  Ref<VirtualImageTileObj> GetTile(const Rect32& area, bool exact) override {
    // In this copy the virtual images are replaced by their tiles, while the others stay whole.
    // ConvertPixels then takes the same area from all of them.
    Vector<Ref<ImageObj>> parts = images_;
    std::optional<Rect32> bounds;
    for (Ref<ImageObj>& part : parts) {
      if (!part->IsVirtual()) continue;
      // The first client may answer an area from 0 to 4 with a tile from 0 to 2, unless the caller
      // wants it exact. The later ones are then asked for exactly 0 to 2.
      const auto tile = part->VirtualClient()->GetTile(bounds.value_or(area), exact || bounds);
      // No tile from the first client is passed on as no tile. From a later one it is an error,
      // because a tile has already been chosen.
      if (!tile && !bounds) return nullptr;
      if (!tile || tile->GetBounds() != bounds.value_or(tile->GetBounds()))
        throw OLMInternalException(
            "a virtual image's client gave no tile, or not the one that was asked for");
      bounds = tile->GetBounds();
      part = ImageOfTile(*part, *tile);
    }
    Rect32 inside;
    // A tile may extend past the image, so it is cut to the bounds, which GoTogether has found to
    // be the same for all members. `bounds` has a value here, as this client is made only when
    // some image is virtual.
    if (!IntersectRect(*bounds, images_.front()->Bounds(), inside)) return nullptr;
    const Ref<ImageObj> converted = converter_.ConvertPixels(parts, inside);
    return New<VirtualImageTileObj>(converted->SharedPixels(), inside,
                                    static_cast<uint32_t>(converted->RowBytes()));
  }

 private:
  Vector<Ref<ImageObj>> images_;
  CompositeConverter converter_;
};

// Pixels may be wider than their components need, such as 32 bits for RGB. An encoding, a decode
// array, a matte or a chroma key would give the bytes another meaning, so those images are
// refused.
bool HasPlainBytes(const ImageObj& image) {
  return image.BitsPerPixel() >= 8 * image.GetColorSpace()->NumComponents() && !image.Encoding() &&
         image.Decode().empty() && image.Matte().empty() && !image.GetChromaKey();
}

// Whether the images can be converted pixel by pixel to one image. Indexed images may differ in
// their palettes only.
bool GoTogether(const ImagePaintServer& first, const ImagePaintServer& other) {
  const ImageObj &a = *first.Image(), &b = *other.Image();
  const int entries = a.GetColorSpace()->IndexedEntries();
  if (first.Matrix() != other.Matrix() || first.Flags() != other.Flags() ||
      a.Bounds() != b.Bounds() || entries != b.GetColorSpace()->IndexedEntries() ||
      (!b.Pixels() && !b.IsVirtual()))
    return false;
  // For indexed images just the palettes are combined, so the indices must come from the very same
  // pixels or client. Other images need bytes that can be read directly.
  return entries ? a.Pixels() == b.Pixels() && a.VirtualClient() == b.VirtualClient()
                 : HasPlainBytes(b);
}

Ref<PaintServer> ConvertImages(std::span<ImagePaintServer* const> paints,
                               const CompositeConverter& converter) {
  const ImagePaintServer& first = *paints.front();
  Vector<Ref<ImageObj>> images;
  for (const ImagePaintServer* paint : paints) {
    // The first image is also compared with itself, so that its own data and format are checked
    // like those of the others.
    if (!GoTogether(first, *paint)) return nullptr;
    images.push_back(paint->Image());
  }

  const ImageObj& model = *first.Image();
  const auto isVirtual = [](const Ref<ImageObj>& image) { return image->IsVirtual(); };
  const auto firstVirtual = std::ranges::find_if(images, isVirtual);
  Ref<ImageObj> result;
  // The indices stay as they are and only the palette is converted, so a virtual image keeps its
  // own client.
  if (model.GetColorSpace()->GetFamily() == ColorFamily::Indexed) {
    const Ref<ColorSpace> palette = converter.ConvertPalettes(images);
    result = model.IsVirtual()
                 ? New<ImageObj>(model.VirtualClient(), palette, model.Layout(), model.Tiles())
                 : New<ImageObj>(palette, model.Layout(), model.SharedPixels());
  } else if (firstVirtual != images.end()) {
    // One virtual image is enough to make the result virtual. It takes its tile size from the
    // first virtual one, which is also the one that GetTile lets choose the tile.
    result = New<ImageObj>(New<CompositeVirtualImageClient>(images, converter), converter.Target(),
                           ImageLayout{model.Bounds(), 8 * converter.Target()->NumComponents()},
                           (*firstVirtual)->Tiles());
  } else {
    result = converter.ConvertPixels(images, model.Bounds());
  }
  return New<ImagePaintServer>(std::move(result), first.Matrix(), first.Flags());
}

// ---- Shadings ----

// Converts the colours of one shading.
class GradientBlender : public ConstBlender {
 public:
  // Both arguments are held by reference, so they must outlive the blender.
  GradientBlender(CompositeConverter& converter, const ColorSpace& space)
      : converter_(converter), space_(space) {}

  // Setting this space's components leaves the inks of constant members in the converter, and
  // Convert mixes them all.
  void Blend(const float* in, float* out) override {
    converter_.SetColor(space_, in);
    converter_.Convert(out);
  }
  int GetInputCount() const override { return space_.NumComponents(); }

 private:
  CompositeConverter& converter_;
  const ColorSpace& space_;
};

// Converts what several shadings, with one function each, show at the same parameter.
class ShadeBlender : public ConstBlender {
 public:
  ShadeBlender(CompositeConverter& converter, std::span<ShadingPaintServer* const> shadings)
      : converter_(converter), shadings_(shadings) {}

  void Blend(const float* t, float* out) override {
    for (const ShadingPaintServer* shading : shadings_) {
      const Function* function = shading->Functions().front().get();
      // The cast holds because a piece belongs to the first shading's stitching function, and
      // CanFollow lets the others through only if they are stitched too.
      if (piece_) function = static_cast<const StitchFunction*>(function)->Pieces()[*piece_].get();
      // AddMember limits the components of all members together to this number, so one member's
      // colour fits.
      float color[TEQMostChannels];
      function->Evaluate(t, color);
      converter_.SetColor(*shading->GetColorSpace(), color);
    }
    converter_.Convert(out);
  }
  bool TakesFunctionInput() const override { return true; }
  int GetInputCount() const override { return 1; }
  void SelectPiece(size_t piece) override { piece_ = piece; }

 private:
  CompositeConverter& converter_;
  std::span<ShadingPaintServer* const> shadings_;
  std::optional<size_t> piece_;
};

// A stitching function is converted piece by piece, so the others must have the same pieces.
bool CanFollow(const Function& first, const Function& other) {
  if (other.DimIn() != 1) return false;
  const auto* a = dynamic_cast<const StitchFunction*>(&first);
  const auto* b = dynamic_cast<const StitchFunction*>(&other);
  // If the first function isn't stitched, the other may be of any kind with one input. If it is,
  // pieces that meet at 0.5 can't go with pieces that meet at 0.7, as a piece number would mean
  // different ranges.
  return !a || (b && std::ranges::equal(a->Bounds(), b->Bounds()) &&
                std::ranges::equal(a->Encode(), b->Encode()));
}

// Null both for a shading that isn't a gradient paint and for one that holds no gradient.
// ConvertShadings also uses it as a test.
const OLMGradient* GradientOf(const ShadingPaintServer* shading) {
  const auto* paint = dynamic_cast<const GradientPaintServer*>(shading);
  return paint ? paint->Gradient().get() : nullptr;
}

Ref<PaintServer> ConvertStops(std::span<ShadingPaintServer* const> shadings,
                              CompositeConverter& converter) {
  const auto& first = static_cast<const GradientPaintServer&>(*shadings.front());
  for (const ShadingPaintServer* shading : shadings) {
    GradientOf(shading)->CheckPositions();
    // Stops are paired by their number, so the counts must be equal. Plates split from one
    // gradient meet this by themselves.
    if (GradientOf(shading)->Stops().size() != first.Gradient()->Stops().size()) return nullptr;
  }
  // Each shading sets its part of the stop before the one conversion. White in the RGB plate and a
  // full tint of an ink that takes the blue away give 1, 1, 0.
  const auto colorOf = [&](size_t number, float* color) {
    for (const ShadingPaintServer* shading : shadings) {
      const GradientColorStop& stop = GradientOf(shading)->Stops()[number];
      converter.SetColor(*stop.space, stop.values.data());
    }
    converter.Convert(color);
  };
  return GradientPaintServer::OfGradient(
      first.Gradient()->ConvertToColorSpace(converter.Target(), colorOf), first.Placement());
}

// A table follows the tints between the stops, so stops are converted only where a table can't
// serve: the gradient has no function yet, or it repeats, which shadings of functions don't.
Ref<PaintServer> ConvertShading(ShadingPaintServer& shading, CompositeConverter& converter) {
  const OLMGradient* gradient = GradientOf(&shading);
  // The comparison depends on the order of ExtendMode, in which the modes that repeat come after
  // Both.
  if (!gradient ||
      (!shading.Functions().empty() && gradient->GetExtendMode() <= ExtendMode::Both)) {
    GradientBlender blender(converter, *shading.GetColorSpace());
    return shading.ConvertToColorSpace(converter.Target(), blender);
  }
  const Ref<PaintServer> plates =
      SplitIntoPlates(static_cast<GradientPaintServer&>(shading), converter.Inks());
  // Null means that the stops don't mix one process space with inks. The gradient is then
  // converted alone, each stop from its own space.
  if (!plates) return ConvertStops(std::array{&shading}, converter);
  // These are borrowed pointers, which `plates` keeps alive until the conversion is done.
  Vector<ShadingPaintServer*> gradients;
  for (const Ref<PaintServer>& plate : plates->Members())
    gradients.push_back(static_cast<ShadingPaintServer*>(plate.get()));
  return ConvertStops(gradients, converter);
}

Ref<PaintServer> ConvertShadings(std::span<ShadingPaintServer* const> shadings,
                                 CompositeConverter& converter) {
  ShadingPaintServer& first = *shadings.front();
  if (shadings.size() == 1) return ConvertShading(first, converter);
  if (std::ranges::all_of(shadings, GradientOf)) return ConvertStops(shadings, converter);
  // The first round looks at `first` itself. Its function is therefore known to exist before the
  // others are compared with it.
  for (const ShadingPaintServer* shading : shadings) {
    const std::span<const Ref<Function>> functions = shading->Functions();
    if (!dynamic_cast<const GradientPaintServer*>(shading) || functions.size() != 1 ||
        !CanFollow(*first.Functions().front(), *functions.front()))
      return nullptr;
    RequireOutputsFor(*shading->GetColorSpace(), functions);
  }
  ShadeBlender blender(converter, shadings);
  return first.ConvertToColorSpace(converter.Target(), blender);
}

// ---- Composites ----

Ref<PaintServer> ConvertToProcess(const PaintServer& composite, const ProcessTarget& target) {
  CompositeConverter converter(composite.GetColorSpace(), target);
  Vector<ImagePaintServer*> images;
  Vector<ShadingPaintServer*> shadings;
  // Nothing is converted until the loop ends, so a constant counts even if it comes after an image
  // or a shading.
  for (const Ref<PaintServer>& member : composite.Members()) {
    if (auto* constant = dynamic_cast<ConstantPaintServer*>(member.get()))
      converter.SetColor(*constant->GetColorSpace(), constant->GetValues().data());
    else if (auto* image = dynamic_cast<ImagePaintServer*>(member.get()))
      images.push_back(image);
    else if (auto* shading = dynamic_cast<ShadingPaintServer*>(member.get()))
      shadings.push_back(shading);
    else
      throw OLMInternalException("only images and shadings can be put together as process colours");
  }
  // Images and shadings have no common geometry, so a mixture of them gives null.
  if (!images.empty()) return shadings.empty() ? ConvertImages(images, converter) : nullptr;
  if (!shadings.empty()) return ConvertShadings(shadings, converter);
  float color[kMaxComponents];
  converter.Convert(color);
  return New<ConstantPaintServer>(converter.Target(), color);
}

}  // namespace

Ref<PaintServer> ConvertPaintToProcess(const Ref<PaintServer>& paint, const ProcessTarget& target,
                                       const Ref<ColorSpace>& plates) {
  Ref<PaintServer> composite = paint;
  if (paint->Kind() != PaintKind::CompositeOfPaints) {
    // In spot mode, or without plates, a lone ink paint is left alone. Composites are converted in
    // either mode.
    if (target.spotMode || !plates || !IsInkOf(paint->GetColorSpace().get(), *plates)) return paint;
    composite = New<CompositePaintServer>(paint, plates);
  }
  const Ref<PaintServer> converted = ConvertToProcess(*composite, target);
  // The condition reads as "converted, or more than one member". Two members that can't be joined
  // thus give null, while a single one comes back unconverted.
  return converted || composite->Members().size() > 1 ? converted : composite->Members().front();
}

}  // namespace olm
