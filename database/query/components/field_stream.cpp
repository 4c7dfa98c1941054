#include "field_stream.h"

#include "engine_data_set.h"

namespace krv {

namespace {

constexpr TKRVBlobOpenMode kModes[] = {TKRVBlobOpenMode::Read, TKRVBlobOpenMode::Write,
                                       TKRVBlobOpenMode::ReadWrite};

}  // namespace

TKRVBLOBStream::TKRVBLOBStream(TKRVDataSet& dataSet, TField& field, TBlobStreamMode mode)
    : dataSet_(dataSet), field_(field) {
  if (mode != bmRead && dataSet.ReadOnly) {
    throw EKRVException(errors::BlobStreamReadOnlyDataSet, "Dataset is in read only mode");
  }
  std::byte* record = dataSet.GetActiveRecBuf();
  engineStream_ =
      record ? dataSet.OpenBlob(static_cast<size_t>(field.FieldNo - 1), record, kModes[mode])
             : nullptr;
  if (!engineStream_) return;
  engineStream_->OnEnd = [this] { engineStream_ = nullptr; };
  if (mode == bmWrite) Change();  // the old value is gone
}

TKRVBLOBStream::~TKRVBLOBStream() {
  if (!engineStream_) return;
  engineStream_->OnEnd = {};
  try {
    dataSet_.CloseBlob(engineStream_);
  } catch (...) {
    dataSet_.blobFailure_ = std::current_exception();
    return;
  }
  if (!Modified) return;
  dataSet_.blobFailure_ = nullptr;
  field_.Modified = true;
  try {
    dataSet_.DataEvent(deFieldChange, &field_);
  } catch (const std::exception&) {
    // The value is stored. A failure in the calculated fields is raised again when the record is
    // read.
  }
}

// Moving posts only a record that was modified, and this stream may still be open then.
void TKRVBLOBStream::Change() {
  Modified = true;
  dataSet_.SetModified(true);
}

int64_t TKRVBLOBStream::GetSize() { return engineStream_ ? engineStream_->GetSize() : 0; }

void TKRVBLOBStream::SetSize(int64_t size) {
  if (!engineStream_) return;
  engineStream_->SetSize(size);
  Change();
}

size_t TKRVBLOBStream::Read(std::span<std::byte> buffer) {
  return engineStream_ ? engineStream_->Read(buffer) : 0;
}

size_t TKRVBLOBStream::Write(std::span<const std::byte> data) {
  if (!engineStream_) return 0;
  const size_t written = engineStream_->Write(data);
  if (written > 0) Change();
  return written;
}

int64_t TKRVBLOBStream::GetPosition() { return engineStream_ ? engineStream_->GetPosition() : 0; }

void TKRVBLOBStream::SetPosition(int64_t position) {
  if (engineStream_) engineStream_->SetPosition(position);
}

}  // namespace krv
