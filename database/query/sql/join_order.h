// In which order the tables that FROM lists are joined.
#pragma once

#include <vector>

#include "query_operator.h"

namespace krv {

// Hands each input those conditions of WHERE that read nothing else, so that it can tell how many
// rows they leave.
void GiveOwnConditions(const std::vector<TKRVAO::Ptr>& inputs, TKRVExpression& where);

// Whether an ON condition over the inputs from `first` to `end` would mean the same in WHERE.
bool MeansTheSameInWhere(const TKRVExpression& on, const std::vector<TKRVAO::Ptr>& inputs,
                         size_t first, size_t end);

// The numbers of the inputs. It is their own order, but for an input that no condition connects to
// those before it: that one waits, so that no cross product is made that the query doesn't ask for.
// Where that order would make many rows on the way, one is chosen that makes fewer.
std::vector<size_t> ChooseJoinOrder(const std::vector<TKRVAO::Ptr>& inputs,
                                    const TKRVExpression& where);

}  // namespace krv
