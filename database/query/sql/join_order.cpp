#include "join_order.h"

#include <algorithm>
#include <numeric>
#include <optional>

namespace krv {

namespace {

// A condition that reads several inputs.
struct TConnection {
  std::vector<size_t> inputs;
  bool isEquality;
};

// False when a name in it would mean another column if the inputs were joined in another order.
bool AddInputsReadBy(TKRVExprNode& node, const std::vector<TKRVAO::Ptr>& inputs,
                     std::vector<size_t>& read) {
  if (const TKRVExprNodeField* field = node.AsField()) {
    size_t owners = 0;
    for (size_t i = 0; i < inputs.size(); ++i) {
      if (!inputs[i]->FindField(field->TableName, field->FieldName)) continue;
      if (std::ranges::find(read, i) == read.end()) read.push_back(i);
      ++owners;
    }
    // Joins tell columns of the same name apart by such a suffix.
    return owners == 1 || (owners == 0 && field->FieldName.find("_1") == std::string::npos);
  }
  return std::ranges::all_of(
      node.Children, [&](const auto& child) { return AddInputsReadBy(*child, inputs, read); });
}

// Whether a join by an inequality, which pairs about half of all rows, is worth putting off.
bool AreLarge(const std::vector<TKRVAO::Ptr>& inputs) {
  constexpr double kManyPairs = 1e6;
  double product = 1;
  for (const TKRVAO::Ptr& input : inputs) {
    const int64_t count = input->IsFiltered() ? -1 : input->CountRows();
    product *= count < 0 ? kManyPairs : static_cast<double>(count);
  }
  return product > kManyPairs;
}

}  // namespace

std::vector<size_t> ChooseJoinOrder(const std::vector<TKRVAO::Ptr>& inputs,
                                    const TKRVExpression& where) {
  std::vector<size_t> order(inputs.size());
  std::iota(order.begin(), order.end(), size_t{0});
  if (inputs.size() < 3) return order;
  std::vector<TConnection> connections;
  for (TKRVExprNode* condition : where.GetConditions()) {
    TConnection connection{{}, condition->Operator == TKRVExprOperator::Equal};
    if (!AddInputsReadBy(*condition, inputs, connection.inputs)) return order;
    if (connection.inputs.size() > 1) connections.push_back(std::move(connection));
  }
  const bool prefersEquality =
      !std::ranges::all_of(connections, &TConnection::isEquality) && AreLarge(inputs);

  std::vector<bool> isJoined(inputs.size());
  // The first input that is the only one missing to a connection.
  const auto findConnected = [&](bool onlyByEquality) {
    std::optional<size_t> first;
    const auto isMissing = [&](size_t input) { return !isJoined[input]; };
    for (const TConnection& connection : connections) {
      if (onlyByEquality && !connection.isEquality) continue;
      if (std::ranges::count_if(connection.inputs, isMissing) != 1) continue;
      const size_t missing = *std::ranges::find_if(connection.inputs, isMissing);
      first = std::min(missing, first.value_or(missing));
    }
    return first;
  };
  for (size_t& next : order) {
    std::optional<size_t> found = findConnected(prefersEquality);
    if (!found) found = findConnected(false);
    next = found.value_or(std::find(isJoined.begin(), isJoined.end(), false) - isJoined.begin());
    isJoined[next] = true;
  }
  return order;
}

}  // namespace krv
