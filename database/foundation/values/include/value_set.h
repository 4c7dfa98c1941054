// A set of values of one type, for lookups: the rows of a subquery, or the items of a list. NULL
// can be in it, and equals only NULL.
#pragma once

#include <vector>

#include "key_table.h"
#include "value_key.h"

namespace krv {

class TValueSet {
 public:
  // Texts that are the same but for case are equal with `ignoresCase`.
  explicit TValueSet(bool ignoresCase = false) : ignoresCase_(ignoresCase) {}

  // Begins anew with values of that type.
  void Start(BaseType type);
  // Takes a value, unless an equal one is there.
  void Add(const TKRVVariant& value);
  BaseType Type() const { return type_; }
  const std::vector<TKRVVariant>& Values() const { return values_; }

  // Whether a value equals `probe`, which is of any type. Throws when the two can't be compared.
  bool Contains(const TKRVVariant& probe);

 private:
  TKeyKind KindFor(BaseType type) const {
    const TKeyKind kind = GetKeyKind(type, type_);
    return ignoresCase_ ? InAnyCase(kind) : kind;
  }
  bool HasOtherKeys(TKeyKind kind);
  bool ContainsByComparison(const TKRVVariant& probe) const;

  const bool ignoresCase_;
  BaseType type_ = BaseType::None;
  std::vector<TKRVVariant> values_;
  bool hasNull_ = false;
  TValueKey key_;

  // Hash tables of the values' keys: one for the set's own kind of keys, and one for the kind of
  // the last probe that needed another.
  TKeyKind kind_ = TKeyKind::None, otherKind_ = TKeyKind::None;
  TKeyTable keys_, otherKeys_;
  enum class TOthers : uint8_t { Missing, Made, Impossible };
  TOthers others_ = TOthers::Missing;
};

}  // namespace krv
