// The table and AES-instruction implementations of Rijndael, declared separately for their tests.
#pragma once

#include "ciphers.h"

namespace krv {

extern const TCipherClass TCipher_RijndaelByTables;
// Only where the processor has them: "aes", and for the wide ones what HasWideRijndael asks for.
extern const TCipherClass TCipher_RijndaelByInstructions, TCipher_RijndaelByWideInstructions;
bool HasWideRijndael();

}  // namespace krv
