// The values of a rearranged font. Its box and its number of glyphs cover all components; lines are
// set by the measures of the first.
#include <algorithm>
#include <optional>

#include "font_instance_cache.h"
#include "rearranged_font.h"
#include "rearranged_makers.h"
#include "rearranged_program.h"

namespace kerjet {
namespace {

using Value = Ref<DictVal>;
using Components = std::span<const RearrangedComponent>;

// Makes a value maker out of a function of the components. Without a program the value is null and
// kMake isn't called, so kMake can count on at least one component.
template <Value (*kMake)(Components)>
Value FromComponents(KJFontDict& font) {
  const auto program = font.Get<RearrangedComponents>(key::kj_rearrangedprogram);
  return program ? kMake(program->Components()) : nullptr;
}

template <const Atom& kKey>
Value OfFirst(Components components) {
  return components.front().font->GetDictVal(kKey);
}

// A component that doesn't state its number of glyphs adds nothing to the sum.
Value GlyphCount(Components components) {
  int32_t count = 0;
  for (const RearrangedComponent& component : components)
    count += component.font->GetInt(key::numglyphs).value_or(0);
  return MakeRef<IntObj>(count);
}

Value FontBBox(Components components) {
  std::optional<FixedBox> all;
  for (const RearrangedComponent& component : components) {
    FixedBox box;
    // A component without a box is skipped; an empty box in its place would stretch the union to
    // the origin.
    if (!component.font->GetVal(key::fontbbox, box.data(), sizeof box)) continue;
    box = TransformBox(box, component.matrix);
    const auto [x, y] = component.offset;
    // Offsets point up while the box's y points down, hence the minus: an offset of 0.1 moves a
    // box from -0.8..0.2 to -0.9..0.1. The sums are made in 64 bits and then clamped, so they
    // can't wrap around.
    box = {SaturateFixed(int64_t{box[0]} + x), SaturateFixed(int64_t{box[1]} - y),
           SaturateFixed(int64_t{box[2]} + x), SaturateFixed(int64_t{box[3]} - y)};
    // The first box found is united with itself, so no starting value gets into the result.
    const FixedBox other = all.value_or(box);
    all = {std::min(box[0], other[0]), std::min(box[1], other[1]), std::max(box[2], other[2]),
           std::max(box[3], other[3])};
  }
  return all ? MakeRef<FixedArrayObj>(std::span<const Fixed>(*all)) : nullptr;
}

template <const Atom&... kKeys>
void TakeFromFirstComponent() {
  (SetRearrangedValueMaker(kKeys, FromComponents<OfFirst<kKeys>>), ...);
}

}  // namespace

void StartRearrangedFonts() {
  // The makers set through FromComponents read this value from the font, so they yield null unless
  // it can be made.
  SetRearrangedValueMaker(key::kj_rearrangedprogram, RearrangedProgram::Make);
  SetRearrangedValueMaker(key::numglyphs, FromComponents<GlyphCount>);
  SetRearrangedValueMaker(key::fontbbox, FromComponents<FontBBox>);
  TakeFromFirstComponent<key::notdefglyphid, key::unitsPerEm, key::italicangle,
                         key::underlineposition, key::horizontalmetrics, key::embox, key::icfbox,
                         key::kj_baselines, key::ideoUnderline>();
}

}  // namespace kerjet
