// Query parameters: the values that an application binds to an SQL text.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "typed_value.h"

namespace krv {

struct TParam {
  std::string Name = {};
  TKRVVariant Value{};  // without a type until it is set
  bool Bound = false;   // the application gave the value; others come from the master data set
  bool IsNew = false;   // the application has given it since the query ran

  // A null without a type, like nullptr, is SQL's NULL.
  void SetValue(TKRVVariant value) {
    Value = value.DataType() == BaseType::None ? TKRVVariant(BaseType::Integer) : std::move(value);
    Bound = IsNew = true;
  }
};

class TParams : public std::vector<TParam> {
 public:
  // The parameters of an SQL text, in its order: one for each name written as ":name", and
  // "Param1", "Param2" ... for question marks. Quotes and comments hold none.
  static TParams ParseSQL(std::string_view text);

  TParam* FindParam(std::string_view name);    // in any case; null when there is none
  TParam& ParamByName(std::string_view name);  // EDatabaseError when there is none
  void AssignValues(const TParams& source);    // to those of the same names
};

}  // namespace krv
