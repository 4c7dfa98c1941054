// PNG files as plain pixels.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// A chunk of a PNG file as it is stored.
struct PngChunk {
  std::string name;
  std::vector<uint8_t> data;
};

struct Picture {
  int width = 0;
  int height = 0;
  int channels = 0;             // 1 grey, 3 colour, 4 colour and alpha
  int depth = 0;                // bits per component: 8 or 16
  std::vector<uint8_t> pixels;  // rows from the top, without gaps; 16 bits in the machine's order
  // The colour profile and its kin (iCCP, sRGB, gAMA, cHRM, cICP) and the pixels' shape (pHYs): what
  // another picture must have too to look the same beside this one.
  std::vector<PngChunk> appearance = {};

  size_t RowBytes() const { return size_t(width) * channels * (depth / 8); }

  // The component at an index that counts all components before it.
  int At(size_t component) const {
    return depth == 8 ? pixels[component]
                      : reinterpret_cast<const uint16_t*>(pixels.data())[component];
  }
};

// All kinds of PNG come out as one of the kinds above. Throws std::runtime_error, whose text names
// the file and says what is wrong with it.
Picture ReadPng(const std::string& path);

// The same without the pixels.
Picture ReadPngHeader(const std::string& path);

// Leaves no half-written plain file behind when it throws std::runtime_error. A device, pipe or
// symbolic link is written in place.
void WritePng(const std::string& path, const Picture& picture);

// The same picture with 8 or 16 bits per component.
Picture WithDepth(Picture picture, int depth);

// A grey picture as a colour picture; any other as it is.
Picture InColor(Picture picture);

// Whether every pixel is.
bool IsOpaque(const Picture& picture);

// One component of each pixel, in grey.
Picture Component(const Picture& picture, size_t component);

// What a picture says as a matte, in grey: its alpha when that is not the same everywhere, else its
// red, which in grey pictures is their brightness.
Picture AsMatte(const Picture& picture);
