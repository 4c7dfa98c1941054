#include "params.h"

#include <algorithm>
#include <cctype>

#include "code_page.h"
#include "database_error.h"

namespace krv {

namespace {

bool IsNameCharacter(char c) {
  return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '$' || (c & 0x80);
}

// Returns the place behind the quoted part or comment that starts at `at`; `at` itself when none
// does.
size_t SkipQuoted(std::string_view text, size_t at) {
  const auto after = [&](std::string_view end, size_t from) {
    const size_t found = text.find(end, from);
    return found == std::string_view::npos ? text.size() : found + end.size();
  };
  const std::string_view rest = text.substr(at);
  if (rest.starts_with("--")) return after("\n", at + 2);
  if (rest.starts_with("/*")) return after("*/", at + 2);
  if (rest[0] == '[') return after("]", at + 1);
  // A doubled quote ends one part and starts the next.
  if (rest[0] == '\'' || rest[0] == '"' || rest[0] == '`') return after(rest.substr(0, 1), at + 1);
  return at;
}

}  // namespace

TParams TParams::ParseSQL(std::string_view text) {
  TParams params;
  int questionMarks = 0;
  for (size_t at = 0; at < text.size();) {
    const size_t behind = SkipQuoted(text, at);
    if (behind != at) {
      at = behind;
      continue;
    }
    const char c = text[at++];
    if (c == '?') params.push_back({.Name = "Param" + std::to_string(++questionMarks)});
    if (c != ':') continue;
    const size_t start = at;
    while (at < text.size() && IsNameCharacter(text[at])) ++at;
    const std::string_view name = text.substr(start, at - start);
    if (!name.empty() && !params.FindParam(name)) {
      params.push_back({.Name = std::string(name)});
    }
  }
  return params;
}

TParam* TParams::FindParam(std::string_view name) {
  const auto found = std::ranges::find_if(
      *this, [name](const TParam& param) { return EqualIgnoringCase(param.Name, name); });
  return found == end() ? nullptr : &*found;
}

TParam& TParams::ParamByName(std::string_view name) {
  if (TParam* param = FindParam(name)) return *param;
  DatabaseError("Parameter '" + std::string(name) + "' not found");
}

void TParams::AssignValues(const TParams& source) {
  for (const TParam& given : source) {
    if (TParam* param = FindParam(given.Name)) {
      param->Value = given.Value;
      param->Bound = given.Bound;
      param->IsNew = true;
    }
  }
}

}  // namespace krv
