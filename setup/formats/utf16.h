// Between UTF-8 and the UTF-16 of resources. A broken sequence becomes U+FFFD.
#pragma once

#include <string>
#include <string_view>

namespace dorwin {

std::string Utf8Of(std::u16string_view text);
std::u16string Utf16Of(std::string_view text);

}  // namespace dorwin
