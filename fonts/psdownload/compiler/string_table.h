// The strings of a font set: the standard ones, and its own, numbered on from those.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "cff_numbers.h"
#include "compiler_messages.h"
#include "standard_strings.h"

namespace kerjet {

// Hands out string ids (SIDs) and turns them back into text. Ids below kStandardStringCount belong
// to the standard strings, and the font's own follow in the order they were added, so own_[i] has
// the id kStandardStringCount + i. AddString looks a text up first and returns the id it already
// has. own_ and sids_ must grow together, or lookups and ids would drift apart.
class CFFStringTable {
 public:
  explicit CFFStringTable(CompilerMessages& messages) : messages_(messages) {}

  std::optional<uint16_t> FindString(std::string_view text) const {
    if (const auto standard = FindStandardString(text)) return standard;
    const auto found = sids_.find(String(text));
    return found == sids_.end() ? std::nullopt : std::optional(found->second);
  }

  uint16_t AddString(std::string_view text) {
    if (const auto known = FindString(text)) return *known;
    // Taken before the text is added, so the count is also the index the new string gets.
    const size_t sid = kStandardStringCount + own_.Count();
    if (sid > kLargestSID) messages_.CompilerFatal("too many strings");
    own_.Add(BytesOf(text));
    return sids_[String(text)] = static_cast<uint16_t>(sid);
  }

  // Valid until a string is added.
  std::string_view StringForSID(uint32_t sid) const {
    if (sid < kStandardStringCount) return StandardString(sid);
    if (sid - kStandardStringCount >= own_.Count())
      messages_.CompilerFatal("can't get string for id [%d]", sid);
    return own_[sid - kStandardStringCount].Text();
  }

  const IndexBuilder& Index() const { return own_; }

 private:
  static constexpr size_t kLargestSID = 64999;

  CompilerMessages& messages_;
  IndexBuilder own_;
  HashMap<String, uint16_t> sids_;
};

}  // namespace kerjet
