// The way from a source to a destination:
//
//   source ─(table or tint)─> intermediate ─(engine or formulas)─> destination ─(one channel)─> out
//                                  └──(colorants that the port has plates for)──────────────────^
//
// Most conversions need one of these steps. A source of a single component has only 256 colours in
// rows of bytes, so those are converted once and looked up.

#include "color_converter.h"

#include <algorithm>
#include <cstring>

#include "color_mgr.h"
#include "device_color.h"
#include "fixed_point.h"

namespace olm {

struct ColorConverter::Route : Allocated {
  Ref<ColorSpace> source, intermediate, destination;
  bool needed = false;
  bool direct = false;  // colorants go straight to channels
  bool invert = false;  // of "All", into light
  bool destinationAlpha = false;
  bool formulas = false;
  Ref<ColorTransform> transform;  // of the colour engine, in place of the formulas
  int onlyChannel = -1;           // of the destination
  int8_t channelMap[16];          // for each channel the colorant that feeds it, or -1
  int channels = 0;               // of a direct destination
  UcrBgTables tables;

  Vector<uint8_t> lookup;             // for sources of one component
  Vector<uint8_t> baseRow, wholeRow;  // between the steps

  int OutputComponents() const {
    return !needed            ? source->NumColorComponents()
           : direct           ? channels
           : onlyChannel >= 0 ? 1
                              : destination->NumColorComponents();
  }
  // What a channel that no colorant feeds holds, from 0 to 1: blank paper.
  float Blank(int channel) const {
    const ColorFamily family = destination->GetFamily();
    return family == ColorFamily::Lab && channel > 0 ? 128 / 255.0f : IsAdditive(family);
  }
  void MapColorants(ChannelMask* mask, bool hasPlates = true);
  void ChooseTransform(uint32_t options);
  void Transform(const uint8_t* row, int stride, uint8_t* out, int outStride, int count) const;
  void ToDestination(const float* color, float* out) const;
  const uint8_t* ToIntermediate(const uint8_t* row, int& stride, int count);
  void ConvertPixels(const uint8_t* row, int stride, uint8_t* out, int count);
};

namespace {

constexpr int kMostChannels = 16;
constexpr int kMostColorants = 64;

bool NamesColorants(const ColorSpace& space) {
  return space.GetFamily() == ColorFamily::Separation || space.GetFamily() == ColorFamily::DeviceN;
}

// Where a space's colours become those of a device: with plates of its own at once, else by way of
// its base.
Ref<ColorSpace> ChooseIntermediate(const Ref<ColorSpace>& space, const PlateOwner* port,
                                   bool& direct) {
  if (space->GetFamily() == ColorFamily::Indexed)
    return ChooseIntermediate(space->GetBase(), port, direct);
  if (!NamesColorants(*space)) return space;
  const bool isSpot = space->GetFamily() != ColorFamily::Separation || space->IsSpotColor();
  direct = port && !space->ColorantNames().empty() &&
           std::ranges::all_of(space->ColorantNames(), [&](const String& name) {
             return port->IsColorantPlate(name.c_str(), isSpot);
           });
  return !direct && space->GetBase() ? space->GetBase() : space;
}

int ColorantIndex(const ColorSpace& space, const String& colorant) {
  if (space.GetFamily() == ColorFamily::Lab || space.GetFamily() > ColorFamily::Separation)
    return -1;
  const std::span<const String> names = space.ColorantNames();
  const auto found = std::ranges::find(names, colorant);
  return found == names.end() ? -1 : static_cast<int>(found - names.begin());
}

// The range of colour component c.
void GetRange(const ColorSpace& space, int c, float& least, float& most) {
  const std::span<const float> range = space.GetRange();
  const size_t at = 2 * static_cast<size_t>(c + space.HasAlpha());
  least = range.empty() ? 0 : range[at];
  most = range.empty() ? 1 : range[at + 1];
}
uint8_t ToByte(const ColorSpace& space, int c, float value) {
  float least, most;
  GetRange(space, c, least, most);
  return UnitToByte((value - least) / (most - least));
}
float FromByte(const ColorSpace& space, int c, uint8_t value) {
  if (space.GetFamily() == ColorFamily::Indexed) return value;
  float least, most;
  GetRange(space, c, least, most);
  return least + value / 255.0f * (most - least);
}

}  // namespace

ColorConverter::ColorConverter(Ref<ColorSpace> source, Ref<ColorSpace> destination,
                               const PlateOwner* port, ChannelMask* channels, bool destinationAlpha)
    : route_(new Route) {
  Route& route = *route_;
  const auto setUp = [&] {
    route.source = source;
    route.destinationAlpha = destinationAlpha;
    route.intermediate = ChooseIntermediate(source, port, route.direct);
    for (const ColorSpace* space : {source.get(), destination.get(), route.intermediate.get()})
      if (space->NumComponents() > kMostColorants) throw OLMInternalException();
    const ColorSpace& rgb = *route.intermediate;
    if (const std::span<const int16_t> ucr = rgb.UcrTable(); !ucr.empty())
      route.tables.ucr = ucr.data();
    if (const std::span<const uint8_t> bg = rgb.BgTable(); !bg.empty()) route.tables.bg = bg.data();

    Ref<ColorSpace> target = destination;
    if (target->GetFamily() == ColorFamily::Indexed) target = Ref<ColorSpace>(target->GetBase());
    bool spotDestination = false;
    if (target->GetFamily() == ColorFamily::Separation) {
      route.onlyChannel = target->ProcessIndex();
      if (route.onlyChannel >= 0)
        target = Ref<ColorSpace>(target->GetBase());
      else
        spotDestination = true;
    }
    route.destination = target;
    if (source->GetFamily() != ColorFamily::Indexed && source->SameColors(*destination)) return;

    if (route.direct) route.MapColorants(channels);
    if (spotDestination && !route.direct) {
      // Nothing but its own colorant feeds a spot plate.
      route.direct = true;
      route.MapColorants(channels, false);
    }
    if (route.direct) return;
    route.ChooseTransform(port ? port->GetPortOptions() : 0);
    route.needed = route.intermediate != route.source || route.transform || route.formulas ||
                   route.onlyChannel >= 0;
    if (route.needed && channels) *channels = {.converted = true};
  };
  try {
    setUp();
  } catch (...) {
    delete route_;
    throw;
  }
}

ColorConverter::~ColorConverter() { delete route_; }

bool ColorConverter::NeedsConversion() const { return route_->needed; }

void ColorConverter::Route::ChooseTransform(uint32_t options) {
  const ColorFamily from = intermediate->GetFamily(), to = destination->GetFamily();
  if (ColorMgr* manager = GetColorMgr()) {
    const bool force = manager->GetUncalProfilePolicy() == UncalPolicy::UnlessBothHave &&
                       !(intermediate->GetProfile() && destination->GetProfile());
    const Ref<ColorProfile>& ofSource = intermediate->GetEffectiveProfile(force);
    const Ref<ColorProfile>& ofDestination = destination->GetEffectiveProfile(force);
    if (ofSource && ofDestination) {
      const bool keepsNumbers =
          options & kKeepNumbersWithinFamily && from == to && to <= ColorFamily::Lab;
      if (!keepsNumbers && !ofSource->Equal(*ofDestination))
        transform = manager->GetTransform(ofSource, ofDestination, options);
      return;
    }
  }
  formulas = from != to;
  if (formulas ? !GetDeviceRowProc(from, to)
               : to == ColorFamily::DeviceN && !intermediate->SameColors(*destination))
    throw OLMInternalException();
}

void ColorConverter::Route::Transform(const uint8_t* row, int stride, uint8_t* out, int outStride,
                                      int count) const {
  ChannelList from(row, intermediate->NumColorComponents(), intermediate->GetFamily(),
                   static_cast<size_t>(stride));
  ChannelList to(out, destination->NumColorComponents(), destination->GetFamily(),
                 static_cast<size_t>(outStride));
  if (const Ref<ColorProfile>& inks = intermediate->GetProfile(); inks && inks->IsOPP())
    for (TEQChannel& channel :
         from.Channels().first(static_cast<size_t>(inks->AdditiveComponents())))
      channel.subtractive = false;
  transform->Apply(from, to, count);
}

void ColorConverter::Route::MapColorants(ChannelMask* mask, bool hasPlates) {
  channels = std::min(destination->NumColorComponents(), kMostChannels);
  std::ranges::fill(channelMap, int8_t{-1});
  bool onlyNone = hasPlates;
  const std::span<const String> names = intermediate->ColorantNames();
  for (size_t i = 0; hasPlates && i < names.size() && i < kMostColorants; ++i) {
    if (names[i] == "All") {
      for (int c = 0; c < channels; ++c) channelMap[c] = Blank(c) == Blank(0) ? 0 : -1;
      invert = IsAdditive(destination->GetFamily());
      onlyNone = false;
    } else if (const int channel = ColorantIndex(*destination, names[i]);
               channel >= 0 && channel < kMostChannels) {
      channelMap[channel] = static_cast<int8_t>(i);
      onlyNone = false;
    } else if (names[i] != "None") {
      onlyNone = false;
    }
  }
  if (onlyChannel >= 0) {
    channelMap[0] = onlyChannel < kMostChannels ? channelMap[onlyChannel] : int8_t{-1};
    channels = 1;
  }
  if (!invert && channels == 1 && intermediate->NumColorComponents() == 1 &&
      intermediate == source && channelMap[0] == 0)
    return;  // the tint is the plate's own
  needed = true;
  if (!mask) return;
  *mask = {.converted = true, .paintsNone = true, .paintsAll = true, .onlyNone = onlyNone};
  mask->isAll =
      intermediate->GetFamily() == ColorFamily::Separation && !names.empty() && names[0] == "All";
  for (int c = 0; c < channels; ++c) {
    mask->paints[c] = mask->isAll || channelMap[c] >= 0;
    (mask->paints[c] ? mask->paintsNone : mask->paintsAll) = false;
  }
}

// ---- One colour ----

void ColorConverter::Route::ToDestination(const float* color, float* out) const {
  float base[kMostColorants];
  if (intermediate != source) {
    source->ConvertToBase(color, base, *intermediate);
    color = base;
  }
  if (direct) {
    for (int c = 0; c < channels; ++c) {
      const int from = channelMap[c];
      out[c] = from < 0 ? Blank(c) : invert ? 1 - color[from] : color[from];
    }
    return;
  }
  float whole[kMostColorants];
  if (transform) {
    uint8_t from[kMostColorants], to[kMostColorants];
    for (int c = 0; c < intermediate->NumColorComponents(); ++c)
      from[c] = ToByte(*intermediate, c, color[c]);
    Transform(from, 0, to, 0, 1);
    for (int c = 0; c < destination->NumColorComponents(); ++c)
      whole[c] = FromByte(*destination, c, to[c]);
  } else if (formulas) {
    ConvertDeviceColor(intermediate->GetFamily(), destination->GetFamily(), color, whole, tables);
  } else {
    std::copy_n(color, destination->NumColorComponents(), whole);
  }
  if (onlyChannel >= 0)
    out[0] = whole[onlyChannel];
  else
    std::copy_n(whole, destination->NumColorComponents(), out);
}

void ColorConverter::ConvertOne(const float* in, float* out) const {
  if (route_->needed)
    route_->ToDestination(in, out);
  else
    std::copy_n(in, route_->source->NumColorComponents(), out);
}

void ColorConverter::ConvertOneToBytes(const float* in, uint8_t* out) const {
  const Route& route = *route_;
  float color[kMostColorants];
  const int count = std::min(route.OutputComponents(), kMostColorants);
  ConvertOne(in, color);
  const bool ranged = !route.needed || (!route.direct && route.onlyChannel < 0);
  const ColorSpace& space = route.needed ? *route.destination : *route.source;
  for (int c = 0; c < count; ++c)
    out[c] = ranged ? ToByte(space, c, color[c]) : UnitToByte(color[c]);
}

void ConvertOneColorWithAlpha(const Ref<ColorSpace>& source, const Ref<ColorSpace>& destination,
                              const float* in, float* out, const PlateOwner* port,
                              ChannelMask* channels) {
  ColorConverter(source, destination, port, channels)
      .ConvertOne(in + source->HasAlpha(), out + destination->HasAlpha());
  if (destination->HasAlpha()) out[0] = source->HasAlpha() ? in[0] : 1;
}

// ---- Rows ----

// Colours side by side in the intermediate space.
const uint8_t* ColorConverter::Route::ToIntermediate(const uint8_t* row, int& stride, int count) {
  if (intermediate == source) return row;
  const int from = source->NumColorComponents(), to = intermediate->NumColorComponents();
  baseRow.resize(static_cast<size_t>(count) * to);
  uint8_t* out = baseRow.data();
  for (int i = 0; i < count; ++i, row += stride, out += to) {
    if (i > 0 && std::equal(row, row + from, row - stride)) {  // spares a tint function its work
      std::copy_n(out - to, to, out);
      continue;
    }
    float color[kMostColorants], base[kMostColorants];
    for (int c = 0; c < from; ++c) color[c] = FromByte(*source, c, row[c]);
    source->ConvertToBase(color, base, *intermediate);
    for (int c = 0; c < to; ++c) out[c] = ToByte(*intermediate, c, base[c]);
  }
  stride = to;
  return baseRow.data();
}

void ColorConverter::Route::ConvertPixels(const uint8_t* row, int stride, uint8_t* out, int count) {
  row = ToIntermediate(row, stride, count);
  const int before = destinationAlpha;
  if (direct) {
    uint8_t blank[kMostChannels];
    for (int c = 0; c < channels; ++c) blank[c] = UnitToByte(Blank(c));
    for (int i = 0; i < count; ++i, row += stride) {
      if (before) *out++ = 0;
      for (int c = 0; c < channels; ++c) {
        const int from = channelMap[c];
        *out++ = from < 0 ? blank[c] : invert ? static_cast<uint8_t>(255 - row[from]) : row[from];
      }
    }
    return;
  }

  const int whole = destination->NumColorComponents();
  const int outBytes = (onlyChannel >= 0 ? 1 : whole) + before;
  if (transform && onlyChannel < 0) {
    for (int i = 0; before && i < count; ++i) out[i * outBytes] = 0;
    return Transform(row, stride, out + before, outBytes, count);
  }
  if (transform) {
    wholeRow.resize(static_cast<size_t>(count) * whole);
    Transform(row, stride, wholeRow.data(), whole, count);
    row = wholeRow.data();
    stride = whole;
  } else if (formulas) {
    DeviceRowProc* convert = GetDeviceRowProc(intermediate->GetFamily(), destination->GetFamily());
    // The formulas take a pixel's last bytes.
    const int size = intermediate->NumColorComponents();
    if (stride != size) {
      wholeRow.resize(static_cast<size_t>(count) * size);
      for (int i = 0; i < count; ++i)
        std::memcpy(&wholeRow[static_cast<size_t>(i) * size], row + i * stride,
                    static_cast<size_t>(size));
      baseRow.swap(wholeRow);
      row = baseRow.data();
    }
    if (onlyChannel < 0) return convert(row, size, out, outBytes, count, tables);
    wholeRow.resize(static_cast<size_t>(count) * whole);
    convert(row, size, wholeRow.data(), whole, count, tables);
    row = wholeRow.data();
    stride = whole;
  }
  for (int i = 0; i < count; ++i, row += stride) {
    if (before) *out++ = 0;
    if (onlyChannel >= 0)
      *out++ = row[onlyChannel];
    else
      out = std::copy_n(row, whole, out);
  }
}

void ColorConverter::ConvertRow(const uint8_t* source, uint8_t* destination, int count,
                                bool sourceAlpha) {
  Route& route = *route_;
  const int components = route.source->NumColorComponents(), stride = components + sourceAlpha;
  source += sourceAlpha;
  if (!route.needed) {
    for (int i = 0; i < count; ++i, source += stride) {
      if (route.destinationAlpha) *destination++ = 0;
      destination = std::copy_n(source, components, destination);
    }
    return;
  }
  if (components > 1) return route.ConvertPixels(source, stride, destination, count);

  const size_t size = static_cast<size_t>(route.OutputComponents() + route.destinationAlpha);
  if (route.lookup.empty()) {
    uint8_t all[256];
    for (int i = 0; i < 256; ++i) all[i] = static_cast<uint8_t>(i);
    Vector<uint8_t> lookup(256 * size);
    route.ConvertPixels(all, 1, lookup.data(), 256);
    route.lookup = std::move(lookup);
  }
  const uint8_t* table = route.lookup.data();
  const auto lookUp = [&](size_t bytes) {  // a constant where it can be, for the copy's sake
    for (int i = 0; i < count; ++i)
      std::memcpy(destination + i * bytes, table + source[i * stride] * bytes, bytes);
  };
  size == 3 ? lookUp(3) : size == 4 ? lookUp(4) : size == 1 ? lookUp(1) : lookUp(size);
}

}  // namespace olm
