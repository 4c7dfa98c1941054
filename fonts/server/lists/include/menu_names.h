// Translates between the names that menus show and PostScript names, by all sources that have such
// names. Status::BadFont: none has this one.
#pragma once

#include "menu_name_search.h"

namespace kerjet {

// Asks the type manager, then the listed fonts, then the font-names database.
Status GetFontNamesFromMenuName(KJFontContext* context, const MenuQuery& query,
                                KJFontNamesRequest& request);

// Asks the font, then the database. See KJGetMenuName.
Status GetMenuName(KJFontDict& font, int32_t platform, int32_t script, char* buffer,
                   size_t& length);

}  // namespace kerjet
