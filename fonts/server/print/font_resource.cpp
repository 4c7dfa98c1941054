/*
 * Finds or creates the record that a controller keeps for a font, and in it one PrinterFont for
 * each name, made at the first request and reused later. The controller reaches the record through
 * the Purge and Free callbacks, which cast back to FontResource.
 */
#include "font_resource.h"

namespace kerjet {

FontResource& FontResource::Of(KJFontDict& font, const PrintDevice& device) {
  if (KJPSResource* found = device.Call<&Controller::FindPSResource>(&font)) {
    auto& record = *static_cast<FontResource*>(found);
    // Another font may have taken the address, or the same handle another name.
    if (record.fontSerial_ != font.serial || record.fontName_ != font.FontName()) {
      // These PrinterFonts describe what was sent for the former font, so none may serve the new
      // one.
      record.named_.clear();
      record.fontSerial_ = font.serial;
      record.fontName_ = font.FontName();
    }
    return record;
  }
  auto record = std::make_unique<FontResource>(font);
  if (!device.Call<&Controller::RegisterPSResource>(record.get()))
    throw StatusError(Status::Refused);
  // Ownership passes only after registration succeeds; a refused record is deleted as the
  // exception leaves.
  return *record.release();
}

FontResource::FontResource(KJFontDict& font)
    : KJPSResource{}, font_(&font), fontSerial_(font.serial), fontName_(font.FontName()) {
  key = &font;
  Purge = [](KJPSResource* record, ZEVContainer* controller, int32_t kind) {
    static_cast<FontResource*>(record)->PurgeAll(kind, controller);
  };
  Free = [](KJPSResource* record) { delete static_cast<FontResource*>(record); };
}

PrinterFont& FontResource::Named(const PrinterFontName& name, const PrintDevice& device) {
  for (const auto& known : named_) {
    if (known->Name().IsSameFont(name)) return *known;
  }
  return *named_.emplace_back(std::make_unique<PrinterFont>(*font_, name, *this, device));
}

void FontResource::PurgeAll(int32_t kind, ZEVContainer* controller) noexcept {
  for (const auto& known : named_) known->Purge(kind, controller);
  // Takes back what PrinterFont::Reserve has added.
  vmInUse = vmBaseline;
}

}  // namespace kerjet
