/*
 * Draws text into an RGB bitmap in memory through the graphics manager and copies the pixels out
 * as a picture. The constructor makes a color space, an image in that space and a port on that
 * image, in this order. Each object passes through Keep, which holds a reference until the
 * destructor gives them back, newest first.
 */
#include "raster_page.h"

#include <stdexcept>

// Delegates, so that the destructor runs when this throws.
RasterPage::RasterPage(ZEVGetProcAddress* find, int width, int height) : RasterPage() {
  _t_OLMNewColorSpaceInterface newSpace;
  _t_OLMNewImageInterface newImage;
  _t_OLMNewRasterPortInterface newPort;
  if (!FetchZEVContainerInterface(find, &containers_) || !FetchOLMImageInterface(find, &images_) ||
      !FetchOLMNewPaintInterface(find, &newPaint_) || !FetchOLMPortInterface(find, &ports_) ||
      !FetchOLMNewColorSpaceInterface(find, &newSpace) ||
      !FetchOLMNewImageInterface(find, &newImage) ||
      !FetchOLMNewRasterPortInterface(find, &newPort)) {
    throw std::runtime_error("the graphics manager is not running");
  }
  space_ = Keep(newSpace.NewBaseColorSpace(OLMFamilyRGB, 0, 0));
  const OLMIntRect bounds = {0, 0, width, height};
  // Three bytes a pixel and no padding: a width of 100 gives rows of 300 bytes.
  image_ = Keep(
      newImage.NewAlloc(space_, &bounds, 24, 3 * width, 0, nullptr, nullptr, nullptr, nullptr));
  images_.InitBuffer(image_, 255);
  ZEVError* error = nullptr;
  port_ = Keep(newPort.NewImagePort(image_, &error));
  ports_.PortOptions(port_, OLMOptionsAdd, OLMOptionAntiAliasText | OLMOptionAntiAliasPaths);
  SetColor(0);
}

RasterPage::~RasterPage() {
  for (; !kept_.empty(); kept_.pop_back()) containers_.Release(kept_.back());
}

ZEVContainer* RasterPage::Keep(ZEVContainer* object) {
  if (!object) throw std::runtime_error("the graphics manager can't make the page");
  kept_.push_back(object);
  containers_.AddRef(object);
  return object;
}

void RasterPage::SetColor(uint32_t rgb) {
  // 0xFF8000 becomes 1, 128 / 255 = 0.502 and 0. Red isn't masked, so `rgb` must fit in 24 bits.
  const float values[] = {(rgb >> 16) / 255.0f, (rgb >> 8 & 255) / 255.0f, (rgb & 255) / 255.0f};
  // The server of each color is kept until the page goes, so kept_ grows with every call.
  ports_.SetColorServer(port_, Keep(newPaint_.NewConstantServer(space_, values)), nullptr, 0);
}

void RasterPage::Show(const OLMTextRun& run, uint32_t mode) {
  if (ports_.Show(port_, &run, mode, nullptr))
    throw std::runtime_error("the graphics manager can't show the text");
}

uint8_t* RasterPage::Row(int y) const {
  return static_cast<uint8_t*>(images_.PeekBaseAddr(image_)) +
         size_t(y) * images_.GetByteWidth(image_);
}

Picture RasterPage::ToPicture() const {
  const OLMIntRect& bounds = *images_.GetBounds(image_);
  // The bounds start at 0, so x1 and y1 are the width and height, and Row(y1) is the end of the
  // last row.
  return {bounds.x1, bounds.y1, 3, 8, {Row(0), Row(bounds.y1)}};
}
