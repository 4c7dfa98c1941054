// The values that a program gives to the parameters of an SQL script.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "typed_value.h"

namespace krv {

// A parameter whose value has no type yet cannot be used.
class TKRVSQLParam : public TKRVVariant {
 public:
  std::string Name;
};

// The parameters in the caller's order. ":name" takes the one of that name. The n-th question mark
// takes "Param" with the number n, or the n-th one when none is called that.
class TKRVSQLParams {
 public:
  size_t Count() const { return params_.size(); }
  TKRVSQLParam& Items(size_t index) { return *params_.at(index); }
  const TKRVSQLParam& Items(size_t index) const { return *params_.at(index); }
  // The new parameter stays where it is until Clear.
  TKRVSQLParam& Add() { return *params_.emplace_back(std::make_unique<TKRVSQLParam>()); }
  void Clear() { params_.clear(); }

  // The first parameter of that name in any letter case, or null.
  const TKRVSQLParam* FindParam(std::string_view name) const;

 private:
  std::vector<std::unique_ptr<TKRVSQLParam>> params_;
};

}  // namespace krv
