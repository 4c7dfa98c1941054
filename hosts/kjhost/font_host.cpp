#include "font_host.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace kjhost {
namespace {

constexpr int32_t kAllSubfolders = 1000;
constexpr KJMemProcs kMemory = {[](size_t size, void*) { return std::malloc(size); },
                                [](void* block, void*) { std::free(block); }, nullptr};

}  // namespace

// Delegates, so that the destructor runs when this throws.
FontHost::FontHost(Arguments folders) : FontHost() {
  for (const std::string& folder : folders) {
    if (folder.empty()) throw Failure("a folder's name is empty");
    if (access((folder + "/.").c_str(), R_OK) != 0) {
      throw Failure("can't read the folder " + folder + ": " + std::strerror(errno));
    }
  }
  // The shared folder holds the CMaps.
  const uint32_t flags = KJFlagSharedFolder | (folders.empty() ? 0 : KJFlagNoInstalledFonts);
  binder_ = ZEVInitialize(nullptr, nullptr, nullptr);
  started_ = binder_ && KJInitialize(binder_, &kMemory, flags, KJScriptRoman);
  context_ = started_ ? KJCreateFontContext() : nullptr;
  if (!context_) throw Failure("the font engine did not start");
  for (const std::string& folder : folders) {
    const char* const list[] = {folder.c_str(), nullptr};
    if (!KJAddFontsAndConfig(context_, kAllSubfolders, 0, list, nullptr)) {
      throw Failure("can't add the fonts of " + folder);
    }
  }
}

FontHost::~FontHost() {
  if (started_) KJTerminate();
  if (binder_) ZEVTerminate();
}

std::vector<KJFontDict*> FontHost::AllFonts() const {
  std::vector<KJFontDict*> fonts;
  for (int32_t i = 0; KJFontGroup* group = KJGetIndexedFontGroup(context_, "familyname", i); ++i) {
    for (int32_t k = 0; KJFontDict* font = KJGetIndexedFont(context_, group, k); ++k) {
      fonts.push_back(font);
    }
  }
  return fonts;
}

KJFontDict* FontHost::FindFont(const std::string& postScriptName) const {
  KJFontDict* font = KJFindFont(context_, postScriptName.c_str(), KJTechnologyAny);
  if (!font) throw Failure(postScriptName + " not found");
  return font;
}

KJFontDict* FontHost::FindFontOrSubstitute(const std::string& postScriptName) const {
  KJFontDict* font = KJFindFont(context_, postScriptName.c_str(), KJTechnologyAny);
  if (font) return font;
  font = KJFindOrFauxFont(context_, postScriptName.c_str(), nullptr, nullptr, nullptr);
  if (!font) throw Failure(postScriptName + " not found, and there is no font to use instead");
  KJFontDict* shadow = KJGetShadowFont(font);
  std::fprintf(stderr, "kjhost: %s not found, using %s\n", postScriptName.c_str(),
               NameOf(shadow ? shadow : font).c_str());
  return font;
}

}  // namespace kjhost
