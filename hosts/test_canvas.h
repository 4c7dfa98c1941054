// The graphics manager's fixture with short words for drawing, and for reading what was drawn.
#pragma once

#include <string>
#include <vector>

#include "test_graphics_manager.h"

using Bytes = std::vector<uint8_t>;
using Row = std::vector<int>;

// How an image stores its pixels; rows have no padding.
struct Storage {
  int bits = 8;
  uint32_t encoding = 0;
  std::vector<float> decode = {};
  Bytes keyLow = {}, keyHigh = {};
  std::vector<float> matte = {};
};

class Canvas : public GraphicsManager {
 protected:
  Canvas() { Start(); }

  ZEVContainer* Space(int32_t family, bool alpha = false) {
    return Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(family, alpha, 0));
  }
  ZEVContainer* NewImage(ZEVContainer* space, int width, int height, const Bytes& pixels,
                         const Storage& how = {}) {
    const OLMIntRect bounds = {0, 0, width, height};
    const auto given = [](const auto& values) { return values.empty() ? nullptr : values.data(); };
    const ImageChromaKey key = {given(how.keyLow), given(how.keyHigh)};
    return Keep(OLMNewImageInterface.NewImage(space, &bounds, how.bits, NewBuffer(pixels),
                                              static_cast<uint32_t>(width * how.bits + 7) / 8,
                                              how.encoding, given(how.decode), &key, nullptr,
                                              given(how.matte)));
  }

  // Makes `page`, every byte of it `blank`, and `port`, which draws on it.
  void NewPage(int32_t family, int width, int height, uint8_t blank = 255, bool alpha = false,
               uint32_t encoding = 0) {
    ZEVContainer* space = Space(family, alpha);
    const int bytes = OLMColorSpaceInterface.NumComponents(space);
    page = NewImage(space, width, height, Bytes(static_cast<size_t>(width * height * bytes), blank),
                    {.bits = 8 * bytes, .encoding = encoding});
    port = NewPort(page);
  }
  Row RowOf(int y) {
    const size_t bytes = OLMImageInterface.GetByteWidth(page);
    const auto* row = static_cast<const uint8_t*>(OLMImageInterface.PeekBaseAddr(page)) + y * bytes;
    return Row(row, row + bytes);
  }
  // A row of a gray page: '#' for black, '.' for white, '+' for what lies between.
  std::string Picture(int y) {
    std::string picture;
    for (const int gray : RowOf(y)) picture += gray == 0 ? '#' : gray == 255 ? '.' : '+';
    return picture;
  }

  // One value is a gray, three are RGB, four CMYK.
  void SetColor(const std::vector<float>& color) {
    const int32_t family = color.size() == 1   ? OLMFamilyGray
                           : color.size() == 3 ? OLMFamilyRGB
                                               : OLMFamilyCMYK;
    draw.SetColorServer(port, OLMNewPaintInterface.NewConstantServer(Space(family), color.data()),
                        nullptr, 0);
  }
  void FillRect(float x0, float y0, float x1, float y1) {
    draw.Rect(port, x0, y0, x1, y1);
    Succeeds(draw.Fill(port));
  }

  // The text of an error, which is released; empty for none.
  std::string Failure(ZEVError* error) {
    const std::string text = TextOf(error);
    if (error) errors.Release(error);
    return text;
  }
  void Succeeds(ZEVError* error) { EXPECT_EQ(Failure(error), ""); }

  const _t_OLMPortInterface& draw = OLMPortInterface;
  ZEVContainer *page = nullptr, *port = nullptr;
};
