// The properties come from two files, one entry a line:
//
//   UnicodeData.txt   00C5;LATIN CAPITAL LETTER A WITH RING ABOVE;Lu;...
//   CORPCHAR.TXT      0xF860 # transcoding hint: group next 2 characters
//                     0xF87E # transcoding hint: variant tag
#include "character_properties.h"

#include <algorithm>
#include <new>
#include <string_view>
#include <utility>

#include "file_parser.h"

namespace kerjet {
namespace {

using enum CharacterCategory;

// ReadCorporateHints stops at the first entry above this code, so any hints listed behind it are
// not read.
constexpr char16_t kLastHint = 0xF87F;

// These weights also serve as markers. IsVisibleCharacter recognises three of them by value, so no
// block weight, nor one adjusted by 1, may equal 600, 700 or 800.
constexpr int kMarkWeight = 900;
constexpr int kSoftHyphenWeight = 800;
constexpr int kSeparatorWeight = 700;
constexpr int kControlWeight = 600;

constinit EngineLocal<UnicodePropertyTable> propertyTable;

// Names that aren't listed, such as those of digits, give Other. So do the names for surrogates
// and private use, which the constructor sets by range instead.
CharacterCategory CategoryNamed(std::string_view name) {
  static constexpr std::pair<std::string_view, CharacterCategory> kNames[] = {
      {"Lo", OtherLetter},
      {"Lu", CasedLetter},
      {"Ll", CasedLetter},
      {"Lt", CasedLetter},
      {"Lm", CasedLetter},
      {"Mn", Mark},
      {"Mc", Mark},
      {"Me", Mark},
      {"Zs", Space},
      {"Zl", LineOrParagraphSeparator},
      {"Zp", LineOrParagraphSeparator},
      {"Pd", Dash},
      {"Sm", MathSymbol},
      {"Cc", Control},
      {"Cf", Format},
  };
  for (const auto& [text, category] : kNames) {
    if (text == name) return category;
  }
  return Other;
}

CorporateHint HintNamed(std::string_view text) {
  constexpr std::string_view kGroup = "transcoding hint: group next ";
  if (text.starts_with("transcoding hint: variant tag")) return CorporateHint::VariantTag;
  if (!text.starts_with(kGroup)) return CorporateHint::None;
  text.remove_prefix(kGroup.size());
  // Takes the whole run of digits, so that a count of 24 isn't mistaken for 2.
  const std::string_view count = text.substr(0, text.find_first_not_of("0123456789"));
  if (count == "2") return CorporateHint::GroupOf2;
  if (count == "3") return CorporateHint::GroupOf3;
  return count == "4" ? CorporateHint::GroupOf4 : CorporateHint::None;
}

bool UniDataFileExists(const char* name) {
  return FileParser({DataFolderKind::UniData, name}, FileParser::Comments::Anywhere).IsOpen();
}

// An entry covers the high bytes above the previous entry up to its own. U+0915 has high byte
// 0x09, and the first entry not below it is 0x0F, which gives 5000. The entries must stay sorted,
// and the one for 0xFF guarantees that the search finds something.
int BlockWeight(char16_t unit) {
  struct Blocks {
    uint8_t lastHighByte;
    int weight;
  };
  static constexpr Blocks kWeights[] = {
      {0x00, 10000}, {0x01, 9000}, {0x02, 8990}, {0x03, 7500}, {0x04, 7000}, {0x05, 6000},
      {0x06, 6500},  {0x07, 5000}, {0x08, 0},    {0x0F, 5000}, {0x10, 4000}, {0x11, 7800},
      {0x17, 3000},  {0x18, 4000}, {0x1D, 0},    {0x1E, 9970}, {0x1F, 7490}, {0x20, 7700},
      {0x21, 2500},  {0x22, 7600}, {0x23, 2300}, {0x24, 2000}, {0x25, 1000}, {0x26, 2200},
      {0x27, 2100},  {0x28, 1000}, {0x2D, 0},    {0x2E, 8600}, {0x2F, 8500}, {0x30, 8100},
      {0x31, 7790},  {0x32, 8700}, {0x33, 8800}, {0x4D, 8890}, {0x9F, 8900}, {0xA4, 3000},
      {0xAB, 0},     {0xD7, 7900}, {0xF8, 0},    {0xFA, 8880}, {0xFD, 6490}, {0xFE, 8870},
      {0xFF, 8200},
  };
  return std::ranges::lower_bound(kWeights, unit >> 8, {}, &Blocks::lastHighByte)->weight;
}

}  // namespace

UnicodePropertyTable::UnicodePropertyTable() {
  // UnicodeData.txt gives these ranges only by their first and last characters, so reading it line
  // by line can't fill them. Surrogates end at 0xDF and private use runs from 0xE0 to 0xF8.
  for (unsigned high = 0xD8; high <= 0xF8; ++high) {
    categories_.Set(Code::OneByte(high), high < 0xE0 ? Surrogate : PrivateUse);
  }
  // The corporate hints are read only from a complete data folder: one that also has these two files, which the
  // engine doesn't read.
  if (ReadCategories() && UniDataFileExists("CompositionExclusions.txt") &&
      UniDataFileExists("EastAsianWidth.txt")) {
    ReadCorporateHints();
  }
}

// Returns false only if the file can't be opened. Lines without the expected fields are skipped.
bool UnicodePropertyTable::ReadCategories() {
  FileParser file({DataFolderKind::UniData, "UnicodeData.txt"}, FileParser::Comments::Anywhere);
  if (!file.IsOpen()) return false;
  while (const Code unit = file.NextCodeLine()) {
    // The two semicolons end the code and the name, and the category follows.
    if (!file.FindText(";") || !file.FindText(";")) continue;
    const CharacterCategory category = CategoryNamed(file.NextToken(';'));
    // Other isn't stored, which keeps the first and last lines of the surrogate and private-use
    // ranges from overwriting what the constructor has set.
    if (category != Other) categories_.Set16(unit.Value(), category);
  }
  return true;
}

void UnicodePropertyTable::ReadCorporateHints() {
  // Comments are recognised only at the start of a line, because the hint itself stands behind a #
  // later in the line.
  FileParser file(kCorporateCharactersFile, FileParser::Comments::AtLineStart);
  while (const Code unit = file.NextCodeLine()) {
    if (unit.Value() > kLastHint) break;
    if (file.FindText("#")) hints_.Set16(unit.Value(), HintNamed(file.NextToken('#')));
  }
}

// Access to the table can run out of memory, which becomes a null pointer here. Callers must test
// for it. After DeleteUnicodePropertyTable the pointer must no longer be used.
const UnicodePropertyTable* GetUnicodePropertyTable() {
  try {
    return &*propertyTable;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

void DeleteUnicodePropertyTable() { propertyTable.Reset(); }

// A higher weight wins when characters compete. The category can override the weight of the block,
// and without a table the block weight alone decides.
int GetUnicodePreference(char16_t unit) {
  constexpr char16_t kSoftHyphen = 0x00AD;
  constexpr char16_t kMongolianSoftHyphen = 0x1806;
  constexpr char16_t kParallelTo = 0x2225;   // wins over U+2016, the double vertical line
  constexpr char16_t kCircledDash = 0x229D;  // loses against U+2296, the circled minus

  const int weight = BlockWeight(unit);
  const UnicodePropertyTable* table = GetUnicodePropertyTable();
  switch (table ? table->GetCharacterCategory(unit) : Other) {
    case Mark:
      return kMarkWeight;
    case LineOrParagraphSeparator:
      return kSeparatorWeight;
    case Dash:
      return unit == kSoftHyphen || unit == kMongolianSoftHyphen ? kSoftHyphenWeight : weight;
    case MathSymbol:
      // U+2225 gets 7700 + 1 = 7701 instead of the 7600 of its own block, just enough to beat
      // U+2016. U+229D drops to 7599, just below U+2296.
      if (unit == kParallelTo) return BlockWeight(0x2016) + 1;
      return unit == kCircledDash ? weight - 1 : weight;
    case Control:
    case Format:
      // Newer data files list the soft hyphen here rather than among the dashes.
      return unit == kSoftHyphen ? kSoftHyphenWeight : kControlWeight;
    default:
      return weight;
  }
}

// Judges by the weight alone, so spaces and marks count as visible, as do characters from blocks
// of weight 0. Without a property table every character does.
bool IsVisibleCharacter(char16_t unit) {
  const int weight = GetUnicodePreference(unit);
  return weight != kControlWeight && weight != kSeparatorWeight && weight != kSoftHyphenWeight;
}

}  // namespace kerjet
