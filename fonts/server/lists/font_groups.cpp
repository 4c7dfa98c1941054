/*
 * Sorts fonts into families, by family name and by native family name. AddToFontGroups turns
 * duplicates away and puts a font into one group of each set, while a second map, from fonts to
 * their groups, lets RemoveFromFontGroups find them without a search. ListFontGroups keeps its
 * last answer until the groups change. All pointers here are plain ones, so a font has to be
 * removed before it is destroyed.
 */
#include "font_groups.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <tuple>

#include "engine_settings.h"
#include "font_list.h"
#include "ignoring_case.h"

namespace kerjet {
namespace {

using Text = std::string_view;

// Arrays of this length are indexed by the enum value of a set, so those values must stay below
// the number of sets here.
constexpr GroupSet kSets[] = {GroupSet::Family, GroupSet::NativeFamily};
// Also the order in which FindGroup tries technologies when the caller accepts any.
constexpr Technology kTechnologies[] = {Technology::Type1, Technology::TrueType, Technology::CID,
                                        Technology::System, Technology::Rearranged};
constexpr Text kDigits = "0123456789";

struct GroupKey {
  GroupSet set;
  KJFontContext* context;
  Atom name;
  Technology technology;

  bool operator==(const GroupKey&) const = default;
};

struct GroupKeyHash {
  size_t operator()(const GroupKey& key) const noexcept {
    // Context and technology are left out, so groups that differ only in these collide and are
    // told apart by the comparison.
    return std::hash<Atom>()(key.name) * 2 + size_t(key.set);
  }
};

struct Groups {
  // `ofFont` and `listed` point to values in this map, so they must keep their addresses when it
  // grows.
  HashMap<GroupKey, KJFontGroup, GroupKeyHash> byKey;
  HashMap<const KJFontDict*, std::array<KJFontGroup*, std::size(kSets)>> ofFont;

  // The last answer of ListFontGroups, and what it was asked.
  Vector<KJFontGroup*> listed;
  std::optional<std::pair<GroupSet, KJFontContext*>> listedFor;
};

constinit EngineLocal<Groups> groups;

GroupKey KeyOf(GroupSet set, const KJFontDict& font) {
  // A font without a native name goes under its ordinary one, so both sets hold it.
  const bool isNative = set == GroupSet::NativeFamily && font.familyNameNative;
  return {set, font.context, isNative ? font.familyNameNative : font.familyName, font.technology()};
}

// A system font is a duplicate of a grouped font of any technology with the same name, or with the
// same family and style. Other fonts have rivals only in their own technology, so a TrueType font
// still joins a system font of its name that came earlier.
bool IsDuplicate(const KJFontDict& font) {
  const auto isRival = [&](const KJFontDict* other) {
    return other->context == font.context && groups->ofFont.contains(other) &&
           (font.technology() == Technology::System || other->technology() == font.technology());
  };
  if (std::ranges::any_of(FontsNamed(font.FontName()), isRival)) return true;
  if (font.technology() != Technology::System) return false;
  const auto hasTheStyle = [&](const KJFontDict* member) {
    return member->styleName == font.styleName && isRival(member);
  };
  return std::ranges::any_of(kTechnologies, [&](Technology technology) {
    const auto found =
        groups->byKey.find({GroupSet::Family, font.context, font.familyName, technology});
    return found != groups->byKey.end() && std::ranges::any_of(found->second.members, hasTheStyle);
  });
}

// The digits around `position`, or just before it, without leading zeros; nothing if there are
// none.
std::optional<Text> DigitRunAt(Text text, size_t position) {
  // If only digits precede, find_last_not_of gives npos, and adding 1 wraps to 0, the start of the
  // text.
  const size_t start = text.substr(0, position).find_last_not_of(kDigits) + 1;
  const Text run = text.substr(start, text.find_first_not_of(kDigits, position) - start);
  if (run.empty()) return std::nullopt;
  // A run of zeros becomes an empty text, which still counts as a number.
  return run.substr(std::min(run.find_first_not_of('0'), run.size()));
}

// Numbers at the first difference compare by value: "W9" comes before "W10", because without
// leading zeros the shorter run is the smaller number.
int CompareStyleNames(Text a, Text b) {
  const size_t common = std::ranges::mismatch(a, b).in1 - a.begin();
  if (common < a.size() && common < b.size()) {
    const auto first = DigitRunAt(a, common), second = DigitRunAt(b, common);
    if (first && second && *first != *second) {
      return std::pair(first->size(), *first) < std::pair(second->size(), *second) ? -1 : 1;
    }
  }
  return a.compare(b);
}

bool IsListedBefore(const KJFontGroup* a, const KJFontGroup* b) {
  const auto scriptRank = [](const KJFontGroup* group) {
    // False sorts before true, so groups of the default script come first.
    return std::pair((engineFlags & KJFlagDefaultScriptFirst) && group->script != defaultScript,
                     engineFlags & KJFlagGroupByScript ? group->script : 0);
  };
  const auto tieBreak = [](const KJFontGroup* group) {
    return std::tuple(group->name.view(), group->technology, group->context == systemFontContext);
  };
  if (scriptRank(a) != scriptRank(b)) return scriptRank(a) < scriptRank(b);
  if (platform::EqualIgnoringCase(a->name.view(), b->name.view())) return tieBreak(a) < tieBreak(b);
  return platform::LessIgnoringCase()(a->name.view(), b->name.view());
}

}  // namespace

std::optional<GroupSet> FindGroupSet(Atom kind) {
  if (kind == key::familyname) return GroupSet::Family;
  if (kind == key::familynameNative) return GroupSet::NativeFamily;
  return std::nullopt;
}

int CompareFamilyMembers(const KJFontDict& a, const KJFontDict& b) {
  // The order matters: width outranks weight, and weight outranks slant.
  for (auto field : {&FontFields::width, &FontFields::weight, &FontFields::italic}) {
    if (a.*field != b.*field) return a.*field - b.*field;
  }
  const int order = CompareStyleNames(a.styleName.view(), b.styleName.view());
  return order != 0 ? order : a.FontName().view().compare(b.FontName().view());
}

bool AddToFontGroups(KJFontDict& font) {
  // Taking the font out first lets a renamed font change groups, and keeps it from being its own
  // rival in IsDuplicate.
  RemoveFromFontGroups(font);
  if (IsDuplicate(font)) return false;
  groups->listedFor.reset();
  // The pointers start out null, so if an allocation below throws, RemoveFromFontGroups can still
  // undo what was done.
  auto& ofFont = groups->ofFont[&font];
  for (GroupSet set : kSets) {
    const GroupKey key = KeyOf(set, font);
    const KJFontGroup empty = {key.context, key.name, key.technology, font.script, {}};
    KJFontGroup& group = groups->byKey.try_emplace(key, empty).first->second;
    const auto place = std::ranges::find_if(
        group.members, [&](auto* member) { return CompareFamilyMembers(font, *member) < 0; });
    group.members.insert(place, &font);
    ofFont[size_t(set)] = &group;
  }
  return true;
}

void RemoveFromFontGroups(const KJFontDict& font) noexcept {
  if (!groups.IfMade()) return;
  const auto found = groups->ofFont.find(&font);
  if (found == groups->ofFont.end()) return;
  for (KJFontGroup* group : found->second) {
    // An emptied group stays in the map until RemoveEmptyFontGroups; listing and finding pass over
    // it.
    if (group) std::erase(group->members, &font);
  }
  groups->ofFont.erase(found);
  groups->listedFor.reset();
}

void RemoveEmptyFontGroups() noexcept {
  if (!groups.IfMade()) return;
  std::erase_if(groups->byKey, [](const auto& entry) { return entry.second.members.empty(); });
  groups->listedFor.reset();
}

void FreeFontGroups() noexcept { groups.Reset(); }

std::span<KJFontGroup* const> ListFontGroups(GroupSet set, KJFontContext* context) {
  if (groups->listedFor != std::pair(set, context)) {
    // Cleared before the rebuild, so that an exception can't leave a partial list that passes for
    // the answer.
    groups->listedFor.reset();
    groups->listed.clear();
    for (auto& [key, group] : groups->byKey) {
      if (key.set == set && IsVisibleIn(key.context, context) && !group.members.empty()) {
        groups->listed.push_back(&group);
      }
    }
    std::ranges::sort(groups->listed, IsListedBefore);
    groups->listedFor = {set, context};
  }
  return groups->listed;
}

KJFontGroup* FindGroup(GroupSet set, KJFontContext* context, Atom name, Technology technology) {
  // The context's own groups win over the system's, whatever their technology.
  for (KJFontContext* owner : {context, systemFontContext}) {
    for (Technology tried : kTechnologies) {
      if (technology != Technology::Any && technology != tried) continue;
      const auto found = groups->byKey.find({set, owner, name, tried});
      if (found != groups->byKey.end() && !found->second.members.empty()) return &found->second;
    }
  }
  return nullptr;
}

}  // namespace kerjet
