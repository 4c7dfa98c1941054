#include <algorithm>
#include <utility>

#include "code_page.h"
#include "common_columns_operator.h"
#include "derived_operator.h"
#include "join_order.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "set_operator.h"
#include "table_operator.h"
#include "tree_builder.h"

namespace krv {

namespace {

// The qualifiers by which the columns of a table reference are meant to be called.
void ListVisibleNames(const TKRVTableReference& reference, std::vector<std::string>& names) {
  if (!reference.Pseudonym.empty()) {
    names.push_back(reference.Pseudonym);
  } else if (reference.IsJoin()) {
    ListVisibleNames(*reference.Left, names);
    ListVisibleNames(*reference.Right, names);
  } else if (!reference.Subquery) {
    names.push_back(reference.Table.TableName);
  }
}

std::vector<TKRVJoinPair> PairCommonFields(const TKRVAO& left, const TKRVAO& right) {
  std::vector<TKRVJoinPair> pairs;
  for (const TKRVFieldLink& r : right.Fields) {
    for (const TKRVFieldLink& l : left.Fields) {
      if (!r.IsReplaced() && EqualIgnoringCase(l.FieldName, r.FieldName))
        pairs.push_back({l.Column, r.Column});
    }
  }
  return pairs;
}

std::vector<TKRVJoinPair> PairNamedFields(const std::vector<std::string>& names, const TKRVAO& left,
                                          const TKRVAO& right) {
  std::vector<TKRVJoinPair> pairs;
  const auto find = [&](const TKRVAO& side, size_t i) {
    const TKRVFieldLink* field = side.FindField({}, names[i]);
    if (field) return field->Column;
    throw EKRVException::CreateFmt(
        &side == &left ? errors::JoinLeftFieldUnknown : errors::JoinRightFieldUnknown,
        "Invalid field for join operation. Table name = '%s', FieldName = '%s', i = %d, "
        "FieldExists = %d",
        "", names[i], i, 0);
  };
  for (size_t i = 0; i < names.size(); ++i) pairs.push_back({find(left, i), find(right, i)});
  return pairs;
}

// Lists the tables that CROSS JOIN combines. If there are three or more, they count as listed in
// FROM, as WHERE may show a better order.
std::vector<TKRVTableReference*> ListFactors(TKRVTableReference& reference,
                                             const TKRVExpression& where) {
  const auto isProduct = [](const TKRVTableReference& join) {
    return join.IsJoin() && join.JoinType == TKRVJoinType::Cross && join.Pseudonym.empty();
  };
  std::vector<TKRVTableReference*> factors = {&reference};
  while (isProduct(*factors[0])) {
    factors.insert(factors.begin() + 1, factors[0]->Right.get());
    factors[0] = factors[0]->Left.get();
  }
  if (factors.size() < 3 || where.IsEmpty()) return {&reference};
  return factors;
}

// An inner join with ON, over the tables of FROM from First to End.
struct TInnerJoin {
  TKRVTableReference* Join;
  size_t First, End;
};

// Lists tables and inner joins. False when the reference has anything else.
bool ListInnerJoins(TKRVTableReference& reference, std::vector<TKRVTableReference*>& tables,
                    std::vector<TInnerJoin>& joins) {
  if (!reference.IsJoin()) {
    tables.push_back(&reference);
    return !reference.Subquery;
  }
  const size_t first = tables.size();
  const bool isInner = reference.JoinType == TKRVJoinType::Inner && !reference.Natural &&
                       reference.UsingFields.empty() && !reference.OnCondition.IsEmpty();
  // A join on the right side renames its columns.
  if (!isInner || !reference.Pseudonym.empty() || reference.Right->IsJoin() ||
      !ListInnerJoins(*reference.Left, tables, joins) ||
      !ListInnerJoins(*reference.Right, tables, joins)) {
    return false;
  }
  joins.push_back({&reference, first, tables.size()});
  return true;
}

// Whether a join can search for equal values of these columns as they are. Otherwise, their comparison is a condition,
// which takes what was computed from a span as it is shown, and a TIME beside it as a part of a day.
bool CanBeKeys(const TKRVColumn& left, const TKRVColumn& right) {
  const auto isPartOfDays = [](const TKRVColumn& column) {
    return column.Facts.IsFromSpan && !IsIntegerType(column.Type);
  };
  if (isPartOfDays(left) || isPartOfDays(right)) return false;
  const bool holdBytes = IsBaseBlobType(left.Type) || IsBaseBlobType(right.Type) ||
                         left.Type >= BaseType::Bytes || right.Type >= BaseType::Bytes;
  return !holdBytes || (left.Type == right.Type && !IsBaseBlobType(left.Type));
}

// Gives both columns of a set operation a common type.
void Combine(TKRVOutputColumn& left, TKRVOutputColumn& right) {
  left.Type = right.Type = CombineTypes(left.Type, right.Type);
  if (left.Type.Type == AdvancedType::None)
    throw CannotCompareFields(errors::NaturalJoinNotComparable, left.Source, right.Source);
}

}  // namespace

// A table with an alias is found by its own name only if no other table is, here or in an enclosing
// query.
const TKRVFieldLink* TKRVTreeBuilder::FindField(const TKRVAO& rows,
                                                const TKRVExprNodeField& field) const {
  const std::string &table = field.TableName, &name = field.FieldName;
  if (const TKRVFieldLink* link = rows.FindField(table, name, false)) return link;
  const TKRVFieldLink* const hidden = rows.FindField(table, name, true);
  const auto isQualifier = [&](const std::string& other) {
    return EqualIgnoringCase(other, table);
  };
  if (!hidden || std::ranges::any_of(visibleNames_, isQualifier)) return nullptr;
  TKRVColumn column;
  const auto knows = [&](TKRVRowSource* outer) {
    return outer->FindColumn(table, name, false, column);
  };
  return std::ranges::any_of(outer_, knows) ? nullptr : hidden;
}

// Takes out the comparisons "left column = right column". A name that both sides have is ambiguous,
// unless it is that of a pair of `common` columns.
std::vector<TKRVJoinPair> TKRVTreeBuilder::TakeJoinPairs(
    TKRVExpression& condition, const TKRVAO& left, const TKRVAO& right,
    std::span<const TKRVJoinPair> common) const {
  const auto isCommon = [&](const TKRVFieldLink* l, const TKRVFieldLink* r) {
    return l && r && std::ranges::any_of(common, [&](const TKRVJoinPair& pair) {
             return left.NumberOf(pair.left) == l - left.Fields.data() &&
                    right.NumberOf(pair.right) == r - right.Fields.data();
           });
  };
  std::vector<TKRVJoinPair> pairs;
  condition.TakeConditions([&](TKRVExprNode& node) {
    if (node.Operator != TKRVExprOperator::Equal) return false;
    const TKRVExprNodeField* const operands[] = {node.Children[0]->AsField(),
                                                 node.Children[1]->AsField()};
    const TKRVFieldLink* found[2][2];
    for (size_t i = 0; i < 2; ++i) {
      if (!operands[i]) return false;
      found[i][0] = FindField(left, *operands[i]);
      found[i][1] = FindField(right, *operands[i]);
      if (isCommon(found[i][0], found[i][1])) found[i][1] = nullptr;
    }
    for (size_t i = 0; i < 2; ++i) {
      const TKRVFieldLink* const* other = found[1 - i];
      if (found[i][0] && found[i][1] && (other[0] || other[1])) {
        throw EKRVException::CreateFmt(
            i == 0 ? errors::FieldAmbiguous : errors::TableFieldAmbiguous,
            "Ambiguous field reference to '%s'", operands[i]->FieldName);
      }
    }
    for (size_t i = 0; i < 2; ++i) {
      const TKRVFieldLink* const l = found[i][0];
      const TKRVFieldLink* const r = found[1 - i][1];
      if (!l || !r) continue;
      if (!CanBeKeys(l->Column, r->Column)) return false;
      pairs.push_back({l->Column, r->Column});
      return true;
    }
    return false;
  });
  return pairs;
}

// Three or more tables that inner joins combine can be joined in any order: they count as listed in
// FROM, and their conditions as a part of `where`. Nothing when the references are of another kind.
std::vector<TKRVAO::Ptr> TKRVTreeBuilder::BuildTablesOfInnerJoins(
    std::span<TKRVTableReference> references, TKRVExpression& where) const {
  std::vector<TKRVTableReference*> tables;
  std::vector<TInnerJoin> joins;
  for (TKRVTableReference& reference : references) {
    if (!ListInnerJoins(reference, tables, joins)) return {};
  }
  if (tables.size() < 3 || joins.empty()) return {};
  std::vector<Ptr> inputs;
  for (const TKRVTableReference* table : tables) {
    inputs.push_back(std::make_unique<TKRVAOTable>(tables_, table->Table, table->Pseudonym));
  }
  for (const auto& [join, first, end] : joins) {
    if (!MeansTheSameInWhere(join->OnCondition, inputs, first, end)) return {};
  }
  TKRVExpression conditions;
  for (const TInnerJoin& join : joins) {
    conditions.AndWith(std::exchange(join.Join->OnCondition, {}));
  }
  conditions.AndWith(std::move(where));
  conditions.TakeEqualitiesOutOfBranches();
  where = std::move(conditions);
  return inputs;
}

std::vector<TKRVAO::Ptr> TKRVTreeBuilder::BuildReferences(TKRVSelect& select,
                                                          TKRVExpression& pending) {
  std::vector<Ptr> inputs;
  for (TKRVTableReference& reference : select.TableRefs) {
    for (TKRVTableReference* factor : ListFactors(reference, select.WhereCondition)) {
      inputs.push_back(BuildReference(*factor, select.WhereCondition, pending));
    }
  }
  return inputs;
}

TKRVAO::Ptr TKRVTreeBuilder::BuildSource(TKRVSelect& select) {
  // A derived table may be built in the middle of another FROM: keep the names of that one.
  std::vector<std::string> namesAround = std::exchange(visibleNames_, {});
  for (const TKRVTableReference& reference : select.TableRefs) {
    ListVisibleNames(reference, visibleNames_);
  }
  select.WhereCondition.TakeEqualitiesOutOfBranches();
  TKRVExpression pending;
  std::vector<Ptr> inputs = BuildTablesOfInnerJoins(select.TableRefs, select.WhereCondition);
  if (inputs.empty()) inputs = BuildReferences(select, pending);
  Ptr source = JoinAll(std::move(inputs), select.WhereCondition);
  if (!pending.IsEmpty()) FailOn(pending, *source);
  visibleNames_ = std::move(namesAround);
  return source;
}

// Joins the inputs in the best order. Their columns stand as in FROM, whatever that order is.
TKRVAO::Ptr TKRVTreeBuilder::JoinAll(std::vector<Ptr> inputs, TKRVExpression& where) const {
  if (inputs.size() == 1) return std::move(inputs[0]);
  if (inputs.size() > 2) GiveOwnConditions(inputs, where);
  const std::vector<size_t> order = ChooseJoinOrder(inputs, where);
  std::vector<const TKRVAO*> listed(inputs.size());
  std::vector<size_t> firstField(inputs.size());
  Ptr rows;
  for (const size_t next : order) {
    listed[next] = inputs[next].get();
    firstField[next] = rows ? rows->Fields.size() : 0;
    if (!rows) {
      rows = std::move(inputs[next]);
      continue;
    }
    const auto pairs = TakeJoinPairs(where, *rows, *inputs[next]);
    const TKRVJoinType type = pairs.empty() ? TKRVJoinType::Cross : TKRVJoinType::Inner;
    rows = std::make_unique<TKRVAOJoin>(std::move(rows), std::move(inputs[next]), type, pairs,
                                        useFiles_);
  }
  if (std::ranges::is_sorted(order)) return rows;
  std::vector<TKRVFieldLink> fields;
  for (size_t input = 0; input < listed.size(); ++input) {
    for (size_t i = firstField[input]; const TKRVFieldLink& field : listed[input]->Fields) {
      fields.emplace_back(field).Column = rows->Fields[i++].Column;
    }
  }
  MakeUniqueFieldNames(fields);
  rows->Fields = std::move(fields);
  return rows;
}

void TKRVTreeBuilder::FailOn(const TKRVExpression& condition, TKRVAO& rows) const {
  std::string reason;
  condition.ForEachNode([&](TKRVExprNode& node) {
    const TKRVExprNodeField* const field = node.AsField();
    if (field && reason.empty() && !Knows(node, rows)) {
      reason = ": field '" + field->FullName() + "' not found";
    }
    return true;
  });
  throw EKRVException(errors::JoinConditionNotApplicable,
                      "ON condition for JOIN is not applicable" + reason);
}

// Comparisons in `where` that can serve as a join's columns are moved there. `pending` collects
// conditions of inner joins that name tables further out.
TKRVAO::Ptr TKRVTreeBuilder::BuildReference(TKRVTableReference& reference, TKRVExpression& where,
                                            TKRVExpression& pending) {
  Ptr rows;
  if (reference.IsJoin()) {
    rows = BuildJoin(reference, where, pending);
  } else if (reference.Subquery) {
    rows = std::make_unique<TKRVAODerivedTable>(tables_, BuildQuery(*reference.Subquery));
  } else {
    return std::make_unique<TKRVAOTable>(tables_, reference.Table, reference.Pseudonym);
  }
  if (reference.Subquery || !reference.Pseudonym.empty()) rows->SetAlias(reference.Pseudonym);
  return rows;
}

TKRVAO::Ptr TKRVTreeBuilder::BuildJoin(TKRVTableReference& reference, TKRVExpression& where,
                                       TKRVExpression& pending) {
  // If there is no WHERE condition, as below an outer join, the order of inner joins can be chosen
  // here.
  TKRVExpression conditions;
  std::vector<Ptr> inputs;
  if (where.IsEmpty()) inputs = BuildTablesOfInnerJoins({&reference, 1}, conditions);
  if (!inputs.empty()) {
    Ptr rows = JoinAll(std::move(inputs), conditions);
    conditions.Bind(rows->ScopeWith(outer_));
    rows->TakeConditions(conditions);
    return rows;
  }
  const TKRVJoinType type = reference.JoinType;
  const bool isInner = type == TKRVJoinType::Inner || type == TKRVJoinType::Cross;
  // Below an outer join, a condition of WHERE could take rows away that the join has to keep.
  TKRVExpression none;
  TKRVExpression& innerWhere = isInner ? where : none;
  TKRVExpression on = std::move(reference.OnCondition);
  reference.OnCondition = {};
  on.TakeEqualitiesOutOfBranches();
  Ptr left = BuildReference(*reference.Left, innerWhere, on);
  Ptr right = BuildReference(*reference.Right, innerWhere, on);

  std::vector<TKRVJoinPair> pairs;
  if (reference.Natural) {
    pairs = PairCommonFields(*left, *right);
  } else if (!reference.UsingFields.empty()) {
    pairs = PairNamedFields(reference.UsingFields, *left, *right);
  }
  // Pairs as column numbers in the join's rows.
  const auto numbersOf = [&](const TKRVJoinPair& pair) {
    return TColumnNumbers{left->NumberOf(pair.left),
                          left->Fields.size() + right->NumberOf(pair.right)};
  };
  std::vector<TColumnNumbers> common, compared;
  std::ranges::transform(pairs, std::back_inserter(common), numbersOf);
  if (!reference.Natural && type != TKRVJoinType::Cross) {
    if (pairs.empty()) pairs = TakeJoinPairs(on, *left, *right);
    if (isInner) {
      const auto further =
          TakeJoinPairs(where, *left, *right, std::span(pairs).first(common.size()));
      pairs.insert(pairs.end(), further.begin(), further.end());
    }
  }
  std::erase_if(pairs, [&](const TKRVJoinPair& pair) {
    if (CanBeKeys(pair.left, pair.right)) return false;
    compared.push_back(numbersOf(pair));
    return true;
  });
  auto join =
      std::make_unique<TKRVAOJoin>(std::move(left), std::move(right), type, pairs, useFiles_);
  for (const auto& [l, r] : compared) {
    on.AndWith(TKRVExpression::CompareFields(join->Fields[l].FieldName, join->Fields[r].FieldName));
  }
  if (isInner) {
    pending.AndWith(TakeUnknown(on, *join));
    on.Bind(join->ScopeWith(outer_));
    join->TakeConditions(on);
  } else {
    on.Bind(join->ScopeWith(outer_));
    join->SetPartnerCondition(std::move(on));
  }
  const bool mayLackLeft = type == TKRVJoinType::Right || type == TKRVJoinType::Full;
  if (common.empty() || !mayLackLeft) return join;
  // If no condition names columns of both sides, the right columns can stand for both.
  return UniteColumns(std::move(join), std::move(common),
                      type == TKRVJoinType::Full || !compared.empty());
}

// Replaces the left column of each pair by the common value, which is the right one where the left
// side is missing. `needsRecord`: the right one may be missing, too.
TKRVAO::Ptr TKRVTreeBuilder::UniteColumns(Ptr join, std::vector<TColumnNumbers> pairs,
                                          bool needsRecord) {
  std::vector<TKRVColumn> left, values;
  for (const auto& [l, r] : pairs) {
    left.push_back(join->Fields[l].Column);
    values.push_back(join->Fields[r].Column);
  }
  if (needsRecord) {
    auto united = std::make_unique<TKRVAOCommonColumns>(std::move(join), left, values);
    for (size_t i = 0; i < pairs.size(); ++i) values[i] = united->Converted(i);
    join = std::move(united);
  }
  // Goes backwards, since replacing a column moves those behind it.
  std::vector<std::pair<size_t, TKRVColumn>> common;
  for (size_t i = 0; i < pairs.size(); ++i) common.emplace_back(pairs[i].first, values[i]);
  std::ranges::sort(common, std::greater(), &std::pair<size_t, TKRVColumn>::first);
  for (const auto& [number, value] : common) join->ReplaceField(number, value);
  return join;
}

TKRVAO::Ptr TKRVTreeBuilder::BuildSetOperation(TKRVQueryExpression& query) {
  Ptr left = BuildQuery(*query.Left);
  Ptr right = BuildQuery(*query.Right);
  std::vector<TKRVOutputColumn> leftColumns, rightColumns;
  const auto pair = [&](const TKRVFieldLink& l, const TKRVFieldLink& r) {
    leftColumns.push_back({l.FieldName, l, {}});
    rightColumns.push_back({l.FieldName, r, {}});
    DescribeOutput(leftColumns.back());
    DescribeOutput(rightColumns.back());
    Combine(leftColumns.back(), rightColumns.back());
  };

  if (!query.Corresponding) {
    if (left->Fields.size() != right->Fields.size()) {
      throw EKRVException::CreateFmt(errors::UnionListsDiffer,
                                     "Error - different lists length. L1 = %d, L2 = %d",
                                     left->Fields.size(), right->Fields.size());
    }
    for (size_t i = 0; i < left->Fields.size(); ++i) pair(left->Fields[i], right->Fields[i]);
    // ORDER BY may use a column's name in the last SELECT.
    for (TKRVSortSpecification& order : query.SortSpecs) {
      if (order.GetNumber() || left->FindShownField(order.TableName, order.FieldName)) continue;
      const TKRVFieldLink* const field = right->FindShownField(order.TableName, order.FieldName);
      if (!field) continue;
      order.TableName.clear();
      order.MayBeNumber = true;
      order.FieldName = std::to_string(field - right->Fields.data() + 1);
    }
  }
  const auto pairByName = [&](const std::string& name) {
    const auto isMeant = [&](const TKRVFieldLink& field) {
      return EqualIgnoringCase(field.FieldName, name);
    };
    const auto l = std::ranges::find_if(left->Fields, isMeant);
    const auto r = std::ranges::find_if(right->Fields, isMeant);
    if (l != left->Fields.end() && r != right->Fields.end()) pair(*l, *r);
  };
  if (query.Corresponding && query.CorrespondingFields.empty()) {
    for (const TKRVFieldLink& field : left->Fields) pairByName(field.FieldName);
  }
  for (const std::string& name : query.CorrespondingFields) pairByName(name);
  if (leftColumns.empty()) {
    throw EKRVException::CreateFmt(errors::UnionListEmpty, "Empty field list, item count = %d", 0);
  }
  left = std::make_unique<TKRVAOTableExpr>(std::move(left), std::move(leftColumns), false);
  right = std::make_unique<TKRVAOTableExpr>(std::move(right), std::move(rightColumns), false);
  return std::make_unique<TKRVAOUnion>(std::move(left), std::move(right), query.Operation,
                                       query.All, useFiles_);
}

}  // namespace krv
