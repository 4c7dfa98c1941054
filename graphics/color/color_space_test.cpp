/*
 * Tests how colour spaces are made, compared and converted to their base, then how ColorConverter
 * carries single colours and rows from one space to another. TestFunction supplies tint transforms
 * from lambdas, Plates plays the output that owns colorant plates, and ConvertColor runs one
 * colour through a temporary converter. The expected numbers follow from the rules for component
 * order, rounding and clamping, so a change to those rules shows up here.
 */
#include "color_space.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "color_converter.h"

namespace olm {
namespace {

using Color = std::vector<float>;
using Bytes = std::vector<uint8_t>;

class TestFunction : public Function {
 public:
  TestFunction(uint32_t in, uint32_t out, std::function<void(const float*, float*)> evaluate)
      : Function(FunctionType::Calculator, {in, nullptr, out}), evaluate_(std::move(evaluate)) {}
  FunctionError Evaluate(const float* in, float* out) const override {
    evaluate_(in, out);
    return FunctionError::None;
  }
  // Equal by identity: two functions made from the same lambda still differ.
  bool Equal(const Function& other) const override { return this == &other; }

 private:
  std::function<void(const float*, float*)> evaluate_;
};

Ref<ColorSpace> Base(ColorFamily family, bool alpha = false) {
  return ColorSpace::NewBase(family, alpha);
}
const ColorFamily kGray = ColorFamily::Gray, kRgb = ColorFamily::RGB, kCmyk = ColorFamily::CMYK,
                  kLab = ColorFamily::Lab;

TEST(ColorSpace, DeviceFamilies) {
  const auto rgb = Base(kRgb, true);
  EXPECT_EQ(rgb->NumComponents(), 4);
  EXPECT_EQ(rgb->NumColorComponents(), 3);
  EXPECT_EQ(rgb->ColorantNames()[2], "Blue");
  EXPECT_EQ(rgb->ColorantNames()[3], "");
  // With alpha the ranges begin with alpha's pair, 0 to 1, so the upper limit at index 1 is 1.
  // Without it, index 1 is the limit of lightness, 100.
  EXPECT_EQ(Base(kLab, true)->GetRange()[1], 1);
  EXPECT_EQ(Base(kLab)->GetRange()[1], 100);
  EXPECT_TRUE(rgb->Equal(*Base(kRgb, true)));
  EXPECT_FALSE(rgb->Equal(*Base(kRgb)));
  EXPECT_TRUE(rgb->WithAlpha(false)->Equal(*Base(kRgb)));
  EXPECT_THROW(Base(ColorFamily::Separation), OLMInternalException);

  float out[3];
  // One value above its range, one below and a NaN, which has to become the least value, -128.
  const float wild[] = {101, -300, std::numeric_limits<float>::quiet_NaN()};
  Base(kLab)->ClampToRange(wild, out);
  EXPECT_EQ(Color(out, out + 3), (Color{100, -128, -128}));
}

TEST(ColorSpace, Separations) {
  const auto black = ColorSpace::NewSeparation3(Base(kCmyk), 3, false);
  EXPECT_EQ(black->ColorantNames()[0], "Black");
  EXPECT_EQ(black->AlternateColor()[3], 1);
  EXPECT_THROW(ColorSpace::NewSeparation3(Base(kCmyk), 4, false), OLMInternalException);
  EXPECT_THROW(ColorSpace::NewSeparation3(black, 0, false), OLMInternalException);
  EXPECT_THROW(ColorSpace::NewSeparation3(Base(kCmyk, true), 0, false), OLMInternalException);

  const float quarter[] = {0.25f};
  const auto gold = ColorSpace::NewSeparation("Gold", Base(kGray), quarter, true, false, 0);
  const auto tint = [&](float in) {
    float out;
    gold->ConvertToBase(&in, &out, *gold->GetBase());
    return out;
  };
  EXPECT_EQ(tint(0), 1);
  // Tints above 1 read the last table entry, which is the alternate colour exactly. A tint of 0.5
  // reads entry 128, hence the 128 / 255 in the next check.
  EXPECT_EQ(tint(1.7f), 0.25f);
  EXPECT_FLOAT_EQ(tint(0.5f), 1 - 128 / 255.0f * 0.75f);
  EXPECT_TRUE(
      gold->Equal(*ColorSpace::NewSeparation("Gold", Base(kGray), quarter, true, false, 0)));
  EXPECT_FALSE(
      gold->Equal(*ColorSpace::NewSeparation("gold", Base(kGray), quarter, true, false, 0)));

  const auto square =
      New<TestFunction>(1, 1, [](const float* in, float* out) { *out = *in * *in; });
  // The function has one output, but an RGB alternate needs three.
  EXPECT_THROW(ColorSpace::NewSeparation2("X", Base(kRgb), square, true, false, 0),
               OLMInternalException);
}

TEST(ColorSpace, IndexedEntriesLieInTheOrderOfTheEncoding) {
  std::byte table[8];
  for (int i = 0; i < 8; ++i) table[i] = std::byte(i * 10);
  const auto order = [&](uint32_t encoding) {
    const auto space = ColorSpace::NewIndexed(Base(kRgb), table, 2, 4, encoding);
    return Bytes(space->ComponentOrder().begin(), space->ComponentOrder().end());
  };
  // Three colours in four bytes leave one byte of padding, which comes first at encoding 0 and
  // last with kAlphaLast. Reversing turns place p into 3 - p.
  EXPECT_EQ(order(0), (Bytes{1, 2, 3}));
  EXPECT_EQ(order(kAlphaLast), (Bytes{0, 1, 2}));
  EXPECT_EQ(order(kReversed), (Bytes{2, 1, 0}));
  EXPECT_EQ(order(kReversed | kAlphaLast), (Bytes{3, 2, 1}));
  EXPECT_THROW(ColorSpace::NewIndexed(Base(kRgb), table, 1, 5, 0), OLMInternalException);

  // Past the table's end the last entry counts.
  const auto space = ColorSpace::NewIndexed(Base(kRgb), table, 2, 4, 0);
  const float index = 9;
  float out[3];
  space->ConvertToBase(&index, out, *space->GetBase());
  // Index 9 is clamped to entry 1, which starts at byte 4. The padding takes that byte, so red is
  // byte 5, with the value 50.
  EXPECT_FLOAT_EQ(out[0], 50 / 255.0f);

  const auto bare = ColorSpace::NewIndexed(Base(kRgb), nullptr, 2, 4, 0);
  EXPECT_TRUE(bare->IndexedTable().empty());
  EXPECT_THROW(bare->ConvertToBase(&index, out, *bare->GetBase()), OLMInternalException);
}

// ---- Conversion ----

struct Plates : PlateOwner {
  explicit Plates(std::vector<std::string> names) : plates(std::move(names)) {}
  bool IsColorantPlate(const char* colorant, bool) const override {
    return std::ranges::count(plates, colorant) > 0;
  }
  uint32_t GetPortOptions() const override { return 0; }
  std::vector<std::string> plates;
};

// Holds destinations of up to eight components. A test with more inks has to call the converter
// itself.
Color ConvertColor(Ref<ColorSpace> from, Ref<ColorSpace> to, const Color& in,
                   const PlateOwner* port = nullptr, ChannelMask* mask = nullptr) {
  float out[8] = {};
  const int count = to->NumColorComponents();
  ColorConverter(std::move(from), to, port, mask).ConvertOne(in.data(), out);
  return Color(out, out + count);
}

TEST(ColorConverter, BetweenDeviceSpaces) {
  EXPECT_EQ(ConvertColor(Base(kGray), Base(kRgb), {0.5f}), (Color{0.5f, 0.5f, 0.5f}));
  EXPECT_EQ(ConvertColor(Base(kRgb), Base(kRgb), {0.1f, 0.2f, 0.3f}), (Color{0.1f, 0.2f, 0.3f}));
  uint8_t bytes[3];
  const float lab[] = {50, 0, 127};
  ColorConverter(Base(kLab), Base(kLab), nullptr).ConvertOneToBytes(lab, bytes);
  // Lightness 50 of 100 gives 127.5, rounded to 128; 0 and 127 on the axes from -128 to 127 give
  // 128 and 255.
  EXPECT_EQ(Bytes(bytes, bytes + 3), (Bytes{128, 128, 255}));

  // Colours can't be brought into a set of inks.
  const auto tint = New<TestFunction>(2, 4, [](const float*, float*) {});
  const char* names[] = {"Gold", "Silver"};
  const auto inks = ColorSpace::NewDeviceN(names, Base(kCmyk), tint, nullptr, false);
  EXPECT_THROW(ConvertColor(Base(kRgb), inks, {1, 0, 0}), OLMInternalException);

  // One channel of a destination.
  const auto black = ColorSpace::NewSeparation3(Base(kCmyk), 3, false);
  EXPECT_EQ(ConvertColor(Base(kGray), black, {0.25f}), Color{0.75f});
}

TEST(ColorConverter, ColorantsWithPlatesPassUntouched) {
  const float full[] = {1, 0, 0, 0};
  const auto cyan = ColorSpace::NewSeparation("Cyan", Base(kCmyk), full, false, false, 0);
  const Plates plates({"Cyan", "All", "Gold"});
  ChannelMask mask;
  EXPECT_EQ(ConvertColor(cyan, Base(kCmyk), {0.3f}, &plates, &mask), (Color{0.3f, 0, 0, 0}));
  EXPECT_TRUE(mask.converted && mask.paints[0] && !mask.paints[1] && !mask.paintsAll);
  // Cyan has a plate, but RGB has no channel for it, so the colour paints nothing and the result
  // stays white. Without a port, as in the last check, the same tint is converted through the
  // alternate space.
  EXPECT_EQ(ConvertColor(cyan, Base(kRgb), {0.3f}, &plates, &mask), (Color{1, 1, 1}));
  EXPECT_TRUE(mask.paintsNone);
  // The tolerance covers the rounding of the tint to a byte, which can shift it by up to 1 / 510,
  // about 0.002.
  EXPECT_NEAR(ConvertColor(cyan, Base(kRgb), {0.3f})[0], 0.7f, 0.003);

  const auto all = ColorSpace::NewSeparation("All", Base(kCmyk), full, false, false, 0);
  EXPECT_EQ(ConvertColor(all, Base(kRgb), {0.25f}, &plates), (Color{0.75f, 0.75f, 0.75f}));
  uint8_t lab[3];
  // Only the first number of `full` is read as the tint. Full ink on all plates is lightness 0
  // with both other axes neutral, byte 128.
  ColorConverter(all, Base(kLab), &plates).ConvertOneToBytes(full, lab);
  EXPECT_EQ(Bytes(lab, lab + 3), (Bytes{0, 128, 128}));

  // Two spaces for one spot colour.
  const auto gold = ColorSpace::NewSeparation("Gold", Base(kCmyk), full, true, false, 0);
  const auto plate = ColorSpace::NewSeparation("Gold", Base(kCmyk), full, true, false, 0);
  EXPECT_EQ(ConvertColor(gold, plate, {0.4f}, &plates), Color{0.4f});
  // Process colours leave a spot colour's plate alone, whatever its name.
  const auto spotCyan = ColorSpace::NewSeparation("Cyan", Base(kCmyk), full, true, false, 0);
  EXPECT_EQ(ConvertColor(Base(kCmyk), spotCyan, {1, 0, 0, 0}, &plates), Color{0});
}

TEST(ColorConverter, RowsForPlatesHaveAllChannelsOfTheDestination) {
  constexpr int kInks = 20;
  const auto tint = New<TestFunction>(kInks, 4, [](const float*, float*) {});
  const std::vector<const char*> names(kInks, "Gold");
  const auto inks = ColorSpace::NewDeviceN(names, Base(kCmyk), tint, nullptr, false);
  // There's no alternate colour, so TintTable would throw; the row can pass only if the tints go
  // straight to the channels. Each of the two pixels must fill all 20 inks.
  const auto all = ColorSpace::NewSeparation("All", Base(kCmyk), {}, false, false, 0);
  const Plates plates({"All"});
  const uint8_t tints[] = {7, 7};
  Bytes out(2 * kInks);
  ColorConverter(all, inks, &plates).ConvertRow(tints, out.data(), 2, false);
  EXPECT_EQ(out, Bytes(2 * kInks, 7));
}

TEST(ColorConverter, Rows) {
  const auto row = [](Ref<ColorSpace> from, Ref<ColorSpace> to, const Bytes& in, int count,
                      bool fromAlpha, bool toAlpha) {
    // The filler 99 exposes bytes that the converter fails to write.
    Bytes out(static_cast<size_t>(count * (to->NumColorComponents() + toAlpha)), 99);
    ColorConverter(from, to, nullptr, nullptr, toAlpha)
        .ConvertRow(in.data(), out.data(), count, fromAlpha);
    return out;
  };
  EXPECT_EQ(row(Base(kRgb), Base(kRgb), {9, 1, 2, 3, 9, 4, 5, 6}, 2, true, false),
            (Bytes{1, 2, 3, 4, 5, 6}));
  // Alpha leads each pixel on both sides. The source's 9 isn't carried over: the destination's
  // alpha byte is 0, followed by red as full magenta and yellow.
  EXPECT_EQ(row(Base(kRgb), Base(kCmyk), {9, 255, 0, 0}, 1, true, true),
            (Bytes{0, 0, 255, 255, 0}));
  EXPECT_EQ(row(Base(kGray), Base(kRgb), {1, 2}, 2, false, true), (Bytes{0, 1, 1, 1, 0, 2, 2, 2}));

  const std::byte table[] = {std::byte{10}, std::byte{20}, std::byte{30},
                             std::byte{40}, std::byte{50}, std::byte{60}};
  const auto indexed = ColorSpace::NewIndexed(Base(kRgb), table, 2, 3, 0);
  // Index 200 lies past the two entries and gives the last one.
  EXPECT_EQ(row(indexed, Base(kRgb), {1, 0, 200}, 3, false, false),
            (Bytes{40, 50, 60, 10, 20, 30, 40, 50, 60}));
  const auto black = ColorSpace::NewSeparation3(Base(kCmyk), 3, false);
  // Only the black channel of CMYK is written: RGB black gives 255 and white gives 0.
  EXPECT_EQ(row(Base(kRgb), black, {0, 0, 0, 255, 255, 255}, 2, false, false), (Bytes{255, 0}));
}

}  // namespace
}  // namespace olm
