// Everything is drawn in units of the height, with the origin in the middle of the lower edge and y
// upwards. Shapes are distances to their outline, negative inside, which make soft edges easy.

#include "studio_shot.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

namespace {

using Color = std::array<float, 3>;  // 0 to 255

// A share of 0 gives `a` and 1 gives `b`. The share isn't clamped, so callers keep it in that
// range.
Color Mix(const Color& a, const Color& b, float share) {
  return {a[0] + (b[0] - a[0]) * share, a[1] + (b[1] - a[1]) * share, a[2] + (b[2] - a[2]) * share};
}

Color Scale(const Color& a, float by) { return {a[0] * by, a[1] * by, a[2] * by}; }

// Rises from 0 to 1 with flat ends. `from` may be the larger one, which turns the ramp round:
// Smooth(0.05, -0.08, d) is 0 for d from 0.05 up and 1 for d from -0.08 down. They mustn't be
// equal, since their difference is a divisor.
float Smooth(float from, float to, float at) {
  const float t = std::clamp((at - from) / (to - from), 0.0f, 1.0f);
  return t * t * (3 - 2 * t);
}

// Close to the distance from an ellipse as long as the radii are alike.
float Ellipse(float x, float y, float rx, float ry) {
  // The smaller radius turns the ratio back into a length. For Body, the point 0.84 to the right
  // of the middle gives (2 - 1) * 0.40 = 0.40, where the true distance is 0.42.
  return (std::hypot(x / rx, y / ry) - 1) * std::min(rx, ry);
}

constexpr float kHeadY = 0.62f, kHeadRx = 0.125f, kHeadRy = 0.165f;

float Body(float x, float y) { return Ellipse(x, y - 0.02f, 0.42f, 0.40f); }

float HeadAndShoulders(float x, float y) {
  const float head = Ellipse(x, y - kHeadY, kHeadRx, kHeadRy);
  // The head ends at 0.62 - 0.165 = 0.455 and the body at 0.42, so this strip, 0.12 wide, bridges
  // the gap. It needs no lower end, because the body hides it. The maximum intersects shapes; the
  // minimum below unites them.
  const float neck = std::max(std::abs(x) - 0.06f, y - 0.6f);
  return std::min({head, neck, Body(x, y)});
}

// Also gives a color outside the outline, which the hairs need: beyond the head they take the last
// one, the hair's.
Color SubjectColor(float x, float y) {
  if (Body(x, y) < 0) {
    // A woven coat: fine detail inside the subject.
    const float weave = 0.9f + 0.1f * std::sin(700 * x) * std::sin(700 * y);
    // A wedge that opens upwards from y = 0.18; at y = 0.38 it reaches 0.06 to each side.
    const bool shirt = std::abs(x) < 0.3f * (y - 0.18f);
    return shirt ? Color{225, 222, 214} : Scale({150, 40, 44}, weave * (1.1f - std::abs(x)));
  }
  // The absolute value mirrors one ellipse into two eyes.
  const bool eye = Ellipse(std::abs(x) - 0.042f, y - 0.63f, 0.013f, 0.008f) < 0;
  const bool mouth = Ellipse(x, y - 0.535f, 0.028f, 0.006f) < 0;
  if (eye) return {40, 34, 40};
  if (mouth) return {150, 70, 70};
  // The neck lies outside the ellipse of the face, so everything below 0.5 that isn't body counts
  // as skin too.
  const bool face = Ellipse(x, y - 0.59f, 0.1f, 0.125f) < 0 || y < 0.5f;
  if (face) return Scale({214, 160, 130}, 1.08f - 1.6f * std::abs(x + 0.03f));
  return Scale({72, 44, 30}, 0.8f + 0.4f * std::abs(std::sin(60 * x)));
}

Color Wall(float x, float y) {
  const float light = 1.04f - 0.22f * x * x - 0.12f * (1 - y) + 0.05f * x;
  return Scale({38, 74, 196}, light);
}

Color Landscape(float x, float y) {
  const float ridge = 0.34f + 0.06f * std::sin(5 * x + 1) + 0.02f * std::sin(17 * x);
  if (y < ridge) {
    const float rows = std::sin(90 * y / (0.3f + y));
    return Mix({66, 96, 48}, {150, 150, 70}, 0.5f + 0.25f * rows);
  }
  const Color sky = Mix({250, 196, 130}, {96, 140, 196}, Smooth(ridge, 1, y));
  // The sun: full within 0.05 of its middle, gone into the sky at 0.09.
  return Mix({255, 240, 200}, sky, Smooth(0.05f, 0.09f, std::hypot(x - 0.55f, y - 0.7f)));
}

// How much of each pixel a hair covers: thin curves that leave the head upwards and sidewards.
void DrawHair(std::vector<float>& cover, int width, int height, std::mt19937& random) {
  std::uniform_real_distribution<float> any(0, 1);
  // From a height of 770 down, the lower bound holds, so that hairs in small pictures don't fade
  // away.
  const float radius = std::max(0.55f, height / 1400.0f);  // pixels
  for (int strand = 0; strand < 260; ++strand) {
    // Angles from -0.03 to 3.17, a little over half a turn, so hairs grow from the upper half of
    // the head. They start at 97% of its radii, so that no gap shows at the root.
    float angle = 3.2f * any(random) - 0.03f;
    float x = 0.97f * kHeadRx * std::cos(angle);
    float y = kHeadY + 0.97f * kHeadRy * std::sin(angle);
    const float bend = (any(random) - 0.5f) * 22;
    // The product of two random numbers makes short hairs more frequent; lengths run from 0.03 to
    // 0.16.
    const float length = 0.03f + 0.13f * any(random) * any(random);
    // Half a pixel, so that the dabs along a hair overlap.
    const float step = 0.5f / height;
    for (float at = 0; at < length; at += step) {
      x += std::cos(angle) * step;
      y += std::sin(angle) * step;
      angle += bend * step;
      const float px = x * height + width / 2.0f, py = height * (1 - y);
      const float thin = radius * (1 - 0.5f * at / length);
      for (int row = int(py) - 1; row <= int(py) + 1; ++row) {
        for (int column = int(px) - 1; column <= int(px) + 1; ++column) {
          if (row < 0 || row >= height || column < 0 || column >= width) continue;
          const float distance = std::hypot(column + 0.5f - px, row + 0.5f - py);
          float& pixel = cover[size_t(row) * width + column];
          // The maximum, not a sum: neighboring dabs and crossing hairs would otherwise add up to
          // too much cover.
          pixel = std::max(pixel, std::clamp(thin + 0.5f - distance, 0.0f, 1.0f));
        }
      }
    }
  }
}

uint8_t ToByte(float value) { return uint8_t(std::clamp(value + 0.5f, 0.0f, 255.0f)); }

Picture Blank(int width, int height, int channels) {
  Picture picture{.width = width, .height = height, .channels = channels, .depth = 8, .pixels = {}};
  picture.pixels.resize(picture.RowBytes() * height);
  return picture;
}

}  // namespace

StudioShot DrawStudioShot(int width, int height) {
  // The fixed seed makes the picture repeatable. Hair and noise draw from the same generator, so a
  // change in the number of hairs changes the noise as well.
  std::mt19937 random(7);
  std::normal_distribution<float> noise(0, 2.2f);
  std::vector<float> hair(size_t(width) * height);
  DrawHair(hair, width, height, random);

  StudioShot shot{Blank(width, height, 3), Blank(width, height, 3), Blank(width, height, 1)};
  const float pixel = 1.0f / height;
  for (int row = 0; row < height; ++row) {
    for (int column = 0; column < width; ++column) {
      const size_t at = size_t(row) * width + column;
      // The middle of the pixel, with y turned upwards: at a height of 100, row 0 lies at y =
      // 0.995.
      const float x = (column + 0.5f - width / 2.0f) * pixel, y = 1 - (row + 0.5f) * pixel;

      Color wall = Wall(x, y);
      // Undoes the shadow's shift and stretch to look up the original outline. The shadow
      // therefore falls 0.2 to the right and slightly lower, and is 1.1 times as wide.
      const float shadow = HeadAndShoulders((x - 0.2f) / 1.1f, (y + 0.05f) / 1.05f);
      wall = Scale(wall, 1 - 0.32f * Smooth(0.05f, -0.08f, shadow));

      // The wall's light reaches the subject along its outline.
      const float outline = HeadAndShoulders(x, y);
      // 0.05 deep inside, rising to 0.35 at the outline. It uses the wall after its shadow, so
      // shaded parts reflect less.
      const float spill = 0.05f + 0.30f * Smooth(-0.05f, 0, outline);
      Color subject = SubjectColor(x, y);
      subject[2] += spill * wall[2] * 0.5f;
      subject[1] += spill * wall[1] * 0.4f;
      float cover = std::max(hair[at], Smooth(1.2f * pixel, -1.2f * pixel, outline));

      // A veil over one shoulder lets half of everything through.
      const float veil = Ellipse(x + 0.33f, y - 0.33f, 0.13f, 0.2f);
      const float gauze = 0.5f * Smooth(2 * pixel, -2 * pixel, veil);
      // The veil's share of the visible color. Over the solid subject it is 0.5 / 1, and over the
      // bare wall 0.5 / 0.5 = 1, so the subject's color doesn't leak in there. The lower bound
      // avoids 0 / 0 where nothing covers the wall. This needs the cover without the veil, so it
      // comes before the next line.
      subject = Mix(subject, {236, 232, 240}, gauze / std::max(gauze + cover * (1 - gauze), 1e-3f));
      cover = gauze + cover * (1 - gauze);

      const Color seen = Mix(wall, subject, cover);
      const Color behind = Landscape(x, y);
      for (int channel = 0; channel < 3; ++channel) {
        // Only the frame gets noise; the background and matte stay exact.
        shot.frame.pixels[at * 3 + channel] = ToByte(seen[channel] + noise(random));
        shot.background.pixels[at * 3 + channel] = ToByte(behind[channel]);
      }
      shot.matte.pixels[at] = ToByte(255 * cover);
    }
  }
  return shot;
}
