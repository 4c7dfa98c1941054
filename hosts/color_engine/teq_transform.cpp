// Applying a transform: the channels of a stretch of pixels are gathered side by side, converted,
// and scattered again.

#include <algorithm>

#include "engine_objects.h"

using namespace color_engine;

namespace {

// Pixels converted at a time. It fixes the size of the buffers on the stack in Apply.
constexpr uint32_t kStretch = 256;

// How the bytes of a channel become those of its space, and back: (byte & keep) ^ flip.
struct Polarity {
  // {255, 0} leaves a byte alone, {255, 255} turns 10 into 245, and {0, 128} gives 128 for any
  // byte.
  uint8_t keep, flip;
};
// A channel needs flipping when it counts the opposite of what its space counts, ink or light. The
// same flip serves for reading and writing, as it undoes itself.
Polarity PolarityOf(const TEQChannel& channel, uint32_t space, size_t component) {
  const bool countsInk = space == TEQSpaceCMYK || space == TEQSpaceInks;
  if (countsInk == (channel.subtractive != 0)) return {255, 0};
  if (space == TEQSpaceLab && component > 0) return {0, 128};  // an amount of ink has no hue
  return {255, 255};
}

// Computed in intptr_t, so that a negative stride steps backwards instead of wrapping round.
uint8_t* BytesAt(const TEQChannel& channel, uint32_t x, uint32_t y) {
  return channel.first + intptr_t{y} * channel.rowStride + intptr_t{x} * channel.pixelStride;
}

// Gathers and scatters: on one side the step is the channel's stride, on the other the number of
// channels side by side.
void Copy(const uint8_t* from, intptr_t fromStep, uint8_t* to, intptr_t toStep, uint32_t count,
          Polarity polarity) {
  for (; count > 0; --count, from += fromStep, to += toStep)
    *to = static_cast<uint8_t>((*from & polarity.keep) ^ polarity.flip);
}

}  // namespace

void TEQTransform::Apply(const TEQBuffer& source, const TEQBuffer& destination, uint32_t rows,
                         uint32_t pixels) const {
  const uint32_t inputs = source.channelCount, outputs = destination.channelCount;
  const uint32_t from = SourceSpace(), to = DestinationSpace();
  // The buffers below rely on this check: inputs are at most TEQMostChannels, and no space has
  // more than four components.
  Require(inputs == (mixer ? mixer->Components() : ComponentsOf(from)) &&
          inputs <= TEQMostChannels && outputs == ComponentsOf(to));
  // Channels before this index hold the process colour and follow the polarity of its space; the
  // spot inks come after them.
  const size_t process = mixer ? mixer->ProcessComponents() : 0;

  uint8_t in[kStretch * TEQMostChannels], out[kStretch * 4];
  uint16_t mixed[kStretch * 4], converted[kStretch * 4];
  for (uint32_t y = 0; y < rows; ++y) {
    for (uint32_t x = 0; x < pixels; x += kStretch) {
      // The last stretch may be shorter: 600 pixels go as 256, 256 and 88.
      const uint32_t count = std::min(pixels - x, kStretch);
      for (uint32_t c = 0; c < inputs; ++c) {
        const TEQChannel& channel = source.channels[c];
        Copy(BytesAt(channel, x, y), channel.pixelStride, in + c, inputs, count,
             PolarityOf(channel, c < process ? mixer->ProcessSpace() : from, c));
      }
      // With a mixer, samples stay at 16 bits through the chain and are rounded to bytes once, at
      // the end.
      if (mixer) {
        mixer->Mix(in, mixed, count);
        if (chain) chain->Convert(mixed, converted, count);
        const uint16_t* wide = chain ? converted : mixed;
        // Rounds to the nearest byte: 128 gives 0, 129 gives 1, and 65535 gives 255.
        for (uint32_t i = 0; i < count * outputs; ++i)
          out[i] = static_cast<uint8_t>((wide[i] + 128) / 257);
      } else {
        chain->Convert(in, out, count);
      }
      for (uint32_t c = 0; c < outputs; ++c) {
        const TEQChannel& channel = destination.channels[c];
        Copy(out + c, outputs, BytesAt(channel, x, y), channel.pixelStride, count,
             PolarityOf(channel, to, c));
      }
    }
  }
}
