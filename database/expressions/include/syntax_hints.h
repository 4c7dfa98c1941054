// Hints that messages about syntax errors add: how the mistake is corrected.
#pragma once

#include <string>
#include <string_view>

#include "expr_node.h"
#include "krv_exception.h"

namespace krv {

class TKRVLexer;

// The hint for a message about an unexpected token at the lexer's position: what replaces a word of
// another SQL dialect there or right before, or the rule that a common mistake breaks. Empty when
// there is none. Append it to a format (krv_exception.h).
std::string GetSyntaxHint(const TKRVLexer& lexer);

// The same for the name of a type that isn't known, at the lexer's position.
std::string GetTypeHint(const TKRVLexer& lexer, bool isCast);

// How an amount is rounded as merchants do: halves away from zero. NULL stays NULL.
inline constexpr std::string_view kRoundingHint =
    ". For two decimals, write SIGN(a) * FLOOR(0.5 + ABS(a) * 100) / 100.0";

// Throws for a value like 2024-01-31 or 1/31/2024, which are the numbers 1992 and 0, or 20240131, which is no day
// either, where it is stored or compared as a date. Where it is compared, for a year alone, too.
void RefuseDateWithoutQuotes(TKRVExprNode& value, BaseType beside, bool isCompared = false);

// Throws for a part of a day like 1/24 or 15/1440 beside a date or a number of days: whole numbers divide as such, so
// that it is 0.
void RefuseLostHours(const std::vector<TKRVExprNode::Ptr>& operands);

// The text in double quotes with which a value or condition begins that reads no column of its own rows, as MAX("id")
// or "id" <> 1: it may be meant as a column. Null without one, in COUNT("id"), and where a condition below begins with
// it.
const TKRVExprNodeConst* FindQuotedText(TKRVExprNode& node);
EKRVException TextForColumn(const TKRVExprNodeConst& text);

}  // namespace krv
