/*
 * Checks that the keys made from values agree with comparing the values themselves. The first test
 * pairs all listed values with each other and expects equal keys just where a comparison gives 0,
 * and an error on both sides or on neither. The second fills a TValueSet, which answers some
 * probes by comparison and others by key, and repeats its probes so that both ways have to agree.
 */
#include "value_key.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "native_errors.h"
#include "value_set.h"

namespace krv {
namespace {

TKRVVariant Text(std::string_view text, BaseType type = BaseType::String) {
  TKRVVariant value(type);
  value.SetAsString(text);
  return value;
}

std::vector<TKRVVariant> ListValues() {
  std::vector<TKRVVariant> values;
  for (const char* text : {"7", "007", "0.1", "1E20", "100000000000000000000", "True", "a", "A",
                           "é", "É", "€", "2024-02-01", "2024-2-1", "12:30"}) {
    for (const BaseType type : {BaseType::String, BaseType::WideString, BaseType::Memo,
                                BaseType::WideMemo, BaseType::Blob, BaseType::VarBytes}) {
      TKRVVariant value = Text(text);
      value.SetDataType(type);
      if (!value.IsNull()) values.push_back(value);
    }
  }
  // Text that older files have in a BLOB, text beyond the code page, and what a field filled up.
  for (const std::string_view bytes : {"\xE9", "\x80", "Σ", "\xFF", "a"})
    for (const BaseType type : {BaseType::Blob, BaseType::Bytes})
      values.push_back(Text(bytes, type));
  // The length of 3 is given because a string_view made from the literal alone would end at the
  // first zero byte.
  values.push_back(Text(std::string_view("a\0\0", 3), BaseType::Bytes));
  TKRVVariant greek(BaseType::WideString);
  for (const char16_t* text : {u"Σ", u"σ", u"ς", u"Ά"}) {
    greek.SetAsWideString(text);
    values.push_back(greek);
  }
  for (const double number :
       {7.0, 0.1, -2.5, 0.0, -0.0, 1e20, 1e300, 9007199254740993.0, std::nan("")}) {
    for (const BaseType type : {BaseType::Byte, BaseType::LargeInt, BaseType::Single,
                                BaseType::Float, BaseType::Extended, BaseType::Currency}) {
      TKRVVariant value;
      value.SetAsDouble(number);
      try {
        value.ConvertToType(type);
      } catch (const EKRVException&) {
        // A type that refuses the number just adds no value to the list.
        continue;
      }
      values.push_back(value);
    }
  }
  // A double can't hold 9007199254740993: the literal in the loop above has become
  // 9007199254740992. Put as an integer, it stays exact, so the list has two neighbours that a
  // detour by way of a double would make equal.
  values.emplace_back().Put(BaseType::LargeInt, int64_t{9007199254740993});
  values.emplace_back().Put(BaseType::Logical, int16_t{-1});
  values.emplace_back().Put(BaseType::Date, int32_t{738917});
  values.emplace_back().Put(BaseType::Time, int32_t{45000000});
  values.emplace_back().Put(BaseType::DateTime, TKRVTimeStamp{738917, 0});
  values.emplace_back().Put(BaseType::DateTime, TKRVTimeStamp{738917, 45000000});
  return values;
}

// Nothing for an error.
std::optional<bool> IsTrue(auto condition) {
  try {
    return condition();
  } catch (const EKRVException&) {
    // Empty rather than false, so that an error matches only another error when two results are
    // compared.
    return {};
  }
}

TEST(ValueKey, IsTheSameForValuesThatCompareAsEqual) {
  const std::vector<TKRVVariant> values = ListValues();
  TValueKey left, right;
  for (const TKRVVariant& a : values) {
    for (const TKRVVariant& b : values) {
      const TKeyKind kind = GetKeyKind(a.DataType(), b.DataType());
      const auto haveOneKey = [&](TKeyKind of) {
        // Without a common kind there is no key to make. The throw turns this into an empty
        // result, which has to meet a comparison that throws, not one that finds a difference.
        if (of == TKeyKind::None) throw EKRVException(errors::TypesNotComparable, "");
        return std::ranges::equal(left.Make(a, of), right.Make(b, of));
      };
      const auto describe = [](const TKRVVariant& value) {
        return std::string(BaseTypeToSQLName(value.DataType())) + " " + value.GetAsString();
      };
      const auto equal = IsTrue([&] { return a.Compare(b) == 0; });
      EXPECT_EQ(IsTrue([&] { return haveOneKey(kind); }), equal)
          << describe(a) << ", " << describe(b);
      EXPECT_EQ(IsTrue([&] { return haveOneKey(InAnyCase(kind)); }),
                IsTrue([&] { return a.CompareInAnyCase(b) == 0; }))
          << describe(a) << ", " << describe(b);
      // This asks whether Compare gave an answer at all, not whether the values are equal: the
      // optional holds false for an unequal pair, and such pairs matter here.
      if (equal && HasPositions(kind)) {
        const double difference = GetKeyPosition(a, kind) - GetKeyPosition(b, kind);
        // Positions must not contradict the order of the values. Positions 3 and 5 with a Compare
        // of 1 give -2, which fails; equal positions of different values give 0 and pass.
        EXPECT_FALSE(difference * a.Compare(b) < 0) << describe(a) << ", " << describe(b);
      }
    }
  }
}

TEST(ValueSet, FindsProbesOfAllKinds) {
  TValueSet numbers;
  numbers.Start(BaseType::Integer);
  for (int32_t i = 0; i < 20; ++i) {
    TKRVVariant number;
    // Halving gives each number from 0 to 9 twice, so 20 additions must leave 10 values.
    number.Put(BaseType::Integer, i / 2);
    numbers.Add(number);
  }
  EXPECT_EQ(numbers.Values().size(), 10);
  EXPECT_FALSE(numbers.Contains(TKRVVariant()));
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(numbers.Contains(Text("7")));
    EXPECT_FALSE(numbers.Contains(Text("007")));
  }

  TValueSet texts;
  texts.Start(BaseType::String);
  // The order matters: the comparisons stop at the first match, so a probe for the first text's
  // day never reaches "no date". The next day, 738918, matches nothing before it and must throw in
  // each round.
  for (const char* text : {"2024-2-1", "no date"}) texts.Add(Text(text));
  TKRVVariant day;
  day.Put(BaseType::Date, int32_t{738917});
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(texts.Contains(day));
  day.Put(BaseType::Date, int32_t{738918});
  for (int i = 0; i < 3; ++i) EXPECT_THROW(texts.Contains(day), EKRVException);
}

}  // namespace
}  // namespace krv
