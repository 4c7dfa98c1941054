#include "linearization_table.h"

#include <gtest/gtest.h>

#include <cmath>

namespace olm {
namespace {

class Power : public Function {
 public:
  explicit Power(float exponent, float offset = 0) : exponent_(exponent), offset_(offset) {}
  int DimIn() const override { return 1; }
  int DimOut() const override { return 1; }
  std::span<const float> Domain() const override { return kUnit; }
  std::span<const float> Range() const override { return {}; }
  void Evaluate(const float* in, float* out) const override {
    *out = offset_ + (1 - offset_) * std::pow(*in, exponent_);
  }

 private:
  static constexpr float kUnit[] = {0, 1};
  float exponent_, offset_;
};

TEST(LinearizationTable, CodesComeBack) {
  for (const auto& [exponent, offset] : {std::pair{1.0f, 0.0f}, {2.2f, 0.0f}, {0.45f, 0.00005f}}) {
    LinearizationTable table;
    table.SetFunction(New<Power>(exponent, offset));
    ASSERT_TRUE(table.IsValid()) << exponent;
    for (int code = 0; code < 256; ++code) {
      // Where the function is flat, neighbouring codes are a single step apart.
      const int back = table.Samples().Inverse(table.Samples().forward[code]);
      EXPECT_NEAR(back, code, exponent > 2 && code < 8 ? 1 : 0) << exponent;
    }
    EXPECT_EQ(table.Samples().Inverse(0), 0);
    EXPECT_EQ(table.Samples().Inverse(65535), 255);
  }
}

TEST(LinearizationTable, OnlyFunctionsThatRiseFromZeroToOne) {
  LinearizationTable table;
  for (const Ref<Function>& bad :
       {Ref<Function>(New<Power>(1.0f, 0.01f)), Ref<Function>(New<Power>(0.0f))}) {
    table.SetFunction(bad);
    EXPECT_FALSE(table.IsValid());
    EXPECT_FALSE(table.GetFunction());
  }
  const Ref<Function> good = New<Power>(2.0f);
  table.SetFunction(good);
  EXPECT_TRUE(table.IsValid());
  EXPECT_EQ(table.GetFunction(), good);
  table.SetFunction(nullptr);
  EXPECT_FALSE(table.IsValid());
}

}  // namespace
}  // namespace olm
