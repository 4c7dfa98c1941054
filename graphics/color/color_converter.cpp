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
#include <new>
#include <numeric>

#include "color_mgr.h"
#include "device_color.h"
#include "fixed_point.h"

namespace olm {
namespace {

constexpr int kMostColorants = TEQMostChannels;
constexpr int8_t kNoColorant = -1;

bool NamesColorants(const ColorSpace& space) {
  return space.GetFamily() == ColorFamily::Separation || space.GetFamily() == ColorFamily::DeviceN;
}

const Ref<ColorSpace>& WithoutIndex(const Ref<ColorSpace>& space) {
  return space->GetFamily() == ColorFamily::Indexed ? space->GetBase() : space;
}

// Whether the port has a plate for each colorant of a Separation or DeviceN space.
bool HasPlatesFor(const ColorSpace& space, const PlateOwner* port) {
  // Every colorant needs a plate: if one is missing, the whole colour goes through the alternate
  // space. The names of a DeviceN are asked for as spots, whereas a Separation says itself whether
  // it is one.
  if (!port || !NamesColorants(space) || space.ColorantNames().empty()) return false;
  const bool isSpot = space.GetFamily() == ColorFamily::DeviceN || space.IsSpotColor();
  return std::ranges::all_of(space.ColorantNames(), [&](const String& name) {
    return port->IsColorantPlate(name.c_str(), isSpot);
  });
}

// Whether the space names the plate's colorant. Only names count: the two spaces may define its
// look differently.
bool NamesPlate(const ColorSpace& space, const ColorSpace& plate) {
  // Here one matching name is enough, unlike in HasPlatesFor, because the single plate takes its
  // own colorant and leaves the others out. "All" matches whatever the plate is called.
  if (plate.GetFamily() != ColorFamily::Separation || plate.ColorantNames().empty()) return false;
  return NamesColorants(space) && std::ranges::any_of(space.ColorantNames(), [&](const auto& name) {
           return name == "All" || name == plate.ColorantNames()[0];
         });
}

int ColorantIndex(const ColorSpace& space, const String& colorant) {
  if (space.GetFamily() == ColorFamily::Lab || space.GetFamily() > ColorFamily::Separation)
    return -1;
  const std::span<const String> names = space.ColorantNames();
  const auto found = std::ranges::find(names, colorant);
  return found == names.end() ? -1 : static_cast<int>(found - names.begin());
}

// These two convert a value of colour component c to its level, from 0 to 1 within the component's
// range, and back.
float ToLevel(const ColorSpace& space, int c, float value) {
  // A range holds a pair of limits for each component, with alpha's pair first if the space has
  // alpha, hence the shift of c. With limits of -100 and 100, the value 50 has the level 150 / 200
  // = 0.75. Without a range, values are levels already.
  if (space.GetRange().empty()) return value;
  const float* range = &space.GetRange()[2 * static_cast<size_t>(c + space.HasAlpha())];
  return (value - range[0]) / (range[1] - range[0]);
}
float FromLevel(const ColorSpace& space, int c, float level) {
  if (space.GetRange().empty()) return level;
  const float* range = &space.GetRange()[2 * static_cast<size_t>(c + space.HasAlpha())];
  return range[0] + level * (range[1] - range[0]);
}

uint8_t ToByte(const ColorSpace& space, int c, float value) {
  return UnitToByte(ToLevel(space, c, value));
}
float FromByte(const ColorSpace& space, int c, uint8_t value) {
  // The byte of an Indexed source is an entry's number, so it mustn't be scaled to a level.
  return space.GetFamily() == ColorFamily::Indexed ? value : FromLevel(space, c, value / 255.0f);
}

// The level of a channel on blank paper.
float Blank(ColorFamily family, int channel) {
  // Ink is blank at 0 and light at 1. The two hue channels of Lab are neutral in the middle, at
  // the byte 128.
  return family == ColorFamily::Lab && channel > 0 ? 128 / 255.0f : IsAdditive(family);
}

// Copies `bytes` bytes for each of `count` pixels: from source(i) to out + i * stride.
template <typename Source>
void CopyPixels(Source source, uint8_t* out, size_t stride, size_t bytes, int count) {
  const auto copy = [&](size_t size) {  // inlined with a constant, a pixel takes a move or two
    for (size_t i = 0; i < static_cast<size_t>(count); ++i)
      std::memcpy(out + i * stride, source(i), size);
  };
  bytes == 3 ? copy(3) : bytes == 4 ? copy(4) : bytes == 1 ? copy(1) : copy(bytes);
}

// Pixels of 8-bit components; `first` is the first colour component of the first one.
struct Row {
  const uint8_t* first;
  size_t stride;
  int count;

  const uint8_t* operator()(size_t pixel) const { return first + pixel * stride; }
};

}  // namespace

// All that one pair of spaces needs, chosen once by the constructor. The methods for rows reuse
// its buffers and fill its table without a lock, so one converter mustn't convert rows on two
// threads at once.
struct ColorConverter::Route {
  Route(Ref<ColorSpace> from, const Ref<ColorSpace>& to, const PlateOwner* port, ChannelMask* mask,
        bool alpha);

  void MapColorants(bool hasPlates);
  ChannelMask PlateMask(bool hasPlates) const;
  void ChooseTransform(uint32_t options);
  void ChooseFormulas(const ColorSpace& from);

  void ToDestination(const float* color, float* out) const;

  size_t OutputBytes() const { return static_cast<size_t>(outputs + destinationAlpha); }
  void ClearAlphas(uint8_t* out, int count) const;
  Row ToIntermediate(Row row);
  void ToPlates(Row row, uint8_t* out) const;
  void Transform(Row row, uint8_t* out, size_t outStride) const;
  void ConvertPixels(Row row, uint8_t* out);

  // The constructor initialises these in the order of declaration, and each is derived from
  // earlier ones: `intermediate` from `source`, `destination` from `output`, and the channels from
  // `output`. Keep that order.
  Ref<ColorSpace> source, intermediate;
  Ref<ColorSpace> output;             // the space of the results
  Ref<ColorSpace> destination;        // `output`, or the process space of which it is one colorant
  int firstChannel = 0, outputs = 0;  // the channels of the destination that are kept
  bool destinationAlpha;
  bool needed = false;

  bool direct = false;                // colorants go straight to channels
  bool invert = false;                // "All" into channels that count light
  int8_t channelMap[kMostColorants];  // for each channel the colorant that feeds it

  // If this is null, the numbers pass to the next step unchanged, or `formulas` alone converts
  // them.
  Ref<ColorTransform> transform;      // of the colour engine
  Ref<ColorSpace> mixed;              // the space that `transform` leads to
  DeviceRowProc* formulas = nullptr;  // instead of `transform`, or after it
  UcrBgTables tables;

  Vector<uint8_t> lookup;                       // for sources of one component
  Vector<uint8_t> baseRow, mixedRow, wholeRow;  // between the steps
};

// ---- Choosing the way ----

ColorConverter::Route::Route(Ref<ColorSpace> from, const Ref<ColorSpace>& to,
                             const PlateOwner* port, ChannelMask* mask, bool alpha)
    : source(std::move(from)),
      intermediate(WithoutIndex(source)),
      output(WithoutIndex(to)),
      destination(output->ProcessIndex() >= 0 ? output->GetBase() : output),
      firstChannel(std::max(output->ProcessIndex(), 0)),
      outputs(output->NumColorComponents()),
      destinationAlpha(alpha) {
  // The methods below keep colours in arrays of kMostColorants on the stack, so larger spaces have
  // to be refused before any conversion.
  if (std::max(intermediate->NumColorComponents(), outputs) > kMostColorants)
    throw OLMInternalException();
  // For equal spaces nothing is chosen: `needed` stays false, the caller's mask isn't written and
  // channelMap stays unset. ConvertOne and ConvertRow therefore test `needed` before they use the
  // rest.
  if (intermediate == source && source->SameColors(*to)) return;

  // A port tells which plates it has. Without one, the destination itself counts as the only
  // plate, if it is a Separation.
  const bool hasPlates =
      port ? HasPlatesFor(*intermediate, port) : NamesPlate(*intermediate, *destination);
  // Without plates, a tint has to go through the space that its tint function leads to. For an
  // Indexed source this is the second step down: from the palette's space to that one's base.
  if (!hasPlates && intermediate->GetBase()) intermediate = intermediate->GetBase();
  // Nothing but its own colorant feeds a spot plate.
  direct = hasPlates || destination->GetFamily() == ColorFamily::Separation;
  if (direct) {
    MapColorants(hasPlates);
    // A tint that goes to its own plate keeps its number, so the row can be copied. An Indexed
    // source is excluded because its bytes are entry numbers, and an inverted one because its
    // bytes change.
    const bool isPlatesOwnTint = intermediate == source && source->NumColorComponents() == 1 &&
                                 outputs == 1 && channelMap[firstChannel] == 0 && !invert;
    needed = !isPlatesOwnTint;
  } else {
    ChooseTransform(port ? port->GetPortOptions() : 0);
    needed = intermediate != source || transform || formulas || output != destination;
  }
  // The mask is written just when there is something to convert, so a caller has to set it up
  // beforehand.
  if (needed && mask) *mask = direct ? PlateMask(hasPlates) : ChannelMask{.converted = true};
}

// Fills the map that ToDestination and ToPlates read, for all channels of the destination and not
// just the kept ones. For a CMYK page and the colorants Magenta and Black, it starts with -1, 0,
// -1, 1. Without plates, all channels stay at -1 and so come out blank.
void ColorConverter::Route::MapColorants(bool hasPlates) {
  std::ranges::fill(channelMap, kNoColorant);
  if (!hasPlates) return;
  const ColorFamily family = destination->GetFamily();
  const std::span<const String> names = intermediate->ColorantNames();
  for (size_t i = 0; i < names.size(); ++i) {
    if (names[i] == "All") {
      // Ink darkens Lab without giving it a hue.
      std::fill_n(channelMap, family == ColorFamily::Lab ? 1 : kMostColorants, 0);
      invert = IsAdditive(family);
    } else if (const int channel = ColorantIndex(*destination, names[i]); channel >= 0) {
      // Colorants that the destination doesn't name are passed over. If a name comes twice, the
      // later one feeds the channel.
      channelMap[channel] = static_cast<int8_t>(i);
    }
  }
}

ChannelMask ColorConverter::Route::PlateMask(bool hasPlates) const {
  const std::span<const String> names = intermediate->ColorantNames();
  // Both flags start as true, and each channel clears one of them: a painted channel clears
  // paintsNone, an unpainted one paintsAll. If the first of four channels is painted and the rest
  // aren't, both end up false.
  ChannelMask mask{.converted = true, .paintsNone = true, .paintsAll = true};
  mask.onlyNone = hasPlates && std::ranges::count(names, "None") == std::ssize(names);
  // The names may be read because hasPlates implies that there are some.
  mask.isAll =
      hasPlates && intermediate->GetFamily() == ColorFamily::Separation && names[0] == "All";
  for (int c = 0; c < outputs; ++c) {
    const bool paints = mask.isAll || channelMap[firstChannel + c] != kNoColorant;
    (paints ? mask.paintsNone : mask.paintsAll) = false;
    // `paints` may be shorter than the list of channels. Those beyond it still count for the two
    // flags.
    if (c < std::ssize(mask.paints)) mask.paints[c] = paints;
  }
  return mask;
}

void ColorConverter::Route::ChooseTransform(uint32_t options) {
  const ColorFamily from = intermediate->GetFamily(), to = destination->GetFamily();
  if (ColorMgr* manager = GetColorMgr()) {
    // True if the policy is UnlessBothHave and at least one of the two spaces has no profile of
    // its own. The same flag goes to both sides, so they are treated alike.
    const bool force = manager->GetUncalProfilePolicy() == UncalPolicy::UnlessBothHave &&
                       !(intermediate->GetProfile() && destination->GetProfile());
    const Ref<ColorProfile>& ofSource = intermediate->GetEffectiveProfile(force);
    const Ref<ColorProfile>& ofDestination = destination->GetEffectiveProfile(force);
    if (ofSource && ofDestination) {
      // Keeping the numbers needs the option, equal families and a family up to Lab. Equal
      // profiles need no transform either. In both cases the method returns before the formulas,
      // so the numbers pass unchanged.
      const bool keepsNumbers =
          options & kKeepNumbersWithinFamily && from == to && to <= ColorFamily::Lab;
      if (!keepsNumbers && !ofSource->Equal(*ofDestination))
        transform = manager->GetTransform(ofSource, ofDestination, options);
      mixed = destination;
      return;
    }
    // Only the engine can mix inks. For a page without a profile, it mixes them into the first
    // one's own or alternate space.
    if (ofSource && ofSource->IsOPP() && intermediate->GetCsList()) {
      const Ref<ColorSpace>& first = intermediate->GetCsList()->Objects().front();
      // The inks may begin with a spot. A Separation can't take a mixture, so its alternate space
      // is used.
      mixed = first->GetFamily() == ColorFamily::Separation ? first->GetBase() : first;
      transform = manager->GetTransform(ofSource, mixed->GetEffectiveProfile(), options);
      // The mixture is in the family of `mixed`. If the page has another one, formulas follow the
      // transform, and this is the case where both are set.
      if (mixed->GetFamily() != to) ChooseFormulas(*mixed);
      return;
    }
  }
  // Within one family, device numbers mean the same and are kept. DeviceN is the exception, as two
  // such spaces can have different colorants.
  if (from != to || (to == ColorFamily::DeviceN && !intermediate->SameColors(*destination)))
    ChooseFormulas(*intermediate);
}

void ColorConverter::Route::ChooseFormulas(const ColorSpace& from) {
  formulas = GetDeviceRowProc(from.GetFamily(), destination->GetFamily());
  if (!formulas)
    throw OLMInternalException("there is no way from the colours of a paint to those of the page");
  // The pointers are borrowed. They stay valid because `from` is `intermediate` or `mixed`, and
  // the route holds a reference to both.
  if (!from.UcrTable().empty()) tables.ucr = from.UcrTable().data();
  if (!from.BgTable().empty()) tables.bg = from.BgTable().data();
}

// The route is built inside the converter's own storage, which saves an allocation for each
// converter. Its size is checked here because the header can't know it, and the destructor has to
// be called by hand.
ColorConverter::ColorConverter(Ref<ColorSpace> source, Ref<ColorSpace> destination,
                               const PlateOwner* port, ChannelMask* channels, bool destinationAlpha)
    : route_(new (place_) Route(std::move(source), destination, port, channels, destinationAlpha)) {
  static_assert(sizeof(Route) <= sizeof place_ && alignof(Route) <= 8);
}

ColorConverter::~ColorConverter() { route_->~Route(); }

bool ColorConverter::NeedsConversion() const { return route_->needed; }

// ---- One colour ----

void ColorConverter::Route::ToDestination(const float* color, float* out) const {
  float base[kMostColorants];
  if (intermediate != source) {
    source->ConvertToBase(color, base, *intermediate);
    color = base;
  }
  const int channels = destination->NumColorComponents();
  if (direct) {
    for (int c = 0; c < channels; ++c) {
      const int from = channelMap[c];
      const float level = from == kNoColorant ? Blank(destination->GetFamily(), c)
                          : invert            ? 1 - color[from]
                                              : color[from];
      out[c] = FromLevel(*destination, c, level);
    }
  } else if (transform) {
    // The engine works on bytes, so a single colour is rounded to 8 bits on its way through it,
    // just as in a row.
    uint8_t from[kMostColorants], to[kMostColorants];
    for (int c = 0; c < intermediate->NumColorComponents(); ++c)
      from[c] = ToByte(*intermediate, c, color[c]);
    Transform({from, 0, 1}, to, 0);
    // `base` may still hold the input colour, but that has been turned into bytes by now, so it
    // can be used again.
    float* result = formulas ? base : out;
    for (int c = 0; c < mixed->NumColorComponents(); ++c) result[c] = FromByte(*mixed, c, to[c]);
    if (formulas)
      ConvertDeviceColor(mixed->GetFamily(), destination->GetFamily(), result, out, tables);
  } else if (formulas) {
    ConvertDeviceColor(intermediate->GetFamily(), destination->GetFamily(), color, out, tables);
  } else {
    std::copy_n(color, channels, out);
  }
}

void ColorConverter::ConvertOne(const float* in, float* out) const {
  const Route& route = *route_;
  float whole[kMostColorants];
  if (route.needed) {
    route.ToDestination(in, whole);
    // A process colorant takes a tint from 0 to 1, so the channel's value is turned into its
    // level. If the output is channel 2 of CMYK, whole[2] moves to whole[0], and outputs is the
    // count that gets copied.
    if (route.output != route.destination)
      whole[0] = ToLevel(*route.destination, route.firstChannel, whole[route.firstChannel]);
  }
  std::copy_n(route.needed ? whole : in, route.outputs, out);
}

void ToBytes(const ColorSpace& space, const float* color, uint8_t* out) {
  for (int c = 0; c < space.NumColorComponents(); ++c) out[c] = ToByte(space, c, color[c]);
}

void ColorConverter::ConvertOneToBytes(const float* in, uint8_t* out) const {
  float color[kMostColorants];
  ConvertOne(in, color);
  ToBytes(*route_->output, color, out);
}

// Alpha comes first in both colours, so the converter gets pointers past it. A source without
// alpha counts as opaque, with 1, whereas ClearAlphas sets the alphas of a row to 0.
void ConvertOneColorWithAlpha(const Ref<ColorSpace>& source, const Ref<ColorSpace>& destination,
                              const float* in, float* out, const PlateOwner* port,
                              ChannelMask* channels) {
  ColorConverter(source, destination, port, channels)
      .ConvertOne(in + source->HasAlpha(), out + destination->HasAlpha());
  if (destination->HasAlpha()) out[0] = source->HasAlpha() ? in[0] : 1;
}

// ---- Rows ----

void ColorConverter::Route::ClearAlphas(uint8_t* out, int count) const {
  if (!destinationAlpha) return;
  const size_t bytes = OutputBytes();
  for (size_t i = 0; i < static_cast<size_t>(count); ++i) out[i * bytes] = 0;
}

// Returns the row itself, or a packed one without alpha in baseRow that is valid until the next
// call. Alpha isn't compared when neighbours are checked, since the row begins at the colour.
Row ColorConverter::Route::ToIntermediate(Row row) {
  if (intermediate == source) return row;
  const int from = source->NumColorComponents(), to = intermediate->NumColorComponents();
  baseRow.resize(static_cast<size_t>(row.count) * to);
  uint8_t* out = baseRow.data();
  for (size_t i = 0; i < static_cast<size_t>(row.count); ++i, out += to) {
    if (i > 0 && std::equal(row(i), row(i) + from, row(i - 1))) {  // spares the tint function
      std::copy_n(out - to, to, out);
      continue;
    }
    float color[kMostColorants], base[kMostColorants];
    for (int c = 0; c < from; ++c) color[c] = FromByte(*source, c, row(i)[c]);
    source->ConvertToBase(color, base, *intermediate);
    for (int c = 0; c < to; ++c) out[c] = ToByte(*intermediate, c, base[c]);
  }
  return {baseRow.data(), static_cast<size_t>(to), row.count};
}

void ColorConverter::Route::ToPlates(Row row, uint8_t* out) const {
  const size_t bytes = OutputBytes();
  for (int channel = firstChannel; channel < firstChannel + outputs; ++channel, ++out) {
    // A stride of 0 below makes a channel without a colorant read this one byte for all pixels.
    const uint8_t blank = UnitToByte(Blank(destination->GetFamily(), channel));
    const bool isFed = channelMap[channel] != kNoColorant;
    const Row tints = isFed ? Row{row.first + channelMap[channel], row.stride, row.count}
                            : Row{&blank, 0, row.count};
    // For a byte, x ^ 255 is 255 - x, which matches the 1 - color in ToDestination: full ink, 255,
    // becomes no light, 0.
    const uint8_t flip = isFed && invert ? 255 : 0;
    for (size_t i = 0; i < static_cast<size_t>(row.count); ++i) out[i * bytes] = *tints(i) ^ flip;
  }
}

void ColorConverter::Route::Transform(Row row, uint8_t* out, size_t outStride) const {
  ChannelList from(row.first, intermediate->NumColorComponents(), intermediate->GetFamily(),
                   row.stride);
  ChannelList to(out, mixed->NumColorComponents(), mixed->GetFamily(), outStride);
  // In a composite, the process channels come first and may count light, while spots are inks.
  // With RGB and two spots, AdditiveComponents is 3, so channels 0 to 2 are marked and the spots
  // stay subtractive.
  if (const Ref<ColorProfile>& inks = intermediate->GetProfile(); inks && inks->IsOPP())
    for (TEQChannel& channel :
         from.Channels().first(static_cast<size_t>(inks->AdditiveComponents())))
      channel.subtractive = false;
  transform->Apply(from, to, row.count);
}

// Each step points `row` at its result, so the next needn't know which steps ran. The buffers
// belong to the route and are reused from row to row.
void ColorConverter::Route::ConvertPixels(Row row, uint8_t* out) {
  row = ToIntermediate(row);
  if (direct) {
    ToPlates(row, out + destinationAlpha);
    return ClearAlphas(out, row.count);
  }
  int components = intermediate->NumColorComponents();
  // From here on `components` describes the mixed row and no longer the intermediate one, as the
  // formulas read from there.
  if (transform && formulas) {
    components = mixed->NumColorComponents();
    mixedRow.resize(static_cast<size_t>(row.count * components));
    Transform(row, mixedRow.data(), static_cast<size_t>(components));
    row = {mixedRow.data(), static_cast<size_t>(components), row.count};
  }
  if (transform || formulas) {
    // Convert straight into the output, unless that is only one channel of the destination.
    const bool isWhole = output == destination;
    // A whole result may include alpha, but wholeRow has colour channels alone. Its pixels are
    // therefore spaced by the destination's own count of components.
    const size_t bytes =
        isWhole ? OutputBytes() : static_cast<size_t>(destination->NumColorComponents());
    if (!isWhole) wholeRow.resize(static_cast<size_t>(row.count) * bytes);
    uint8_t* to = isWhole ? out : wholeRow.data();
    if (!formulas) {
      Transform(row, to + (isWhole && destinationAlpha), bytes);
      if (isWhole) ClearAlphas(out, row.count);
    } else {
      const int stride = static_cast<int>(row.stride);
      // The formulas take a pointer to the start of a pixel, while row.first is past its alpha.
      // For RGB with alpha, components - stride is 3 - 4, which steps back one byte; without alpha
      // it is 0.
      formulas(row.first + components - stride, stride, to, static_cast<int>(bytes), row.count,
               tables);
    }
    if (isWhole) return;
    row = {to, bytes, row.count};
  }
  // Reached if one channel is to be picked out of the destination, or if the intermediate values
  // are the result already. In the latter case with a whole output, firstChannel is 0.
  row.first += firstChannel;
  CopyPixels(row, out + destinationAlpha, OutputBytes(), static_cast<size_t>(outputs), row.count);
  ClearAlphas(out, row.count);
}

void ColorConverter::ConvertRow(const uint8_t* source, uint8_t* destination, int count,
                                bool sourceAlpha) {
  Route& route = *route_;
  const int components = route.source->NumColorComponents();
  const Row row{source + sourceAlpha, static_cast<size_t>(components + sourceAlpha), count};
  const size_t bytes = route.OutputBytes();
  if (!route.needed) {
    CopyPixels(row, destination + route.destinationAlpha, bytes, static_cast<size_t>(components),
               count);
    return route.ClearAlphas(destination, count);
  }
  if (components > 1) return route.ConvertPixels(row, destination);

  // The first row pays for the table. All 256 bytes are converted, so for an Indexed source
  // ConvertToBase also gets the numbers after the last entry.
  if (route.lookup.empty()) {
    uint8_t all[256];
    std::iota(std::begin(all), std::end(all), 0);
    // Filled as a local and moved when complete: if a conversion throws, route.lookup stays empty
    // and the next row tries again.
    Vector<uint8_t> lookup(std::size(all) * bytes + 1);
    route.ConvertPixels({all, 1, std::size(all)}, lookup.data());
    route.lookup = std::move(lookup);
  }
  const Row table{route.lookup.data(), bytes, 256};
  // One byte of the source picks a whole output pixel, with its alpha if there is one.
  const auto entry = [=](size_t i) { return table(*row(i)); };
  if (bytes != 3) return CopyPixels(entry, destination, bytes, bytes, count);
  // Copies 4 bytes for each pixel of 3, which is faster: the next pixel overwrites the last byte.
  // The table has a spare byte at its end for this.
  const auto pixels = static_cast<size_t>(std::max(count, 0));
  // Entry 255 starts at byte 765 of the table, so reading 4 bytes ends at 768, the spare one. The
  // condition i + 1 < pixels also holds for an empty row, where pixels - 1 would wrap.
  for (size_t i = 0; i + 1 < pixels; ++i) std::memcpy(destination + 3 * i, entry(i), 4);
  // The last pixel takes exactly 3 bytes, as a fourth would land after the end of the destination.
  if (pixels > 0) std::memcpy(destination + 3 * (pixels - 1), entry(pixels - 1), 3);
}

}  // namespace olm
