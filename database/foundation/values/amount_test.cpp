#include "amount.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <random>

#include "typed_value.h"

namespace krv {
namespace {

using enum BaseType;

TKRVVariant Make(BaseType type, double value) {
  TKRVVariant result;
  result.Put(type, value);
  return result;
}

// What is bought, sold and paid, in money and beside it in whole hundredths of a cent, which have no rounding.
TEST(Amounts, AreWhatIsReckonedInWholeNumbers) {
  constexpr int64_t kScale = 10'000, kMost = 1'000'000'000'000;
  std::mt19937_64 random(86);
  const auto below = [&](int64_t end) {
    return static_cast<int64_t>(random() % static_cast<uint64_t>(end));
  };
  for (int i = 0; i < 20'000; ++i) {
    TKRVVariant amount = Make(Currency, 0);
    int64_t exact = 0;
    for (int step = 0; step < 8; ++step) {
      // Prices are columns of money, or stand in the statement as fractions.
      const int64_t price = (below(3) ? below(20'000) : below(50'000'000)) * (kScale / 100);
      const TKRVVariant given =
          Make(below(2) ? Currency : Float, static_cast<double>(price) / kScale);
      const int64_t factor = 1 + below(12);
      switch (below(4)) {
        case 0:
          amount.Add(given);
          exact += price;
          break;
        case 1:
          amount.Subtract(given);
          exact -= price;
          break;
        case 2:
          if (std::abs(exact) > kMost) continue;
          amount.Multiply(Make(Float, static_cast<double>(factor) / 4));
          if (exact * factor % 4) step = 8;  // too fine for whole numbers
          exact = exact * factor / 4;
          break;
        default:
          if (exact % factor) continue;
          amount.Divide(TKRVVariant(factor));
          exact /= factor;
      }
      if (step < 8) {
        ASSERT_EQ(amount.GetAsDouble(), static_cast<double>(exact) / kScale) << i;
      }
    }
  }
}

TEST(Amounts, KeepWhatIsNoShortDecimal) {
  TKRVVariant third = Make(Currency, 1);
  third.Divide(TKRVVariant(3));
  EXPECT_EQ(third.GetAsDouble(), 1.0 / 3);
  third.Multiply(TKRVVariant(3));
  EXPECT_EQ(third.GetAsDouble(), 1);

  TKRVVariant fraction = Make(Float, 0.1);
  fraction.Add(Make(Float, 0.2));
  EXPECT_EQ(fraction.GetAsDouble(), 0.1 + 0.2) << "of no money";
  EXPECT_EQ(ToShortDecimal(1e300, 1e290), 1e300);
}

}  // namespace
}  // namespace krv
