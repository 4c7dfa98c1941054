/*
 * Applies per-component lookup tables to pixels in the page's colour space. The constructor
 * decides once whether the device's colours need converting, and Apply follows that decision.
 */
#include "page_transfer.h"

#include <algorithm>

namespace olm {
namespace {

// Tables apply to colour components, so an indexed space is replaced by its base.
Ref<ColorSpace> SpaceOf(const RasDev& device) {
  const Ref<ColorSpace>& space = device.Image()->GetColorSpace();
  return space->GetFamily() == ColorFamily::Indexed ? space->GetBase() : space;
}

}  // namespace

PageTransfer::PageTransfer(const RasDev& device) {
  const RasDev* page = &device;
  while (page->Parent()) page = page->Parent();
  const Ref<ColorSpace> own = SpaceOf(device), ofPage = SpaceOf(*page);
  components_ = ofPage->NumColorComponents();
  first_ = std::max(ofPage->ProcessIndex(), 0);
  // With equal families both converters stay empty, and Apply works in place.
  if (own->GetFamily() == ofPage->GetFamily()) return;
  toPage_.emplace(own, ofPage, nullptr);
  fromPage_.emplace(ofPage, own, nullptr);
}

void PageTransfer::Apply(const Tables& tables, uint8_t* pixels, int count) {
  uint8_t* colors = pixels;
  const int bytes = count * components_;
  if (toPage_) {
    row_.resize(static_cast<size_t>(bytes));
    colors = row_.data();
    toPage_->ConvertRow(pixels, colors, count, false);
  }
  // With 4 components, c = 1 visits bytes 1, 5, 9; a null table leaves its component unchanged.
  for (int c = 0; c < components_; ++c)
    if (const uint8_t* table = tables[first_ + c])
      for (int i = c; i < bytes; i += components_) colors[i] = table[colors[i]];
  if (fromPage_) fromPage_->ConvertRow(colors, pixels, count, false);
}

}  // namespace olm
