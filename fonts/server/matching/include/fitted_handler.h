// The faux handlers that the search for a substitute makes. Each is fitted to one base font, and
// remembers enough to be fitted anew when that font goes.
#pragma once

#include "font_inst.h"

namespace kerjet {

class FittedHandler : public FauxHandler {
 public:
  virtual Ref<FittedHandler> Refit(KJFontDict& newBase) const = 0;
  // Takes over the glyph widths that a host added to the other handler after it was made.
  virtual void TakeAddedWidths(const FittedHandler&) {}
  // Makes a fresh copy of the base font a faux font with this handler.
  virtual void AttachTo(KJFontDict& font);

 protected:
  explicit FittedHandler(KJFontDict& base) : base_(base, nullptr, nullptr) {}

  KJFontDict& Base() const { return base_.Font(); }  // throws StatusError once it is deleted

 private:
  KJFontInst base_;
};

// Leaves the glyphs of a font of any script as they are, or slants them by 10 degrees.
Ref<FittedHandler> MakeSlantFaux(KJFontDict& base, bool italic);

}  // namespace kerjet
