// The two ways to one cipher, apart for their tests.
#pragma once

#include "ciphers.h"

namespace krv {

extern const TCipherClass TCipher_RijndaelByTables;
extern const TCipherClass
    TCipher_RijndaelByInstructions;  // only where the processor has them ("aes")

}  // namespace krv
