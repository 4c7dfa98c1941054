#include "field_stream.h"

#include "blob_stream.h"
#include "cursor.h"
#include "engine_data_set.h"
#include "field_value.h"
#include "native_errors.h"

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
      record ? dataSet.OpenBlob(dataSet.ColumnOf(field), record, kModes[mode]) : nullptr;
  content_ = engineStream_;
  if (!engineStream_) return;
  if (dataSet.StoredType(field) != BaseType::Blob) LoadText();
  if (engineStream_->IsWritable()) dataSet_.writtenStreams_.push_back(this);
  engineStream_->OnEnd = [this] {
    std::erase(dataSet_.writtenStreams_, this);
    engineStream_ = nullptr;
    content_ = nullptr;
  };
  if (mode == bmWrite) Change();  // the old value is gone
}

TKRVBLOBStream::~TKRVBLOBStream() {
  if (!engineStream_) return;
  engineStream_->OnEnd = {};
  std::erase(dataSet_.writtenStreams_, this);
  try {
    const auto close = [this] { dataSet_.CloseBlob(engineStream_); };
    try {
      StoreText();
    } catch (...) {
      close();
      throw;
    }
    close();
  } catch (...) {
    dataSet_.blobFailures_[field_.FieldNo] = std::current_exception();
    return;
  }
  if (!Modified) return;
  dataSet_.blobFailures_.erase(field_.FieldNo);
  field_.Modified = true;
  try {
    dataSet_.DataEvent(deFieldChange, &field_);
  } catch (const std::exception&) {
    // The value is stored. A failure in the calculated fields is raised again when the record is
    // read.
  }
}

void TKRVBLOBStream::LoadText() {
  try {
    TKRVVariant text(dataSet_.StoredType(field_));
    text.SetData(LoadBytes(engineStream_->GetSize(), *engineStream_, errors::LoadBlobField),
                 text.DataType());
    const std::string utf8 = text.GetLargeObject();
    const auto utf8Bytes = std::as_bytes(std::span(utf8));
    content_ = &text_.emplace(std::vector(utf8Bytes.begin(), utf8Bytes.end()));
  } catch (...) {
    dataSet_.CloseBlob(engineStream_);
    throw;
  }
}

void TKRVBLOBStream::StoreText() {
  if (!text_ || !engineStream_ || !Modified) return;
  const auto bytes = text_->Memory();
  const std::string_view utf8(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  const TKRVVariant text = MakeText(utf8, BaseType::Memo, BaseType::WideMemo);
  const auto column = static_cast<size_t>(field_.FieldNo - 1);
  TKRVVariant converted;
  const TKRVVariant& stored = ToLargeObject(text, dataSet_.cursor_->FieldDefs[column], converted);
  engineStream_->SetSize(0);
  engineStream_->SetPosition(0);
  SaveDataToStream(stored.Data(), *engineStream_, errors::SaveBlobField);
}

// Moving posts only a record that was modified, and this stream may still be open then.
void TKRVBLOBStream::Change() {
  Modified = true;
  dataSet_.SetModified(true);
}

int64_t TKRVBLOBStream::GetSize() { return content_ ? content_->GetSize() : 0; }

// Text is changed in memory, where a write would always succeed: so this checks the stream behind
// it.
void TKRVBLOBStream::RequireWritable(int32_t code) const {
  if (!engineStream_->IsWritable()) throw EKRVException(code, "Cannot write to read only stream");
}

void TKRVBLOBStream::SetSize(int64_t size) {
  if (!content_) return;
  RequireWritable(errors::BlobResizeReadOnly);
  content_->SetSize(size);
  Change();
}

size_t TKRVBLOBStream::Read(std::span<std::byte> buffer) {
  return content_ ? content_->Read(buffer) : 0;
}

size_t TKRVBLOBStream::Write(std::span<const std::byte> data) {
  if (!content_) {
    if (data.empty()) return 0;
    throw EKRVException(errors::SaveBlobField,
                        "Cannot write: Post, Cancel and Refresh end a stream. Call Edit, create "
                        "another one and write the whole value");
  }
  RequireWritable(errors::BlobStreamReadOnly);
  const size_t written = content_->Write(data);
  if (written == 0 && !data.empty())
    throw EKRVException(
        errors::SaveBlobField,
        "Cannot write into a compressed value, only behind its end. Cut it off with "
        "SetSize first");
  if (written > 0) Change();
  return written;
}

int64_t TKRVBLOBStream::GetPosition() { return content_ ? content_->GetPosition() : 0; }

void TKRVBLOBStream::SetPosition(int64_t position) {
  if (content_) content_->SetPosition(position);
}

}  // namespace krv
