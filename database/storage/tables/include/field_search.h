// The condition of Locate: some fields compared with values.
//
// NULL is a value here, below all others.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "base_expression.h"
#include "cursor.h"

namespace krv {

class FieldSearch : public TKRVBaseExpression {
 public:
  // Over the records of an open cursor.
  explicit FieldSearch(TKRVLocalCursor& cursor, TKRVLocalCursor::LocateOptions options = {})
      : cursor_(cursor), options_(options) {}

  // Throws (FieldUnknown) when the cursor has no such field.
  void Add(std::string_view field, TKRVKeyRelation relation, const TKRVVariant& value);

  void AssignRecordBuffer(const std::byte* record) override { record_ = record; }
  bool IsTrue() override;
  bool IsEmpty() const override { return tests_.empty(); }
  void ListComparisons(std::vector<TKRVFieldComparison>& found) const override;

 private:
  struct Test {
    size_t fieldNo;
    TKRVKeyRelation relation;
    TKRVVariant value;
    TKRVVariant first = {},
                behind = {};  // of the texts that begin with the value; null: no such bound
  };
  bool MayGoOn(const Test& test) const { return options_.PartialKey && test.value.IsString(); }

  TKRVLocalCursor& cursor_;
  TKRVLocalCursor::LocateOptions options_;
  std::vector<Test> tests_;
  const std::byte* record_ = nullptr;
};

}  // namespace krv
