#include "fdl_support.h"

namespace kerjet {

// The library has none of these kinds.
std::unique_ptr<FDLSupport> NewTrueTypeBridge(const BridgeRequest&, DownloadKind) {
  throw DownloadError(DownloadStatus::NoSuchOperation);
}

}  // namespace kerjet
