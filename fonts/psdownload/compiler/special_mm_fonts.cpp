/*
 * Recognizes certain multiple-master fonts by name, and rewrites replacement glyph programs as
 * Type 2 charstrings. The rewriting gathers operands in a list and writes them out just before the
 * operator that uses them, so they can still be changed when the operator is known.
 */
#include "special_mm_fonts.h"

#include "cff_font_set.h"
#include "glyph_record.h"

namespace kerjet {
namespace {

constexpr SpecialMMFont OwnNDV(std::string_view name) { return {.name = name, .ownNDV = true}; }
constexpr SpecialMMFont OwnCDV(std::string_view name) { return {.name = name, .ownCDV = true}; }
constexpr SpecialMMFont NoClamp(std::string_view name) { return {.name = name, .noClamp = true}; }

// clang-format off
constexpr SpecialMMFont kFonts[] = {
    OwnCDV("PelmarMM"), OwnCDV("PelmarMM-Alt"), OwnCDV("PelmarMM-Ep"), OwnCDV("PelmarMM-It"),
    OwnCDV("PelmarMM-ItAlt"), OwnCDV("PelmarMM-ItEp"), OwnCDV("PelmarMM-ItSC"),
    OwnCDV("PelmarMM-SC"), OwnCDV("PelmarMM-Sw"),
    NoClamp("QuennelSansMM"), NoClamp("QuennelSansXMM"), NoClamp("QuennelSerifMM"),
    {"OrvenMM"}, {"OrvenMM-It"}, {"BrantleMM"},
    OwnNDV("TaskaMM"), OwnNDV("TaskaMM-Ep"), OwnNDV("TaskaMM-It"), OwnNDV("TaskaMM-ItEp"),
    OwnNDV("TaskaMM-ItSC"), OwnNDV("TaskaMM-SC"), OwnNDV("TaskaMM-Sw"),
    {"TaskaMM-Or1"}, {"TaskaMM-Or2"}, {"TaskaMM-Or3"},
};
// clang-format on

}  // namespace

// The name is cut only if it has a plus sign: "ABCDEF+OrvenMM_215_600" finds OrvenMM, but
// "OrvenMM_215_600" finds nothing. The result points into a static table.
const SpecialMMFont* FindSpecialMMFont(std::string_view fontName) {
  if (const size_t plus = fontName.rfind('+'); plus != std::string_view::npos) {
    fontName.remove_prefix(plus + 1);
    fontName = fontName.substr(0, fontName.find('_'));
  }
  const auto found = std::ranges::find(kFonts, fontName, &SpecialMMFont::name);
  return found == std::end(kFonts) ? nullptr : found;
}

// The programs all read: side bearing 0, a blended width, hsbw; arithmetic on the weights through
// OtherSubrs; a call of the subroutine whose number that leaves.
Bytes ReplacementCharstring(const NamedMMGlyph& glyph, size_t masters) {
  const Bytes program = glyph.Program();
  Bytes out;
  Vector<Fixed> numbers;
  const auto write = [&](CharOp op) {
    for (Fixed number : std::exchange(numbers, {})) CffEncodeFixed(out, number);
    PutOperator(out, op);
  };
  for (CharstringReader code{platform::ByteView(program)}; !code.AtEnd();) {
    if (code.AtType2Number()) {
      numbers.push_back(code.Type2Number());
      continue;
    }
    // An operator that fits no branch below, such as hsbw, writes nothing; the blended width
    // simply stays on the stack.
    const CharOp op = code.Operator();
    if (op == CharOp::CallSubr && !numbers.empty()) {
      // Drops the side bearing, and puts the number of blended values, 1, in place of the
      // subroutine number.
      numbers.erase(numbers.begin());
      numbers.back() = kFixedOne;
      write(CharOp::Blend);
    } else if (op == CharOp::CallSubr) {
      // The subroutine number is already on the stack, left by the arithmetic. callsubr adds the
      // bias back, so kFirstKeptSubr + 2 calls local subroutine 2.
      numbers = {IntToFixed(-NamedMMFont::kFirstKeptSubr - CffIndex::BiasFor(0))};
      write(CharOp::Add);
      write(CharOp::CallSubr);
    } else if (op == CharOp::CallOtherSubr) {
      const auto subr = static_cast<OtherSubr>(numbers.back() >> 16);
      // Drops the argument count and the OtherSubr number, which the Type 2 operators don't take.
      numbers.resize(numbers.size() - 2);
      if (subr == OtherSubr::StoreWeights)
        numbers = {IntToFixed(kWeightRegister), numbers.back(), IntToFixed(masters)};
      write(subr == OtherSubr::StoreWeights ? CharOp::Load : OperatorForOtherSubr(subr));
    }
  }
  return out;
}

}  // namespace kerjet
