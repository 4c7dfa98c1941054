// The font in which a text is set.
#pragma once

#include <string>

#include "font_host.h"

namespace kjhost {

// The installed font of that name, or else one that has the letters of the text (UTF-8), with a line on
// stderr. Another line names the characters that it lacks. Never null: throws Failure.
KJFontDict* FindFontForText(const FontHost& host, const std::string& name, const std::string& text);

}  // namespace kjhost
