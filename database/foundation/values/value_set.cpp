#include "value_set.h"

#include <algorithm>
#include <utility>

namespace krv {

void TValueSet::Start(BaseType type) {
  type_ = type;
  values_.clear();
  hasNull_ = false;
  keys_.Clear();
  otherKeys_.Clear();
  kind_ = KindFor(type);
  otherKind_ = TKeyKind::None;
}

void TValueSet::Add(const TKRVVariant& value) {
  const bool isNew = value.IsNull()
                         ? !std::exchange(hasNull_, true)
                         : kind_ == TKeyKind::None || keys_.Insert(key_.Make(value, kind_)).isNew;
  // Texts that differ only in case are equal here, but may differ when compared with other types.
  if (isNew || (ignoresCase_ && !value.IsNull())) values_.push_back(value);
}

// Whether otherKeys_ has the values' keys of this kind. For the first probe of a kind it hasn't:
// comparing that with all values costs no more than making their keys. It also hasn't when a value
// has no key of that kind: only the comparisons, in order, tell whether that is an error.
bool TValueSet::HasOtherKeys(TKeyKind kind) {
  if (kind != otherKind_) {
    otherKind_ = kind;
    others_ = TOthers::Missing;
    otherKeys_.Clear();
    return false;
  }
  if (kind == TKeyKind::None) return false;
  if (others_ == TOthers::Missing) {
    try {
      for (const TKRVVariant& value : values_)
        if (!value.IsNull()) otherKeys_.Insert(key_.Make(value, kind));
      others_ = TOthers::Made;
    } catch (const EKRVException&) {
      others_ = TOthers::Impossible;
    }
  }
  return others_ == TOthers::Made;
}

bool TValueSet::ContainsByComparison(const TKRVVariant& probe) const {
  return std::ranges::any_of(values_, [&](const TKRVVariant& value) {
    return (ignoresCase_ ? probe.CompareInAnyCase(value) : probe.Compare(value)) == 0;
  });
}

bool TValueSet::Contains(const TKRVVariant& probe) {
  if (probe.IsNull() || values_.empty()) return probe.IsNull() && hasNull_;
  const TKeyKind kind = KindFor(probe.DataType());
  const bool isOwn = kind == kind_ && kind != TKeyKind::None;
  if (!isOwn && !HasOtherKeys(kind)) return ContainsByComparison(probe);
  return (isOwn ? keys_ : otherKeys_).Contains(key_.Make(probe, kind));
}

}  // namespace krv
