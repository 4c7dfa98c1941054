// A packed run is one block of the engine's heap:
//
//     OLMTextRun       its matrix leads to the device; it owns its encoding, unless predefined
//     KJGlyphEntry[]   at their places on the device
//     Fixed[]          the design vector, if any

#include "print_server.h"

#include <embedded/core_procedures_ps.h>

#include <algorithm>
#include <memory>

#include "blank_glyphs.h"
#include "engine_file.h"
#include "font_server.h"
#include "procedure_sets.h"
#include "ps_font_stream.h"
#include "run_geometry.h"
#include "shared_folders.h"
#include "show_commands.h"

namespace kerjet {
namespace {

constexpr size_t kMaxProcedureFile = 1 << 24;
// A run of a rearranged font with more glyphs than this gets its path from engine outlines: above
// level 1 five glyphs are still downloaded and six are not, at level 1 two are not.
constexpr size_t kShortRun = 5, kShortRunAtLevel1 = 1;

struct FreeBlock {
  void operator()(OLMTextRun* block) const noexcept {
    if (!block) return;
    auto* encoding = static_cast<KJEncoding*>(block->encoding);
    if (encoding && !encoding->IsPredefined()) delete encoding;
    KJFree(block);
  }
};
using PackedTextRun = std::unique_ptr<OLMTextRun, FreeBlock>;

// The result is either a shared predefined encoding or a new copy that the block owns, which is
// the distinction FreeBlock deletes by. Identity-H and Identity-V, like a missing encoding, come
// out as the platform's.
KJEncoding* EncodingForBlock(KJEncoding* encoding) {
  if (!encoding || encoding->cmapName.view().starts_with("Identity-"))
    return GetPredefinedEncoding(KJEncodingPlatform);
  return encoding->IsPredefined() ? encoding : new KJEncoding(*encoding);
}

PackedTextRun Pack(const OLMTextRun& run, std::span<const KJGlyphEntry> glyphs,
                   const FixedMatrix& m) {
  const size_t designCount = run.designVector ? std::max(run.designCount, 0) : 0;
  void* memory = Allocate(sizeof run + glyphs.size_bytes() + designCount * sizeof(Fixed));
  PackedTextRun block(new (memory) OLMTextRun(run));
  // The copied header still points to the caller's encoding. If the next line throws, FreeBlock
  // would delete that one, so the pointer is cleared first.
  block->encoding = nullptr;
  block->encoding = EncodingForBlock(static_cast<KJEncoding*>(run.encoding));
  block->matrix = {m.a, m.b, m.c, m.d, run.matrix.tx, run.matrix.ty};
  // The entries hold 16.16 device positions, so a float flag left from the run would have them
  // misread.
  block->flags = (run.flags | OLMRunAbsolute | OLMRunGlyphEntries) & ~OLMRunFloatPositions;

  auto* entries = reinterpret_cast<KJGlyphEntry*>(block.get() + 1);
  // The copy ends where the design vector begins. Both pointers set below lead into this same
  // block, so a block can't be duplicated by copying its bytes.
  auto* design = reinterpret_cast<Fixed*>(std::ranges::copy(glyphs, entries).out);
  std::copy_n(run.designVector, designCount, design);
  block->data = entries;
  block->dataLength = static_cast<int32_t>(glyphs.size_bytes());
  block->designVector = designCount ? design : nullptr;
  block->designCount = static_cast<int32_t>(designCount);
  return block;
}

// Moves `origin` to the run's end. Glyphs beyond the range of 16.16 numbers, far off any page, are
// left out.
PackedTextRun PlaceAndPack(const OLMTextRun& run, const OLMMatrix& device, FixedPoint& origin) {
  RunGeometry geometry(run, DoubleMatrix::From(device));
  const DoublePoint end = geometry.Place(DoublePoint::FromFixed(origin));
  Vector<KJGlyphEntry> glyphs;
  for (size_t i = 0; i < geometry.Glyphs().size(); ++i) {
    // Blanks are dropped only after Place has laid out the whole run, so the glyphs behind them
    // and the end point stay where they belong.
    if (IsBlank(geometry.Glyphs()[i])) continue;
    const DoublePoint place = geometry.PlaceOf(i);
    const FixedPoint at = place.Truncated();
    if (place.FitsFixed()) glyphs.push_back({at.x, at.y, geometry.Glyphs()[i].glyph, nullptr});
  }
  PackedTextRun block = Pack(run, glyphs, geometry.Combined());
  // Set last: if packing throws, the caller's origin has not moved.
  origin = end.Truncated();
  return block;
}

// Takes over the blocks: once the engine is running they are freed whether or not they were shown,
// and the host must not use them again.
uint8_t DownloadRunsProc(OLMTextRun** blocks, int32_t count, ZEVContainer* controller) {
  if (!IsEngineStarted()) return false;
  const std::span<OLMTextRun*> runs(blocks, blocks ? std::max(count, 0) : 0);
  const bool shown = Guarded([&] {
    if (std::ranges::count(runs, nullptr)) return false;
    return DownloadRuns(runs, PrintDevice(controller), ShowMode::Show);
  });
  std::ranges::for_each(runs, FreeBlock());
  return shown;
}

// A file in a shared folder replaces the built-in text.
String CoreProcedures() {
  // The first folder with a readable file wins, and its text is sent as it stands, without
  // CompactProgram.
  for (const String& folder : SharedFolders(SharedFolder::VeriVar)) {
    const String path = JoinPath(folder, "Quennel_Kerjet_Core.ps");
    if (std::optional<String> file = ReadWholeFile(path.c_str(), kMaxProcedureFile))
      return std::move(*file);
  }
  return CompactProgram(embedded::core_procedures_ps);
}

const char* SubstituteStrategy(int32_t policy) {
  switch (policy) {
    case KJSubstituteOblique:
      return "$Oblique";
    case KJSubstituteTinted:
      return "$GetaTint";
    case KJSubstituteUnmarked:
      return "$None";
    default:
      return nullptr;
  }
}

// For page_setup the printer gets "Quennel_Kerjet_Core/page_setup get exec", which needs the core
// procedures from FontServerDownloadProcSets to be there already.
void CallCoreProcedure(ZEVContainer* controller, const char* name) {
  Guarded([&] { PrintDevice(controller).WriteLine("Quennel_Kerjet_Core/%s get exec", name); });
}

}  // namespace

void FontServerDownloadProcSets(const OLMFontServer*, ZEVContainer* controller, void* procSets) {
  Guarded([&] {
    const PrintDevice device(controller);
    device.Write(CoreProcedures());
    if (procSets) {
      *static_cast<KJProcSetList*>(procSets) = {
          2,
          {{"Quennel_Kerjet_Core", "2.18 0"}, {"Quennel_Kerjet_Utility_MAKECOMPOSITE", "1.14 0"}}};
    }
    device.Write(ProcedureSetText(ProcSet::MakeComposite));
    NoteProcSetSent(device, ProcSet::MakeComposite);
    if (const char* name =
            SubstituteStrategy(device.Call<&Controller::GetFontSubstitutionPolicy>()))
      device.WriteLine("Quennel_Kerjet_Core begin /%s SetSubstituteStrategy end", name);
  });
}

void FontServerDocSetup(const OLMFontServer*, ZEVContainer* controller) {
  CallCoreProcedure(controller, "doc_setup");
}

void FontServerDocTrailer(const OLMFontServer*, ZEVContainer* controller) {
  CallCoreProcedure(controller, "doc_trailer");
}

void FontServerPageSetup(const OLMFontServer*, ZEVContainer* controller) {
  CallCoreProcedure(controller, "page_setup");
}

void FontServerPageTrailer(const OLMFontServer*, ZEVContainer* controller) {
  CallCoreProcedure(controller, "page_trailer");
}

// The released block belongs to the host until it passes it to DownloadRunsProc, which frees it.
// On failure both results are null and the return value is 0.
uint32_t FontServerPrepareDownload(const OLMFontServer*, const OLMTextRun* run,
                                   const OLMMatrix* device, OLMFixedPoint* origin,
                                   OLMDownloadRunsProc** download, OLMTextRun** block) {
  *block = Guarded([&] { return PlaceAndPack(*run, *device, *origin).release(); });
  *download = *block ? DownloadRunsProc : nullptr;
  return *block != nullptr;
}

void FontServerPrepareDownloadEx(const OLMFontServer*, const OLMTextRun* block,
                                 OLMTextRun** newBlock) {
  if (!block) return;
  // The entries are found by their place behind the header, not through the data pointer, so this
  // takes only blocks laid out by Pack. The new block gets its own design vector.
  const std::span glyphs(reinterpret_cast<const KJGlyphEntry*>(block + 1),
                         std::max(block->dataLength, 0) / sizeof(KJGlyphEntry));
  const OLMFixedMatrix& m = block->matrix;
  *newBlock = Guarded([&] { return Pack(*block, glyphs, {m.a, m.b, m.c, m.d}).release(); });
}

void FontServerPathOnPrintDevice(const OLMFontServer*, const OLMTextRun* run, ZEVContainer* port,
                                 const OLMMatrix* matrix, OLMFixedPoint* origin,
                                 ZEVContainer* controller, uint8_t* downloaded) {
  *downloaded = Guarded([&] {
    const PrintDevice device(controller);
    // Taken before PlaceAndPack moves the origin to the run's end. The outlines below start from
    // here, in the space that the matrix maps to the device.
    FixedPoint start = DoubleMatrix::From(*matrix)
                           .Inverted()
                           .TransformPoint(DoublePoint::FromFixed(*origin))
                           .Truncated();
    const PackedTextRun block = PlaceAndPack(*run, *matrix, *origin);
    const size_t shortRun =
        device.Call<&Controller::GetPSSupportLevel>() > 1 ? kShortRun : kShortRunAtLevel1;
    const OLMTextRun* const runs[] = {block.get()};
    const bool isLongRearranged =
        block->dataLength / sizeof(KJGlyphEntry) > shortRun &&
        static_cast<KJFontDict*>(run->font)->technology() == Technology::Rearranged;
    // True tells the host that the path was made by download; otherwise the outlines are added to
    // the port and the result is false. The origin has advanced in both cases.
    if (!isLongRearranged && DownloadRuns(runs, device, ShowMode::Path)) return true;
    void* outlines = nullptr;
    FontServerNewOutlineIterEx(run, &start, nullptr, 0, &outlines);
    FontServerAppendOutline(port, outlines, true);
    FontServerDeleteOutlineIter(run, outlines);
    return false;
  });
}

}  // namespace kerjet
