// Converts text from one code page to another, by way of Unicode.
#pragma once

#include <cstdint>
#include <span>

#include "cache_block.h"
#include "conversion.h"
#include "engine_status.h"
#include "trans_map_cache.h"

namespace kerjet {

// Flags of Transcoder::Transcode.
constexpr uint32_t kStopAtUnmapped =
    KJTranslateStopAtFirstMiss;  // otherwise such characters are skipped
constexpr uint32_t kAllowSequences = KJTranslateSequences;
constexpr uint32_t kAllowDeprecated = KJTranslateDeprecated;

// A small movable handle: the maps are shared, and stay loaded while a transcoder uses them. They
// are read again after a purge, so that each call may throw std::bad_alloc.
class Transcoder {
 public:
  // False until GetTranscoder has set it up.
  explicit operator bool() const { return isOpen_; }

  // Status: Ok, TooSmall, Untranslated, or Refused when a map can't be loaded.
  Conversion Transcode(CodeBytes source, std::span<uint8_t> output, uint32_t flags) const;

  // The one code that all of `character` turns into, with sequences and deprecated mappings
  // allowed. Empty when there is none.
  Code TranscodeCharacter(CodeBytes character) const;

  // The bytes of the character that `text` begins with; 1 when the code page doesn't know it.
  size_t CharacterLength(CodeBytes text) const;

 private:
  friend Status GetTranscoder(int32_t from, int32_t to, Transcoder& transcoder);

  struct Side {
    Locked<TransMapCache> cache;  // empty for UTF-16
    ByteOrder order = ByteOrder::HighFirst;
  };

  Conversion CopyConvert(CodeBytes source, std::span<uint8_t> output) const;
  Conversion FromUnicodeConvert(CodeBytes source, std::span<uint8_t> output, uint32_t flags) const;
  Conversion FromCodeConvert(CodeBytes source, std::span<uint8_t> output, uint32_t flags) const;
  TransMap::Match Encode(CodeBytes units, ByteOrder order, uint32_t flags) const;

  Side from_;
  Side to_;
  bool isOpen_ = false;
};

// Sets `transcoder` up for a pair of code pages. Refused when memory ran out, NoDecoder when one of
// them has no map.
Status GetTranscoder(int32_t from, int32_t to, Transcoder& transcoder);

}  // namespace kerjet
