/*
 * Parses a CID-keyed font once and keeps it ready for reading glyph by glyph. The constructor
 * builds the top dictionary and, for each font dictionary, its CFF data and subroutines;
 * charstrings are decrypted on request. Parts owns the parsed state that later calls rely on.
 */
#include "cid_font_program.h"

#include "cid_data.h"
#include "dict_writer.h"
#include "string_table.h"

namespace kerjet {

struct CIDFontProgram::Parts : Allocated {
  explicit Parts(platform::ByteView program)
      : tokenizer(program, messages),
        font(ParseFontProgram(tokenizer, messages)),
        data(font, messages),
        strings(messages) {}

  // Members are built in this order, and each initializer uses earlier ones: the tokenizer and
  // data need messages, and data also refers to font.
  CompilerMessages messages;
  FontTokenizer tokenizer;
  const ParsedFont font;
  const CIDData data;
  CFFStringTable strings;
};

CIDFontProgram::CIDFontProgram(platform::ByteView program)
    : parts_(std::make_unique<Parts>(program)) {
  const auto writer = [&](const KeywordValues& keys) {
    return DictWriter(keys, parts_->strings, parts_->messages);
  };
  writer(parts_->font.keys).EmitCIDTopDict(topDict_);
  for (const KeywordValues& keys : parts_->font.fontDicts) {
    FontDict dict;
    writer(keys).EmitFontDict(dict.fontDict, parts_->font.keys);
    writer(keys).EmitPrivateDict(dict.privateDict);
    // The current dictionary is not yet in dicts_, so the size is its number.
    dict.subrs = parts_->data.ReadFDSubrs(dicts_.size(), true);
    dicts_.push_back(std::move(dict));
  }
}

CIDFontProgram::~CIDFontProgram() = default;

std::string_view CIDFontProgram::StringForSID(uint32_t sid) const {
  return parts_->strings.StringForSID(sid);
}

size_t CIDFontProgram::CIDCount() const { return parts_->data.CIDCount(); }

std::optional<uint8_t> CIDFontProgram::GetCharString(size_t cid, Bytes& charstring) const {
  return parts_->data.ReadGlyph(cid, charstring);
}

}  // namespace kerjet
