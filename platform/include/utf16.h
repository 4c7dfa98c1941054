// Between UTF-8 and UTF-16. A broken sequence becomes U+FFFD.
#pragma once

#include <string>
#include <string_view>

namespace platform {
inline namespace quennel {

std::string Utf8Of(std::u16string_view text);
std::u16string Utf16Of(std::string_view text);

}  // namespace quennel
}  // namespace platform
