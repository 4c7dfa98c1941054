#include "row_order.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "made_records.h"
#include "row_store.h"

namespace krv {
namespace {

// Rows of a number, a text and a fraction.
class Numbered final : public TKRVAO {
 public:
  explicit Numbered(AdvancedType textType = AdvancedType::String) {
    SetRecords({0});
    layout_.AddColumn({AdvancedType::LargeInt, 0});
    layout_.AddColumn({textType, 30});
    layout_.AddColumn({AdvancedType::Float, 0});
    layout_.Finish(&row_[0], this);
    recordSizes_[0] = layout_.RecordSize();
    record_.resize(layout_.RecordSize());
    row_[0] = record_.data();
  }
  void First() override {}
  TSortColumn Column(size_t number, bool descending) const {
    return {*this, layout_.Column(number), descending};
  }
  void Set(std::initializer_list<TKRVVariant> values) {
    size_t column = 0;
    for (const TKRVVariant& value : values) layout_.Put(record_.data(), column++, value);
  }

 protected:
  bool MakeRow() override { return false; }

 private:
  TRecordLayout layout_;
  std::vector<std::byte> record_;
};

template <class T>
TKRVVariant ValueOf(BaseType type, T value) {
  TKRVVariant variant;
  variant.Put(type, value);
  return variant;
}

TEST(RowOrder, IsThatOfComparisonsAndStable) {
  std::mt19937 random(3);
  const auto any = [&](int count) { return static_cast<int>(random() % count); };
  const char* const words[] = {"a",    "A",        "ä",          "ab",         "aB",
                               "same", "same beg", "same begin", "same Begin", "Zz"};
  const struct {
    AdvancedType text;
    int count;
  } cases[] = {{AdvancedType::String, 5},        {AdvancedType::String, 300},
               {AdvancedType::String, 3000},     {AdvancedType::WideString, 300},
               {AdvancedType::WideString, 3000}, {AdvancedType::Memo, 2000},
               {AdvancedType::WideMemo, 2000}};
  for (const auto& [textType, count] : cases) {
    Numbered rows(textType);
    TRowStore store(false);
    const bool isWide = textType == AdvancedType::WideString || textType == AdvancedType::WideMemo;
    for (int i = 0; i < count; ++i) {
      TKRVVariant text(isWide ? BaseType::WideString : BaseType::String);
      if (any(10) > 0) text.SetAsString(std::string(words[any(10)]) + words[any(10)]);
      if (isWide && !text.IsNull() && any(3) == 0)
        text.SetAsWideString(std::u16string(any(4), u's') + u"\u0416" + text.GetAsWideString());
      // Two neighbours that a shorter number would not tell apart.
      const int64_t number = (any(2) ? INT64_MAX : INT64_MIN / 2) - any(2);
      rows.Set({ValueOf(BaseType::LargeInt, number), text,
                any(5) ? ValueOf(BaseType::Float, (any(9) - 4) / 2.0) : TKRVVariant()});
      store.Add(rows);
    }
    for (const size_t first : {0, 1, 2}) {
      const TSortColumn columns[] = {rows.Column(first, any(2)),
                                     rows.Column((first + 1) % 3, any(2))};
      std::vector<TRow> expected;
      for (size_t i = 0; i < store.Count(); ++i) expected.push_back(store[i]);
      std::ranges::stable_sort(
          expected, [&](TRow a, TRow b) { return CompareRows(a, columns, b, columns) < 0; });
      store.Sort(columns);
      for (size_t i = 0; i < store.Count(); ++i) ASSERT_EQ(store[i], expected[i]) << i;
    }
  }
}

}  // namespace
}  // namespace krv
