/*
 * Converts ink amounts to a process space through one engine transform, fetched at construction.
 * Every ink channel is described as a byte address with strides. A stored level has strides of 0
 * and so repeats over the whole area; image pixels or palette entries replace that description for
 * a single call. Colours set earlier therefore fill the channels that no image supplies.
 */
#include "composite_converter.h"

#include "color_mgr.h"
#include "composite_color_space.h"
#include "fixed_point.h"
#include "pixel_planes.h"

namespace olm {
namespace {

// The cast is needed because TEQChannel has a pointer to mutable bytes; these channels are used as
// sources only.
TEQChannel ChannelAt(const std::byte* first, size_t pixelBytes, size_t rowBytes, bool countsInk) {
  return {reinterpret_cast<uint8_t*>(const_cast<std::byte*>(first)),
          static_cast<intptr_t>(rowBytes), static_cast<intptr_t>(pixelBytes), countsInk};
}

}  // namespace

// Members are initialised in declared order, and levels_ takes its size from inks_, so inks_ must
// stay declared before it.
CompositeConverter::CompositeConverter(Ref<ColorSpace> inks, const ProcessTarget& target)
    : inks_(std::move(inks)),
      target_(target.space->WithAlpha(false)),
      levels_(static_cast<size_t>(inks_->NumColorComponents())),
      countsInk_(levels_.size(), true) {
  const Ref<ColorProfile>& profile = inks_->GetEffectiveProfile();
  if (!profile || !profile->IsOPP() || target_->GetFamily() > ColorFamily::Lab)
    throw OLMInternalException("the inks of a composite need a colour engine, and profiles");
  const ColorMgr::SpotMode spotMode{*inks_, target_};
  transform_ =
      RequireColorMgr().GetTransform(profile, target_->GetEffectiveProfile(), target.options,
                                     target.spotMode ? &spotMode : nullptr);
}

template <typename Use>
void CompositeConverter::ForChannels(const ColorSpace& space, Use use) const {
  const CompositeChannels channels = CompositeChannelIndex(space, *inks_);
  const size_t first = static_cast<size_t>(channels.first);
  const size_t count = channels.isAll ? levels_.size() : static_cast<size_t>(space.NumComponents());
  // Callers index levels_ and the channel list with these numbers unchecked, so a member that
  // reaches past the last ink has to be stopped here.
  if (first + count > levels_.size()) throw OLMInternalException();
  for (size_t i = 0; i < count; ++i) use(first + i, channels.isAll ? 0 : i, channels.subtractive);
}

void CompositeConverter::SetColor(const ColorSpace& space, const float* color) {
  const Vector<float> range = space.GetFullRange();
  ForChannels(space, [&](size_t channel, size_t c, bool countsInk) {
    // Scales by the component's range: with -100 to 100, a value of 0 becomes 0.5 before it is
    // made a byte.
    levels_[channel] = UnitToByte((color[c] - range[2 * c]) / (range[2 * c + 1] - range[2 * c]));
    countsInk_[channel] = countsInk;
  });
}

// The channels point into levels_, so the list is usable only while this converter lives.
ChannelList CompositeConverter::Levels() const {
  ChannelList channels;
  for (size_t i = 0; i < levels_.size(); ++i) channels.Add(&levels_[i], 0, 0, countsInk_[i]);
  return channels;
}

void CompositeConverter::ConvertInto(ChannelList& source, uint8_t* pixels, size_t rowBytes,
                                     int width, int height) const {
  const int components = target_->NumComponents();
  ChannelList destination(pixels, components, target_->GetFamily(), static_cast<size_t>(components),
                          rowBytes);
  transform_->Apply(source, destination, width, height);
}

void CompositeConverter::Convert(float* color) const {
  uint8_t bytes[kMaxComponents];
  ChannelList source = Levels();
  ConvertInto(source, bytes, 0, 1, 1);
  const std::span<const float> range = target_->GetRange();
  for (int c = 0; c < target_->NumComponents(); ++c) {
    color[c] = bytes[c] / 255.0f;
    // The reverse of the scaling in SetColor: with a range of -100 to 100, byte 51 gives 0.2 and
    // then -60.
    if (!range.empty()) color[c] = range[2 * c] + color[c] * (range[2 * c + 1] - range[2 * c]);
  }
}

Ref<ImageObj> CompositeConverter::ConvertPixels(std::span<const Ref<ImageObj>> images,
                                                const Rect32& area) const {
  ChannelList source = Levels();
  for (const Ref<ImageObj>& image : images) {
    const ColorSpace& space = *image->GetColorSpace();
    const auto pixelBytes = static_cast<size_t>(image->BitsPerPixel() / 8);
    // Bytes that hold no component come first in a pixel: with 32 bits and three components, one
    // byte is skipped.
    const size_t spare = pixelBytes - static_cast<size_t>(space.NumComponents());
    const std::byte* first =
        image->Pixels() + spare +
        static_cast<size_t>(area.top - image->Bounds().top) * image->RowBytes() +
        static_cast<size_t>(area.left - image->Bounds().left) * pixelBytes;
    ForChannels(space, [&](size_t channel, size_t c, bool countsInk) {
      source.Channels()[channel] = ChannelAt(first + c, pixelBytes, image->RowBytes(), countsInk);
    });
  }
  // The target has no alpha, so its pixels are packed, one byte per component.
  auto converted = New<ImageObj>(target_, ImageLayout{area, 8 * target_->NumComponents()});
  ConvertInto(source, reinterpret_cast<uint8_t*>(converted->Pixels()), converted->RowBytes(),
              area.right - area.left, area.bottom - area.top);
  return converted;
}

Ref<ColorSpace> CompositeConverter::ConvertPalettes(std::span<const Ref<ImageObj>> images) const {
  ChannelList source = Levels();
  for (const Ref<ImageObj>& image : images) {
    const ColorSpace& palette = *image->GetColorSpace();
    ForChannels(*palette.GetBase(), [&](size_t channel, size_t c, bool countsInk) {
      // The palette is read as one row of pixels, an entry being the pixel stride. ComponentOrder
      // finds each component's byte within the entry.
      source.Channels()[channel] =
          ChannelAt(palette.IndexedEntry(0) + palette.ComponentOrder()[c],
                    static_cast<size_t>(palette.IndexedEntryBytes()), 0, countsInk);
    });
  }
  // The first image sets the count for all, so the list must not be empty, and a shorter palette
  // would be read past its end.
  const int entries = images.front()->GetColorSpace()->IndexedEntries();
  const int components = target_->NumComponents();
  Vector<std::byte> table(static_cast<size_t>(entries * components));
  ConvertInto(source, reinterpret_cast<uint8_t*>(table.data()), 0, entries, 1);
  return ColorSpace::NewIndexed(target_, table.data(), entries, components, 0);
}

}  // namespace olm
