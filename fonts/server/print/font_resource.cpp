#include "font_resource.h"

namespace kerjet {

FontResource& FontResource::Of(KJFontDict& font, const PrintDevice& device) {
  if (KJPSResource* found = device.Call<&Controller::FindPSResource>(&font)) {
    auto& record = *static_cast<FontResource*>(found);
    // Another font may have taken the address, or the same handle another name.
    if (record.fontSerial_ != font.serial || record.fontName_ != font.FontName()) {
      record.trees_.clear();
      record.fontSerial_ = font.serial;
      record.fontName_ = font.FontName();
    }
    return record;
  }
  auto record = std::make_unique<FontResource>(font);
  if (!device.Call<&Controller::RegisterPSResource>(record.get()))
    throw StatusError(Status::Refused);
  return *record.release();
}

FontResource::FontResource(KJFontDict& font)
    : KJPSResource{}, font_(&font), fontSerial_(font.serial), fontName_(font.FontName()) {
  key = &font;
  Purge = [](KJPSResource* record, ZEVContainer* controller, int32_t kind) {
    static_cast<FontResource*>(record)->PurgeTrees(kind, controller);
  };
  Free = [](KJPSResource* record) { delete static_cast<FontResource*>(record); };
}

FontGlyphTree& FontResource::TreeNamed(const PrinterFontName& name, const PrintDevice& device) {
  for (const auto& tree : trees_) {
    if (tree->Name().IsSameFont(name)) return *tree;
  }
  return *trees_.emplace_back(std::make_unique<FontGlyphTree>(*font_, name, *this, device));
}

void FontResource::PurgeTrees(int32_t kind, ZEVContainer* controller) noexcept {
  for (const auto& tree : trees_) tree->Purge(kind, controller);
  vmInUse = vmBaseline;
}

}  // namespace kerjet
