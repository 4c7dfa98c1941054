// Writes the values of one font dictionary as PostScript entries, "/Key value def". A key that the
// dictionary lacks writes nothing.
#pragma once

#include <span>
#include <string_view>

#include "dict_values.h"
#include "program_stream.h"
#include "source_font.h"

namespace kerjet {

// Which of a multiple-master font's values are written.
enum class Masters {
  Blended,  // the default instance
  Each,     // a list with every master's value, for the Blend dictionary
};

class EntryWriter {
 public:
  EntryWriter(ProgramStream& out, const SourceFont& font, const DictValues& values,
              const CffConvOptions& options, Masters masters = Masters::Blended)
      : out_(out), font_(font), values_(values), options_(options), masters_(masters) {}

  void CffOutIntEntry(std::string_view name, CffKey key);
  void CffOutStringEntry(std::string_view name, CffKey key, size_t operand = 0);
  void CffOutNumberEntry(std::string_view name, CffKey key);
  // A blend counts as true from `threshold` on.
  void CffOutBoolEntry(std::string_view name, CffKey key, Fixed threshold);
  // For an array of hints, whose values are stored as differences.
  void CffOutArrayEntry(std::string_view name, CffKey key);
  void FixedArrayEntry(std::string_view name, std::span<const Fixed> values);
  void FontBBoxProcedure();
  void FontMatrixEntry();
  void XUIDEntry();
  void FSTypeEntry();

  void CffWriteStemSnap();
  void CffWriteErode();

  // The number of entries for which each dictionary needs room.
  size_t FontDictSize() const;
  size_t FontInfoSize() const;
  size_t PrivateSize() const;

 private:
  String NumberText(const DictNumber& value, std::string_view brackets,
                    FixedFormat format = FixedFormat::k16_16) const;
  String RunningSums(CffKey key) const;
  Fixed Blend(const DictNumber& value) const;
  void WriteSnapArray(std::string_view name, CffKey key, CffKey standardKey);

  ProgramStream& out_;
  const SourceFont& font_;
  const DictValues& values_;
  const CffConvOptions& options_;
  const Masters masters_;
};

// An integer, or up to 7 decimals.
inline String FixedText(Fixed value, FixedFormat format = FixedFormat::k16_16) {
  return FixedToDecimalText(value, 7, format);
}

}  // namespace kerjet
