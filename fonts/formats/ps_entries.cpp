/*
 * Collects the keys of a PostScript font with their values and finds them again by name, the first
 * entry of a key winning.
 */
#include "ps_entries.h"

#include <algorithm>

namespace kerjet {
namespace {

// Hexadecimal and ASCII85 strings don't count: no entry that the engine reads has one.
bool IsValue(const PsToken& token) {
  return token.IsNumber() || token.IsList() || token.kind == PsToken::Kind::Name ||
         token.kind == PsToken::Kind::String || token.Is("true") || token.Is("false");
}

}  // namespace

void PsEntries::Read(const PsToken& key, PsScanner& scanner) {
  // Reads ahead on a copy, so that a token that is no value, perhaps the next key, stays unread
  // for the caller.
  PsScanner ahead = scanner;
  const PsToken value = ahead.Next();
  if (!IsValue(value)) return;
  entries_.push_back({key.text, value});
  scanner = ahead;
}

PsToken PsEntries::operator[](std::string_view key) const {
  const auto found = std::ranges::find(entries_, key, &Entry::key);
  return found == entries_.end() ? PsToken() : found->value;
}

PsToken PsEntries::Nested(std::string_view key) const {
  for (const auto& [name, value] : entries_) {
    // Passes over a plain list under the same key.
    if (name == key && value.IsList() && PsScanner(value.text).Next().IsList()) return value;
  }
  return {};
}

}  // namespace kerjet
