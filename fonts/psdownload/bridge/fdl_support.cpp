/*
 * Carries a font's data into the download library and leads the library's output to the streams of
 * a controller. A subclass's constructor must call CreateDownloadFont before glyphs can be sent,
 * estimated or cleared, since those calls go straight to downloadFont_. The library in turn calls
 * back into Write and NeedProcSet. Which procedure sets the printer holds is noted in records that
 * the controller keeps, so bridges share them where the controller can find a record again.
 */
#include "fdl_support.h"

#include <algorithm>
#include <utility>

#include "font_download.h"
#include "procedure_sets.h"

namespace kerjet {
namespace {

constexpr int32_t kProcSetVM = 10000;

// The addresses of these elements are the keys under which a controller keeps the records of
// procedure sets.
constexpr char kProcSetKeys[static_cast<size_t>(ProcSet::Mix) + 1] = {};

// A controller's record of a procedure set. The set is in the printer while its vmInUse isn't 0.
struct ProcSetResource : KJPSResource, Allocated {
  // The base starts zeroed and nothing here raises vmBaseline, so a purge brings vmInUse back to 0
  // and the next HoldProcSet sends the set again.
  explicit ProcSetResource(const void* setKey) : KJPSResource{} {
    key = setKey;
    Purge = [](KJPSResource* record, ZEVContainer*, int32_t) {
      record->vmInUse = record->vmBaseline;
    };
    Free = [](KJPSResource* record) { delete static_cast<ProcSetResource*>(record); };
  }
};

// The controller's record of the set, registered if need be; null when the controller refuses it.
KJPSResource* RecordOfProcSet(const ControllerRef& controller, ProcSet set) {
  const void* key = &kProcSetKeys[static_cast<size_t>(set)];
  if (KJPSResource* record = controller.Call<&Controller::FindPSResource>(key)) return record;
  auto made = std::make_unique<ProcSetResource>(key);
  // Ownership passes only when the controller accepts the record; a refused one is deleted by
  // made.
  return controller.Call<&Controller::RegisterPSResource>(made.get()) ? made.release() : nullptr;
}

DownloadOutputSetup SetupOf(const BridgeRequest& request) {
  const ControllerRef& controller = request.controller;
  return {controller.Call<&Controller::GetPSSupportLevel>(),
          controller.Call<&Controller::GetPSVersion>(),
          request.options.asciiOnly || !controller.Call<&Controller::GetCanDoBinary>()};
}

}  // namespace

// Members are initialized in the order of their declaration: asciiStream_ has to come before
// binaryStream_, which may copy it, and client_ before downloadFont_, which is then destroyed
// first.
FDLSupport::FDLSupport(const BridgeRequest& request)
    : kind_(request.kind),
      program_(GetFontProgram(request.font)),
      controller_(request.controller),
      fontName_(request.role.name ? request.role.name : request.font.FontName()),
      asciiStream_(controller_.Call<&Controller::GetASCIIStream>()),
      binaryStream_(request.options.asciiOnly ? asciiStream_
                                              : controller_.Call<&Controller::GetBinaryStream>()),
      client_(true, SetupOf(request), *this) {
  if (!program_ && request.font.technology() != Technology::System)
    throw DownloadError(DownloadStatus::NoFont);
}

void FDLSupport::CreateDownloadFont(const FontRequestData& data) {
  downloadFont_ = NewDownloadFont(client_, {kind_, &data, fontName_.view()});
  if (!downloadFont_) throw DownloadError(DownloadStatus::NoFont);
}

PSFontKind FDLSupport::Kind() const {
  switch (kind_) {
    using enum DownloadKind;
    case CffAsType1:
    case TrueTypeAsType1:
      return PSFontKind::Type1;
    case CIDType1:
    case CffAsCID:
    case TrueTypeAsCID:
      return PSFontKind::CID;
    case Type42:
      return PSFontKind::Type42;
    case Bitmaps:
      return PSFontKind::Type3;
    default:
      return PSFontKind::File;
  }
}

bool FDLSupport::TakesTexts() const {
  return kind_ == DownloadKind::CffAsCID || kind_ == DownloadKind::TrueTypeAsCID ||
         kind_ == DownloadKind::Type42;
}

bool FDLSupport::DownloadGlyphs(const GlyphList& glyphs, uint32_t* vm) {
  // The ids are copied because MapGlyphs rewrites them in place. Each id has to keep its position,
  // since names, codes and texts go along unmapped.
  Vector<uint32_t> ids(glyphs.ids.begin(), glyphs.ids.end());
  MapGlyphs(ids);
  const GlyphList mapped = {ids, glyphs.names, glyphs.codes, glyphs.wholeFont, glyphs.texts};
  return downloadFont_->DownloadFontGlyphs(mapped, vm) == DownloadStatus::Success;
}

// If the library estimates 5000 bytes for a list and 1200 for an empty one, the first answer is
// 5000 and a later one 3800. A baseline above the estimate gives 0 instead of wrapping round.
bool FDLSupport::EstimateVM(const GlyphList& glyphs, uint32_t& vm) {
  Vector<uint32_t> ids(glyphs.ids.begin(), glyphs.ids.end());
  MapGlyphs(ids);
  const auto estimate = [&](const GlyphList& list, uint32_t& bytes) {
    return downloadFont_->EstimateDownloadVM(list, bytes) == DownloadStatus::Success;
  };
  // A failure returns before baselineReported_ is set, so the first answer that succeeds still
  // includes the baseline.
  if (!estimate({ids, glyphs.names, glyphs.codes, glyphs.wholeFont}, vm)) return false;
  // The baseline is estimated anew each time, since the library itself leaves it out once the font
  // is sent.
  if (uint32_t baseline = 0; std::exchange(baselineReported_, true) && estimate({}, baseline))
    vm -= std::min(vm, baseline);
  return true;
}

bool FDLSupport::ClearGlyphList() {
  return downloadFont_->ClearDownloadedGlyphs() == DownloadStatus::Success;
}

size_t FDLSupport::Write(OutputKind kind, std::span<const uint8_t> data) {
  return WriteToStream(kind == OutputKind::Text ? asciiStream_ : binaryStream_, data);
}

bool FDLSupport::NeedProcSet(ProcSet set) {
  return noProcSets || HoldProcSet(controller_, set).has_value();
}

std::optional<ResourceInUse> HoldProcSet(const ControllerRef& controller, ProcSet set) {
  KJPSResource* record = RecordOfProcSet(controller, set);
  ResourceInUse held(record);
  // A controller that refuses the record provides the set itself.
  if (!record || record->vmInUse != 0) return held;

  const String text = ProcedureSetText(set);
  // Room is made while held already counts the record as in use, so that the controller doesn't
  // purge the one about to be filled.
  controller.Call<&Controller::MakePSVMAvail>(kProcSetVM);
  if (WriteToStream(controller.Call<&Controller::GetASCIIStream>(), BytesOf(text)) != text.size())
    return std::nullopt;
  // Set only after the whole text was taken: after a short write vmInUse stays 0, and the next
  // call sends the set again.
  record->vmInUse = kProcSetVM;
  return held;
}

void NoteProcSetSent(const ControllerRef& controller, ProcSet set) {
  if (KJPSResource* record = RecordOfProcSet(controller, set)) record->vmInUse = kProcSetVM;
}

std::unique_ptr<FDLSupport> NewFDLSupport(const BridgeRequest& request) {
  switch (request.kind) {
    using enum DownloadKind;
    case TrueTypeAsCID:
    case TrueTypeAsType1:
    case Bitmaps:
    case Type42:
    case TrueTypeFile:
      return NewTrueTypeBridge(request);
    // A kind added to the enumeration ends up here unless it gets a case above.
    default:
      return NewPostScriptBridge(request);
  }
}

}  // namespace kerjet
