// What a message about a syntax error can say beyond the place.
#pragma once

#include <string>
#include <string_view>

#include "expr_node.h"

namespace krv {

class TKRVLexer;

// For the message about a token that can't stand where the lexer is. A word of another dialect, there
// or right before, has something else here; and ORDER BY takes no expressions. Else the hint is empty.
// It is meant for the end of a format (krv_exception.h).
std::string GetSyntaxHint(const TKRVLexer& lexer);

// The same for the name of a type that isn't known.
std::string GetTypeHint(std::string_view type);

// Throws for a value like 2024-01-31, which is the number 1992, where it is stored or compared as a date.
void RefuseDateWithoutQuotes(TKRVExprNode& value, BaseType beside);

}  // namespace krv
