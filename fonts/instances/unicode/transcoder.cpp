/*
 * Converts text between code pages with UTF-16 as the middle step. GetTranscoder gives each side a
 * byte order and, unless it is UTF-16, a locked cache of maps. Transcode chooses the path by which
 * sides have a cache: a plain copy, units to codes, or codes to units and, if the target needs it,
 * on to codes. Encode does the last step for both paths that end in codes.
 */
#include "transcoder.h"

#include <algorithm>
#include <new>

#include "code_pages.h"
#include "unicode_library.h"

namespace kerjet {
namespace {

using UnitBytes = std::array<uint8_t, 2 * TransMap::kMaxSequence>;

CodeBytes Serialize(Units units, ByteOrder order, UnitBytes& buffer) {
  // `high` is the place of the high byte within a unit: with LowFirst, U+3042 is written as 42 30.
  const size_t high = order == ByteOrder::HighFirst ? 0 : 1;
  for (size_t i = 0; i < units.size(); ++i) {
    buffer[2 * i + high] = units[i] >> 8;
    buffer[2 * i + 1 - high] = units[i] & 0xFF;
  }
  return {buffer.data(), 2 * units.size()};
}

}  // namespace

Status GetTranscoder(int32_t from, int32_t to, Transcoder& transcoder) {
  const auto sideOf = [](int32_t codePage) {
    Transcoder::Side side;
    // The low-first pages differ from their counterparts in byte order alone, so they share the
    // same maps.
    if (codePage == codepage::kUnicodeLowFirst || codePage == codepage::kUnicode2LowFirst) {
      side.order = ByteOrder::LowFirst;
      codePage = codePage == codepage::kUnicodeLowFirst ? codepage::kUnicode : codepage::kUnicode2;
    }
    if (codePage != codepage::kUnicode) {
      side.cache = GetTransMapCache(codePage);
      if (!side.cache) throw KJUException("can't setup a transmap");
    }
    return side;
  };
  // The old handle is closed first, so after a failure `transcoder` is not open.
  transcoder = Transcoder();
  try {
    Transcoder made;
    made.from_ = sideOf(from);
    made.to_ = sideOf(to);
    // Going to UTF-16, the source maps are loaded at once and a missing file gives NoDecoder here.
    // For other pairs it shows in Transcode, as Refused.
    if (made.from_.cache && !made.to_.cache) made.from_.cache->Use();
    made.isOpen_ = true;
    transcoder = std::move(made);
    return Status::Ok;
  } catch (const std::bad_alloc&) {
    return Status::Refused;
  } catch (const KJUException&) {
    return Status::NoDecoder;
  }
}

Conversion Transcoder::Transcode(CodeBytes source, std::span<uint8_t> output,
                                 uint32_t flags) const {
  try {
    if (from_.cache) return FromCodeConvert(source, output, flags);
    return to_.cache ? FromUnicodeConvert(source, output, flags) : CopyConvert(source, output);
  } catch (const KJUException&) {
    return {Status::Refused};
  }
}

Code Transcoder::TranscodeCharacter(CodeBytes character) const {
  // A result longer than two bytes, such as a sequence in UTF-16, ends as TooSmall and so gives an
  // empty code.
  uint8_t bytes[2];
  const Conversion result = Transcode(character, bytes, kAllowSequences | kAllowDeprecated);
  return result.status == Status::Ok ? Code::Head({bytes, result.written}) : Code();
}

size_t Transcoder::CharacterLength(CodeBytes text) const {
  // A unit has two bytes, so each half of a surrogate pair counts by itself. Empty text gives 1.
  if (!from_.cache) return std::clamp<size_t>(text.size(), 1, 2);
  try {
    // CodeLength gives 0 for an unknown or incomplete code; at least 1 lets a caller's loop move
    // on.
    return std::max<size_t>(from_.cache->Use().primary.CodeLength(text), 1);
  } catch (const KJUException&) {
    return 1;
  }
}

Conversion Transcoder::CopyConvert(CodeBytes source, std::span<uint8_t> output) const {
  // 1 when the byte orders differ, else 0. As a mask it drops an odd last byte, and in `i ^ swap`
  // it exchanges bytes 0 and 1, 2 and 3, and so on; with 0 both leave everything as it is.
  const size_t swap = from_.order != to_.order;
  const size_t needed = source.size() & ~swap;
  const size_t count = std::min(needed, output.size() & ~swap);
  for (size_t i = 0; i < count; ++i) output[i] = source[i ^ swap];
  return {count < needed ? Status::TooSmall : Status::Ok, count, needed, count};
}

TransMap::Match Transcoder::Encode(CodeBytes units, ByteOrder order, uint32_t flags) const {
  const TransMapCache::Maps& maps = to_.cache->Use();
  const bool sequences = flags & kAllowSequences;
  TransMap::Match match;
  // Deprecated mappings take precedence here. From code to Unicode it is the other way round: they
  // help out where the primary map has nothing.
  if (flags & kAllowDeprecated) match = maps.deprecated.FromUnicode(units, order, sequences);
  if (!match.code) match = maps.primary.FromUnicode(units, order, sequences);
  // `order` belongs to the units that are read, `to_.order` to the code that is written.
  if (to_.order == ByteOrder::LowFirst) match.code = match.code.Swapped();
  return match;
}

Conversion Transcoder::FromUnicodeConvert(CodeBytes source, std::span<uint8_t> output,
                                          uint32_t flags) const {
  ConversionOutput out(output);
  // An odd last byte is left unread.
  for (size_t offset = 0; offset + 2 <= source.size();) {
    const TransMap::Match match = Encode(source.subspan(offset), from_.order, flags);
    // The offset moves on before Put, which is told where the character ends in the source.
    offset += match.bytes;
    if (match.code) {
      out.Put(match.code.Bytes(), offset);
    } else {
      out.NoteUntranslated();
      if (flags & kStopAtUnmapped) break;
    }
  }
  return out.Result();
}

Conversion Transcoder::FromCodeConvert(CodeBytes source, std::span<uint8_t> output,
                                       uint32_t flags) const {
  const TransMapCache::Maps& maps = from_.cache->Use();
  const bool sequences = flags & kAllowSequences;
  TransMap::UnitBuffer unitBuffer;
  UnitBytes byteBuffer;
  ConversionOutput out(output);

  const auto convert = [&](Code code, size_t end) {
    if (from_.order == ByteOrder::LowFirst) code = code.Swapped();
    Units units = maps.primary.ToUnicode(code, sequences, unitBuffer);
    if (units.empty() && (flags & kAllowDeprecated)) {
      units = maps.deprecated.ToUnicode(code, sequences, unitBuffer);
    }
    if (units.empty()) return false;
    const CodeBytes bytes = Serialize(units, to_.order, byteBuffer);
    if (!to_.cache) {
      out.Put(bytes, end);
      return true;
    }
    // A code for only the head of a sequence would be another character.
    const TransMap::Match match = Encode(bytes, to_.order, flags);
    // For example, 3001 F87E has four bytes; a target that knows just U+3001 matches two of them,
    // and the character counts as untranslated.
    if (!match.code || match.bytes < bytes.size()) return false;
    out.Put(match.code.Bytes(), end);
    return true;
  };

  for (size_t offset = 0; offset < source.size();) {
    const size_t length = maps.primary.CodeLength(source.subspan(offset));
    const Code code = Code::Head(source.subspan(offset, length));
    // An unknown or incomplete code has length 0 and is passed over one byte at a time, which
    // keeps the loop moving.
    offset += std::max<size_t>(length, 1);
    if (!code || !convert(code, offset)) {
      out.NoteUntranslated();
      if (flags & kStopAtUnmapped) break;
    }
  }
  return out.Result();
}

}  // namespace kerjet
