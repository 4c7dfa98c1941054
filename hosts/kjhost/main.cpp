// kjhost: the font engine from the command line, through its public headers only.
#include <algorithm>
#include <iostream>
#include <string_view>

#include "standard_streams.h"
#include "verbs.h"

namespace kjhost {
namespace {

// A row of the table below, which serves both the help text and the choice of the function to run.
struct Verb {
  std::string_view name, arguments, purpose;
  void (*run)(const FontHost&, Arguments);
};

// A verb added here appears in the help and can be called, with no other change in this file.
constexpr Verb kVerbs[] = {
    {"list", "", "a line a font: PostScript name|technology|family|style|glyphs", List},
    {"glyphs", "FONT TEXT [--feature TAG]... [--script TAG]",
     "a line a glyph: id|x|y|advance, in thousandths of an em", Glyphs},
    {"outline", "FONT ID...", "the glyphs' outlines, in thousandths of an em, y up", Outline},
    {"draw", "FONT SIZE TEXT -o OUT.png", "a picture of the text, SIZE pixels an em", Draw},
    {"print", "FONT SIZE TEXT -o OUT [OPTIONS]", "the text as PostScript pages", Print},
    {"download", "FONT -o OUT [--glyphs ID,...] [OPTIONS]",
     "the font as PostScript, with the codes of Windows-1252; glyphs from --glyphs have codes from "
     "32 on. CID-keyed fonts, and --tt-download 2, become CIDFonts, which take their codes from a "
     "CMap",
     Download},
};

void PrintHelp() {
  std::cout
      << "usage: kjhost [--folder DIR]... VERB\n\n"
         "With --folder only the fonts of those folders and their subfolders count,\n"
         "otherwise the installed ones. FONT is any name of a font. TEXT is UTF-8; it is set from\n"
         "left to right in any script, and its letters aren't joined.\n\n";
  for (const Verb& verb : kVerbs) {
    std::cout << "  " << verb.name << ' ' << verb.arguments << "\n      " << verb.purpose << '\n';
  }
  std::cout << "\nOPTIONS describe the printer:\n"
               "  --level N        its PostScript level (2)\n"
               "  --binary         it takes binary data\n"
               "  --ps-download N  PostScript fonts: 0 glyph by glyph, 1 whole; for download,\n"
               "                   4 a Type 1 font and 5 a CFF font as a bare CFF file\n"
               "  --tt-download N  TrueType fonts: 0 as Type 1, 2 CIDFont, 6 bitmaps, 8 Type 42;\n"
               "                   3, 1, 5, 7 the same, whole; for download, 9 a TrueType file\n";
}

// Expects the arguments without the program's name: first any --folder pairs, then the verb, then
// what belongs to the verb.
void Run(Arguments arguments) {
  std::vector<std::string> folders;
  // Only pairs in front of the verb are taken; a later --folder reaches the verb as its own
  // argument. The size is tested before the loop's step, so `subspan(2)` never runs past the end.
  for (; !arguments.empty() && arguments[0] == "--folder"; arguments = arguments.subspan(2)) {
    if (arguments.size() < 2) throw Failure("--folder needs a folder");
    folders.push_back(arguments[1]);
  }
  if (arguments.empty()) throw Failure("a verb is missing; try kjhost --help");
  // Answered before a FontHost exists, so help works even where the engine can't start.
  if (arguments[0] == "--help") return PrintHelp();
  // Verbs match by their whole name; abbreviations aren't accepted.
  const Verb* verb = std::ranges::find(kVerbs, arguments[0], &Verb::name);
  if (verb == std::end(kVerbs))
    throw Failure("unknown verb " + arguments[0] + "; try kjhost --help");
  // The FontHost is a temporary that lives to the end of this statement: the engine runs for the
  // whole verb and is stopped afterwards, also when the verb throws. Without folders it uses the
  // installed fonts.
  verb->run(FontHost(folders), arguments.subspan(1));
  // Output is buffered, so a full disk may show only here. Without the test the program would end
  // with status 0 and lose part of its results.
  if (!std::cout.flush()) throw Failure("can't write to the standard output");
}

}  // namespace
}  // namespace kjhost

int main(int argc, char** argv) {
  // Comes first, before anything that could open a file.
  platform::OccupyStandardStreams();
  try {
    // The verbs see these strings through spans; the vector is a temporary that lasts until Run
    // returns.
    kjhost::Run(std::vector<std::string>(argv + 1, argv + argc));
    return 0;
  } catch (const std::exception& error) {
    std::cerr << "kjhost: " << error.what() << '\n';
    // A Failure brings its own exit status, for example 2 for wrong usage of print. Other
    // exceptions, such as those of std::filesystem, end with 1.
    const auto* failure = dynamic_cast<const kjhost::Failure*>(&error);
    return failure ? failure->status : 1;
  }
}
