/*
 * Copies, scales, clears, measures and merges images of differing component types and channel
 * orders. Most functions hand a generic lambda to WithAnyType or WithComponentType, which calls it
 * with a zero of the component type; the lambda then walks the rows through a Pixels view and
 * finds its channels with GetChannelOffsets. Where several images meet, the loops run over the
 * size of one of them, and the others must cover it. Copies convert between types, while
 * ApplyGarbage and ApplyHoldout read all their images as one type.
 */
#include "image_utils.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <type_traits>

#include "to_int.h"

namespace kvx {

// The result shares the memory of `image`. `last` is exclusive: first 10 and last 20 give ten
// rows, and row 0 of them is row 10 of the image.
KelImg RowsOf(const KelImg& image, int first, int last) {
  KelImg rows = image;
  rows.data = RowAddress(image, first);
  rows.height = last - first;
  return rows;
}

namespace kvxImgUtils {
namespace {

template <typename T>
constexpr T kFullScale = std::numeric_limits<T>::max();
// Without this, full scale for float would be the largest float there is.
template <>
constexpr float kFullScale<float> = 1.0f;

// Converts a component to another type, full scale to full scale.
template <typename To, typename From>
To Convert(From value) {
  if constexpr (std::is_same_v<To, From>) {
    return value;
  } else if constexpr (std::is_same_v<To, float>) {
    return static_cast<float>(value) / kFullScale<From>;
  } else if constexpr (std::is_same_v<From, float>) {
    // The 0.5 makes the cut round to the nearest: 0.5 becomes 127.5 + 0.5 = 128 in 8 bits.
    return ToInt<To>(double{value} * kFullScale<To> + 0.5);
  } else if constexpr (sizeof(To) > sizeof(From)) {
    // 65535 / 255 is 257, so 255 lands exactly on 65535, and 10 becomes 2570.
    return static_cast<To>(value * 257);
  } else {
    // Adding 128 rounds to the nearest: 385 gives 1 and 386 gives 2. A value that was widened from
    // 8 bits comes back unchanged.
    return static_cast<To>((value + 128) / 257);
  }
}

// Like WithComponentType, but for images of hosts, which may have floating-point components.
template <typename Body>
void WithAnyType(const KelImg& image, Body&& body) {
  if (image.type == KEL_FLOAT) {
    body(float{});
  } else {
    WithComponentType(image, body);
  }
}

// Which component of a source pixel goes where.
struct Route {
  int count = 0;
  std::array<int, 4> from{}, to{};

  void Add(int source, int destination) {
    from[count] = source;
    to[count++] = destination;
  }
};

Route RouteOf(const KelImg& source, const KelImg& destination) {
  Route route;
  // A destination with fewer than three channels takes component 0 of the source, whatever the
  // order of the source is.
  if (destination.channels < 3) {
    route.Add(0, 0);
    return route;
  }
  const ChannelOffsets from = GetChannelOffsets(source), to = GetChannelOffsets(destination);
  route.Add(from.r, to.r);
  route.Add(from.g, to.g);
  route.Add(from.b, to.b);
  // Without alpha on both sides, the alpha of the destination keeps its old value. ExpandGrey has
  // to fill it in afterwards for this reason.
  if (source.channels == 4 && destination.channels == 4) route.Add(from.a, to.a);
  return route;
}

bool HaveSamePixels(const KelImg& a, const KelImg& b) {
  // The direct path in Copy counts width * pixelStride bytes a row, without the shift that Clear
  // applies. That is the right length only while the shift is 1.
  return a.type == b.type && a.channels == b.channels && a.order == b.order && a.shift == 1 &&
         b.shift == 1;
}

// Copies with the source column of every destination column given by `column`, rows by `row`.
template <typename Column, typename Row>
void CopyPixels(const KelImg& source, const KelImg& destination, Column column, Row row) {
  const Route route = RouteOf(source, destination);
  // The nested calls make both component types known at compile time, so Convert is chosen once
  // for each pair of types and not for each pixel.
  WithAnyType(source, [&](auto sourceZero) {
    WithAnyType(destination, [&](auto destinationZero) {
      using From = decltype(sourceZero);
      using To = decltype(destinationZero);
      const Pixels<const From> from(source);
      const Pixels<To> into(destination);
      for (int y = 0; y < destination.height; ++y) {
        const From* fromRow = from.Row(row(y));
        To* to = into.Row(y);
        for (int x = 0; x < destination.width; ++x, to += into.step) {
          const From* pixel = fromRow + column(x) * from.step;
          for (int i = 0; i < route.count; ++i) to[route.to[i]] = Convert<To>(pixel[route.from[i]]);
        }
      }
    });
  });
}

// Replaces the alpha of every pixel by change(alpha).
template <typename Change>
void ChangeAlpha(const KelImg& image, Change change) {
  WithAnyType(image, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<T> pixels(image);
    const int alpha = GetChannelOffsets(image).a;
    for (int y = 0; y < image.height; ++y) {
      T* pixel = pixels.Row(y) + alpha;
      for (int x = 0; x < image.width; ++x, pixel += pixels.step) *pixel = change(*pixel);
    }
  });
}

}  // namespace

ImgRect BoundingBox(const KelImg& matte) {
  // Starts inside out, with x0 beyond x1, so that the first set pixel replaces all four values.
  ImgRect found{matte.width, matte.height, 0, 0};
  WithAnyType(matte, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<const T> pixels(matte);
    const int alpha = GetChannelOffsets(matte).a;
    for (int y = 0; y < matte.height; ++y) {
      const T* row = pixels.Row(y) + alpha;
      const auto isSet = [&](int x) { return row[x * pixels.step] != 0; };
      // The search ends at the columns that were found in earlier rows.
      int first = 0;
      while (first < matte.width && !isSet(first)) ++first;
      if (first == matte.width) continue;
      int last = matte.width - 1;
      while (last > found.x1 && !isSet(last)) --last;
      // Rows are visited downward, so the present row is the last one so far.
      found = {std::min(found.x0, first), std::min(found.y0, y), std::max(found.x1, last), y};
    }
  });
  // No pixel was set: the empty box at the origin becomes {-1, -1, 2, 2} below.
  if (found.x0 > found.x1) found = {};
  // Turns inclusive ends into exclusive ones and adds a border of one pixel. A single pixel at (3,
  // 2) gives {2, 1, 5, 4}. The border isn't clipped, so it can lie outside the image.
  return {found.x0 - 1, found.y0 - 1, found.x1 + 2, found.y1 + 2};
}

void Clear(const KelImg& image) {
  // Only the bytes of the pixels count, so padding between rows keeps its content.
  const size_t bytes = size_t(image.width) * image.pixelStride << (image.shift - 1);
  for (int y = 0; y < image.height; ++y) std::memset(RowAddress(image, y), 0, bytes);
}

void Copy(const KelImg& source, const KelImg& destination) {
  // Differing formats go through CopyPixels, component by component. Equal ones are moved as whole
  // rows, alpha included.
  if (!HaveSamePixels(source, destination)) {
    CopyPixels(
        source, destination, [](int x) { return x; }, [](int y) { return y; });
    return;
  }
  const size_t bytes = size_t(destination.width) * destination.pixelStride;
  for (int y = 0; y < destination.height; ++y) {
    // The two may be the same memory.
    std::memmove(RowAddress(destination, y), RowAddress(source, y), bytes);
  }
}

// Takes the source pixel at the rounded-down position, which stays below the source size: from
// width 3 to width 7, column 5 reads 15 / 7 = 2. The products are 64-bit so that large sizes can't
// overflow.
void ScaleTo(const KelImg& source, const KelImg& destination) {
  CopyPixels(
      source, destination,
      [&](int x) { return static_cast<int>(int64_t{x} * source.width / destination.width); },
      [&](int y) { return static_cast<int>(int64_t{y} * source.height / destination.height); });
}

void InvertAlpha(const KelImg& image) {
  ChangeAlpha(image, [](auto alpha) { return kFullScale<decltype(alpha)> - alpha; });
}

bool IsOpaque(const KelImg& image) {
  // An image without alpha is never reported as opaque. One with alpha is, until a pixel below
  // full scale ends both loops.
  bool isOpaque = image.channels == 4;
  WithAnyType(image, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<const T> pixels(image);
    const int alpha = GetChannelOffsets(image).a;
    for (int y = 0; isOpaque && y < image.height; ++y) {
      const T* row = pixels.Row(y) + alpha;
      for (int x = 0; isOpaque && x < image.width; ++x)
        isOpaque = row[x * pixels.step] >= kFullScale<T>;
    }
  });
  return isOpaque;
}

bool IsGrayMatte(const KelImg& image) {
  bool isGray = true, hasBlack = false, hasWhite = false;
  WithAnyType(image, [&](auto zero) {
    using T = decltype(zero);
    // For 8-bit components this is 7.97, so the channels of a gray pixel may differ by 7 at most.
    constexpr double kTinge = kFullScale<T> / 32.0;  // that compression leaves
    const Pixels<const T> pixels(image);
    const ChannelOffsets at = GetChannelOffsets(image);
    for (int y = 0; isGray && y < image.height; ++y) {
      const T* pixel = pixels.Row(y);
      for (int x = 0; isGray && x < image.width; ++x, pixel += pixels.step) {
        const auto [least, most] = std::minmax({pixel[at.r], pixel[at.g], pixel[at.b]});
        isGray = most - least <= kTinge;
        // A matte needs both ends somewhere: in 8 bits, a pixel with no channel above 63 and one
        // with no channel below 192. A plain gray or all-black picture therefore fails.
        hasBlack |= most < kFullScale<T> / 4.0;
        hasWhite |= least > kFullScale<T> * 0.75;
      }
    }
  });
  return isGray && hasBlack && hasWhite;
}

void SetOpaque(const KelImg& image) {
  // A one-channel image has its only values where alpha is looked up; going on would overwrite
  // them with full scale.
  if (image.channels < 4) return;
  ChangeAlpha(image, [](auto alpha) { return kFullScale<decltype(alpha)>; });
}

void CombineColorAndMatte(const KelImg& color, const KelImg& matte, const KelImg& output) {
  // The colours come first, because this copy can also carry over the alpha of `color`, which the
  // matte then replaces. An output without alpha is finished here.
  Copy(color, output);
  if (output.channels < 4) return;
  WithAnyType(output, [&](auto outputZero) {
    WithComponentType(matte, [&](auto matteZero) {
      using To = decltype(outputZero);
      const Pixels<const decltype(matteZero)> from(matte);
      const Pixels<To> into(output);
      const int alpha = GetChannelOffsets(output).a;
      for (int y = 0; y < output.height; ++y) {
        const auto* value = from.Row(y);
        To* to = into.Row(y) + alpha;
        for (int x = 0; x < output.width; ++x, value += from.step, to += into.step)
          *to = Convert<To>(*value);
      }
    });
  });
}

void ExpandGrey(const KelImg& source, const KelImg& destination) {
  CopyPixels(
      source, destination, [](int x) { return x; }, [](int y) { return y; });
  SetOpaque(destination);
}

bool LumaPremul(const KelImg& image) {
  if (image.channels < 4) return false;
  WithAnyType(image, [&](auto zero) {
    using T = decltype(zero);
    using Wide = std::conditional_t<std::is_same_v<T, float>, float, uint32_t>;
    // For 16 bits the product 65535 * 65535 still fits into 32 unsigned bits, so integers need no
    // wider type.
    constexpr Wide kFull = kFullScale<T>;
    const Pixels<T> pixels(image);
    const ChannelOffsets at = GetChannelOffsets(image);
    for (int y = 0; y < image.height; ++y) {
      T* pixel = pixels.Row(y);
      for (int x = 0; x < image.width; ++x, pixel += pixels.step) {
        const Wide alpha = pixel[at.a];
        // Undoes a multiplication by alpha: 100 at alpha 128 becomes 25500 / 128 = 199. Quotients
        // above full scale are cut to it, and alpha 0 gives white instead of a division by zero.
        for (const int c : {at.r, at.g, at.b})
          pixel[c] = static_cast<T>(alpha != 0 ? std::min(pixel[c] * kFull / alpha, kFull) : kFull);
      }
    }
  });
  return true;
}

void ApplyGarbage(const KelImg& garbage, const KelImg& image) {
  WithComponentType(image, [&](auto zero) {
    using T = decltype(zero);
    constexpr uint32_t kFull = kFullScale<T>;
    const Pixels<const T> keep(garbage);
    const Pixels<T> pixels(image);
    // This alpha is the share that stays: full scale leaves a pixel alone, 0 blackens it, and 51
    // of 255 turns 100 into 20.
    const int alpha = GetChannelOffsets(garbage).a;
    const ChannelOffsets at = GetChannelOffsets(image);
    for (int y = 0; y < image.height; ++y) {
      const T* weight = keep.Row(y) + alpha;
      T* pixel = pixels.Row(y);
      for (int x = 0; x < image.width; ++x, weight += keep.step, pixel += pixels.step) {
        const uint32_t w = *weight;
        if (w == kFull) continue;
        pixel[at.r] = static_cast<T>(pixel[at.r] * w / kFull);
        // A matte has just the one component, which was scaled above.
        if (image.channels < 3) continue;
        pixel[at.g] = static_cast<T>(pixel[at.g] * w / kFull);
        pixel[at.b] = static_cast<T>(pixel[at.b] * w / kFull);
      }
    }
  });
}

void ApplyHoldout(const KelImg& foreground, const KelImg& holdout, const KelImg& processed,
                  const KelImg& matte) {
  WithComponentType(foreground, [&](auto zero) {
    using T = decltype(zero);
    const Pixels<const T> shot(foreground), hold(holdout);
    const Pixels<T> colors(processed), mattes(matte);
    const int alpha = GetChannelOffsets(holdout).a;
    const ChannelOffsets from = GetChannelOffsets(foreground), to = GetChannelOffsets(processed);
    for (int y = 0; y < foreground.height; ++y) {
      const T* shotPixel = shot.Row(y);
      const T* holdPixel = hold.Row(y) + alpha;
      T* color = colors.Row(y);
      T* opacity = mattes.Row(y);
      for (int x = 0; x < foreground.width; ++x) {
        const T held = *holdPixel;
        // The matte only ever rises, to the larger of the two values. Pixels that are already as
        // opaque as the holdout keep their keyed colour.
        if (*opacity < held) {
          constexpr double kFull = kFullScale<T>;
          const double part = PartHeld(held / kFull, *opacity / kFull);
          // Moves a keyed component toward the shot by `part`. The difference is taken as int, so
          // it may be negative; 0.5 rounds the result.
          const auto bringBack = [part](T& keyed, T unkeyed) {
            keyed = static_cast<T>(keyed + (unkeyed - keyed) * part + 0.5);
          };
          bringBack(color[to.r], shotPixel[from.r]);
          bringBack(color[to.g], shotPixel[from.g]);
          bringBack(color[to.b], shotPixel[from.b]);
          *opacity = held;
        }
        shotPixel += shot.step;
        holdPixel += hold.step;
        color += colors.step;
        opacity += mattes.step;
      }
    }
  });
}

void OutlineSegments(const KelImg& image, std::vector<float>& segments) {
  const int alpha = GetChannelOffsets(image).a;
  // With a maxValue of 255 this is 127, so pixels count as set from 128 up.
  const double half = static_cast<int>(image.maxValue / 2);
  const auto isSet = [&](int x, int y) { return ReadComponent(image, x, y, alpha) > half; };
  // The bounds keep x + 1 and y + 2 inside the image. One that is narrower than two pixels or
  // lower than three adds no segments.
  for (int y = 0; y < image.height - 2; y += 2) {
    for (int x = 0; x < image.width - 1; ++x) {
      // A cell is one pixel wide and two high, its corners are pixels.
      const int corners =
          isSet(x, y) | isSet(x + 1, y) << 1 | isSet(x, y + 2) << 2 | isSet(x + 1, y + 2) << 3;
      const auto add = [&](int x0, int y0, int x1, int y1) {
        for (const int at : {x + x0, y + y0, x + x1, y + y1})
          segments.push_back(static_cast<float>(at));
      };
      const auto top = [&] { add(0, 0, 1, 0); };
      const auto right = [&] { add(1, 0, 1, 2); };
      const auto bottom = [&] { add(1, 2, 0, 2); };
      const auto left = [&] { add(0, 2, 0, 0); };
      // Bits 0 to 3 stand for the top left, top right, bottom left and bottom right corner. One
      // set corner draws the two sides that don't touch it, two neighbouring ones the side
      // opposite them. All other patterns add nothing.
      switch (corners) {
        case 1:
          right(), bottom();
          break;
        case 2:
          bottom(), left();
          break;
        case 3:
          bottom();
          break;
        case 4:
          top(), right();
          break;
        case 5:
          right();
          break;
        case 8:
          left(), top();
          break;
        case 10:
          left();
          break;
        case 12:
          top();
          break;
      }
    }
  }
}

std::byte* PixelAddress(const KelImg& image, bool flip, int step, int x, int y) {
  // Goes back to the first pixel of the block of `step` pixels: with step 4, column 7 becomes 4.
  x -= x % step;
  y -= y % step;
  // Flipped, a block starts at its mirrored last row: with height 480 and step 4, y 4 covers rows
  // 4 to 7, whose mirror images are 475 to 472, so 472 is used.
  return kvx::PixelAddress(image, x, flip ? image.height - step - y : y);
}

ptrdiff_t RowPitch(const KelImg& image, bool flip) {
  // Bytes from one row to the next, negative when flipped, to match the rows that PixelAddress
  // finds.
  const ptrdiff_t pitch =
      (ptrdiff_t{image.width} * image.channels << (image.shift - 1)) + image.rowPad;
  return flip ? -pitch : pitch;
}

}  // namespace kvxImgUtils
}  // namespace kvx
