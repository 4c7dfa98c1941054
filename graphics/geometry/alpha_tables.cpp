/*
 * Fills two 256 by 256 tables of bytes at compile time, so neither needs code at startup.
 */
#include "alpha_tables.h"

namespace olm {
namespace {

template <typename Entry>
constexpr AlphaTable Build(Entry entry) {
  AlphaTable table{};
  for (unsigned row = 0; row < 256; ++row)
    for (unsigned column = 0; column < 256; ++column)
      table.values[row][column] = static_cast<uint8_t>(entry(row, column));
  return table;
}

}  // namespace

constinit const AlphaTable AlphaMulTable = Build(MulAlpha);
// For 1 and 2 this is (255 + 1) / 2 = 128; b = 0 never divides.
constinit const AlphaTable AlphaDivTable =
    Build([](unsigned a, unsigned b) -> unsigned { return a < b ? (a * 255 + b / 2) / b : 255; });

}  // namespace olm
