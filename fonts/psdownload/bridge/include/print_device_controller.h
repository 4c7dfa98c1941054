// The controller of a PostScript device as the engine calls it, and the engine's own controller,
// which stands for a host's stream.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "kerjet_print.h"
#include "zev_holders.h"

namespace kerjet {

using Controller = _t_OLMPrintDeviceControllerInterface;
// Construction from null throws. The reference is empty when the container lacks a method.
using ControllerRef = zev::TZEVContainerBase<Controller>;

// Marks a record, if there is one, as in use: a controller that makes room doesn't purge it then.
class ResourceInUse {
 public:
  explicit ResourceInUse(KJPSResource* record) : record_(record) {
    if (record_) ++record_->useCount;
  }
  ResourceInUse(ResourceInUse&& other) noexcept : record_(std::exchange(other.record_, nullptr)) {}
  ResourceInUse& operator=(ResourceInUse other) noexcept {
    std::swap(record_, other.record_);
    return *this;
  }
  ~ResourceInUse() {
    if (record_) --record_->useCount;
  }

 private:
  KJPSResource* record_;
};

// Returns the number of bytes that the stream took; null takes none.
size_t WriteToStream(KJStream* stream, std::span<const uint8_t> data);

// Publishes "KJPrintDeviceControllerInterface". Throws StatusError when the binder refuses.
void RegisterPrintDeviceControllerImpl();
void UnregisterPrintDeviceControllerImpl();

// A device that holds no fonts and finds no resource again. The streams must outlive it.
ControllerRef NewStreamDeviceController(KJStream* asciiStream, KJStream* binaryStream,
                                        const KJPSDeviceSettings& settings);

}  // namespace kerjet
