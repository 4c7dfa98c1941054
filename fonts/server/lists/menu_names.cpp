#include "menu_names.h"

#include <algorithm>

#include "font_names_database.h"
#include "postscript_names.h"
#include "rux_driver.h"

namespace kerjet {
namespace {

// The database has Roman names only.
const FontNamesDatabase* DatabaseForScript(int32_t script) {
  return script == KJScriptRoman || script == KJScriptAny ? LoadFontNames() : nullptr;
}

Status CopyOut(std::string_view name, KJNameBuffer& out) {
  return CopyNameOut(name, out.buffer, &out.length);
}

// BadFont also when more than the PostScript name is wanted of a font that the engine doesn't have.
Status GetNamesFromTypeManager(KJFontContext* context, const MenuQuery& query,
                               KJFontNamesRequest& request) {
  char buffer[256];
  size_t length = sizeof buffer;
  const Status status = GetDriverPSName(query.name, query.style, buffer, length);
  if (status != Status::Ok) return status;
  const std::string_view name(buffer, length);
  if (!request.familyName.buffer && !request.styleName.buffer && !request.familyNameNative.buffer &&
      !request.styleNameNative.buffer) {
    return CopyOut(name, request.postScriptName);
  }

  const KJFontDict* font = FindFontByPSName(context, name).font;
  if (font && !font->IsGenuine()) {
    font = FindFontByName(context, font->FontName(), {.script = query.script, .genuineOnly = true});
  }
  return font ? CopyFontNamesOut(*font, request) : Status::BadFont;
}

Status GetPSNameOfMenuName(const FontNamesDatabase& database, const MenuQuery& query,
                           KJFontNamesRequest& request) {
  const MenuNameEntry* menu = database.FindMenuName(query.name, query.platform, query.ignoreCase);
  const std::string_view name = menu ? menu->LinkedName(query.style) : "";
  if (name.empty()) return Status::BadFont;
  CopyOut("", request.familyNameNative);
  CopyOut("", request.styleNameNative);
  const Status ofName = CopyOut(name, request.postScriptName);
  if (!request.familyName.buffer && !request.styleName.buffer) return ofName;

  const MenuNameEntry* font = database.FindPSName(name);
  if (!font) return ofName == Status::Ok ? Status::BadFont : ofName;
  return std::max({ofName, CopyOut(font->family, request.familyName),
                   CopyOut(font->subfamily, request.styleName)});
}

Status GetMenuNameOfPSName(const FontNamesDatabase& database, std::string_view name,
                           int32_t platform, char* buffer, size_t& length) {
  const MenuNameEntry* font = database.FindPSName(name);
  if (!font) return Status::BadFont;
  const std::string_view menu =
      platform == KJPlatformWindows ? font->windowsName : std::string_view(font->macintoshName);
  return menu.empty() ? Status::BadFont : CopyNameOut(menu, buffer, &length);
}

}  // namespace

Status GetFontNamesFromMenuName(KJFontContext* context, const MenuQuery& query,
                                KJFontNamesRequest& request) {
  Status status = GetNamesFromTypeManager(context, query, request);
  if (status == Status::BadFont) status = FontNamesFromMenuName(context, query, request);
  if (status != Status::BadFont) return status;
  const FontNamesDatabase* database = DatabaseForScript(query.script);
  return database ? GetPSNameOfMenuName(*database, query, request) : Status::BadFont;
}

Status GetMenuName(KJFontDict& font, int32_t platform, int32_t script, char* buffer,
                   size_t& length) {
  if ((platform == KJPlatformWindows || platform == KJPlatformAny) && script == font.script) {
    const String face = GetFaceName(font.fontRecord);
    if (!face.empty()) return CopyNameOut(face, buffer, &length);
  }
  const Ref<DictVal> value = font.GetDictVal(key::kj_menunames);
  if (!value) return Status::BadFont;
  for (const MenuName& menu : ReadMenuNames(*value)) {
    if ((platform != KJPlatformAny && platform != menu.platform) ||
        (script != KJScriptAny && script != menu.script)) {
      continue;
    }
    if (menu.text.size() > length) return Status::TooSmall;
    length = menu.text.copy(buffer, length);
    return Status::Ok;
  }
  const FontNamesDatabase* database = DatabaseForScript(script);
  return database ? GetMenuNameOfPSName(*database, font.FontName().view(), platform, buffer, length)
                  : Status::BadFont;
}

}  // namespace kerjet
