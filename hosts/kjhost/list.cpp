// kjhost list: a line a font, sorted: PostScript name|technology number|family|style|numglyphs
#include <algorithm>
#include <iostream>

#include "verbs.h"

namespace kjhost {
namespace {

// Counting a font's glyphs loads it, and thousands of fonts shouldn't all stay in memory.
// A purge visits every font, so the number of purges is bounded too.
constexpr size_t kFewestFontsBetweenPurges = 16, kMostPurges = 32;

void Purge() {
  KJBeginModalPurge();
  while (KJPurgeNextBlock(false)) {
  }
  KJEndModalPurge();
}

}  // namespace

void List(const FontHost& host, Arguments arguments) {
  if (!arguments.empty()) throw Failure("list takes no arguments");
  std::vector<std::string> lines;
  const std::vector<KJFontDict*> fonts = host.AllFonts();
  const size_t fontsBetweenPurges = std::max(kFewestFontsBetweenPurges, fonts.size() / kMostPurges);
  for (KJFontDict* font : fonts) {
    const auto number = [font](const char* key) {
      return std::to_string(ValueOf<int32_t>(font, key).value_or(0));
    };
    lines.push_back(NameOf(font) + '|' + number("technology") + '|' + NameOf(font, "familyname") +
                    '|' + NameOf(font, "stylename") + '|' + number("numglyphs"));
    if (lines.size() % fontsBetweenPurges == 0) Purge();
  }
  std::ranges::sort(lines);
  for (const std::string& line : lines) std::cout << line << '\n';
}

}  // namespace kjhost
