// All glyphs get their codes first, so that a font goes down once a call. Then each stretch of
// glyphs that one PostScript font shows becomes
//
//     /NAME*1 findfont [12 0 0 -12 0 0 ]mfnt sfnt
//     72 72 mov
//     (Text) sh
//
// Stand-ins and rearranged fonts are shown through the real fonts that they are made of. Vertical
// text is shown with horizontal fonts, each glyph at its horizontal origin.

#include "show_commands.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "faux_handler.h"
#include "font_glyph_tree.h"
#include "glyph_locations.h"
#include "rearranged_components.h"
#include "run_geometry.h"

namespace kerjet {
namespace {

constexpr size_t kMaxStringCodes = 127;
constexpr Fixed kPlaceTolerance = 16;
constexpr int kMaxFontNesting = 8;

struct Face {
  bool operator==(const Face&) const = default;

  KJFontDict* font;
  FixedMatrix matrix;
  std::optional<DesignVector> design;
};

struct PlacedGlyph {
  Face face;
  uint32_t id;
  FixedPoint place;
  FontGlyphTree* tree = nullptr;
  GlyphCode code{};
};

void TakeComponent(PlacedGlyph& glyph) {
  const auto program = glyph.face.font->Get<RearrangedComponents>(key::kj_rearrangedprogram);
  if (!program || ComponentOfGlyph(glyph.id) >= program->Components().size())
    throw StatusError(Status::BadFont);
  const RearrangedComponent& part = program->Components()[ComponentOfGlyph(glyph.id)];
  glyph.place += FixedDTransform({part.offset.x, -part.offset.y}, glyph.face.matrix);
  glyph.face = {part.font, ConcatFixedMatrix2x2(glyph.face.matrix, part.matrix), std::nullopt};
  glyph.id = GlyphInComponent(glyph.id);
}

void TakeBaseFont(PlacedGlyph& glyph, KJFontDict& base) {
  Face& face = glyph.face;
  if (auto* handler = face.font->GetFauxHandler<FauxHandler>()) {
    const auto change =
        handler->FauxGlyphTransform(glyph.id, face.design ? face.design->data() : nullptr);
    if (!change) throw StatusError(Status::BadGlyph);
    glyph.place += FixedDTransform(change->offset, face.matrix);
    face.matrix =
        change->matrix.a ? ConcatFixedMatrix2x2(face.matrix, change->matrix) : FixedMatrix{};
    face.design = change->design;
    glyph.id = handler->FauxGlyphMap(glyph.id);
  }
  face.font = &base;
}

void ResolveToRealFont(PlacedGlyph& glyph) {
  for (int depth = 0; depth < kMaxFontNesting; ++depth) {
    KJFontDict& font = UsableFont(glyph.face.font);
    if (KJFontDict* base = font.GetFauxBaseFont()) {
      TakeBaseFont(glyph, *base);
    } else if (font.technology() == Technology::Rearranged) {
      TakeComponent(glyph);
    } else {
      return;
    }
  }
  throw StatusError(Status::BadFont);
}

bool IsDegenerate(const FixedMatrix& m) { return int64_t{m.a} * m.d == int64_t{m.b} * m.c; }

void AppendGlyphsOf(const OLMTextRun& run, Vector<PlacedGlyph>& glyphs) {
  KJFontDict& font = UsableFont(static_cast<KJFontDict*>(run.font));
  const Face face = {&font,
                     {run.matrix.a, run.matrix.b, run.matrix.c, run.matrix.d},
                     DesignOfRun(run, font, false)};
  if (IsDegenerate(face.matrix)) return;
  RunGeometry geometry(run, {});
  geometry.AdjustForVerticalText();
  for (const KJGlyphEntry& entry : geometry.Glyphs()) {
    PlacedGlyph glyph = {face, entry.glyph, {entry.x, entry.y}};
    ResolveToRealFont(glyph);
    if (!IsDegenerate(glyph.face.matrix)) glyphs.push_back(glyph);
  }
}

// One string and the operator that shows it.
class ShowState {
 public:
  ShowState(const PrintDevice& device, ShowMode mode, bool twoByteCodes)
      : device_(device), mode_(mode), twoByteCodes_(twoByteCodes) {}

  void Add(uint16_t code, FixedPoint place, FixedPoint advance) {
    if (!codes_.empty() && !Reaches(place)) WriteShow();
    if (codes_.empty()) start_ = next_ = place;
    codes_.push_back(code);
    next_ += advance + everyCode_.value_or(FixedPoint{});
    if (oneCode_ && code == widenedCode_) next_ += *oneCode_;
  }

  void WriteShow() {
    String text = FormatText("%smov\r\n", NumbersText({start_.x, start_.y}));
    if (oneCode_)
      text += FormatText("%s%d ", NumbersText({oneCode_->x, oneCode_->y}), widenedCode_);
    if (everyCode_) text += NumbersText({everyCode_->x, everyCode_->y});
    const bool binary = device_.Call<&Controller::GetCanDoBinary>();
    text += '(';
    for (uint16_t code : codes_) {
      if (twoByteCodes_) AppendStringByte(text, code >> 8, binary);
      AppendStringByte(text, code & 0xFF, binary);
    }
    text += FormatText(") %s\r\n", Operator());
    binary ? device_.WriteBinary(text) : device_.Write(text);
    codes_.clear();
    everyCode_ = oneCode_ = std::nullopt;
  }

 private:
  // Whether the string can go on at `place`, if need be by an extra advance that is still free.
  bool Reaches(FixedPoint place) {
    if (codes_.size() == kMaxStringCodes) return false;
    const FixedPoint gap = place - next_;
    if (std::abs(int64_t{gap.x}) < kPlaceTolerance && std::abs(int64_t{gap.y}) < kPlaceTolerance)
      return true;
    if (mode_ == ShowMode::Path || twoByteCodes_) return false;
    if (codes_.size() == 1) {
      everyCode_ = gap;
    } else if (!oneCode_ && std::ranges::count(codes_, codes_.back()) == 1) {
      oneCode_ = gap;
      widenedCode_ = codes_.back();
    } else {
      return false;
    }
    next_ = place;
    return true;
  }

  const char* Operator() const {
    if (mode_ == ShowMode::Path) return "false chp";
    if (oneCode_) return everyCode_ ? "awsh" : "wsh";
    return everyCode_ ? "ash" : "sh";
  }

  static void AppendStringByte(String& text, uint8_t byte, bool binary) {
    if (byte == '(' || byte == ')' || byte == '\\') text += '\\';
    if (binary ? byte != '\n' && byte != '\r' : byte >= ' ' && byte < 128) {
      text += static_cast<char>(byte);
    } else {
      text += FormatText("\\%d%d%d", byte >> 6, byte >> 3 & 7, byte & 7);
    }
  }

  const PrintDevice& device_;
  const ShowMode mode_;
  const bool twoByteCodes_;
  Vector<uint16_t> codes_;
  FixedPoint start_{}, next_{};
  std::optional<FixedPoint> everyCode_;  // the extra advance of ashow
  std::optional<FixedPoint> oneCode_;    // that of widthshow, after widenedCode_
  uint16_t widenedCode_ = 0;
};

bool InSameStretch(const PlacedGlyph& a, const PlacedGlyph& b) {
  return a.face == b.face && (a.code.component == b.code.component || a.tree->ShowsGlyphIDs());
}

void ShowGlyphs(std::span<const PlacedGlyph> stretch, const PrintDevice& device, ShowMode mode) {
  const PlacedGlyph& first = stretch.front();
  const auto& [font, m, design] = first.face;
  for (const PlacedGlyph& glyph : stretch) first.tree->SetupComponent(glyph.code.component, device);
  // y grows upward in a PostScript font.
  device.WriteLine(
      "%s findfont [%s]mfnt sfnt", PSName(first.tree->ComponentName(first.code.component, design)),
      NumbersText({m.a, m.b, FixedMulSat(m.c, -kFixedOne), FixedMulSat(m.d, -kFixedOne), 0, 0}));

  GlyphAdvances advances(*font, &m, design ? design->data() : nullptr, Direction::Horizontal);
  ShowState state(device, mode, first.tree->ShowsGlyphIDs());
  for (const PlacedGlyph& glyph : stretch)
    state.Add(glyph.code.code, glyph.place, advances(glyph.id));
  state.WriteShow();
}

// Marks the trees as in use, so that a controller that makes room doesn't purge them.
class TreesInUse {
 public:
  TreesInUse() = default;
  TreesInUse(const TreesInUse&) = delete;
  ~TreesInUse() {
    for (FontGlyphTree* tree : trees_) --tree->useCount;
  }

  FontGlyphTree& Of(KJFontDict& font, const PrintDevice& device) {
    const auto found = std::ranges::find(trees_, &font, &FontGlyphTree::key);
    if (found != trees_.end()) return **found;
    FontGlyphTree& tree = *trees_.emplace_back(&FontGlyphTree::Of(font, device));
    ++tree.useCount;
    return tree;
  }

 private:
  Vector<FontGlyphTree*> trees_;
};

}  // namespace

void DownloadRuns(std::span<const OLMTextRun* const> runs, const PrintDevice& device,
                  ShowMode mode) {
  Vector<PlacedGlyph> glyphs;
  for (const OLMTextRun* run : runs) AppendGlyphsOf(*run, glyphs);
  TreesInUse trees;
  for (PlacedGlyph& glyph : glyphs) {
    glyph.tree = &trees.Of(*glyph.face.font, device);
    glyph.code = glyph.tree->AssignGlyphCode(glyph.id, device);
  }
  for (auto first = glyphs.begin(); first != glyphs.end();) {
    const auto end = std::find_if(first, glyphs.end(), [&](const PlacedGlyph& glyph) {
      return !InSameStretch(*first, glyph);
    });
    ShowGlyphs({first, end}, device, mode);
    first = end;
  }
}

}  // namespace kerjet
