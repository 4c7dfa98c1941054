/*
 * Carries out the operations of a font object by handing them to the state of its kind, and writes
 * the PostScript that kinds have in common: encodings, the texts of CIDs, re-encoded copies and
 * the frame of composite fonts. The public operations that send or clear something pass through
 * one wrapper, which saves the progress, runs the work, flushes the channel and turns exceptions
 * into a status. On failure it puts the saved progress back. Since copies share the state,
 * progress made or undone through one font holds for its copies too.
 */
#include "download_font.h"

#include <new>
#include <utility>

#include "byte_view.h"

namespace kerjet {

uint32_t DownloadFontState::EstimateVM(const DownloadFont&, const GlyphList&) {
  throw DownloadError(DownloadStatus::NoSuchOperation);
}

// The phase stays as it is: only the marks of glyphs and their keys are forgotten.
void DownloadFontState::ClearGlyphs() {
  progress.sentGlyphs.Clear();
  progress.extraGlyphs.Clear();
  progress.givenKeys.clear();
}

void DownloadFontState::UndefineFont(DownloadFont&) {
  throw DownloadError(DownloadStatus::NoSuchOperation);
}

// Name and encoding text are copied, so the request's views may end after this. The state is
// released straight into the shared pointer, which deletes it even if its control block can't be
// allocated.
DownloadFont::DownloadFont(DownloadClient& client, const FontRequest& request,
                           std::unique_ptr<DownloadFontState> state)
    : kind_(request.kind),
      client_(client),
      name_(request.fontName),
      encodingText_(request.encodingText),
      useGlyphNames_(request.useGlyphNames),
      state_(state.release(), std::default_delete<DownloadFontState>(), Allocator<char>()) {}

template <typename Operation>
DownloadStatus DownloadFont::Run(Operation operation) noexcept {
  std::optional<DownloadProgress> before;
  DownloadStatus status;
  try {
    // Copying the marks may itself run out of memory. Then `before` stays empty, but the operation
    // hasn't run and there is nothing to undo.
    before = state_->progress;
    operation();
    // Flushed within the try block, so that an error at this point undoes the marks as well. An
    // exception of a type not caught below ends the program, as the function is noexcept.
    Channel().Flush();
    return DownloadStatus::Success;
  } catch (const DownloadError& error) {
    status = error.status;
  } catch (const std::bad_alloc&) {
    status = DownloadStatus::OutOfMemory;
  } catch (const platform::DamagedData&) {
    status = DownloadStatus::ReadFailed;
  }
  Channel().Discard();
  if (before) state_->progress = std::move(*before);
  return status;
}

DownloadStatus DownloadFont::DownloadFontGlyphs(const GlyphList& glyphs, uint32_t* vm) noexcept {
  if (vm) *vm = 0;
  for (size_t size : {glyphs.names.size(), glyphs.codes.size()}) {
    if (size != 0 && size != glyphs.ids.size()) return DownloadStatus::BadArgument;
  }
  // Glyphs and texts share one run: if the texts fail, the glyphs' marks are taken back too, and a
  // retry sends both.
  return Run([&] {
    const uint32_t used = state_->DownloadGlyphs(*this, glyphs);
    // A Type 42 font has them already, by the glyphs' names.
    if (kind_ != DownloadKind::Type42) DownloadTexts(glyphs.texts);
    if (vm) *vm = used;
  });
}

// Most CIDs show one character. Their texts are sent in a few strings, since the font may stand in
// a procedure of the job, which has room for 65535 objects only. Language level 1 gets no texts:
// its dictionaries don't grow, and its jobs aren't converted into documents.
void DownloadFont::DownloadTexts(std::span<const CIDText> texts) {
  // Counts entries, not bytes: at four bytes each, a full string has 16000 bytes, well below the
  // 65535 that a PostScript string can hold.
  constexpr size_t kMostInString = 4000;
  if (texts.empty() || client_.setup.languageLevel < 2) return;
  ChannelFormatLine(Channel(),
                    "Quennel_Kerjet_Utility begin kj_MakeComposite begin kj_GlyphDirProcs begin\r\n"
                    "%s /CIDFont findresource /FontInfo get /GlyphNames2Unicode get +",
                    PSName(name_));
  Vector<uint8_t> pairs;  // of a CID and its character
  // The PostScript loop cuts the string into pieces of four bytes, the first two for the CID and
  // the others for its text. The bytes 01 23 00 41 give 1 * 256 + 35 = 291 and <0041>. The test
  // for an empty list matters for the last call, when the loop has just written a full string or
  // met no pairs.
  const auto writePairs = [&] {
    if (pairs.empty()) return;
    ChannelWriteString(Channel(), "<");
    ChannelWriteHex(Channel(), pairs);
    ChannelWriteLine(Channel(),
                     ">\r\n0 4 2 index length 1 sub {1 index exch 4 getinterval\r\n"
                     "dup 0 get 256 mul 1 index 1 get add exch 2 2 getinterval |} for pop");
    pairs.clear();
  };
  for (const auto& [cid, characters] : texts) {
    // Only texts of exactly one UTF-16 unit fit the four-byte pieces. Others, such as a ligature's
    // letters or a surrogate pair, are written at once and so may precede pairs collected earlier.
    if (characters.size() != 2) {
      ChannelWriteString(Channel(), FormatText("%d <", cid));
      ChannelWriteHex(Channel(), BytesOf(characters));
      ChannelWriteLine(Channel(), "> |");
      continue;
    }
    pairs.insert(pairs.end(), {static_cast<uint8_t>(cid >> 8), static_cast<uint8_t>(cid)});
    pairs.insert(pairs.end(), characters.begin(), characters.end());
    // Each entry adds exactly four bytes, so the size can't step over the limit and equality is
    // enough.
    if (pairs.size() == 4 * kMostInString) writePairs();
  }
  writePairs();
  ChannelWriteLine(Channel(), "! end end end");
}

DownloadStatus DownloadFont::ClearDownloadedGlyphs() noexcept {
  return Run([&] { state_->ClearGlyphs(); });
}

DownloadStatus DownloadFont::EstimateDownloadVM(const GlyphList& glyphs, uint32_t& vm) noexcept {
  // A kind without an estimate throws before the assignment, so the caller then finds 0.
  vm = 0;
  return Run([&] { vm = state_->EstimateVM(*this, glyphs); });
}

DownloadStatus DownloadFont::UndefineFont() noexcept {
  return Run([&] { state_->UndefineFont(*this); });
}

std::unique_ptr<DownloadFont> DownloadFont::CopyWithEncoding(
    std::string_view newName, std::string_view encodingText) noexcept {
  // The PostScript for the copy looks the font up by its present name, so something must have been
  // sent first.
  if (!state_->CanCopyWithEncoding() || Phase() == DownloadPhase::NothingSent || newName.empty())
    return nullptr;
  std::unique_ptr<DownloadFont> copy;
  const DownloadStatus status = Run([&] {
    // The copy shares `state_`, so a glyph sent through either font counts as sent for both. It is
    // made inside the run so that a lack of memory becomes a status, and it is dropped if the
    // definition fails.
    copy = std::make_unique<DownloadFont>(*this);
    copy->name_ = newName;
    copy->encodingText_ = encodingText;
    DefineReencodedFont(newName, encodingText);
  });
  return status == DownloadStatus::Success ? std::move(copy) : nullptr;
}

// Copies all entries but FID, which definefont sets itself. Dictionaries such as CharStrings are
// copied by reference, so glyphs added later appear in both fonts. The Encoding is defined after
// the loop, to replace the one copied from the old font.
void DownloadFont::DefineReencodedFont(std::string_view newName, std::string_view encodingText) {
  ChannelFormatLine(
      Channel(),
      "%s%s findfont dup maxlength dict begin {1 index /FID ne {def} {pop pop} ifelse} forall",
      PSName(newName), PSName(name_));
  ChannelFormatLine(Channel(), "/Encoding %s def",
                    encodingText.empty() ? kNotdefEncodingText : encodingText);
  ChannelWriteLine(Channel(), "  currentdict end definefont pop");
}

// The font must already be defined in the printer. Its Encoding array stays on the stack while
// each `dup code name put` changes it in place, and the last pop removes it.
void DownloadFont::DownloadEncodingEntries(const GlyphList& glyphs,
                                           const std::function<String(size_t)>& nameOf) {
  ChannelFormatLine(Channel(), "%s findfont /Encoding get", PSName(name_));
  for (size_t i = 0; i < glyphs.ids.size(); ++i) {
    const size_t code = glyphs.codes.empty() ? i : glyphs.codes[i];
    if (code <= 255) ChannelFormatLine(Channel(), "dup %d %s put", code, PSName(nameOf(i)));
  }
  ChannelWriteLine(Channel(), "pop");
}

// Leaves two dictionaries open and the CIDInit state saved, so EndCompositeFont must follow on the
// same channel, after the CIDFont is defined.
void BeginCompositeFont(OutputChannel& channel) {
  channel.NeedProcSet(ProcSet::MakeComposite);
  ChannelWriteLine(channel, " Quennel_Kerjet_Utility begin kj_MakeComposite begin kj_saveCIDInit");
}

void EndCompositeFont(OutputChannel& channel, std::string_view name, bool vertical) {
  const char* cmap = vertical ? "Identity-V" : "Identity-H";
  // `vertical` is written as 0 or 1. For a vertical font Foo the operands are /Foo-Identity-V
  // /Identity-V 1 [/Foo]. The two `end`s close what BeginCompositeFont opened.
  ChannelFormatLine(channel, " kj_restoreCIDInit %s /%s %d [%s] kj_ComposeFont pop end end ",
                    PSName(FormatText("%s-%s", name, cmap)), cmap, vertical, PSName(name));
}

// CDevProc takes the glyph's horizontal metrics, its vertical ones and its CID, and replaces the
// vertical ones: the advance, and the origin over the middle of the glyph.
String VerticalMetricsEntry(double unitsPerEm) {
  // The five pops remove the CID and the four vertical values, which leaves six horizontal ones.
  // After 0 and the advance are pushed, `7 index` reaches the glyph's width at the bottom. With
  // 1000 units per em and a width of 600, the new values are 0 -1000 300 880.
  constexpr double kOriginHeight = 0.88;
  return FormatText("/CDevProc {pop pop pop pop pop 0 %s 7 index 2 div %s} bind def",
                    FormatReal(-unitsPerEm), FormatReal(kOriginHeight * unitsPerEm));
}

}  // namespace kerjet
