// The font database: the contexts with their folders, filled at first and kept up to date.
#pragma once

#include <cstdint>
#include <string_view>

#include "atom.h"
#include "folder_monitor.h"
#include "font_context.h"

namespace kerjet {

class KJLocalDirFontContextObj final : public KJBaseFontContextObj {
 public:
  KJLocalDirFontContextObj() : KJBaseFontContextObj(KJContextLocalFolders) {}

  FontFolderMonitor monitor;
};

class KJInternetFontContextObj final : public KJBaseFontContextObj {
 public:
  KJInternetFontContextObj() : KJBaseFontContextObj(KJContextInternet) {}
};

class KJSystemFontContextObj final : public KJBaseFontContextObj {
 public:
  KJSystemFontContextObj() : KJBaseFontContextObj(KJContextSystem) {}

  Atom name;
  bool hasInstalledFonts = false;
  String installedCachePath;
};

// The steps of the engine's start and end.
void CreateSystemFontContext(const KJInitConfig& config);
void DeleteSystemFontContext();  // and the contexts that the host left; their fonts must be gone
void PopulateSystemFontContext(const KJInitConfig& config);

KJFontContext* NewLocalDirFontContext();
KJFontContext* NewInternetFontContext();
void DeleteFontContext(KJFontContext& context) noexcept;  // with its fonts; not the system context

// Scans a folder and watches it. Without `cachePath` the cache file lies in the folder. An internet
// context takes nothing.
void AddFolderToContext(KJFontContext& context, std::string_view folder, const char* cachePath,
                        int32_t depth, uint32_t flags);

// Brings the context and the system context up to date.
void CheckFontSetChanges(KJFontContext& context, int32_t depth, uint32_t flags);
int32_t FontSetSeed(const KJFontContext& context);  // grows with each change that was noticed

}  // namespace kerjet
