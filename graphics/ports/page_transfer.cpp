#include "page_transfer.h"

namespace olm {
namespace {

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
  for (int c = 0; c < components_; ++c)
    for (int i = c; tables[c] && i < bytes; i += components_) colors[i] = tables[c][colors[i]];
  if (fromPage_) fromPage_->ConvertRow(colors, pixels, count, false);
}

}  // namespace olm
