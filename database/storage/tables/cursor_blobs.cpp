// The BLOB streams that a cursor has open.

#include <algorithm>
#include <cstring>

#include "cursor.h"
#include "native_errors.h"
#include "table_data.h"

namespace krv {

// Calls `use`(number of the table's field) when RecordBuffer has the field as it is stored now, and while nobody
// changes that. If others have stored another value since, the whole record is read anew: a new value doesn't go with
// the other fields as they were. `use` may be called a second time, if the first attempt fails.
void TKRVLocalCursor::UseBlob(size_t field, TKRVBlobOpenMode mode, bool isInsert, bool isEdit,
                              auto use) {
  TKRVTableData& table = Table(errors::BlobCursorClosed);
  if (field >= FieldDefs.GetCount())
    throw EKRVException::CreateFmt(errors::BlobFieldBeyondEnd,
                                   "Invalid field number - FieldNo = %d, FieldCount = %d", field,
                                   FieldDefs.GetCount());
  const auto fieldNo = static_cast<size_t>(FieldDefs[field].TableFieldNo);
  const auto isOpenForWriting = [&](const auto& stream) {
    return stream->FieldNo() == fieldNo && stream->IsWritable();
  };
  if (mode != TKRVBlobOpenMode::Read && std::ranges::any_of(blobStreams_, isOpenForWriting))
    throw EKRVException::CreateFmt(errors::BlobStreamReadOnly,
                                   "BLOB field already opened. FieldNo = %d, FieldName = %s",
                                   fieldNo, TableFieldDefs[fieldNo].Name);

  const auto read = [&] {
    // Since the record was read, others may have deleted it, or replaced the value. One that is being
    // edited keeps those that were written meanwhile.
    const bool isOwn = isInsert || (isEdit && (mode == TKRVBlobOpenMode::Write ||
                                               table.HasPendingBlob(RecordBuffer, fieldNo)));
    const std::byte* const stored = isOwn ? nullptr : ReadStored();
    const auto isStored = [&] {
      return stored && (!RecordBuffer ||
                        (isEdit ? table.HasSameBlob(RecordBuffer, stored, fieldNo)
                                : table.IsSameRecord(*Session, RecordBuffer, stored, fieldNo)));
    };
    if (!isOwn && !isStored())
      throw EKRVException(errors::BlobRecordGone,
                          stored ? "Error reading record - record was modified by other process"
                                 : "Error reading record - record was deleted by other process");
    if (stored && RecordBuffer && !isEdit && mode == TKRVBlobOpenMode::Read &&
        !table.HasSameBlob(RecordBuffer, stored, fieldNo)) {
      ReadBefore.assign(RecordBuffer, RecordBuffer + FullRecordSize());
      std::memcpy(RecordBuffer, stored, DataSize);
    }
    use(fieldNo);
  };
  table.WhileUnchanged(*this, std::ref(read));
}

TKRVLocalBLOBStream* TKRVLocalCursor::OpenBlob(size_t field, TKRVBlobOpenMode mode, bool isInsert,
                                               bool isEdit) {
  TKRVLocalBLOBStream* opened = nullptr;
  UseBlob(field, mode, isInsert, isEdit, [&](size_t fieldNo) {
    opened = blobStreams_.emplace_back(tableData_->OpenBlob(*this, fieldNo, mode)).get();
  });
  return opened;
}

void TKRVLocalCursor::ReadBlob(size_t field, bool isInsert, bool isEdit, TKRVVariant& value) {
  UseBlob(field, TKRVBlobOpenMode::Read, isInsert, isEdit, [&](size_t fieldNo) {
    tableData_->ReadField(*this, RecordBuffer, fieldNo, value);
    if (value.IsNull()) value.SetData({}, TableFieldDefs[fieldNo].Type);
  });
}

void TKRVLocalCursor::SetBlob(size_t field, std::span<const std::byte> value) {
  Table(errors::BlobCursorClosed)
      .SetBlob(RecordBuffer, static_cast<size_t>(FieldDefs[field].TableFieldNo), value);
}

bool TKRVLocalCursor::CopyStoredBlob(size_t field, TKRVLocalCursor& source, size_t sourceField,
                                     const std::byte* slot) {
  return Table(errors::BlobCursorClosed)
      .CopyStoredBlob(RecordBuffer, static_cast<size_t>(FieldDefs[field].TableFieldNo), source,
                      sourceField, slot);
}

void TKRVLocalCursor::ReadScannedBlob(size_t fieldNo, const std::byte* slot, TKRVVariant& value) {
  Table(errors::BlobCursorClosed).ReadLargeObject(*this, slot, fieldNo, value);
}

void TKRVLocalCursor::CloseBlob(TKRVLocalBLOBStream* stream) {
  const auto found =
      std::ranges::find(blobStreams_, stream, [](const auto& owned) { return owned.get(); });
  if (found == blobStreams_.end()) return;
  // Remove the stream from the list first: its OnEnd may ask the cursor to close it.
  const std::unique_ptr<TKRVLocalBLOBStream> closed = std::move(*found);
  blobStreams_.erase(found);
  if (closed->IsWritable()) tableData_->CloseBlob(RecordBuffer, *closed);
}

void TKRVLocalCursor::CloseBlobs(auto matches) {
  for (;;) {
    const auto found = std::ranges::find_if(blobStreams_, matches);
    if (found == blobStreams_.end()) return;
    CloseBlob(found->get());
  }
}

void TKRVLocalCursor::CloseBlob(size_t field) {
  if (field >= FieldDefs.GetCount())
    throw EKRVException::CreateFmt(errors::BlobResetFieldBeyondEnd,
                                   "Invalid field number - FieldNo = %d, FieldCount = %d", field,
                                   FieldDefs.GetCount());
  const auto fieldNo = static_cast<size_t>(FieldDefs[field].TableFieldNo);
  CloseBlobs([=](const auto& stream) { return stream->FieldNo() == fieldNo; });
}

void TKRVLocalCursor::CloseAllBlobs(bool onlyWritable) {
  CloseBlobs([=](const auto& stream) { return !onlyWritable || stream->IsWritable(); });
}

}  // namespace krv
