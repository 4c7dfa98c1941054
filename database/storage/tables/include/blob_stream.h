// The value of one BLOB field of one record, open for reading or writing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "stream.h"

namespace krv {

struct TKRVBlobImage;
class TKRVCompressedBLOBStream;

enum class TKRVBlobOpenMode : uint8_t {
  Write,      // starts empty
  Read,       // BlobStreamReadOnly and BlobResizeReadOnly for writes
  ReadWrite,  // starts with the value
};

// TKRVLocalCursor::OpenBlob makes these and owns them; closing one stores what was written in the
// cursor's record.
class TKRVLocalBLOBStream : public TKRVStream {
 public:
  // `data` is the value, `image` its compressed form beneath.
  TKRVLocalBLOBStream(std::unique_ptr<TKRVStream> image,
                      std::unique_ptr<TKRVCompressedBLOBStream> data, size_t fieldNo,
                      TKRVBlobOpenMode mode);
  ~TKRVLocalBLOBStream() override;

  int64_t GetSize() override;
  void SetSize(int64_t size) override;
  size_t Read(std::span<std::byte> buffer) override;
  size_t Write(std::span<const std::byte> bytes) override;
  int64_t GetPosition() override;
  void SetPosition(int64_t position) override;

  size_t FieldNo() const { return fieldNo_; }  // of the table
  TKRVBlobOpenMode Mode() const { return mode_; }
  bool IsWritable() const { return mode_ != TKRVBlobOpenMode::Read; }

  // Returns the stored form of the value. The stream can't be used afterwards.
  TKRVBlobImage TakeImage();

  // Called when the stream is destroyed, so that holders of a pointer to it can drop that.
  std::function<void()> OnEnd;

 private:
  std::unique_ptr<TKRVStream> image_;
  std::unique_ptr<TKRVCompressedBLOBStream> data_;
  size_t fieldNo_;
  TKRVBlobOpenMode mode_;
};

}  // namespace krv
