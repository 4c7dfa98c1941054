// The families of a context and their members, for menus.
#include "export_guard.h"
#include "font_groups.h"
#include "kerjet.h"

using namespace kerjet;

namespace {

// An unknown kind gives an empty span, which the callers turn into a count of 0 or a null group. A
// null context is passed through ContextOrSystem.
std::span<KJFontGroup* const> GroupsOf(KJFontContext* context, const char* kind) {
  return Exported([&] {
    const auto set = FindGroupSet(FindAtom(kind));
    return set ? ListFontGroups(*set, ContextOrSystem(context)) : std::span<KJFontGroup* const>();
  });
}

// A stale group, or one whose context isn't visible from the given one, counts as having no
// members.
std::span<KJFontDict* const> MembersOf(const KJFontContext* context, const KJFontGroup* group) {
  if (!Live(group) || !IsVisibleIn(group->context, context)) return {};
  return group->members;
}

// The size is taken as signed, so that a negative index compares correctly. For 3 items, 0 to 2
// are found, while -1 and 3 give null.
template <typename T>
T* ItemAt(std::span<T* const> items, int32_t index) {
  return index >= 0 && index < std::ssize(items) ? items[index] : nullptr;
}

}  // namespace

int32_t KJGetNumFontGroups(KJFontContext* context, const char* kind) {
  return GroupsOf(context, kind).size();
}

// The groups are listed anew on each call, so an index holds only while the list stays the same.
KJFontGroup* KJGetIndexedFontGroup(KJFontContext* context, const char* kind, int32_t index) {
  return ItemAt(GroupsOf(context, kind), index);
}

KJFontGroup* KJGetNamedFontGroup(KJFontContext* context, const char* kind, const char* name,
                                 int32_t technology) {
  return Exported([&] {
    const auto set = FindGroupSet(FindAtom(kind));
    // An unknown kind gives null before any name is looked up.
    return set ? FindGroup(*set, context, FindAtom(name), Technology(technology)) : nullptr;
  });
}

int32_t KJGetNumFontsInGroup(KJFontContext* context, KJFontGroup* group) {
  return MembersOf(context, group).size();
}

KJFontDict* KJGetIndexedFont(KJFontContext* context, KJFontGroup* group, int32_t index) {
  return ItemAt(MembersOf(context, group), index);
}
