// A transform of the colour engine, applied to interleaved or planar pixels.
#pragma once

#include <span>

#include "engine_client.h"

namespace olm {

// The components of a rectangle of pixels, a byte each.
class ChannelList {
 public:
  ChannelList() { buffer_.channelCount = 0; }
  // Components side by side.
  ChannelList(const uint8_t* first, int components, ColorFamily family, size_t pixelBytes,
              size_t rowBytes = 0);

  // OLMInternalException beyond the 64th. A stride of 0 repeats a byte.
  void Add(const uint8_t* first, size_t pixelBytes, size_t rowBytes, bool subtractive);
  std::span<TEQChannel> Channels() { return {buffer_.channels, buffer_.channelCount}; }

 private:
  friend class ColorTransform;

  TEQBuffer buffer_;
};

// Reference-counted: the cache and the converters share it by Ref.
class ColorTransform : public Allocated {
 public:
  // `spotTables`, for spot inks that the engine doesn't see, has for each of `spots` inks and each
  // of its 256 tints a byte for each component of the destination: the light that the ink leaves.
  explicit ColorTransform(OLMTEQTransform transform, size_t spots = 0,
                          Vector<uint8_t> spotTables = {});

  void AddRef() const { ++references_; }
  void Release() const {
    if (--references_ == 0) delete this;
  }

  // The source's last channels are the spot inks.
  void Apply(ChannelList& source, ChannelList& destination, int pixels, int rows = 1) const;

 private:
  void MixSpot(const TEQChannel& tints, const uint8_t* table, std::span<const TEQChannel> into,
               int pixels, int rows) const;

  mutable int32_t references_ = 0;
  OLMTEQTransform transform_;
  std::pair<uint32_t, uint32_t> signatures_;
  size_t spots_;
  Vector<uint8_t> spotTables_;
};

}  // namespace olm
