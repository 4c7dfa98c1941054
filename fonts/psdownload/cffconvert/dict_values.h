// The values of a font's DICTs, checked and in the forms in which they are written.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "byte_view.h"
#include "cff_dict.h"
#include "engine_memory.h"
#include "font_limits.h"
#include "master_values.h"

namespace kerjet {

using DictNumber = MasterValues<kMaxMasters>;

// One object takes a Top or font DICT and its Private DICT. Each key keeps its values in one of
// three forms; the getters give nothing for a key that is absent.
class DictValues {
 public:
  // A key that is there already keeps its value. As on the screen, an entry with a wrong number of
  // operands is skipped.
  void Parse(platform::ByteView dict);
  void ApplyDefaults(int32_t unitsPerEm = 1000);

  bool Has(CffKey key) const { return values_.contains(key); }
  size_t CountPresent(std::span<const CffKey> keys) const;
  size_t BlendMasters() const { return blendMasters_; }  // 0 without blends

  // 16.16, but 2.30 for BlueScale and ExpansionFactor.
  std::span<const DictNumber> Numbers(CffKey key) const { return Find(key).numbers; }
  // Integers, offsets and string ids.
  std::span<const int32_t> Integers(CffKey key) const { return Find(key).integers; }
  // FontMatrix and CIDFontVersion, which would lose digits as fixed-point numbers.
  std::span<const String> Texts(CffKey key) const { return Find(key).texts; }

  Fixed Number(CffKey key, Fixed absent = 0) const {
    return Has(key) ? Numbers(key)[0][0] : absent;
  }
  int32_t Integer(CffKey key) const { return Has(key) ? Integers(key)[0] : 0; }
  size_t Offset(CffKey key, size_t index = 0) const;

  void SetIntegers(CffKey key, Vector<int32_t> integers) {
    values_[key].integers = std::move(integers);
  }
  void SetTexts(CffKey key, Vector<String> texts) { values_[key].texts = std::move(texts); }

 private:
  struct Value {
    Vector<DictNumber> numbers = {};
    Vector<int32_t> integers = {};
    Vector<String> texts = {};
  };

  const Value& Find(CffKey key) const;
  Vector<DictNumber> ReadNumbers(const CffDictReader& entry, int32_t (*convert)(double));

  Map<CffKey, Value> values_;
  size_t blendMasters_ = 0;
};

}  // namespace kerjet
