// Turns the values of a font's keywords into the entries of CFF DICTs. Values that equal the
// format's defaults are left out.
#pragma once

#include <span>

#include "charstring_code.h"
#include "compiler_messages.h"
#include "keywords.h"
#include "string_table.h"

namespace kerjet {

class DictWriter {
 public:
  DictWriter(const KeywordValues& keys, CFFStringTable& strings, CompilerMessages& messages,
             size_t masters = 1)
      : keys_(keys), strings_(strings), messages_(messages), masters_(masters) {}

  // The Emit... functions append to `dict`.
  void EmitTopDict(Bytes& dict);
  void EmitCIDTopDict(Bytes& dict);
  void EmitFontDict(Bytes& dict, const KeywordValues& cidFont);  // of an FDArray entry
  void EmitPrivateDict(Bytes& dict);
  void EmitSyntheticDict(Bytes& dict);
  // For a font that gives its stem width only inside its Erode procedure.
  void StdVWFromErode(Bytes& dict);

 private:
  struct Rule;
  // A handler writes the operands, or returns false for an entry that is left out.
  using Handler = bool (DictWriter::*)(const Rule&, Bytes&);
  static const Rule kTopRules[];
  static const Rule kPrivateRules[];

  void EmitDictRange(Bytes& dict, std::span<const double> impliedMatrix);
  void EmitDictKey(const Rule& rule, Bytes& dict);
  bool PutROS(const Rule& rule, Bytes& dict);
  bool PutStringKey(const Rule& rule, Bytes& dict);
  bool PutBooleanKey(const Rule& rule, Bytes& dict);
  bool PutNumberKey(const Rule& rule, Bytes& dict);
  bool PutNumberOrBlend(const Rule& rule, Bytes& dict);
  bool PutNumberArray(const Rule& rule, Bytes& dict);
  bool PutFontBBox(const Rule& rule, Bytes& dict);
  bool PutFontMatrix(const Rule& rule, Bytes& dict);
  bool PutDeltaArray(const Rule& rule, Bytes& dict);
  bool PutBlendAxisTypes(const Rule& rule, Bytes& dict);
  bool PutForceBold(const Rule& rule, Bytes& dict);
  bool PutRndStemUp(const Rule& rule, Bytes& dict);
  bool PutLanguageGroup(const Rule& rule, Bytes& dict);
  bool PutBlend(const Rule& rule, std::span<const double> values, Bytes& dict);
  bool WarnEmptyArray(const Rule& rule);
  bool WarnBadValue(const Rule& rule);

  const KeywordValues& keys_;
  CFFStringTable& strings_;
  CompilerMessages& messages_;
  const size_t masters_;
  std::span<const double> impliedMatrix_;  // the FontMatrix that needs no entry, if any
};

}  // namespace kerjet
