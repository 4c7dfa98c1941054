/*
 * Finds the characters that a compatibility character is made of by binary search in a constant
 * table. The rows must stay in ascending order of value, or the search would miss some of them.
 * Four rows, 0xF00C, 0xF00D, 0xF012 and 0xF013, are private-use values that cjk_codes.cpp pairs
 * with Japanese CIDs.
 */
#include "compatibility_forms.h"

#include <algorithm>

namespace kerjet {
namespace {

// Seven units hold the longest entry, the six characters for 0x3316, and the null that must end
// each one. A longer text needs a larger array.
struct Decomposition {
  char16_t value;
  char16_t units[7];
};

// Sorted.
constexpr Decomposition kDecompositions[] = {
    {0x00BC, u"1⁄4"},          {0x00BD, u"1⁄2"},      {0x00BE, u"3⁄4"},
    {0x2116, u"No"},           {0x2121, u"Tel"},      {0x2153, u"1⁄3"},
    {0x2154, u"2⁄3"},          {0x2155, u"1⁄5"},      {0x2156, u"2⁄5"},
    {0x2157, u"3⁄5"},          {0x2158, u"4⁄5"},      {0x2159, u"1⁄6"},
    {0x215A, u"5⁄6"},          {0x215B, u"1⁄8"},      {0x215C, u"3⁄8"},
    {0x215D, u"5⁄8"},          {0x215E, u"7⁄8"},      {0x3004, u"JIS"},
    {0x3300, u"アパート"},     {0x3303, u"アール"},   {0x3305, u"インチ"},
    {0x330D, u"カロリー"},     {0x3314, u"キロ"},     {0x3315, u"キログラム"},
    {0x3316, u"キロメートル"}, {0x3318, u"グラム"},   {0x331E, u"コーポ"},
    {0x3322, u"センチ"},       {0x3323, u"セント"},   {0x3326, u"ドル"},
    {0x3327, u"トン"},         {0x332A, u"ハイツ"},   {0x332B, u"パーセント"},
    {0x3331, u"ビル"},         {0x3333, u"フィート"}, {0x3336, u"ヘクタール"},
    {0x3339, u"ヘルツ"},       {0x333B, u"ページ"},   {0x3342, u"ホーン"},
    {0x3347, u"マンション"},   {0x3349, u"ミリ"},     {0x334A, u"ミリバール"},
    {0x334D, u"メートル"},     {0x334E, u"ヤード"},   {0x3351, u"リットル"},
    {0x3357, u"ワット"},       {0x337B, u"平成"},     {0x337C, u"昭和"},
    {0x337D, u"大正"},         {0x337E, u"明治"},     {0x337F, u"株式会社"},
    {0x3385, u"KB"},           {0x3386, u"MB"},       {0x3387, u"GB"},
    {0x3388, u"cal"},          {0x3389, u"kcal"},     {0x338E, u"mg"},
    {0x338F, u"kg"},           {0x3390, u"Hz"},       {0x3396, u"ml"},
    {0x3397, u"dl"},           {0x3398, u"kl"},       {0x339C, u"mm"},
    {0x339D, u"cm"},           {0x339E, u"km"},       {0x339F, u"mm2"},
    {0x33A0, u"cm2"},          {0x33A1, u"m2"},       {0x33A2, u"km2"},
    {0x33A3, u"mm3"},          {0x33A4, u"cm3"},      {0x33A5, u"m3"},
    {0x33A6, u"km3"},          {0x33B0, u"ps"},       {0x33B1, u"ns"},
    {0x33B3, u"ms"},           {0x33C4, u"cc"},       {0x33C8, u"dB"},
    {0x33CB, u"HP"},           {0x33CC, u"in"},       {0x33CD, u"KK"},
    {0x33D4, u"mb"},           {0xF00C, u"TB"},       {0xF00D, u"FAX"},
    {0xF012, u"有限会社"},     {0xF013, u"財団法人"}, {0xFB00, u"ff"},
    {0xFB01, u"fi"},           {0xFB02, u"fl"},       {0xFB03, u"ffi"},
    {0xFB04, u"ffl"},
};

}  // namespace

// The search stops at the first row that isn't below the value, so the row must still be compared:
// 0x2117 stops at 0x2121 and gives an empty view. 0xFB05 runs past the last row, which is why the
// end is tested first. The view is made from a pointer and stops at the null, so 0x2116 gives two
// characters, not seven. It points into constant data and stays valid.
std::u16string_view CompatibilityDecomposition(char16_t value) {
  const auto* row = std::ranges::lower_bound(kDecompositions, value, {}, &Decomposition::value);
  return row != std::end(kDecompositions) && row->value == value ? row->units : u"";
}

}  // namespace kerjet
