#include "join_order.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <optional>

#include "table_operator.h"

namespace krv {

namespace {

// A column of an input.
struct TInputColumn {
  size_t Input = 0;
  size_t Number = 0;
  auto operator<=>(const TInputColumn&) const = default;
};

// The column that a name means among the inputs of a join.
struct TOwner {
  TInputColumn Column;
  size_t Count = 0;  // of inputs that have such a column
  bool IsVisible = false;
};

TOwner FindOwner(const TKRVExprNodeField& field, const std::vector<TKRVAO::Ptr>& inputs) {
  TOwner owner;
  for (const bool byHiddenName : {false, true}) {
    for (size_t i = 0; i < inputs.size(); ++i) {
      const TKRVFieldLink* const link =
          inputs[i]->FindField(field.TableName, field.FieldName, byHiddenName);
      if (!link) continue;
      if (owner.Count++ > 0) continue;
      owner.Column = {i, static_cast<size_t>(link - inputs[i]->Fields.data())};
      owner.IsVisible = !byHiddenName;
    }
    if (owner.Count > 0) break;
  }
  return owner;
}

// Columns of two inputs that must be equal.
struct TColumnPair {
  TInputColumn Own, Other;

  TColumnPair SeenFrom(size_t input) const {
    return Own.Input == input ? *this : TColumnPair{Other, Own};
  }
};

// A condition that reads several inputs.
struct TConnection {
  std::vector<size_t> Inputs;
  bool IsEquality = false;
  std::vector<TInputColumn> Columns;  // those that an equality compares as they are
  std::optional<TColumnPair> Pair;    // of an equality of two columns

  // Whether `next` is the only input of the condition that isn't joined yet.
  bool IsCompletedBy(size_t next, const std::vector<bool>& isJoined) const {
    return std::ranges::find(Inputs, next) != Inputs.end() &&
           std::ranges::all_of(Inputs,
                               [&](size_t input) { return input == next || isJoined[input]; });
  }
};

// Adds the inputs that a node reads to `read`. False when a name in it would mean another column if
// the inputs were joined in another order.
bool AddInputsReadBy(TKRVExprNode& node, const std::vector<TKRVAO::Ptr>& inputs,
                     std::vector<size_t>& read) {
  if (const TKRVExprNodeField* field = node.AsField()) {
    const TOwner owner = FindOwner(*field, inputs);
    const size_t input = owner.Column.Input;
    if (owner.Count == 1 && std::ranges::find(read, input) == read.end()) read.push_back(input);
    // Joins tell columns of the same name apart by such a suffix.
    return owner.Count == 1 ||
           (owner.Count == 0 && field->FieldName.find("_1") == std::string::npos);
  }
  return std::ranges::all_of(
      node.Children, [&](const auto& child) { return AddInputsReadBy(*child, inputs, read); });
}

// The only input that a condition reads, if it can be bound to that input without the others.
std::optional<size_t> FindOnlyInput(TKRVExprNode& condition,
                                    const std::vector<TKRVAO::Ptr>& inputs) {
  std::optional<size_t> only;
  const auto isOwn = [&](TKRVExprNode& node, auto&& self) -> bool {
    if (!node.IsRepeatable() || node.AsAggregate()) return false;
    if (const TKRVExprNodeField* field = node.AsField()) {
      const TOwner owner = FindOwner(*field, inputs);
      if (owner.Count != 1 || !owner.IsVisible) return false;
      const size_t before = only.value_or(owner.Column.Input);
      only = owner.Column.Input;
      return before == *only;
    }
    return std::ranges::all_of(node.Children,
                               [&](const auto& child) { return self(*child, self); });
  };
  return isOwn(condition, isOwn) ? only : std::nullopt;
}

// Estimates the number of rows that joins give. It assumes that a column's values also occur in the
// columns that it is compared with, and that all values are equally frequent.
class TJoinEstimator {
 public:
  TJoinEstimator(const std::vector<TKRVAO::Ptr>& inputs,
                 const std::vector<TConnection>& connections)
      : connections_(connections) {
    for (const TKRVAO::Ptr& input : inputs) {
      auto* const table = dynamic_cast<TKRVAOTable*>(input.get());
      if (table) table->Bind({});  // its own conditions read nothing else
      inputs_.push_back({table, table ? table->Estimate() : input->TKRVAO::Estimate()});
    }
  }

  double RowsOf(size_t input) const { return std::max(1.0, inputs_[input].Estimate.Rows); }

  // Estimates the rows after `next` is joined to the inputs before, which give `rows`.
  double RowsWith(const std::vector<bool>& isJoined, double rows, size_t next) {
    constexpr double kShareOfOthers = 0.3;
    std::vector<TInputColumn> compared;                // columns of `next`
    std::map<size_t, std::vector<TColumnPair>> pairs;  // by the input that has the partner
    double share = 1;
    for (const TConnection& connection : connections_) {
      if (!connection.IsCompletedBy(next, isJoined)) continue;
      if (!connection.Pair) {
        share *= connection.IsEquality ? ShareOfEqual(connection) : kShareOfOthers;
        continue;
      }
      const TColumnPair pair = connection.Pair->SeenFrom(next);
      // A column that is compared already adds no further restriction.
      if (std::ranges::find(compared, pair.Own) != compared.end()) continue;
      compared.push_back(pair.Own);
      pairs[pair.Other.Input].push_back(pair);
    }
    for (const auto& [other, ofInput] : pairs) share *= ShareOfPairs(next, other, ofInput);
    const double all = rows * RowsOf(next) * share;
    return std::max(1.0, IsKeyOf(next, compared) ? std::min(all, rows) : all);
  }

 private:
  static constexpr double kRecordsPerValue = 10;  // of expressions, and columns without an index

  struct TInput {
    TKRVAOTable* Table;  // null for derived tables and joins
    TRowEstimate Estimate;
  };
  struct TValueCount {
    double Count;
    bool IsKnown;
  };

  double AllRowsOf(size_t input) const { return std::max(1.0, inputs_[input].Estimate.Unfiltered); }

  bool IsKeyOf(size_t input, const std::vector<TInputColumn>& columns) const {
    std::vector<size_t> numbers;
    for (const TInputColumn& column : columns) numbers.push_back(column.Number);
    return inputs_[input].Table && inputs_[input].Table->HasUniqueIndexWithin(numbers);
  }

  void CountValues(const TInputColumn& column) {
    if (valueCounts_.contains(column)) return;
    const double all = AllRowsOf(column.Input);
    TKRVAOTable* const table = inputs_[column.Input].Table;
    const auto found = table ? table->EstimateRecordsPerValue(column.Number) : std::nullopt;
    valueCounts_[column] = {std::max(1.0, all / found.value_or(kRecordsPerValue)),
                            found.has_value()};
  }

  // Few queries need this: most join by keys.
  void CountAllValues() {
    for (const TConnection& connection : connections_) {
      for (const TInputColumn& column : connection.Columns) CountValues(column);
    }
    // A column without an index has no more values than the key that it equals.
    for (bool hasChanged = true; hasChanged;) {
      hasChanged = false;
      for (const TConnection& connection : connections_) {
        if (!connection.Pair) continue;
        TValueCount& a = valueCounts_[connection.Pair->Own];
        TValueCount& b = valueCounts_[connection.Pair->Other];
        for (const auto& [from, to] : {std::pair(&a, &b), {&b, &a}}) {
          if (to->IsKnown || from->Count >= to->Count) continue;
          to->Count = from->Count;
          hasChanged = true;
        }
      }
    }
  }

  // The share of all rows for which expressions, or one and a column, are equal. If no index tells
  // how many values they have, they are as few as in a column of the smallest input without one.
  double ShareOfEqual(const TConnection& connection) {
    if (valueCounts_.empty()) CountAllValues();
    for (const TInputColumn& column : connection.Columns) {
      if (valueCounts_.at(column).IsKnown) return 1 / valueCounts_.at(column).Count;
    }
    double fewest = AllRowsOf(connection.Inputs[0]);
    for (const size_t input : connection.Inputs) fewest = std::min(fewest, AllRowsOf(input));
    return std::min(1.0, kRecordsPerValue / fewest);
  }

  // The share of all pairs of rows that are equal in these columns.
  double ShareOfPairs(size_t next, size_t other, const std::vector<TColumnPair>& pairs) {
    std::vector<TInputColumn> own, others;
    for (const TColumnPair& pair : pairs) {
      own.push_back(pair.Own);
      others.push_back(pair.Other);
    }
    if (IsKeyOf(next, own)) return 1 / AllRowsOf(next);
    if (IsKeyOf(other, others)) return 1 / AllRowsOf(other);
    if (valueCounts_.empty()) CountAllValues();
    double share = 1;
    for (const TColumnPair& pair : pairs) {
      share /= std::max(valueCounts_.at(pair.Own).Count, valueCounts_.at(pair.Other).Count);
    }
    return std::max(share, 1 / std::max(AllRowsOf(next), AllRowsOf(other)));
  }

  const std::vector<TConnection>& connections_;
  std::vector<TInput> inputs_;
  std::map<TInputColumn, TValueCount> valueCounts_;
};

class TOrderSearch {
 public:
  TOrderSearch(const std::vector<TKRVAO::Ptr>& inputs, const std::vector<TConnection>& connections)
      : connections_(connections), estimator_(inputs, connections), count_(inputs.size()) {}

  std::vector<size_t> Find() {
    constexpr double kFewRows = 1000, kWorthIt = 0.8;
    TOrder best = Extend(0, false);
    if (best.Cost <= kFewRows) return best.Inputs;
    best.Cost *= kWorthIt;
    for (const size_t first : ListStarts()) {
      TOrder order = Extend(first, true);
      if (order.Cost < best.Cost) best = std::move(order);
    }
    return best.Inputs;
  }

 private:
  struct TOrder {
    std::vector<size_t> Inputs;
    double Cost = 0;  // the rows of all joins on the way
  };

  // With very many inputs, only the smallest are tried as the first one.
  std::vector<size_t> ListStarts() const {
    constexpr size_t kMost = 12;
    std::vector<size_t> starts(count_);
    std::iota(starts.begin(), starts.end(), size_t{0});
    std::ranges::stable_sort(starts, {}, [&](size_t input) { return estimator_.RowsOf(input); });
    starts.resize(std::min(count_, kMost));
    return starts;
  }

  bool IsConnected(size_t input, const std::vector<bool>& isJoined) const {
    return std::ranges::any_of(connections_, [&](const TConnection& connection) {
      return connection.IsCompletedBy(input, isJoined);
    });
  }
  bool HasConnectedInput(const std::vector<bool>& isJoined) const {
    for (size_t input = 0; input < count_; ++input) {
      if (!isJoined[input] && IsConnected(input, isJoined)) return true;
    }
    return false;
  }

  // Adds inputs to the order. Among those that a condition connects to the ones before, the next is
  // the first in the list or, with `byRows`, the one that leaves the fewest rows.
  TOrder Extend(size_t first, bool byRows) {
    TOrder order{{first}};
    std::vector<bool> isJoined(count_);
    isJoined[first] = true;
    double rows = estimator_.RowsOf(first);
    while (order.Inputs.size() < count_) {
      std::optional<size_t> next;
      double fewest = 0;
      const bool isConnected = HasConnectedInput(isJoined);
      for (size_t input = 0; input < count_ && (byRows || !next); ++input) {
        if (isJoined[input] || (isConnected && !IsConnected(input, isJoined))) continue;
        const double found = estimator_.RowsWith(isJoined, rows, input);
        if (next && found >= fewest) continue;
        next = input;
        fewest = found;
      }
      isJoined[*next] = true;
      order.Inputs.push_back(*next);
      order.Cost += rows = fewest;
    }
    return order;
  }

  const std::vector<TConnection>& connections_;
  TJoinEstimator estimator_;
  const size_t count_;
};

}  // namespace

void GiveOwnConditions(const std::vector<TKRVAO::Ptr>& inputs, TKRVExpression& where) {
  std::vector<TKRVExpression> own(inputs.size());
  for (size_t i = 0; i < inputs.size(); ++i) {
    own[i] = where.TakeConditions([&](TKRVExprNode& condition) {
      return FindOnlyInput(condition, inputs) == i && !TKRVExpression::MayFailIn(condition);
    });
    own[i].Bind({inputs[i].get()});
    inputs[i]->TakeConditions(own[i]);
    where.AndWith(std::move(own[i]));  // conditions that the input could not take
  }
}

bool MeansTheSameInWhere(const TKRVExpression& on, const std::vector<TKRVAO::Ptr>& inputs,
                         size_t first, size_t end) {
  bool isSame = true;
  on.ForEachNode([&](TKRVExprNode& node) {
    isSame &= node.IsRepeatable() && !node.AsAggregate();
    if (const TKRVExprNodeField* const field = node.AsField()) {
      const TOwner owner = FindOwner(*field, inputs);
      isSame &= owner.Count == 1 && owner.IsVisible && owner.Column.Input >= first &&
                owner.Column.Input < end;
    }
    return isSame;
  });
  return isSame;
}

std::vector<size_t> ChooseJoinOrder(const std::vector<TKRVAO::Ptr>& inputs,
                                    const TKRVExpression& where) {
  std::vector<size_t> order(inputs.size());
  std::iota(order.begin(), order.end(), size_t{0});
  if (inputs.size() < 3) return order;
  std::vector<TConnection> connections;
  for (TKRVExprNode* condition : where.GetConditions()) {
    TConnection connection;
    if (!AddInputsReadBy(*condition, inputs, connection.Inputs)) return order;
    if (connection.Inputs.size() < 2) continue;
    connection.IsEquality = condition->Operator == TKRVExprOperator::Equal;
    if (connection.IsEquality) {
      for (const auto& operand : condition->Children) {
        const TKRVExprNodeField* const field = operand->AsField();
        const TOwner owner = field ? FindOwner(*field, inputs) : TOwner{};
        if (owner.Count > 0) connection.Columns.push_back(owner.Column);
      }
    }
    if (connection.Columns.size() == 2) {
      connection.Pair = {connection.Columns[0], connection.Columns[1]};
    }
    connections.push_back(std::move(connection));
  }
  return TOrderSearch(inputs, connections).Find();
}

}  // namespace krv
