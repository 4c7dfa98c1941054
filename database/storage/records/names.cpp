/*
 * Decides whether a text can be a name and turns names into their stored form. CheckName tests for
 * blanks, then the length, and leaves the characters to GetStoredName. That one throws one error
 * for text that isn't UTF-8 and another for a character that can't be stored.
 */
#include "names.h"

#include "definition_list.h"
#include "krv_exception.h"
#include "native_errors.h"
#include "utf8.h"

namespace krv {

void CheckName(std::string_view name) {
  constexpr size_t kMost = TKRVMetaObjectDef::kMaxNameSize, kShown = 30;
  if (name.find_first_not_of(' ') == std::string_view::npos)
    throw EKRVException(errors::NameMissing, "A name is missing: it has no characters but blanks");
  if (const size_t size = CountCharacters(name); size > kMost) {
    throw EKRVException::CreateFmt(errors::TextTooLong,
                                   "The name '%s...' has %d characters, but %d are the most",
                                   FirstCharacters(name, kShown), size, kMost);
  }
  // Called for its exceptions alone; the stored form is dropped.
  GetStoredName(name);
}

std::string GetStoredName(std::string_view name) {
  if (auto stored = TextFromUtf8(name)) return std::move(*stored);
  const auto wide = WideTextFromUtf8(name);
  if (!wide) throw EKRVException(errors::TextNotUtf8, "A name that the program gave is not UTF-8");
  throw EKRVException::CreateFmt(errors::NameCharacterUnknown,
                                 "Name '%s' has the character '%s', which names cannot have", name,
                                 FindUnknownCharacter(*wide));
}

}  // namespace krv
