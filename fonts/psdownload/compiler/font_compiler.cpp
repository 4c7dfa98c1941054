/*
 * Gathers PostScript fonts and writes them together as one CFF font set. Each added program is
 * parsed and compiled into an entry, which waits in the context's set. Writing sorts the entries
 * by name, which puts equal names side by side and fixes the positions by which synthetic fonts
 * refer to their bases. The set is then written and replaced by an empty one, so the compiler can
 * go on with another.
 */
#include "font_compiler.h"

#include <algorithm>

#include "font_set.h"

namespace kerjet {

struct FontCompilerContext : Allocated {
  explicit FontCompilerContext(FontCompilerCallbacks callbacks)
      : messages(std::move(callbacks)), set(messages) {}

  CompilerMessages messages;
  // Declared after messages, which its construction needs; optional, so that emplace can swap in a
  // fresh set.
  std::optional<FontSet> set;
};

namespace {

void RefuseDuplicateNames(std::span<const FontSetEntry> sorted, const CompilerMessages& messages) {
  bool found = false;
  // Compares neighbours, so equal names must be adjacent. Three fonts of one name give two reports
  // before the abort.
  for (size_t i = 1; i < sorted.size(); ++i) {
    if (sorted[i].fontName != sorted[i - 1].fontName) continue;
    found = true;
    messages.Send(MSG_ERROR, FormatText("--- duplicate FontName: %s, files:", sorted[i].fontName));
    messages.Send(MSG_ERROR, sorted[i - 1].sourceName);
    messages.Send(MSG_ERROR, sorted[i].sourceName);
  }
  if (!found) return;
  messages.Send(MSG_FATAL, "aborting because of errors");
  throw FontCompilerError();
}

// A synthetic font whose base is missing, or is synthetic itself, is written as a complete font.
void ResolveSyntheticFonts(std::span<FontSetEntry> sorted) {
  for (FontSetEntry& font : sorted) {
    if (!font.baseName) continue;
    const auto base = std::ranges::find(sorted, *font.baseName, &FontSetEntry::fontName);
    if (base == sorted.end() || base->baseName) {
      font.baseName.reset();
      continue;
    }
    font.topDict.clear();
    // The operand is the base's index in the sorted entries, so no entry may move after this.
    CffEncodeInt(font.topDict, static_cast<int32_t>(base - sorted.begin()));
    PutOperator(font.topDict, CffKey::SyntheticBase);
    PutBytes(font.topDict, font.syntheticDict);
    font.charStrings.Clear();
  }
}

}  // namespace

FontCompiler::FontCompiler(FontCompilerCallbacks callbacks)
    : context_(std::make_unique<FontCompilerContext>(std::move(callbacks))) {}

FontCompiler::~FontCompiler() = default;

void FontCompiler::FontCompilerAddFont(platform::ByteView program, const FontSubsetRequest* request,
                                       std::string_view fileName) {
  CompilerMessages& messages = context_->messages;
  messages.BeginFile(fileName);
  FontTokenizer tokenizer(program, messages);
  const ParsedFont font = ParseFontProgram(tokenizer, messages);

  FontSetEntry entry;
  entry.fontName = request && !request->fontName.empty() ? request->fontName : font.name;
  entry.sourceName = fileName.empty() ? "?" : fileName;
  if (entry.fontName.empty()) messages.ParseFatal("/%s missing", KeywordName(Keyword::FontName));
  const FontCompilation job = {font, request, entry, *context_->set, messages};
  font.cidKeyed ? CompileCIDKeyedFont(job) : CompileNameKeyedFont(job);
  // Joins the entries only once compiled: a font that throws adds none.
  context_->set->entries.push_back(std::move(entry));
}

CompiledFontSet FontCompiler::FontCompilerWriteFontSet() {
  Vector<FontSetEntry>& entries = context_->set->entries;
  std::ranges::sort(entries, {}, &FontSetEntry::fontName);
  RefuseDuplicateNames(entries, context_->messages);
  ResolveSyntheticFonts(entries);
  CompiledFontSet result = {WriteFontSetData(*context_->set)};
  // Fonts that stayed synthetic add nothing here, as their charstrings were cleared above.
  for (const FontSetEntry& font : entries) result.glyphCount += font.charStrings.Count();
  context_->set.emplace(context_->messages);
  return result;
}

CompiledFontSet FontCompilerCompileFont(platform::ByteView program,
                                        const FontSubsetRequest* request) {
  FontCompiler compiler;
  compiler.FontCompilerAddFont(program, request);
  return compiler.FontCompilerWriteFontSet();
}

}  // namespace kerjet
