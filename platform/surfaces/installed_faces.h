// The installed fonts: which face serves a logical font, and the FreeType library that opens it.
#pragma once

#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H

#include <memory>

#include "surfaces.h"

namespace surfaces {

using Face = std::unique_ptr<FT_FaceRec, decltype(&FT_Done_Face)>;

class InstalledFaces {
 public:
  // One object is shared by all fonts, and goes with the last of them.
  static std::shared_ptr<InstalledFaces> Get();

  InstalledFaces();  // throws std::bad_alloc
  FT_Library Library() const { return library_.get(); }

  // The face at the font's size, or with its most suitable strike selected. Null when the family
  // isn't installed or the file can't be read. The face must go before this object does.
  Face Open(const SurfaceLogFont& font);

 private:
  Face OpenListed(const SurfaceLogFont& font) const;

  std::unique_ptr<FT_LibraryRec_, decltype(&FT_Done_FreeType)> library_{nullptr, FT_Done_FreeType};
  std::unique_ptr<FcConfig, decltype(&FcConfigDestroy)> config_{nullptr, FcConfigDestroy};
};

}  // namespace surfaces
