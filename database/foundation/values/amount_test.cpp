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

// Purchases, sales and payments, computed in money and, for comparison, in whole hundredths of a cent, which need no
// rounding.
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

// Sums and products that programs compute in doubles.
TEST(Amounts, AreSettledAsTheyAreStoredAndCompared) {
  std::mt19937_64 random(100);
  const auto cents = [&](uint64_t end) { return static_cast<double>(random() % end) / 100; };
  for (int i = 0; i < 20'000; ++i) {
    const double price = cents(20'000), paid = cents(100'000'000), pieces = 1 + random() % 12;
    const double total = std::nearbyint(price * pieces * 100) / 100;
    for (const double reckoned : {pieces * price, paid + total - paid, total * 1.19 / 1.19}) {
      TKRVVariant amount(Currency);
      amount.SetAsDouble(reckoned);
      ASSERT_EQ(amount.GetAsDouble(), total) << i;
      ASSERT_EQ(Make(Currency, total).Compare(Make(Float, reckoned)), 0) << i;
      amount.SetReference(Make(Float, reckoned).Data(),
                          Currency);  // as older versions have stored it
      ASSERT_EQ(amount.GetAsDouble(), total) << i;
    }
    // An index that has such doubles is searched between the first and the last one that stand for an amount.
    const TAmountTraces traces(total);
    for (const double end : {traces.First, traces.Last}) {
      for (const double number : {std::nextafter(end, -1), end, std::nextafter(end, 1e9)}) {
        ASSERT_EQ(SettleAmount(number) < total, number < traces.First) << i;
        ASSERT_EQ(SettleAmount(number) > total, number > traces.Last) << i;
      }
    }
  }
  EXPECT_EQ(SettleAmount(1.0 / 3), 1.0 / 3);
  EXPECT_EQ(SettleAmount(0.00000001), 0.00000001);
  EXPECT_EQ(SettleAmount(3 * 1.1 - 3.3), 0);
  EXPECT_FALSE(std::signbit(SettleAmount(-0.0)));
  EXPECT_EQ(SettleAmount(1e300), 1e300);
}

}  // namespace
}  // namespace krv
