#include "device_palette.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "fixed_point.h"

namespace olm {
namespace {

// The entry of the colour space's table that a stored value names.
const std::byte* EntryFor(const ImageObj& image, int value, int values) {
  const ColorSpace& space = *image.GetColorSpace();
  int index = value;
  if (const std::span<const float> decode = image.Decode(); !decode.empty())
    index = RoundToInt(decode[0] + value * (double{decode[1]} - decode[0]) / (values - 1));
  return space.IndexedEntry(index);
}

int DeviceComponents(const ColorSpace& device) {
  return (device.GetFamily() == ColorFamily::Indexed ? *device.GetBase() : device)
      .NumColorComponents();
}

}  // namespace

Palette MakeDevicePalette(const ImageObj& image, PaintContext* context) {
  const ColorSpace& space = *image.GetColorSpace();
  const Ref<ColorSpace>& base = space.GetBase();
  if (space.HasAlpha() || image.BitsPerPixel() > 8 || space.IndexedEntries() < 1)
    throw OLMInternalException("an Indexed image needs a table, at most 8 bits and no alpha");
  const int values = 1 << image.BitsPerPixel();
  const std::span<const uint8_t> order = space.ComponentOrder();
  const ImageObj::ChromaKey* key = image.GetChromaKey();

  int components = base->NumColorComponents();
  Vector<uint8_t> colors(static_cast<size_t>(values * components));
  uint8_t alphas[256];
  for (int value = 0; value < values; ++value) {
    const std::byte* entry = EntryFor(image, value, values);
    for (int c = 0; c < components; ++c)
      colors[value * components + c] = static_cast<uint8_t>(entry[order[c + base->HasAlpha()]]);
    const bool isKeyed = key && value >= key->low[0] && value <= key->high[0];
    alphas[value] = isKeyed ? 0 : base->HasAlpha() ? static_cast<uint8_t>(entry[order[0]]) : 255;
  }

  if (context) {
    ColorConverter converter(base, context->deviceSpace, context->port, &context->channels);
    components = DeviceComponents(*context->deviceSpace);
    Vector<uint8_t> converted(static_cast<size_t>(values * components));
    if (converter.NeedsConversion()) {
      converter.ConvertRow(colors.data(), converted.data(), values, false);
      colors = std::move(converted);
    }
  }
  if (components > kMaxComponents) throw OLMInternalException();

  // A soft mask's own alpha isn't read: there the key takes the place of a shape.
  const bool hasAlpha = key || (context && base->HasAlpha());
  Palette palette{.layout = {.component = {0, 1, 2, 3}}, .entries = {}};
  PixelLayout& layout = palette.layout;
  layout.bytes = static_cast<int>(std::bit_ceil(static_cast<unsigned>(components + hasAlpha)));
  if (hasAlpha) (context ? layout.alpha : layout.shape) = static_cast<int8_t>(components);
  palette.entries.resize(static_cast<size_t>(values * layout.bytes));
  for (int value = 0; value < values; ++value) {
    uint8_t* entry = &palette.entries[value * layout.bytes];
    std::copy_n(&colors[value * components], components, entry);
    if (hasAlpha) entry[components] = alphas[value];
  }
  return palette;
}

}  // namespace olm
