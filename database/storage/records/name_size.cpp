/*
 * Throws when a name is longer than kMaxNameSize, and quotes at most its first 30 bytes in the
 * message.
 */
#include "name_size.h"

#include "definition_list.h"

namespace krv {

void CheckNameSize(std::string_view name) {
  constexpr size_t kMost = TKRVMetaObjectDef::kMaxNameSize, kShown = 30;
  if (name.size() <= kMost) return;
  throw EKRVException::CreateFmt(errors::TextTooLong,
                                 "The name '%s...' has %d characters, but %d are the most",
                                 name.substr(0, kShown), name.size(), kMost);
}

}  // namespace krv
