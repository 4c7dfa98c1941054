// The value makers of the keys that only repeat a field of the font.
#include "font_dict.h"

namespace kerjet {
namespace {

using Value = Ref<DictVal>;

// A null result means that the font has no such value. GetDictVal stores nothing then, so the
// maker runs again at the next request.
Value Name(Atom name) { return name ? MakeRef<StringAtomObj>(name) : nullptr; }
Value Int(int32_t number) { return MakeRef<IntObj>(number); }
// The field is unsigned but may hold a negative number: 0xFFF4 comes out as -12. The mark for a
// missing class is compared before this conversion.
Value Class(uint16_t value) {
  return value == FontFields::kNoClass ? nullptr : Int(int16_t(value));
}

Value FullPath(KJFontDict& font) {
  const FontRecord& record = font.fontRecord;
  if (record.outlinePath.empty()) return nullptr;
  Vector<Atom> paths = {record.outlinePath};
  // A font with its outlines and metrics in one file lists the path once.
  if (record.metricsPath && record.metricsPath != record.outlinePath) {
    paths.push_back(record.metricsPath);
  }
  // A default atom ends the list, since the array gives its reader no separate count: one file
  // makes two items.
  paths.emplace_back();
  return MakeRef<AtomArrayObj>(std::move(paths));
}

Value DesignAxes(KJFontDict& font) {
  if (!font.axisCount) return nullptr;
  // The array of atoms has a fixed size, so it is cut to the axes that the font really has.
  return MakeRef<AtomArrayObj>(std::span<const Atom>(font.axisAtoms).first(font.axisCount));
}

Value InstalledInstances(KJFontDict& font) {
  if (font.installedInstances.empty()) return nullptr;
  // The list starts with the count of the coordinates that follow, not of the instances, and as a
  // plain integer rather than a 16.16 number: 3 instances of 2 axes give 6.
  Vector<Fixed> values = {Fixed(font.installedInstances.size() * font.axisCount)};
  for (const auto& [design, name] : font.installedInstances) {
    // A design vector has room for more axes than the font may use, so the rest of it is left out.
    // Otherwise the leading count would be wrong.
    values.insert(values.end(), design.begin(), design.begin() + font.axisCount);
  }
  return MakeRef<FixedArrayObj>(std::move(values));
}

Value InstalledInstanceNames(KJFontDict& font) {
  if (font.installedInstances.empty()) return nullptr;
  Vector<Atom> names;
  // The names follow the order of InstalledInstances, so the name at index i belongs to the i-th
  // group of coordinates.
  for (const auto& [design, name] : font.installedInstances) names.push_back(name);
  names.emplace_back();
  return MakeRef<AtomArrayObj>(std::move(names));
}

Value LogFont(KJFontDict& font) {
  const auto& logFont = font.fontRecord.logFont;
  return logFont ? MakeRef<WinLOGFONTObj>(*logFont) : nullptr;
}

// Counts the names, not the fonts, because SetComponentNames empties the list of fonts. The count
// is thus right even before the fonts are filled in.
Value ComponentCount(KJFontDict& font) {
  return font.technology() == Technology::Rearranged ? Int(font.componentNames.size()) : nullptr;
}

// Items can be null: deleting a component puts null in its place, which keeps the other components
// at their indexes.
Value ComponentFonts(KJFontDict& font) {
  const auto& fonts = font.componentFonts;
  if (fonts.empty()) return nullptr;
  return MakeRef<PtrArrayObj>(Vector<const void*>(fonts.begin(), fonts.end()));
}

Value ComponentEncodings(KJFontDict& font) {
  Vector<const void*> encodings;
  // These are bare pointers. The encodings stay owned by compositeParts.
  for (const CompositePart& part : font.compositeParts) encodings.push_back(part.encoding.get());
  return encodings.empty() ? nullptr : MakeRef<PtrArrayObj>(std::move(encodings));
}

Value ComponentMatrices(KJFontDict& font) {
  Vector<Fixed> values;
  for (const CompositePart& part : font.compositeParts) {
    const FixedMatrix2x3& m = part.matrix;
    // Six numbers for each part and no leading count, unlike the installed instances: two parts
    // give 12 numbers.
    values.insert(values.end(), {m.a, m.b, m.c, m.d, m.tx, m.ty});
  }
  return values.empty() ? nullptr : MakeRef<FixedArrayObj>(std::move(values));
}

Value SyntheticStyle(KJFontDict& font) {
  // Bold counts 2 and italic 1, so both together give 3 and a plain font gives 0, not null.
  return Int(2 * font.Has(kFontSyntheticBold) + font.Has(kFontSyntheticItalic));
}

using Font = KJFontDict&;
// Flags and counts yield a value even when they are 0: a font without axes has numdesignaxes 0,
// while its designaxes is null.
constexpr std::pair<Atom, ValueMaker> kMakers[] = {
    {key::fontname, [](Font font) { return Name(font.FontName()); }},
    {key::fullname, [](Font font) { return Name(font.fullName); }},
    {key::familyname, [](Font font) { return Name(font.familyName); }},
    {key::stylename, [](Font font) { return Name(font.styleName); }},
    {key::fullnameNative, [](Font font) { return Name(font.fullNameNative); }},
    {key::familynameNative, [](Font font) { return Name(font.familyNameNative); }},
    {key::stylenameNative, [](Font font) { return Name(font.styleNameNative); }},
    {key::technology, [](Font font) { return Int(int32_t(font.technology())); }},
    {key::writingscript, [](Font font) { return Int(font.script); }},
    {key::weightclass, [](Font font) { return Class(font.weight); }},
    {key::widthclass, [](Font font) { return Class(font.width); }},
    {key::angleclass, [](Font font) { return Class(font.italic); }},
    {key::fontiscff, [](Font font) { return Int(font.fontRecord.isCFF); }},
    {key::usesstandardencoding, [](Font font) { return Int(font.Has(kFontStandardEncoding)); }},
    {key::numdesignaxes, [](Font font) { return Int(font.axisCount); }},
    {key::OKZRLBL, [](Font font) { return font.rlblBlock; }},
    {key::syntheticstyle, SyntheticStyle},
    {key::fullpath, FullPath},
    {key::designaxes, DesignAxes},
    {key::installedmminstances, InstalledInstances},
    {key::installedmminstancenames, InstalledInstanceNames},
    {key::winlogfont, LogFont},
    {key::NumOKZComponents, ComponentCount},
    {key::OKZComponentDicts, ComponentFonts},
    {key::OKZEncodings, ComponentEncodings},
    {key::OKZMatrices, ComponentMatrices},
};

}  // namespace

// Until this has run, GetDictVal finds no maker for these keys and returns null for what isn't
// stored. Running it again puts the same makers in place.
void SetFieldValueMakers() {
  for (auto [key, maker] : kMakers) SetValueMaker(key, maker);
}

}  // namespace kerjet
