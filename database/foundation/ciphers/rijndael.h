// The table and AES-instruction implementations of Rijndael, declared separately for their tests.
#pragma once

#include "ciphers.h"

namespace krv {

extern const TCipherClass TCipher_RijndaelByTables;
// Only for processors with the "aes" instructions; the wide variant only if HasWideRijndael.
extern const TCipherClass TCipher_RijndaelByInstructions, TCipher_RijndaelByWideInstructions;
bool HasWideRijndael();

}  // namespace krv
