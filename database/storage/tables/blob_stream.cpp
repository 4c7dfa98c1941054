/*
 * Wraps the local copy of one field's BLOB: reads, writes and moves go to data_, while image_ is
 * held only to be handed on. Writes and resizes are refused unless the stream is writable, and
 * both set Modified. TakeImage gives up both streams, so it must be the last call before
 * destruction.
 */
#include "blob_stream.h"

#include "blob_store.h"
#include "compressed_blob_stream.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

TKRVLocalBLOBStream::TKRVLocalBLOBStream(std::unique_ptr<TKRVStream> image,
                                         std::unique_ptr<TKRVCompressedBLOBStream> data,
                                         size_t fieldNo, TKRVBlobOpenMode mode)
    : image_(std::move(image)), data_(std::move(data)), fieldNo_(fieldNo), mode_(mode) {
  Modified = mode == TKRVBlobOpenMode::Write;  // the old value is gone
}

TKRVLocalBLOBStream::~TKRVLocalBLOBStream() {
  if (OnEnd) OnEnd();
}

int64_t TKRVLocalBLOBStream::GetSize() { return data_->GetSize(); }

void TKRVLocalBLOBStream::SetSize(int64_t size) {
  if (!IsWritable())
    throw EKRVException(errors::BlobResizeReadOnly, "Cannot write to read only stream");
  // Set before the call, so the flag stands even if resizing throws halfway.
  Modified = true;
  data_->SetSize(size);
}

size_t TKRVLocalBLOBStream::Read(std::span<std::byte> buffer) { return data_->Read(buffer); }

size_t TKRVLocalBLOBStream::Write(std::span<const std::byte> bytes) {
  if (!IsWritable())
    throw EKRVException(errors::BlobStreamReadOnly, "Cannot write to read only stream");
  Modified = true;
  return data_->Write(bytes);
}

int64_t TKRVLocalBLOBStream::GetPosition() { return data_->GetPosition(); }
void TKRVLocalBLOBStream::SetPosition(int64_t position) { data_->SetPosition(position); }

// The descriptor lives inside data_, so its numbers are copied before data_ is destroyed. Only
// then does image_ pass to the caller.
TKRVBlobImage TKRVLocalBLOBStream::TakeImage() {
  const TKRVBlobDescriptor& descriptor = data_->Descriptor();
  TKRVBlobImage image{nullptr, static_cast<int32_t>(descriptor.BlockCount),
                      descriptor.UncompressedSize};
  data_.reset();
  image.Stream = std::move(image_);
  return image;
}

}  // namespace krv
