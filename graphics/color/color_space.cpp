/*
 * Makes colour spaces, compares them and turns colours of Separation, DeviceN and Indexed spaces
 * into colours of the space beneath. The factories check their arguments with Require, which
 * throws, before they build an object, so the later methods can rely on the combinations of base_,
 * tint_ and profile_ that the factories produce. Once made, a space keeps its fields, except that
 * TintTable fills its cache at the first conversion. Where a space has alpha, alpha is component 0
 * in the ranges and in the order of an Indexed entry.
 */
#include "color_space.h"

#include <algorithm>

#include "color_mgr.h"
#include "fixed_point.h"
#include "zev_holders.h"

namespace olm {

// A null result means that the family has no such ink. Short rows are filled up with null
// pointers, so Gray with index 1 and RGB with index 3 give null, just like an index out of bounds.
// Lab gives empty strings for 0 to 2 instead.
const char* ProcessColorantName(ColorFamily family, int index) {
  static constexpr const char* kNames[4][4] = {
      {"Gray"}, {"Red", "Green", "Blue"}, {"Cyan", "Magenta", "Yellow", "Black"}, {"", "", ""}};
  if (family > ColorFamily::Lab || index < 0 || index > 3) return nullptr;
  return kNames[static_cast<int>(family)][index];
}

// ---- Making ----

namespace {

// Holds only while Gray to Lab stay adjacent in the enumeration. Their values also serve as
// indices into kNames and kComponents, so their order matters too.
bool IsDeviceFamily(ColorFamily family) {
  return family >= ColorFamily::Gray && family <= ColorFamily::Lab;
}

void Require(bool condition, const char* reason) {
  if (!condition) throw OLMInternalException(reason);
}

// Checks the alternate space of a Separation or DeviceN space.
void RequireAlternate(const Ref<ColorSpace>& alternate) {
  // The null test must come first, since the other two dereference the reference.
  Require(alternate && IsDeviceFamily(alternate->GetFamily()) && !alternate->HasAlpha(),
          "the alternate space must be one of Gray to Lab without alpha");
}

void RequireTint(const Function& tint, int in, const ColorSpace& alternate) {
  Require(tint.DimIn() == in && tint.DimOut() == alternate.NumComponents(),
          "a tint transform needs an input for each ink and an output for each component");
}

template <typename T>
void Assign(Vector<T>& to, std::span<const T> from) {
  to.assign(from.begin(), from.end());
}

// Samples a function at 256 inputs from 0 to 1. The table holds the outputs, clamped to `least` and
// 1, times 255.
template <typename T>
void Sample(const Function* function, float least, Vector<T>& table) {
  if (!function) return;
  Require(function->DimIn() == 1 && function->DimOut() == 1,
          "undercolour removal and black generation need functions of one input and one output");
  table.resize(256);
  for (int i = 0; i < 256; ++i) {
    const float in = static_cast<float>(i / 255.0);
    float out = 0;
    function->Evaluate(&in, &out);
    // NaN fails the comparison and becomes `least`. With an integer T the cast drops the fraction,
    // so an output of 0.5 gives 127. With a least of -1 the products run from -255 to 255, which T
    // must be able to hold.
    table[i] = static_cast<T>((out > least ? std::min(out, 1.0f) : least) * 255);
  }
}

}  // namespace

// `colorComponents` excludes alpha, which is added to the count here. Of the device families only
// Lab needs explicit ranges, as an empty range_ stands for 0 to 1 in each component.
ColorSpace::ColorSpace(ColorFamily family, int colorComponents, bool alpha)
    : OLMObject(ObjectClass::ColorSpace),
      family_(family),
      hasAlpha_(alpha),
      numComponents_(colorComponents + alpha) {
  if (family == ColorFamily::Lab) {
    if (alpha) range_ = {0, 1};
    for (const float limit : {0, 100, -128, 127, -128, 127}) range_.push_back(limit);
  }
  if (!IsDeviceFamily(family)) return;
  for (int i = 0; i < numComponents_; ++i) {
    // Unlike the ranges, the names start with the colours: colorantNames_[i] belongs to colour i,
    // and alpha's empty name comes last.
    const char* name = i < colorComponents ? ProcessColorantName(family, i) : nullptr;
    colorantNames_.emplace_back(name ? name : "");
  }
}

ColorSpace::~ColorSpace() = default;

Ref<ColorSpace> ColorSpace::NewBase(ColorFamily family, bool alpha, bool overprintMode) {
  Require(IsDeviceFamily(family), "the base families are Gray, RGB, CMYK and Lab");
  static constexpr int kComponents[] = {1, 3, 4, 3};
  Ref<ColorSpace> space(new ColorSpace(family, kComponents[static_cast<int>(family)], alpha));
  // Dropping the flag for other families keeps two RGB spaces equal in SameColors, whatever the
  // callers passed.
  space->overprintMode_ = overprintMode && family == ColorFamily::CMYK;
  return space;
}

Ref<ColorSpace> ColorSpace::NewUcrBg(ColorFamily family, Ref<Function> ucr, Ref<Function> bg) {
  Require(family == ColorFamily::RGB, "undercolour removal and black generation are for RGB");
  Ref<ColorSpace> space = NewBase(family, false);
  Sample(ucr.get(), -1, space->ucrTable_);
  Sample(bg.get(), 0, space->bgTable_);
  space->ucr_ = std::move(ucr);
  space->bg_ = std::move(bg);
  return space;
}

Ref<ColorSpace> ColorSpace::NewCal(Ref<ColorProfile> profile, bool alpha, bool overprintMode) {
  Require(profile.get(), "the profile of the space is missing");
  const ColorFamily family = profile->GetColorSpaceFamily();
  Ref<ColorSpace> space(new ColorSpace(family, profile->GetNumComponents(), alpha));
  space->overprintMode_ = overprintMode && family == ColorFamily::CMYK;
  space->profile_ = std::move(profile);
  return space;
}

// Common last step of the Separation factories, which must already have checked the size of
// alternateColor and the shape of tint. With a null name colorantNames_ stays empty, and
// SameColors then finds the space equal to itself alone.
Ref<ColorSpace> ColorSpace::MakeSeparation(const char* name, Ref<ColorSpace> alternate,
                                           std::span<const float> alternateColor,
                                           Ref<Function> tint, bool isSpot, bool alpha,
                                           float solidity) {
  RequireAlternate(alternate);
  Ref<ColorSpace> space(new ColorSpace(ColorFamily::Separation, 1, alpha));
  if (name) space->colorantNames_.emplace_back(name);
  Assign(space->alternateColor_, alternateColor);
  space->tint_ = std::move(tint);
  space->base_ = std::move(alternate);
  space->isSpot_ = isSpot;
  space->solidity_ = solidity;
  return space;
}

Ref<ColorSpace> ColorSpace::NewSeparation(const char* name, Ref<ColorSpace> alternate,
                                          std::span<const float> alternateColor, bool isSpot,
                                          bool alpha, float solidity) {
  RequireAlternate(alternate);
  const size_t count = static_cast<size_t>(alternate->NumComponents());
  // An empty colour is accepted here and makes TintTable throw later, if a colour has to be
  // converted.
  Require(alternateColor.empty() || alternateColor.size() >= count,
          "the alternate colour has too few components");
  if (!alternateColor.empty()) alternateColor = alternateColor.first(count);
  return MakeSeparation(name, std::move(alternate), alternateColor, nullptr, isSpot, alpha,
                        solidity);
}

Ref<ColorSpace> ColorSpace::NewSeparation2(const char* name, Ref<ColorSpace> alternate,
                                           Ref<Function> tint, bool isSpot, bool alpha,
                                           float solidity) {
  RequireAlternate(alternate);
  Require(tint.get(), "the tint transform is missing");
  RequireTint(*tint, 1, *alternate);
  return MakeSeparation(name, std::move(alternate), {}, std::move(tint), isSpot, alpha, solidity);
}

Ref<ColorSpace> ColorSpace::NewSeparation3(Ref<ColorSpace> process, int index, bool alpha) {
  RequireAlternate(process);
  Require(index >= 0 && index < process->NumComponents(), "the process space has no such ink");
  Vector<float> full(static_cast<size_t>(process->NumComponents()));
  full[index] = 1;
  // Look up the name before `process` is moved from in the next statement.
  const char* name = ProcessColorantName(process->GetFamily(), index);
  Ref<ColorSpace> space = MakeSeparation(name, std::move(process), full, nullptr, false, alpha, 0);
  // WithAlpha needs the index to recreate the space through this factory.
  space->processIndex_ = index;
  return space;
}

Ref<ColorSpace> ColorSpace::NewDeviceN(std::span<const char* const> names,
                                       Ref<ColorSpace> alternate, Ref<Function> tint,
                                       Ref<ColorSpaceList> list, bool alpha) {
  RequireAlternate(alternate);
  Require(tint.get(), "the tint transform is missing");
  // The transform sets the number of inks, and surplus names are ignored.
  const int count = tint->DimIn();
  Require(count > 0 && names.size() >= static_cast<size_t>(count),
          "a DeviceN space needs a name for each ink");
  RequireTint(*tint, count, *alternate);
  Ref<ColorSpace> space(new ColorSpace(ColorFamily::DeviceN, count, alpha));
  for (int i = 0; i < count; ++i) space->colorantNames_.emplace_back(names[i] ? names[i] : "");
  space->base_ = std::move(alternate);
  space->tint_ = std::move(tint);
  space->list_ = std::move(list);
  return space;
}

// The profile describes the inks here, so the space has neither a base nor a tint transform.
// ConvertToBase therefore throws for it, and SameColors compares profiles instead.
Ref<ColorSpace> ColorSpace::NewDeviceN2(std::span<const char* const> names,
                                        Ref<ColorProfile> profile, Ref<ColorSpaceList> list,
                                        bool alpha) {
  Require(profile.get(), "the profile of the space is missing");
  const int count = profile->GetNumComponents();
  Require(count > 0 && names.size() >= static_cast<size_t>(count),
          "a DeviceN space needs a name for each ink");
  Ref<ColorSpace> space(new ColorSpace(ColorFamily::DeviceN, count, alpha));
  for (int i = 0; i < count; ++i) space->colorantNames_.emplace_back(names[i] ? names[i] : "");
  space->profile_ = std::move(profile);
  space->list_ = std::move(list);
  return space;
}

// An entry of the table has the base's components, or three of them and a padding byte. The alpha
// or the padding comes first, or with kAlphaLast last; kReversed then reverses the whole entry.
Ref<ColorSpace> ColorSpace::NewIndexed(Ref<ColorSpace> base, const std::byte* table, int entries,
                                       int entryBytes, uint32_t encoding) {
  Require(base && base->GetFamily() != ColorFamily::Indexed,
          "an Indexed space needs a base, which isn't Indexed itself");
  const int components = base->NumComponents();
  const bool padded = components == 3 && entryBytes == 4;
  Require(entryBytes == components + padded && entries > 0 && entries <= 0xFFFF,
          "an Indexed space needs 1 to 65,535 entries, each with a byte for each component");

  Ref<ColorSpace> space(new ColorSpace(ColorFamily::Indexed, 1, false));
  space->range_ = {0, static_cast<float>(entries - 1)};
  // The bytes are copied, so the caller may free its table. Without a table the space can still be
  // made and compared, but IndexedEntry throws.
  if (table) space->indexedTable_.assign(table, table + static_cast<size_t>(entries) * entryBytes);
  space->indexedEntries_ = entries;
  space->indexedEntryBytes_ = entryBytes;
  space->indexedEncoding_ = encoding;

  const bool alphaLast = encoding & kAlphaLast;
  const int before = (padded || base->HasAlpha()) && !alphaLast ? 1 : 0;
  for (int c = 0; c < components; ++c) {
    // In a base with alpha, component 0 is alpha and gets its place below, so the colours begin at
    // c = 1 and move back by one. Padded RGB has the order 1, 2, 3 at encoding 0 and 2, 1, 0 with
    // kReversed; RGB with alpha last has 3, 0, 1, 2.
    int place = before + c - base->HasAlpha();
    if (base->HasAlpha() && c == 0) place = alphaLast ? entryBytes - 1 : 0;
    space->componentOrder_.push_back(
        static_cast<uint8_t>(encoding & kReversed ? entryBytes - 1 - place : place));
  }
  space->base_ = std::move(base);
  return space;
}

namespace {
constinit zev::Lasting<Ref<ColorSpace>> deviceGray;
}  // namespace

const Ref<ColorSpace>& ColorSpace::DeviceGray() {
  if (!deviceGray.get()) deviceGray.Emplace(NewBase(ColorFamily::Gray, false));
  return *deviceGray.get();
}
void ColorSpace::ReleaseDeviceGray() { deviceGray.Terminate(); }

Ref<ColorSpace> ColorSpace::WithAlpha(bool alpha) const {
  if (alpha == hasAlpha_) return Ref<ColorSpace>(const_cast<ColorSpace*>(this));
  const char* name = colorantNames_.empty() ? nullptr : colorantNames_[0].c_str();
  switch (family_) {
    case ColorFamily::Indexed:
      // An Indexed space has no alpha itself, so this runs only when alpha is asked for. The
      // result is no longer Indexed: it takes colours of the base, not indices.
      return base_->WithAlpha(alpha);
    case ColorFamily::DeviceN: {
      Vector<const char*> names;
      for (const String& colorant : colorantNames_) names.push_back(colorant.c_str());
      return profile_ ? NewDeviceN2(names, profile_, list_, alpha)
                      : NewDeviceN(names, base_, tint_, list_, alpha);
    }
    case ColorFamily::Separation:
      if (processIndex_ >= 0) return NewSeparation3(base_, processIndex_, alpha);
      return tint_ ? NewSeparation2(name, base_, tint_, isSpot_, alpha, solidity_)
                   : NewSeparation(name, base_, alternateColor_, isSpot_, alpha, solidity_);
    default:
      if (profile_) return NewCal(profile_, alpha, overprintMode_);
      if (alpha || (!ucr_ && !bg_)) return NewBase(family_, alpha, overprintMode_);
      return NewUcrBg(family_, ucr_, bg_);
  }
}

// ---- Comparing ----

ColorFamily ColorSpace::GetBaseFamily() const {
  return family_ == ColorFamily::Indexed ? base_->GetFamily() : family_;
}

namespace {

bool SameProfile(const ColorProfile* a, const ColorProfile* b) {
  return a == b || (a && b && a->Equal(*b));
}

}  // namespace

bool ColorSpace::Equal(const ColorSpace& other) const {
  return hasAlpha_ == other.hasAlpha_ && SameColors(other);
}

bool ColorSpace::SameColors(const ColorSpace& other) const {
  if (this == &other) return true;
  if (family_ != other.family_ || NumColorComponents() != other.NumColorComponents()) return false;
  switch (family_) {
    case ColorFamily::Indexed:
      // The order is compared rather than the encoding, since two encodings can mean one layout:
      // RGB in three bytes has the order 0, 1, 2 with or without kAlphaLast.
      return base_->Equal(*other.base_) && indexedEntries_ == other.indexedEntries_ &&
             indexedEntryBytes_ == other.indexedEntryBytes_ &&
             componentOrder_ == other.componentOrder_ && indexedTable_ == other.indexedTable_;
    case ColorFamily::DeviceN:
      // Past this line both spaces have a profile or neither has; in the second case both have a
      // base and a tint transform to compare.
      if (!SameProfile(profile_.get(), other.profile_.get())) return false;
      return (profile_ ||
              (base_->Equal(*other.base_) && FunctionEqual(tint_.get(), other.tint_.get()))) &&
             colorantNames_ == other.colorantNames_;
    case ColorFamily::Separation:
      return !colorantNames_.empty() && colorantNames_ == other.colorantNames_ &&
             base_->Equal(*other.base_) && alternateColor_ == other.alternateColor_ &&
             FunctionEqual(tint_.get(), other.tint_.get());
    default:
      if (!FunctionEqual(ucr_.get(), other.ucr_.get()) ||
          !FunctionEqual(bg_.get(), other.bg_.get()) || overprintMode_ != other.overprintMode_)
        return false;
      if (SameProfile(profile_.get(), other.profile_.get())) return true;
      // Profiles that aren't equal still match if both carry the same calibration data. Empty data
      // doesn't count as a match.
      return profile_ && other.profile_ && !profile_->GetCalData().empty() &&
             std::ranges::equal(profile_->GetCalData(), other.profile_->GetCalData());
  }
}

// ---- Colours ----

Vector<float> ColorSpace::GetFullRange() const {
  Vector<float> range = range_;
  while (std::ssize(range) < 2 * numComponents_) range.insert(range.end(), {0, 1});
  return range;
}

const Ref<ColorProfile>& ColorSpace::GetEffectiveProfile(bool force) const {
  if (family_ == ColorFamily::Indexed) return base_->GetEffectiveProfile(force);
  const ColorMgr* manager = GetColorMgr();
  if (!manager || !IsDeviceFamily(family_)) return profile_;
  const bool replaces = force || manager->GetUncalProfilePolicy() == UncalPolicy::Always;
  if (profile_ && (!replaces || profile_->IsTransform() || profile_->GetProfile2Ref()))
    return profile_;
  const Ref<ColorProfile>& standIn = manager->GetUncalProfile(family_);
  return standIn ? standIn : profile_;
}

// `in` and `out` may be the same array, as in TintTable, since each value is read before it's
// written. Both need numComponents_ values, alpha included.
void ColorSpace::ClampToRange(const float* in, float* out) const {
  for (int i = 0; i < numComponents_; ++i) {
    const float least = range_.empty() ? 0 : range_[2 * i];
    const float most = range_.empty() ? 1 : range_[2 * i + 1];
    out[i] = in[i] >= least ? std::min(in[i], most) : least;  // NaN becomes the least
  }
}

// The result holds 256 colours of the base one after another, so the colour for tint byte t starts
// at t * count. It's computed at the first call and kept, so even a const call can write
// tintTable_.
std::span<const float> ColorSpace::TintTable() const {
  const int count = base_->NumComponents();
  if (!tintTable_.empty()) return tintTable_;
  Require(tint_ || !alternateColor_.empty(),
          "a Separation without an alternate colour can't be converted");
  Vector<float> table(static_cast<size_t>(256 * count));
  for (int i = 0; i < 256; ++i) {
    const float tint = static_cast<float>(i / 255.0);
    float* color = &table[static_cast<size_t>(i * count)];
    if (tint_) {
      tint_->Evaluate(&tint, color);
      continue;
    }
    // Interpolate from no ink to the full colour: white is 1, the lightness of Lab 100, all else 0.
    for (int c = 0; c < count; ++c) {
      const bool light =
          base_->GetFamily() == ColorFamily::Lab ? c == 0 : IsAdditive(base_->GetFamily());
      const float none = !light ? 0 : base_->GetFamily() == ColorFamily::Lab ? 100.0f : 1.0f;
      // The last entry copies the alternate colour, because the interpolation could miss it by a
      // rounding error. For a Gray alternate of 0.25, entry 128 is 1 + 128 / 255 * (0.25 - 1),
      // about 0.624.
      color[c] = i == 255 ? alternateColor_[c] : none + tint * (alternateColor_[c] - none);
    }
  }
  for (size_t color = 0; color < table.size(); color += static_cast<size_t>(count))
    base_->ClampToRange(&table[color], &table[color]);
  // The table is stored only when complete, so an exception on the way leaves the cache empty, not
  // half filled.
  tintTable_ = std::move(table);
  return tintTable_;
}

const std::byte* ColorSpace::IndexedEntry(int index) const {
  Require(!indexedTable_.empty(), "an Indexed space without a table can't be converted");
  return &indexedTable_[static_cast<size_t>(std::clamp(index, 0, indexedEntries_ - 1)) *
                        indexedEntryBytes_];
}

// `in` starts at the first colour component, without alpha: a tint, the inks or an index. `out`
// receives a colour of the base. An Indexed space goes one level further down if its base isn't
// `target`. The device families have nothing beneath them and throw.
void ColorSpace::ConvertToBase(const float* in, float* out, const ColorSpace& target) const {
  switch (family_) {
    case ColorFamily::Separation: {
      const int count = base_->NumComponents();
      std::copy_n(&TintTable()[static_cast<size_t>(UnitToByte(in[0]) * count)], count, out);
      return;
    }
    case ColorFamily::DeviceN:
      if (!tint_)
        throw OLMInternalException(
            "a colour of this Separation can't be converted without a colour engine");
      tint_->Evaluate(in, out);
      base_->ClampToRange(out, out);
      return;
    case ColorFamily::Indexed: {
      const std::byte* entry = IndexedEntry(RoundToInt(in[0]));
      const int alpha = base_->HasAlpha();
      float color[TEQMostChannels];
      Require(base_->NumColorComponents() <= std::ssize(color),
              "the colour has too many components");
      for (int c = 0; c < base_->NumColorComponents(); ++c) {
        color[c] = static_cast<float>(entry[componentOrder_[c + alpha]]) / 255.0f;
        if (const std::span<const float> range = base_->GetRange(); !range.empty()) {
          const float least = range[2 * (c + alpha)], most = range[2 * (c + alpha) + 1];
          // Spreads the byte over the component's range: in a Lab base, 255 gives a lightness of
          // 100, and 128 gives about 0 on the other two axes.
          color[c] = least + color[c] * (most - least);
        }
      }
      // The comparison is by address. With an equal but separate `target`, a device base would be
      // asked to convert further and throw.
      if (base_.get() == &target)
        std::copy_n(color, base_->NumColorComponents(), out);
      else
        base_->ConvertToBase(color, out, target);
      return;
    }
    default:
      throw OLMInternalException();
  }
}

}  // namespace olm
