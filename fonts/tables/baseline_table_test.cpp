#include "baseline_table.h"

#include <gtest/gtest.h>

#include <string>

#include "sfnt.h"

namespace kerjet {
namespace {

using namespace std::string_literals;

// Only a vertical axis, with 'ideo' and 'romn' at 0 and 120 for 'hani', at -120 and 0 for 'latn'.
const std::string kTable =
    "\0\1\0\0\0\0\0\x08"s               // header
    "\0\4\0\x0E"s                       // axis
    "\0\2ideoromn"s                     // tag list
    "\0\2hani\0\x0Elatn\0\x10"s         // script list
    "\0\4\0\x0A"s                       // the two scripts
    "\0\0\0\2\0\x10\0\x14"s             // values of 'hani'
    "\0\1\0\2\0\x10\0\x08"s             // values of 'latn'
    "\0\1\0\0\0\2\0\x78\0\1\xFF\x88"s;  // coordinates

Baselines Read(std::string_view table, std::optional<uint32_t> script) {
  return GetBaselines(platform::ByteView(table), script);
}

TEST(BaselineTable, GivesTheCoordinatesOfOneScript) {
  EXPECT_EQ(LookupBaseline(Read(kTable, "latn"_tag), "ideo"_tag, true), -120);
  EXPECT_TRUE(Read(kTable, "cyrl"_tag).empty());
  const Baselines first = Read(kTable, std::nullopt);
  EXPECT_EQ(LookupBaseline(first, "romn"_tag, true), 120);
  EXPECT_EQ(LookupBaseline(first, "romn"_tag, false), std::nullopt);
  EXPECT_EQ(LookupBaseline(first, "hang"_tag, true), std::nullopt);
}

TEST(BaselineTable, RefusesDamage) {
  constexpr size_t kVersion = 1, kValueCount = 43, kCoordinateFormat = 57;
  for (size_t field : {kVersion, kValueCount, kCoordinateFormat}) {
    std::string damaged = kTable;
    damaged[field] = 9;
    EXPECT_THROW(Read(damaged, "hani"_tag), platform::DamagedData) << field;
  }
}

}  // namespace
}  // namespace kerjet
