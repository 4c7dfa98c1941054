// The entry of the download library: makes the font object for a request. download_font.h says how
// it is used.
#pragma once

#include <memory>

#include "download_font.h"

namespace kerjet {

// Null for a request without a name, with an unknown kind or the data of another, for a font that
// can't be read, and without memory.
std::unique_ptr<DownloadFont> NewDownloadFont(DownloadClient& client,
                                              const FontRequest& request) noexcept;

}  // namespace kerjet
