// A block announces its entries, of which PostScript allows 100:
//
//   2 begincidrange
//   <8140><817e> 633
//   <8180><81ac> 696
//   endcidrange
#include "cmap_text.h"

#include <algorithm>
#include <cstdio>
#include <span>

namespace kerjet {
namespace {

constexpr size_t kMaxBlockEntries = 100;

template <typename... Numbers>
void Print(String& text, const char* format, Numbers... numbers) {
  char line[64];
  // Each call must produce at most 63 characters: snprintf returns the full length even when it
  // cuts the output, and append copies that many.
  text.append(line, std::snprintf(line, sizeof line, format, numbers...));
}

// The length counts bytes, each printed as two padded digits, so that 0x40 with length 2 gives
// <0040>.
void PrintCode(String& text, unsigned code, size_t length) {
  Print(text, "<%0*x>", static_cast<int>(2 * length), code);
}

const char* BlockName(const RangeValue& value) {
  return value.glyphName ? "bfchar" : value.IsCID() ? "cidrange" : "bfrange";
}

// A name with delimiters in it would run as PostScript code.
void PrintName(String& text, std::string_view name) {
  const auto isRegular = [](unsigned char c) {
    return c > ' ' && c < 0x7F && std::string_view("()<>[]{}/%").find(c) == std::string_view::npos;
  };
  if (std::ranges::all_of(name, isRegular)) {
    text.append(" /").append(name);
    return;
  }
  text += " (";
  // Three octal digits for each byte keep parentheses and backslashes from acting on the string,
  // and unsigned char keeps bytes above 0x7F from being printed as negative numbers.
  for (unsigned char c : name) Print(text, "\\%03o", c);
  text += ") cvn";
}

void PrintEntry(String& text, const RangeNode& range, size_t codeLength) {
  PrintCode(text, range.FirstCode(), codeLength);
  PrintCode(text, range.LastCode(), codeLength);
  if (range.value.glyphName) {
    PrintName(text, range.value.glyphName.view());
  } else if (range.value.IsCID()) {
    Print(text, " %u", range.value.number);
  } else {
    PrintCode(text, range.value.number, range.value.codeLength);
  }
  text += '\n';
}

}  // namespace

void WriteCodespace(const RangeTree& tree, String& text) {
  struct Entry {
    unsigned first, last;
    size_t length;
  };
  Vector<Entry> entries;
  // The lowest first byte not covered yet, which relies on ForEach going upwards. A gap before a
  // range becomes one-byte codes: the lone range 8140 to 81fc gives 00 to 80, then itself, then 82
  // to ff.
  unsigned nextFreeLead = 0;
  tree.ForEach([&](const RangeNode& range) {
    if (nextFreeLead < range.lead) entries.push_back({nextFreeLead, range.lead - 1u, 1});
    entries.push_back({range.FirstCode(), range.LastCode(), 2});
    nextFreeLead = range.lead + 1;
  });
  // Fills the rest, or all of 00 to ff for an empty tree. After a range with lead ff the variable
  // is 0x100 and nothing is added.
  if (nextFreeLead <= 0xFF) entries.push_back({nextFreeLead, 0xFF, 1});

  for (std::span<const Entry> rest = entries; !rest.empty();) {
    const size_t count = std::min(rest.size(), kMaxBlockEntries);
    Print(text, "%zu begincodespacerange\n", count);
    for (const Entry& entry : rest.first(count)) {
      PrintCode(text, entry.first, entry.length);
      PrintCode(text, entry.last, entry.length);
      text += '\n';
    }
    text += "endcodespacerange\n";
    rest = rest.subspan(count);
  }
}

void WriteRanges(const RangeTree& tree, size_t codeLength, String& text) {
  Vector<const RangeNode*> ranges;
  tree.ForEach([&](const RangeNode& range) { ranges.push_back(&range); });

  // Unlike any font number from 0 up, so that the first block gets its usefont line.
  int32_t fontNumber = -1;
  for (size_t start = 0, end = 0; start < ranges.size(); start = end) {
    const RangeValue& head = ranges[start]->value;
    const std::string_view name = BlockName(head);
    // The entry at start matches itself, so each run has at least one entry and the outer loop
    // advances. Only neighbours are joined, which keeps the order of the tree.
    while (end < ranges.size() && end - start < kMaxBlockEntries &&
           BlockName(ranges[end]->value) == name &&
           ranges[end]->value.fontNumber == head.fontNumber) {
      ++end;
    }
    if (std::exchange(fontNumber, head.fontNumber) != head.fontNumber) {
      Print(text, "%d usefont\n", fontNumber);
    }
    Print(text, "%zu begin%s\n", end - start, name.data());
    for (size_t i = start; i < end; ++i) PrintEntry(text, *ranges[i], codeLength);
    Print(text, "end%s\n", name.data());
  }
}

}  // namespace kerjet
