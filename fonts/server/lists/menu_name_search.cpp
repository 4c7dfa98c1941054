/*
 * Finds listed fonts by the names that menus show and copies their names into a host's buffers.
 * The searches share `BestListedFont`, which walks all fonts and takes a predicate for what has to
 * match; they differ in that predicate. Most of the names compared come from a font's
 * "kj_menunames" value, which `ReadMenuNames` parses anew for each font that gets that far.
 */
#include "menu_name_search.h"

#include <algorithm>

#include "byte_view.h"
#include "face_style.h"
#include "font_list.h"
#include "ignoring_case.h"

namespace kerjet {
namespace {

constexpr int32_t kFamilyNameId = 1, kPreferredFamilyNameId = 16;

// Bold counts 2 and italic 1, so bold italic is 3. `FindNameByMenuRecord` compares this with a
// font's `stylebits` entry, so the numbering can't change here alone.
int32_t StyleBits(bool bold, bool italic) { return 2 * bold + italic; }
int32_t StyleBits(const KJStyleRequest& style) { return StyleBits(style.bold, style.italic); }
int32_t StyleBits(const KJFontDict& font) { return StyleBits(font.IsBold(), font.IsItalic()); }

bool HasScript(const MenuQuery& query, int32_t script) {
  return query.script == KJScriptAny || query.script == script;
}

// Whether the maker calls the face his regular or bold one, whatever its weight. The word for the
// slant may follow.
bool IsCalledSo(const KJFontDict& font, const KJStyleRequest& style) {
  std::string_view name = font.styleName.view();
  // Only the first word counts: "Bold Italic" is called "Bold", but "Semi Bold" is not.
  name = name.substr(0, name.find(' '));
  return name == (style.bold ? "Bold" : "Regular") ||
         (!style.bold && style.italic && (name == "Italic" || name == "Oblique"));
}

// Of the fonts that match, the one called "Regular" or "Bold", as the style asks; else the one
// whose style is the nearest. Of equals the first.
template <typename Predicate>
KJFontDict* BestListedFont(KJFontContext* context, const KJStyleRequest& style, Predicate matches) {
  const FaceStyle wanted = StyleOfRequest(style);
  KJFontDict* best = nullptr;
  std::pair<bool, int32_t> least;
  for (KJFontDict& font : AllFonts()) {
    if (!IsVisibleIn(font.context, context) || font.Has(kFontUnlisted)) continue;
    // Pairs compare by their first part first, and false is less than true. A light face called
    // "Regular" thus beats one called "Book" that has exactly the wanted weight.
    const std::pair distance(!IsCalledSo(font, style), StyleDistance(wanted, StyleOf(font)));
    // `least` starts as the smallest possible pair, so it means nothing until there is a `best`.
    // With `>=` the first of equals stays. The predicate comes last because it may parse menu
    // names, and so runs only for a font that would win.
    if ((best && distance >= least) || !font.IsUsable() || !font.IsGenuine() || !matches(font))
      continue;
    best = &font;
    least = distance;
  }
  return best;
}

template <typename Predicate>
bool HasMenuName(KJFontDict& font, Predicate matches) {
  // Held in a variable because the texts of the menu names point into the value while they are
  // compared.
  const Ref<DictVal> value = font.GetDictVal(key::kj_menunames);
  return value && std::ranges::any_of(ReadMenuNames(*value), matches);
}

bool IsTheNameAsked(const MenuName& menu, const MenuQuery& query) {
  if ((query.platform != KJPlatformAny && query.platform != menu.platform) ||
      !HasScript(query, menu.script) ||
      (menu.platform == KJPlatformWindows && menu.nameId == kPreferredFamilyNameId)) {
    return false;
  }
  // Case is ignored only for names in the Roman script, even when the query asks for it.
  const bool ignoreCase =
      menu.script == KJScriptRoman && (query.ignoreCase || query.script == KJScriptAny);
  return ignoreCase ? platform::EqualIgnoringCase(menu.text, query.name) : menu.text == query.name;
}

}  // namespace

// The value is a count, then for each name four words (platform, script, name id, length) and its
// bytes, without padding.
Vector<MenuName> ReadMenuNames(const DictVal& value) {
  constexpr size_t kHeadSize = 16;
  const platform::BasicByteView<std::endian::native> data(value.As<uint8_t>());
  Vector<MenuName> names;
  size_t at = sizeof(int32_t);
  // The first test also covers the count: a value too short for one head ends the loop before
  // `U32(0)` is read.
  while (data.Has(at, kHeadSize) && names.size() < data.U32(0)) {
    const size_t length = data.U32(at + 12);
    if (!data.Has(at + kHeadSize, length)) break;
    names.push_back({data.I32(at), data.I32(at + 4), data.I32(at + 8),
                     data.Slice(at + kHeadSize, length).Text()});
    // The first head is at 4; with a name of 5 bytes its text is at 20 and the next head at 25, so
    // heads may lie at odd offsets.
    at += kHeadSize + length;
  }
  return names;
}

KJFontDict* FindFontByMenuName(KJFontContext* context, const MenuQuery& query) {
  const int32_t style = StyleBits(query.style);
  if (query.name.empty()) return nullptr;
  // The face name in the font's record goes first, and must match together with script and style.
  // The menu names are searched only when this finds nothing.
  if (query.platform == KJPlatformWindows || query.platform == KJPlatformAny) {
    KJFontDict* found = BestListedFont(context, query.style, [&](KJFontDict& font) {
      return font.script == query.script && StyleBits(font) == style &&
             GetFaceName(font.fontRecord) == query.name;
    });
    if (found) return found;
  }
  return BestListedFont(context, query.style, [&](KJFontDict& font) {
    // A plain request also lets a font of another style through, but then only by a Macintosh
    // name: "Sample Bold" may be asked for without setting bold. A request for bold or italic
    // needs a font of exactly that style.
    const bool hasStyle = StyleBits(font) == style;
    // A Macintosh menu name tells the style itself.
    return (hasStyle || style == 0) && HasMenuName(font, [&](const MenuName& menu) {
             return (hasStyle || menu.platform == KJPlatformMacintosh) &&
                    IsTheNameAsked(menu, query);
           });
  });
}

Status FontNamesFromMenuName(KJFontContext* context, const MenuQuery& query,
                             KJFontNamesRequest& request) {
  const KJFontDict* font = FindFontByMenuName(context, query);
  return font ? CopyFontNamesOut(*font, request) : Status::BadFont;
}

Atom FindNameByMenuRecord(KJFontContext* context, Technology technology, const MenuQuery& query) {
  const auto isTheFamily = [&](const MenuName& menu) {
    return menu.platform == KJPlatformWindows && menu.nameId == kFamilyNameId &&
           HasScript(query, menu.script) && menu.text == query.name;
  };
  const KJFontDict* found = BestListedFont(context, query.style, [&](KJFontDict& font) {
    // The style is compared with the `stylebits` entry, not with `IsBold` and `IsItalic` as in
    // `FindFontByMenuName`. The name must match in case too.
    return (technology == Technology::Any || technology == font.technology()) &&
           HasScript(query, font.script) && font.fontRecord.isCFF &&
           HasMenuName(font, isTheFamily) && font.GetInt(key::stylebits) == StyleBits(query.style);
  });
  return found ? found->FontName() : Atom();
}

Status CopyNameOut(std::string_view name, char* buffer, size_t* length) {
  if (!buffer) return Status::Ok;
  // Stores the needed length in any case and compares it with the one passed in. A name of just
  // that length fits, and its final null goes behind it: for "Sample" the length must be at least
  // 6 and the buffer have 7 bytes. When the name is too long, the buffer stays untouched.
  if (std::exchange(*length, name.size()) < name.size()) return Status::TooSmall;
  buffer[name.copy(buffer, name.size())] = '\0';
  return Status::Ok;
}

Status CopyFontNamesOut(const KJFontDict& font, KJFontNamesRequest& request) {
  const std::pair<Atom, KJNameBuffer*> names[] = {
      {font.FontName(), &request.postScriptName},
      {font.familyName, &request.familyName},
      {font.styleName, &request.styleName},
      {font.familyNameNative, &request.familyNameNative},
      {font.styleNameNative, &request.styleNameNative}};
  Status status = Status::Ok;
  // Goes on after a name that doesn't fit, so that one call tells the host all the lengths it
  // needs. Names without a buffer are skipped and their lengths left alone.
  for (auto [name, out] : names) {
    if (CopyNameOut(name.view(), out->buffer, &out->length) != Status::Ok)
      status = Status::TooSmall;
  }
  return status;
}

}  // namespace kerjet
