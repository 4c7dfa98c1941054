// Font groups: the fonts of one family and technology in one context, as a menu shows them. There
// are two sets of groups, by family name and by native family name.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "font_dict.h"

namespace kerjet {

enum class GroupSet { Family, NativeFamily };
// `kind` is key::familyname or key::familynameNative.
std::optional<GroupSet> FindGroupSet(Atom kind);

class KJFontGroup {
 public:
  KJFontContext* context;
  Atom name;
  Technology technology;
  int32_t script;
  Vector<KJFontDict*> members;  // ordered by CompareFamilyMembers
};

// The order of a group's members: by width, weight and angle class, then by style name, in which
// numbers count by their value, and last by PostScript name, so that the order doesn't depend on
// which font came first.
int CompareFamilyMembers(const KJFontDict& a, const KJFontDict& b);

// False, and the font stays out, when its context lists one of its technology with the same
// PostScript name already. A system face gives way to any technology, and also to a font of its
// family and style, since it has no PostScript name of its own.
bool AddToFontGroups(KJFontDict& font);
void RemoveFromFontGroups(const KJFontDict& font) noexcept;
void RemoveEmptyFontGroups() noexcept;
void FreeFontGroups() noexcept;

// The groups of a context and of the system context, by name; the engine's flags may put scripts
// first. Valid until the next call.
std::span<KJFontGroup* const> ListFontGroups(GroupSet set, KJFontContext* context);
// The context's own group goes before the system context's. Null when there is none.
KJFontGroup* FindGroup(GroupSet set, KJFontContext* context, Atom name, Technology technology);

}  // namespace kerjet
