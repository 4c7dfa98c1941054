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
  // The chunks that decide how the pixels look: the colour profile and related chunks (iCCP, sRGB,
  // gAMA, cHRM, cICP) and the pixels' shape (pHYs). Another picture needs the same ones to look the
  // same.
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

// Reads everything but the pixels.
Picture ReadPngHeader(const std::string& path);

// Leaves no half-written plain file behind when it throws std::runtime_error. A device, pipe or
// symbolic link is written in place.
void WritePng(const std::string& path, const Picture& picture);

// The same picture with 8 or 16 bits per component.
Picture WithDepth(Picture picture, int depth);

// A grey picture as a colour picture; any other as it is.
Picture InColor(Picture picture);

// Whether every pixel is opaque.
bool IsOpaque(const Picture& picture);

// One component of each pixel, in grey.
Picture Component(const Picture& picture, size_t component);

// A picture as a grey matte: its alpha if that varies, else its red component, which in grey
// pictures is the brightness.
Picture AsMatte(const Picture& picture);
