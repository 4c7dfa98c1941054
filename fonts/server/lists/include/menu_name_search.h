// Finding a font by the name under which a menu shows it, and handing names out to a host.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "engine_status.h"
#include "font_dict.h"

namespace kerjet {

// One record of a font's "kj_menunames".
struct MenuName {
  int32_t platform;  // KJPlatformMacintosh or KJPlatformWindows
  int32_t script;
  int32_t nameId;  // in the font's 'name' table
  std::string_view text;
};

// The texts point into `value`. Damaged data ends the list.
Vector<MenuName> ReadMenuNames(const DictVal& value);

struct MenuQuery {
  std::string_view name;
  KJStyleRequest style{};
  int32_t platform = KJPlatformAny;
  int32_t script = KJScriptAny;
  bool ignoreCase = false;  // of Roman names; it is ignored anyway for KJScriptAny
};

// Among the genuine, listed fonts of the context and the system context; null when none fits.
KJFontDict* FindFontByMenuName(KJFontContext* context, const MenuQuery& query);
// Copies that font's names out. Status::BadFont when there is none.
Status FontNamesFromMenuName(KJFontContext* context, const MenuQuery& query,
                             KJFontNamesRequest& request);

// The PostScript name of the CFF font that has this Windows family name and exactly this style; no
// atom when there is none. Of the query only name, style and script count.
Atom FindNameByMenuRecord(KJFontContext* context, Technology technology, const MenuQuery& query);

// See KJNameBuffer. Status::TooSmall reports the length needed.
Status CopyNameOut(std::string_view name, char* buffer, size_t* length);
Status CopyFontNamesOut(const KJFontDict& font, KJFontNamesRequest& request);

}  // namespace kerjet
