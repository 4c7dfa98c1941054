// Compiles PostScript font programs into a CFF font set: Type 1 fonts (also in PFB segments),
// synthetic, multiple-master and Packed fonts, and CID-keyed fonts with binary data. It scans for
// the keys that it knows; it doesn't run the programs. The fonts lose their UniqueID, UIDBase and
// XUID.
//
// Every error is sent as a message and then thrown as FontCompilerError, after which the compiler
// can only be destroyed. Lack of memory is std::bad_alloc.
#pragma once

#include <array>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <string_view>

#include "byte_view.h"
#include "charstring_code.h"
#include "engine_memory.h"

namespace kerjet {

enum MessageLevel { MSG_WARNING = 1, MSG_ERROR, MSG_FATAL };

struct FontCompilerCallbacks {
  std::function<void(MessageLevel, std::string_view text)> message = {};  // optional
};

struct FontCompilerError : std::exception {
  const char* what() const noexcept override { return "a font program can't be compiled"; }
};

// Keeps only some glyphs, .notdef, and the components of the accented ones.
struct FontSubsetRequest {
  std::string_view fontName = {};                   // if empty, the font's own
  std::array<std::string_view, 256> encoding = {};  // glyph names that replace the font's own
  Vector<uint16_t> codes = {};                      // of a CID-keyed font, CIDs
};

struct CompiledFontSet {
  Bytes cff;
  size_t glyphCount = 0;
};

struct FontCompilerContext;

class FontCompiler {
 public:
  explicit FontCompiler(FontCompilerCallbacks callbacks = {});
  ~FontCompiler();

  // The glyphs of a name-keyed font come out in the order of their codes, so find them by name.
  // `fileName` is for messages.
  void FontCompilerAddFont(platform::ByteView program, const FontSubsetRequest* request = nullptr,
                           std::string_view fileName = {});
  // The fonts added so far, sorted by name. Afterwards the compiler takes a new set.
  CompiledFontSet FontCompilerWriteFontSet();

 private:
  std::unique_ptr<FontCompilerContext> context_;
};

// A set of one font, without messages.
CompiledFontSet FontCompilerCompileFont(platform::ByteView program,
                                        const FontSubsetRequest* request = nullptr);

}  // namespace kerjet
