/*
 * Merges the paired columns of a join into one value each. The base class converts the left values
 * to a type that suits both sides, and MakeRow then fills the gaps from the right side. Conditions
 * on the merged columns are tested here, not in the join.
 */
#include "common_columns_operator.h"

#include <algorithm>

#include "bits_array.h"

namespace krv {

namespace {

std::vector<TColumnType> GetCommonTypes(const std::vector<TKRVColumn>& left,
                                        const std::vector<TKRVColumn>& right) {
  std::vector<TColumnType> types;
  for (size_t i = 0; i < left.size(); ++i) {
    const TKRVColumn &l = left[i], &r = right[i];
    types.push_back(
        CombineTypes({l.Declared, l.Length, l.GetFacts()}, {r.Declared, r.Length, r.GetFacts()}));
    // Where the types don't combine, a common type is still chosen, since the record needs one for
    // both sides.
    if (types.back().Type == AdvancedType::None)
      types.back().Type = GetCommonAdvancedDataType(l.Declared, r.Declared, true);
  }
  return types;
}

}  // namespace

TKRVAOCommonColumns::TKRVAOCommonColumns(Ptr join, const std::vector<TKRVColumn>& left,
                                         const std::vector<TKRVColumn>& right)
    : TKRVAOConverted(std::move(join), left, GetCommonTypes(left, right), TPurpose::Mixture),
      others_(right) {}

void TKRVAOCommonColumns::Bind(const TKRVScope& outer) {
  input_->Bind(outer);
  TKRVAO::Bind(outer);
}

void TKRVAOCommonColumns::AllowAnyOrder(bool skipRepeats) {
  // A condition that counts rows depends on which rows come first, so the join must then keep its
  // order.
  if (!condition_.CountsRows()) input_->AllowAnyOrder(skipRepeats);
}

void TKRVAOCommonColumns::PostponeDetails() {
  const bool isRead = std::ranges::any_of(others_, &TKRVColumn::IsDetail) ||
                      (!condition_.IsEmpty() && ReadsDetails(*condition_.Root()));
  if (!isRead) TKRVAOConverted::PostponeDetails();
}

bool TKRVAOCommonColumns::MakeRow() {
  if (!TKRVAOConverted::MakeRow()) return false;
  for (size_t i = 0; i < others_.size(); ++i) {
    // A set bit marks a NULL on the left. The right value replaces it, and the result stays NULL
    // only if both are.
    if (IsBitSet(i, record_.data())) layout_.Copy(record_.data(), i, others_[i]);
  }
  return true;
}

}  // namespace krv
