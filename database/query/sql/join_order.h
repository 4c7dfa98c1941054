// In which order the tables that FROM lists are joined.
#pragma once

#include <vector>

#include "query_operator.h"

namespace krv {

// The numbers of the inputs. It is their own order, but for an input that no condition connects to
// those before it: that one waits, so that no cross product is made that the query doesn't ask for.
std::vector<size_t> ChooseJoinOrder(const std::vector<TKRVAO::Ptr>& inputs,
                                    const TKRVExpression& where);

}  // namespace krv
