#include "sql_params.h"

#include "code_page.h"

namespace krv {

const TKRVSQLParam* TKRVSQLParams::FindParam(std::string_view name) const {
  for (const auto& param : params_) {
    if (EqualIgnoringCase(param->Name, name)) return param.get();
  }
  return nullptr;
}

}  // namespace krv
