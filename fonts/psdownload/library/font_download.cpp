/*
 * Chooses the state object for a request's kind and wraps it in a DownloadFont. The data must be
 * of the record type that the kind's family needs, which is checked before a state is made.
 * Failures inside travel as exceptions and become null at the noexcept entry.
 */
#include "font_download.h"

#include <exception>

#include "ps_font_kinds.h"
#include "truetype_kinds.h"

namespace kerjet {
namespace {

template <typename Record>
const Record& RecordOf(const FontRequest& request) {
  // The cast gives null both for absent data and for the record of another family, so one test
  // covers the two.
  const auto* record = dynamic_cast<const Record*>(request.data);
  if (!record) throw DownloadError(DownloadStatus::NoFont);
  return *record;
}

std::unique_ptr<DownloadFontState> MakeDownloadFont(DownloadClient& client,
                                                    const FontRequest& request) {
  using enum DownloadKind;
  switch (request.kind) {
    case CIDType1:
      return NewCIDDownloadFont(client, request, RecordOf<PSFontRecord>(request));
    case CffAsType1:
    case CffWideCIDHorizontal:
    case CffWideCIDVertical:
    case CffAsCID:
      return NewCFFDownloadFont(client, request, RecordOf<PSFontRecord>(request));
    case CffSubset:
    case CffRecompiled:
    case CompiledType1:
    case CompiledCID:
      return NewConvertedDownloadFont(RecordOf<PSFontRecord>(request));
    // Kinds not listed above, unknown values included, land here and need a TrueTypeRecord.
    default:
      return NewTrueTypeKind(client, request, RecordOf<TrueTypeRecord>(request));
  }
}

}  // namespace

std::unique_ptr<DownloadFont> NewDownloadFont(DownloadClient& client,
                                              const FontRequest& request) noexcept {
  if (request.fontName.empty()) return nullptr;
  try {
    std::unique_ptr<DownloadFontState> state = MakeDownloadFont(client, request);
    return state ? std::make_unique<DownloadFont>(client, request, std::move(state)) : nullptr;
  } catch (const std::exception&) {
    return nullptr;
  }
}

}  // namespace kerjet
