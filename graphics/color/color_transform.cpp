/*
 * Runs a transform of the colour engine over rows of bytes and then mixes in the spot inks, which
 * the engine doesn't get to see. A ChannelList describes one side by an address and two strides
 * for each channel; in the source the spots are the last channels. Apply hides them from the
 * engine, lets it write the destination, and then has MixSpot change that result in place, one
 * spot after another. So the engine has to run first.
 */
#include "color_transform.h"

#include <algorithm>

#include "alpha_tables.h"

namespace olm {
namespace {

void Describe(TEQBuffer& buffer, uint32_t space, size_t channels) {
  buffer.version = 0;
  buffer.space = space;
  buffer.channelCount = static_cast<uint32_t>(channels);
  buffer.sampleBytes = 1;
  std::ranges::fill(buffer.reserved, 0);
}

}  // namespace

ChannelList::ChannelList(const uint8_t* first, int components, ColorFamily family,
                         size_t pixelBytes, size_t rowBytes)
    : ChannelList() {
  for (int c = 0; c < components; ++c) Add(first + c, pixelBytes, rowBytes, !IsAdditive(family));
}

void ChannelList::Add(const uint8_t* first, size_t pixelBytes, size_t rowBytes, bool subtractive) {
  if (buffer_.channelCount == TEQMostChannels) throw OLMInternalException();
  buffer_.channels[buffer_.channelCount++] = {const_cast<uint8_t*>(first),
                                              static_cast<intptr_t>(rowBytes),
                                              static_cast<intptr_t>(pixelBytes), subtractive};
}

ColorTransform::ColorTransform(OLMTEQTransform transform, size_t spots, Vector<uint8_t> spotTables)
    : transform_(std::move(transform)),
      signatures_(SignaturesOf(transform_)),
      spots_(spots),
      spotTables_(std::move(spotTables)) {}

void ColorTransform::Apply(ChannelList& source, ChannelList& destination, int pixels,
                           int rows) const {
  const std::span<const TEQChannel> all = source.Channels(), into = destination.Channels();
  // A spot has 256 tints with a byte for each destination channel: two spots over three channels
  // need 2 * 256 * 3 = 1536 bytes.
  if (all.size() < spots_ || spotTables_.size() != spots_ * 256 * into.size())
    throw OLMInternalException();
  Describe(source.buffer_, signatures_.first, all.size() - spots_);
  Describe(destination.buffer_, signatures_.second, into.size());
  const TEQStatus status = RequireTEQInterface().ApplyGeneral(
      transform_.get(), &source.buffer_, &destination.buffer_, static_cast<uint32_t>(rows),
      static_cast<uint32_t>(pixels), 0);
  // Describe has lowered the count by the spots. It is restored before the status is checked, so
  // the list is whole again even if the check throws.
  source.buffer_.channelCount = static_cast<uint32_t>(all.size());
  CheckEngine(status);
  for (size_t spot = 0; spot < spots_; ++spot)
    MixSpot(all.last(spots_)[spot], &spotTables_[spot * 256 * into.size()], into, pixels, rows);
}

// A subtractive value is inverted, as in 55 ^ 255 = 200, combined with the table's byte for this
// tint and channel, and inverted back. An additive one is xored with 0 and so enters as it is.
void ColorTransform::MixSpot(const TEQChannel& tints, const uint8_t* table,
                             std::span<const TEQChannel> into, int pixels, int rows) const {
  for (size_t c = 0; c < into.size(); ++c) {
    const uint8_t flip = into[c].subtractive ? 255 : 0;  // to light and back
    for (int y = 0; y < rows; ++y) {
      const uint8_t* tint = tints.first + y * tints.rowStride;
      uint8_t* value = into[c].first + y * into[c].rowStride;
      for (int x = 0; x < pixels; ++x, tint += tints.pixelStride, value += into[c].pixelStride)
        *value = MulAlpha(*value ^ flip, table[*tint * into.size() + c]) ^ flip;
    }
  }
}

}  // namespace olm
