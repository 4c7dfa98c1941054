// The interface through which tables evaluate a condition; the query engine's TKRVExpression
// implements it. An expression is bound to a record buffer once for a scan (AssignRecordBuffer) and
// then evaluated for each record (IsTrue).
//
// A field node keeps its field's number, offset and type (TKRVFieldDef) and reads the value in
// place; TKRVVariant::SetReference makes it a value without copying.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "typed_value.h"

namespace krv {

// The relation of a key to the one that is searched for, in the order of values.
enum class TKRVKeyRelation : uint8_t { Any, Equal, Less, Greater, LessOrEqual, GreaterOrEqual };

// "field relation value", by which a scan may find records through an index.
struct TKRVFieldComparison {
  size_t FieldNo;  // of the table
  TKRVKeyRelation Relation;
  // The expression's, until it is evaluated or changed. NULL stands for the records whose field is NULL (Equal) or is
  // not (Greater), or for none (Less).
  const TKRVVariant* Value;
  bool IgnoreCase;
};

// Alternatives: in at least one of the lists, all comparisons are true.
using TKRVAlternatives = std::vector<std::vector<TKRVFieldComparison>>;

class TKRVBaseExpression {
 public:
  virtual ~TKRVBaseExpression() = default;

  // The record whose fields the expression reads from now on. Its bytes may change between two
  // evaluations.
  virtual void AssignRecordBuffer(const std::byte* record) = 0;

  // Evaluates the expression as a condition. NULL is false.
  virtual bool IsTrue() = 0;

  // Nothing to evaluate: every record passes.
  virtual bool IsEmpty() const = 0;

  // Appends comparisons of a field with a value that stays the same for all records, each of which
  // must be true for the whole to be true: the whole itself, or the operands of its ANDs. A scan
  // uses them to read fewer records, and still evaluates the expression on each one that it reads;
  // so it is right to leave any of them out.
  virtual void ListComparisons(std::vector<TKRVFieldComparison>& found) const = 0;

  // Whether the comparisons of the last ListComparisons are true only where the whole expression
  // is.
  virtual bool IsAllListed() const { return false; }

  // ListComparisons for ORs and lists of values: appends sets of alternatives, each of which must
  // hold.
  virtual void ListAlternatives(std::vector<TKRVAlternatives>& /*found*/) const {}
};

}  // namespace krv
