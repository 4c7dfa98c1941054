// The subroutines through which Type 1 charstrings reach flex, hint replacement and blends.
#pragma once

#include <cstddef>

#include "cff_numbers.h"
#include "charstring_code.h"

namespace kerjet {

// Makes the subroutines, in the order of StandardSubr. With `inlineHints`, new hints follow the
// call of kReplaceHintsSubr; without, that call takes the number of a subroutine that has them.
IndexBuilder MakeStandardSubrs(size_t masters, bool inlineHints);

// PutCall and PutOtherSubrCall append to a Type 1 charstring.
void PutCall(Bytes& out, size_t subr);
void PutOtherSubrCall(Bytes& out, size_t arguments, OtherSubr subr);

}  // namespace kerjet
