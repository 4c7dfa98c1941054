#include "value_constructors.h"

#include <algorithm>
#include <initializer_list>

namespace kerjet {
namespace {

constexpr int64_t kMaxItems = 1 << 24;
constexpr int64_t kPanoseLength = 10, kFauxInfoLength = 20;

constexpr Atom kDataKeys[] = {KERJET_DATA_KEYS(KERJET_LIST_KEY)};
constexpr Atom kNameKeys[] = {KERJET_NAME_KEYS(KERJET_LIST_KEY)};

bool IsOneOf(Atom key, std::initializer_list<Atom> keys) {
  return std::ranges::find(keys, key) != keys.end();
}

template <typename T>
Ref<DictVal> CopyOf(const void* raw, int64_t count) {
  if (count < 0 || count > kMaxItems) return nullptr;
  return MakeRef<ArrayObj<T>>(std::span(static_cast<const T*>(raw), count));
}

int64_t WordAt(const void* raw, size_t index) { return static_cast<const int32_t*>(raw)[index]; }

// A missing name becomes `absent`.
Ref<DictVal> Names(const void* raw, int64_t count, Atom absent) {
  Vector<Atom> names;
  for (const char* name : std::span(static_cast<const char* const*>(raw), count)) {
    names.push_back(name ? InternString(name) : absent);
  }
  return MakeRef<AtomArrayObj>(std::move(names));
}

// The font's field that a name key stands for; null for other keys.
Atom* NameFieldOf(KJFontDict& font, Atom key) {
  const std::pair<Atom, Atom*> fields[] = {{key::fullname, &font.fullName},
                                           {key::familyname, &font.familyName},
                                           {key::stylename, &font.styleName},
                                           {key::fullnameNative, &font.fullNameNative},
                                           {key::familynameNative, &font.familyNameNative},
                                           {key::stylenameNative, &font.styleNameNative}};
  for (auto [fieldKey, field] : fields) {
    if (key == fieldKey) return field;
  }
  return nullptr;
}

Ref<DictVal> NameValue(KJFontDict& font, Atom key, const char* text) {
  const Atom name = InternString(text);
  if (key == key::fontname) font.SetFontName(name);
  if (Atom* field = NameFieldOf(font, key)) *field = name;
  return MakeRef<StringAtomObj>(name);
}

// How many 32-bit words the key's array has; nothing for a key of another type.
std::optional<int64_t> WordCount(KJFontDict& font, Atom key, const void* raw) {
  using namespace key;
  if (IsOneOf(key, {fontbbox, embox, icfbox})) return 4;
  if (IsOneOf(key, {horizontalmetrics, ideoUnderline})) return 3;
  if (key == underlineposition) return 2;
  if (key == kj_baselines) return 16;
  if (key == defaultdesignvector) return font.GetInt(numdesignaxes).value_or(0);
  if (key == designaxeslimits) return int64_t{2} * font.GetInt(numdesignaxes).value_or(0);
  if (key == OKZMatrices) return int64_t{6} * font.GetInt(NumOKZComponents).value_or(0);
  if (key == availablecmaps) return 4 * WordAt(raw, 0) + 1;
  if (IsOneOf(key, {installedmminstances, kj_MMMasterDesignVector, availablebitmapsizes})) {
    return WordAt(raw, 0) + 1;
  }
  if (IsOneOf(key, {kj_defaulttype1bytemap, kj_currenttype1bytemap, kj_platformtype1bytemap,
                    kj_type1accentmap})) {
    return kCodeCount;
  }
  return std::nullopt;
}

}  // namespace

Ref<DictVal> ConstructValue(KJFontDict& font, Atom key, const void* raw) {
  using namespace key;
  if (std::ranges::find(kDataKeys, key) == std::end(kDataKeys)) return MakeRef<VoidPtrObj>(raw);
  if (!raw) return nullptr;

  if (std::ranges::find(kNameKeys, key) != std::end(kNameKeys))
    return NameValue(font, key, static_cast<const char*>(raw));
  if (const auto count = WordCount(font, key, raw)) return CopyOf<int32_t>(raw, *count);

  if (IsOneOf(key, {defaulttype1encoding, platformtype1encoding, kj_currentencodingvector,
                    kj_type1accencencode})) {
    return Names(raw, kCodeCount, atom::kNotdef);
  }
  if (key == designaxes) {
    const int32_t count = font.GetInt(numdesignaxes).value_or(0);
    return Names(raw, std::clamp<int64_t>(count, 0, kMaxDesignAxes), atom::kEmpty);
  }
  if (IsOneOf(key, {charstringnames, installedmminstancenames, availableCMaps, fullpath})) {
    int64_t count = 0;
    while (static_cast<const char* const*>(raw)[count]) ++count;
    return Names(raw, count + 1, Atom());
  }
  if (IsOneOf(key, {OKZEncodings, OKZComponentDicts})) {
    return CopyOf<const void*>(raw, font.GetInt(NumOKZComponents).value_or(0));
  }

  if (key == PANOSE) return CopyOf<uint8_t>(raw, kPanoseLength);
  if (key == fauxinfo) return CopyOf<uint8_t>(raw, kFauxInfoLength);
  if (key == kj_MMExtrapLimits) return CopyOf<int32_t>(raw, 2 + WordAt(raw, 0) * WordAt(raw, 1));
  if (key == OKZCFMA) return CopyOf<uint8_t>(raw, 4 + WordAt(raw, 0));
  if (key == OKZRLBL) return font.rlblBlock = CopyOf<uint8_t>(raw, 4 + WordAt(raw, 0));
  if (key == winlogfont) {
    return MakeRef<WinLOGFONTObj>(
        font.fontRecord.logFont.emplace(*static_cast<const KJLogFont*>(raw)));
  }
  return MakeRef<IntObj>(WordAt(raw, 0));
}

void ForgetName(KJFontDict& font, Atom key) {
  if (key == key::fontname) font.SetFontName(atom::kEmpty);
  const bool isNative = key.view().ends_with("Native");
  if (Atom* field = NameFieldOf(font, key)) *field = isNative ? Atom() : atom::kEmpty;
}

}  // namespace kerjet
