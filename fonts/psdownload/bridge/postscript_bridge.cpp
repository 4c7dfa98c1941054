// The bridge for fonts with PostScript outlines. CFF data goes to the library as it is. A Type 1
// font is compiled to CFF first, from which the library can write any of its glyphs alone.

#include "fdl_support.h"
#include "font_compiler.h"
#include "ps_font_record.h"

namespace kerjet {
namespace {

using platform::ByteView;

// A Type 1 font compiled to CFF. Kept as a value of the font, so that later streams find it.
struct CompiledFont final : DictVal {
  // Fills indexOfGlyph with one entry for each name of the program, in order, so its size during
  // the loop is the id of the glyph at hand. A glyph that the CFF doesn't know by name maps to
  // glyph 0.
  explicit CompiledFont(const FontProgram& program)
      : cff(FontCompilerCompileFont(program.File()).cff) {
    const CffConverter reader(ByteView(cff), {});
    const Vector<std::string_view> names = program.GlyphNames();
    // Holds the names that come later too, so that a made name can't equal a real one further on.
    const HashSet<std::string_view> all(names.begin(), names.end());
    HashSet<std::string_view> met;
    for (std::string_view name : names) {
      // The compiler names all but the first glyph of one name by their numbers.
      String made;
      if (!met.insert(name).second) {
        // With the names .notdef, A, A, the third glyph is looked up as g2, or as g2_ if the font
        // has a g2 of its own.
        made = FormatText("g%d", indexOfGlyph.size());
        while (all.contains(made)) made += '_';
        name = made;
      }
      indexOfGlyph.push_back(reader.GlyphByName(name).value_or(0));
    }
  }

  const Bytes cff;
  Vector<uint32_t> indexOfGlyph;  // the compiler reorders them; empty for a CID-keyed font
};

Ref<CompiledFont> CompiledFontOf(KJFontDict& font, const FontProgram& program) {
  const Atom key = InternString("kj_compiledCFF");
  Ref<CompiledFont> compiled = font.Get<CompiledFont>(key);
  if (!compiled) {
    compiled = MakeRef<CompiledFont>(program);
    font.DefineVal(key, compiled, true);
  }
  return compiled;
}

std::optional<int32_t> EmbeddingProtection(const FontProgram& program) {
  constexpr size_t kFsTypeOffset = 8;
  const ByteView os2 = program.Tables().Table("OS/2"_tag);
  // Without the field the answer is nothing rather than 0, which is a value the field can have.
  if (os2.Size() < kFsTypeOffset + 2) return std::nullopt;
  return os2.U16(kFsTypeOffset);
}

// Writes the masters and axes as nested PostScript arrays. One axis with masters at 0 and 1 gives
// positions like [[0 ][1 ]], and its map from 200 to 800 gives [[[200 0 ][800 1 ]]]: an array for
// each axis, holding a pair for each point.
void DescribeDesignSpace(const MMHandler& space, PSFontRecord& record) {
  String positions, map;
  for (const MMHandler::Master& master : space.Masters()) {
    positions += '[';
    for (size_t axis = 0; axis < space.Axes().size(); ++axis)
      positions += FormatReal(master.position[axis]) + ' ';
    positions += ']';
  }
  for (const MMHandler::Axis& axis : space.Axes()) {
    map += '[';
    for (const MMHandler::MapPoint& point : axis.map)
      map += FormatText("[%s %s ]", FormatReal(point.design), FormatReal(point.normalized));
    map += ']';
  }
  record.designPositions = FormatText("[%s]", positions);
  record.designMap = FormatText("[%s]", map);
}

DesignVector CheckedDesignVector(const MMHandler& space, const KJPSDownloadOptions& options) {
  DesignVector design{};
  for (size_t i = 0; i < space.Axes().size(); ++i) {
    const auto& map = space.Axes()[i].map;
    design[i] = options.designVector[i];
    // The ends of the map are allowed: on an axis from 200 to 800 both of these pass, and 801
    // throws. The options hold fixed-point numbers, so the map's are converted before the
    // comparison.
    if (design[i] < FloatToFixed(map.front().design) || design[i] > FloatToFixed(map.back().design))
      throw DownloadError(DownloadStatus::BadArgument);
  }
  return design;
}

class FDLSupportPS final : public FDLSupport {
 public:
  explicit FDLSupportPS(const BridgeRequest& request)
      : FDLSupport(request), makesCIDKeyed_(request.options.flags & KJPSOptionCIDByNames) {
    const uint32_t flags = request.options.flags;
    PSFontRecord record;
    record.eexec = flags & KJPSOptionEexec;
    record.otherSubrs = flags & KJPSOptionOtherSubrs;
    record.vertical = flags & KJPSOptionVertical;
    record.dataEexec = request.role.inProcedure;
    record.cidSubsetByNames = makesCIDKeyed_;
    record.findsByName = false;
    record.idsAreCIDs = request.font.technology() == Technology::CID;
    record.notdefGlyph = request.font.GetInt(key::notdefglyphid).value_or(0);
    // The library gets just the CFF table of an sfnt font, so the units and advances are handed
    // over separately. advances points into program_, which the bridge keeps.
    if (request.font.fontRecord.isSfnt) {
      record.unitsPerEm = program_->UnitsPerEm();
      record.advances = &program_->HorizontalMetrics();
    }
    if (program_->Cff()) {
      record.program =
          request.font.fontRecord.isSfnt ? program_->Tables().Table("CFF "_tag) : program_->File();
      if (kind_ == DownloadKind::CffAsCID) record.fsType = EmbeddingProtection(*program_);
    } else {
      DescribeType1(request, record);
    }
    CreateDownloadFont(record);
  }

  // Glyphs that become CIDs are listed, since the compiler reorders them.
  bool TakesWholeFont() const override {
    return kind_ != DownloadKind::CffAsType1 && kind_ != DownloadKind::CffSubset &&
           !(kind_ == DownloadKind::CompiledType1 && makesCIDKeyed_);
  }

 private:
  void DescribeType1(const BridgeRequest& request, PSFontRecord& record) {
    const MMHandler* space = program_->GetMMHandler();
    record.program = program_->File();
    if (kind_ == DownloadKind::CffAsType1 || kind_ == DownloadKind::CffAsCID) {
      // The bridge keeps its own reference, since record.program is only a view of the bytes in
      // compiled_.
      compiled_ = CompiledFontOf(request.font, *program_);
      record.program = ByteView(compiled_->cff);
      if (space) DescribeDesignSpace(*space, record);
    } else if (space) {
      // The requested vector is checked only here; the compiled kinds describe the whole design
      // space instead and don't look at it.
      record.designVector = CheckedDesignVector(*space, request.options);
    }
  }

  void MapGlyphs(Vector<uint32_t>& ids) const override {
    // Other kinds keep the engine's ids, and so does a font that had CFF data from the start, for
    // which compiled_ is null. With an indexOfGlyph of {0, 2, 1} the ids {1, 2} become {2, 1}.
    if (compiled_ && kind_ == DownloadKind::CffAsType1) {
      for (uint32_t& id : ids) id = compiled_->indexOfGlyph.at(id);
    }
  }

  const bool makesCIDKeyed_;
  Ref<CompiledFont> compiled_;
};

}  // namespace

std::unique_ptr<FDLSupport> NewPostScriptBridge(const BridgeRequest& request) {
  return std::make_unique<FDLSupportPS>(request);
}

}  // namespace kerjet
