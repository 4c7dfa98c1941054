// Chooses the order in which the tables of FROM are joined.
#pragma once

#include <vector>

#include "query_operator.h"

namespace krv {

// Moves conditions of WHERE that read a single input into that input, so that it can estimate how
// many rows they leave.
void GiveOwnConditions(const std::vector<TKRVAO::Ptr>& inputs, TKRVExpression& where);

// Whether an ON condition over the inputs from `first` to `end` would mean the same in WHERE.
bool MeansTheSameInWhere(const TKRVExpression& on, const std::vector<TKRVAO::Ptr>& inputs,
                         size_t first, size_t end);

// Returns the numbers of the inputs in join order. This is their own order, but an input that no
// condition connects to those before it waits, to avoid a cross product that the query doesn't ask
// for. If that order would make many intermediate rows, one is chosen that makes fewer.
std::vector<size_t> ChooseJoinOrder(const std::vector<TKRVAO::Ptr>& inputs,
                                    const TKRVExpression& where);

}  // namespace krv
