// The record that a print-device controller keeps for a font: a PrinterFont for each name under
// which the printer shows it.
#pragma once

#include <memory>

#include "printer_font.h"

namespace kerjet {

// The controller owns the record. Its operations throw.
class FontResource final : public KJPSResource, public Allocated {
 public:
  // The font's record on the device; a new one is registered.
  static FontResource& Of(KJFontDict& font, const PrintDevice& device);

  explicit FontResource(KJFontDict& font);

  // The PrinterFont of that name. A new one asks the controller whether the printer has the font.
  PrinterFont& Named(const PrinterFontName& name, const PrintDevice& device);

 private:
  void PurgeAll(int32_t kind, ZEVContainer* controller) noexcept;

  KJFontDict* const font_;  // may be gone when the record is purged or freed
  uint64_t fontSerial_;
  Atom fontName_;
  Vector<std::unique_ptr<PrinterFont>> named_;
};

}  // namespace kerjet
