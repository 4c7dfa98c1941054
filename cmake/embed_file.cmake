# Writes the header OUTPUT, which holds the bytes of the file INPUT as `embedded::NAME`.
file(READ ${INPUT} digits HEX)
string(REPEAT "." 64 line)
string(REGEX REPLACE "(${line})" "\\1\"\n    \"" digits "${digits}")
string(REGEX REPLACE "([0-9a-f][0-9a-f])" "\\\\x\\1" literal "${digits}")
file(SIZE ${INPUT} size)
file(WRITE ${OUTPUT} "#pragma once
#include <string_view>
namespace embedded {
inline constexpr std::string_view ${NAME}{
    \"${literal}\", ${size}};
}
")
