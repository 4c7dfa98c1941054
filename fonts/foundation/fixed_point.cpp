/*
 * Multiplies two affine matrices into one that applies the second and then the first; a null
 * pointer stands for the identity.
 */
#include "fixed_point.h"

namespace kerjet {

FixedMatrix2x3 ConcatFixedMatrix2x3(const FixedMatrix2x3* first, const FixedMatrix2x3* second) {
  const FixedMatrix2x3& m = first ? *first : kIdentityMatrix2x3;
  const FixedMatrix2x3& n = second ? *second : kIdentityMatrix2x3;
  // The sum is formed in double and truncated once, so the two products don't lose fractions
  // separately.
  const auto sum = [](Fixed x, Fixed byX, Fixed y, Fixed byY, Fixed shift = 0) {
    return TruncateToFixed(FixedToDouble(x) * FixedToDouble(byX) +
                           FixedToDouble(y) * FixedToDouble(byY) + FixedToDouble(shift));
  };
  return {sum(n.a, m.a, n.b, m.c),         sum(n.a, m.b, n.b, m.d),
          sum(n.c, m.a, n.d, m.c),         sum(n.c, m.b, n.d, m.d),
          sum(n.tx, m.a, n.ty, m.c, m.tx), sum(n.tx, m.b, n.ty, m.d, m.ty)};
}

}  // namespace kerjet
