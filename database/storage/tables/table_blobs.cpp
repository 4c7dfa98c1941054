/*
 * Moves large values between records, streams and the BLOB store. A record has only a reference in
 * the slot of its field; a value that was written but not yet posted waits in pendingBlobs_, found
 * by that slot, and goes before the stored one when the field is opened. CloseBlob, SetBlob and
 * CopyStoredBlob put values there, and BlobChange writes them to the store when the record is
 * stored. OpenBlob, CloseBlob, SetBlob and DropPendingBlobs take the database's lock themselves;
 * BlobChange and DeleteRecordBlobs don't.
 */
#include <algorithm>
#include <cstring>
#include <utility>

#include "btree_record_index.h"
#include "compressed_blob_stream.h"
#include "native_errors.h"
#include "record_fields.h"
#include "table_data.h"
#include "table_scan.h"

namespace krv {
namespace {

// The slot of a null field isn't read, whatever bytes it still has: the default reference stands
// for it, so two null fields compare as equal.
TKRVBlobReference ReferenceIn(const std::byte* record, size_t fieldNo, const TKRVFieldDef& field) {
  return IsBitSet(fieldNo, record) ? TKRVBlobReference()
                                   : TKRVBlobReference::Read(record + field.MemoryOffset);
}

// A stream for a value that is read or written. The limit is high, so that a picture needs no temporary file, where it
// would lie without the database's password.
std::unique_ptr<TKRVStream> MakeStream(bool inMemoryOnly = false) {
  constexpr int64_t kLargestInMemory = 64 << 20;
  auto stream = std::make_unique<TKRVTemporaryStream>(inMemoryOnly);
  stream->SetMemoryLimit(kLargestInMemory);
  return stream;
}

// Whether the value can be unpacked, and has the size that is stored with it.
bool IsWhole(const TKRVBlobImage& image, TKRVBlobDescriptor descriptor) {
  // The descriptor that is passed has only the settings of the field. The counts must be those of
  // this image, or the stream couldn't find its way through the blocks.
  descriptor.BlockCount = image.BlockCount;
  descriptor.UncompressedSize = image.UncompressedSize;
  try {
    TKRVCompressedBLOBStream value(*image.Stream, false, descriptor);
    value.Check();
    return value.GetSize() == image.UncompressedSize;
  } catch (const EKRVException&) {
    return false;
  }
}

}  // namespace

// Scope guard that stores the BLOB values which were written for a record, and puts their references into it. Unless
// Finish is called, it undoes both. `stored` is the record that is replaced, if any.
//
// The written values are kept for the record, which its user may post again if the disk refuses the commit. So they are
// dropped after that.
TKRVTableData::BlobChange::BlobChange(TKRVTableData& table, TKRVSessionID session,
                                      std::byte* record, const std::byte* stored)
    : table_(table),
      session_(session),
      record_(record),
      written_(table.writtenBlobs_),
      obsolete_(table.obsoleteBlobs_) {
  // An object whose constructor throws gets no destructor call, so the fields that were already
  // stored have to be undone here.
  try {
    for (const size_t i : table.Fields.BlobFields()) Store(i, stored);
  } catch (...) {
    Undo();
    throw;
  }
}

TKRVTableData::BlobChange::~BlobChange() { Undo(); }

// Four cases: a pending value is written to the store, an unchanged reference stays, a reference
// that isn't the stored record's own is copied, and a null or empty field gets an empty reference.
// In all but the second, the value of the replaced record becomes obsolete.
void TKRVTableData::BlobChange::Store(size_t fieldNo, const std::byte* stored) {
  const TKRVFieldDef& field = table_.Fields.Defs[fieldNo];
  std::byte* const slot = record_ + field.MemoryOffset;
  const TKRVBlobReference now = ReferenceIn(record_, fieldNo, field);
  const TKRVBlobReference before =
      stored ? ReferenceIn(stored, fieldNo, field) : TKRVBlobReference();
  TKRVBlobStore& store = *table_.Blobs();

  TKRVBlobReference next;
  const TKRVBlobImage* pending =
      IsBitSet(fieldNo, record_) ? nullptr : table_.pendingBlobs_.Find(slot);
  if (pending) {
    next = store.WriteBlob(session_, *pending);
  } else if (now.IsValue() && now == before) {
    // Returning here keeps the reference out of obsolete_. Otherwise Finish would delete a value
    // that the record still uses.
    return;
  } else if (now.IsValue()) {
    // The record was copied from another one: so is the value, which has one owner.
    TKRVBlobImage copy{MakeStream()};
    store.ReadBlob(session_, now, copy);
    next = store.WriteBlob(session_, copy);
    // The copy becomes the pending value of this record, so that posting again finds it after an
    // Undo. It is moved only after WriteBlob has read it.
    table_.pendingBlobs_.Put(slot, std::move(copy));
  }
  // The slot is read again, behind Put, instead of taking `now`: Undo has to bring back what the
  // slot has at this point.
  written_.push_back({slot, TKRVBlobReference::Read(slot), next});
  next.Write(slot);
  // The old value is only noted. If a later field fails, the stored record must still find all its
  // values.
  if (before.IsValue()) obsolete_.push_back(before);
}

// The old values are deleted before written_ is cleared: if a deletion throws, the destructor
// still finds the list and undoes the change. Once it is cleared, the destructor has nothing left
// to put back.
void TKRVTableData::BlobChange::Finish() {
  for (const TKRVBlobReference& reference : obsolete_)
    table_.Blobs()->DeleteBlob(session_, reference);
  written_.clear();
}

void TKRVTableData::BlobChange::Undo() {
  for (const WrittenBlob& blob : written_) {
    // The slot is put back before the deletion, which may throw, so the record is restored even
    // then.
    blob.before.Write(blob.slot);
    try {
      if (blob.now.IsValue()) table_.Blobs()->DeleteBlob(session_, blob.now);
    } catch (const EKRVException&) {
      // The pages are put back in any case.
    }
  }
  written_.clear();
  obsolete_.clear();
}

// Deletes only stored values, to which the record refers. Pending ones are left to
// DropPendingBlobs.
void TKRVTableData::DeleteRecordBlobs(TKRVSessionID session, const std::byte* record) {
  for (const size_t i : Fields.BlobFields()) {
    const TKRVBlobReference reference = ReferenceIn(record, i, Fields.Defs[i]);
    if (reference.IsValue()) Blobs()->DeleteBlob(session, reference);
  }
}

bool TKRVTableData::HasPendingBlobs(const std::byte* record) {
  return std::ranges::any_of(Fields.BlobFields(), [&](size_t i) {
    return pendingBlobs_.Find(record + Fields.Defs[i].MemoryOffset) != nullptr;
  });
}

void TKRVTableData::DropPendingBlobs(std::byte* record) {
  const std::lock_guard lock(Database.Lock());
  for (const size_t i : Fields.BlobFields())
    pendingBlobs_.Drop(record + Fields.Defs[i].MemoryOffset);
}

void TKRVTableData::ApplyBlobDefaults(TKRVCursor& cursor, std::byte* record) {
  for (const size_t i : Fields.BlobFields()) {
    const TKRVVariant& value = Fields.Defs[i].DefaultValue;
    if (value.IsNull()) continue;
    // A default takes the same way as a value written by a user: it becomes pending in `record`,
    // and reaches the store when the record is stored.
    const auto stream = OpenBlob(cursor, i, TKRVBlobOpenMode::Write);
    stream->Write(value.Content());
    CloseBlob(record, *stream);
  }
}

void TKRVTableData::ReadField(TKRVCursor& cursor, const std::byte* record, size_t fieldNo,
                              TKRVVariant& value) {
  const TKRVFieldDef& field = Fields.Defs[fieldNo];
  if (!IsBaseBlobType(field.Type)) return ReferToField(record, fieldNo, field, value);
  if (IsBitSet(fieldNo, record)) return value.Clear(field.Type);
  ReadLargeObject(cursor, record + field.MemoryOffset, fieldNo, value);
}

void TKRVTableData::ReadLargeObject(TKRVCursor& cursor, const std::byte* slot, size_t fieldNo,
                                    TKRVVariant& value) {
  const TKRVFieldDef& field = Fields.Defs[fieldNo];
  const auto reference = TKRVBlobReference::Read(slot);
  // An uncompressed stored value needs no stream: its bytes are taken straight from the image.
  // With a size of 10 in an image of 512 bytes, the first 10 are the value; a size of -1 or 600
  // doesn't fit, and the stream below has to deal with it.
  if (field.BlobCompressionAlgorithm == TKRVCompressionAlgorithm::None && reference.IsValue() &&
      PendingBlobs::NumberIn(slot) == 0) {
    const std::lock_guard lock(Database.Lock());
    auto view = Blobs()->ViewBlob(cursor.Session->SessionID, reference);
    // Declared outside the `if` because the view only refers to bytes and owns none: the image
    // must live until SetData has run. The lock is held as long, and released before OpenBlob
    // takes it again.
    TKRVBlobImage image;
    if (!view) {
      auto content = std::make_unique<TKRVMemoryStream>();
      TKRVMemoryStream& bytes = *content;
      image.Stream = std::move(content);
      Blobs()->ReadBlob(cursor.Session->SessionID, reference, image);
      view = TKRVBlobView{bytes.Memory(), image.BlockCount, image.UncompressedSize};
    }
    // The image begins with the value, unless that is damaged.
    if (view && view->UncompressedSize >= 0 &&
        std::cmp_less_equal(view->UncompressedSize, view->Image.size()))
      return value.SetData(view->Image.first(static_cast<size_t>(view->UncompressedSize)),
                           field.Type);
  }
  const auto stream = OpenBlob(cursor, fieldNo, TKRVBlobOpenMode::Read, slot);
  value.SetData(LoadBytes(stream->GetSize(), *stream, errors::LoadBlobField), field.Type);
}

std::unique_ptr<TKRVLocalBLOBStream> TKRVTableData::OpenBlob(TKRVCursor& cursor, size_t fieldNo,
                                                             TKRVBlobOpenMode mode) {
  const std::byte* const record = cursor.RecordBuffer;
  // A value that is written begins empty, even if the record has one. So does a null field, whose
  // slot may have old bytes.
  const bool isNew = mode == TKRVBlobOpenMode::Write || !record || IsBitSet(fieldNo, record);
  return OpenBlob(cursor, fieldNo, mode,
                  isNew ? nullptr : record + Fields.Defs[fieldNo].MemoryOffset);
}

// Describes a new value.
TKRVBlobDescriptor TKRVTableData::DescribeBlob(size_t fieldNo) const {
  const TKRVFieldDef& field = Fields.Defs[fieldNo];
  if (!IsBaseBlobType(field.Type))
    throw EKRVException::CreateFmt(errors::BlobFieldInvalid, "Invalid blob field '%s'", field.Name);
  if (field.BlobBlockSize <= 0)
    throw EKRVException(errors::BlobBlockSizeZero, "Stream block size = 0 is not allowed");
  return {
      .BlockSize = field.BlobBlockSize,
      .CompressionAlgorithm = field.BlobCompressionAlgorithm,
      .CompressionMode = field.BlobCompressionMode,
  };
}

// Without a `slot` the value begins empty.
std::unique_ptr<TKRVLocalBLOBStream> TKRVTableData::OpenBlob(TKRVCursor& cursor, size_t fieldNo,
                                                             TKRVBlobOpenMode mode,
                                                             const std::byte* slot) {
  const std::lock_guard lock(Database.Lock());
  TKRVBlobDescriptor descriptor = DescribeBlob(fieldNo);
  TKRVBlobImage image{MakeStream(cursor.InMemory)};
  if (slot) {
    if (const TKRVBlobImage* pending = pendingBlobs_.Find(slot)) {
      // The stream gets a copy of its own. What is written to it doesn't touch the pending value
      // until CloseBlob puts the new image in its place.
      pending->CopyTo(image);
    } else if (const auto reference = TKRVBlobReference::Read(slot); reference.IsValue()) {
      Blobs()->ReadBlob(cursor.Session->SessionID, reference, image);
    }
    descriptor.BlockCount = image.BlockCount;
    descriptor.UncompressedSize = image.UncompressedSize;
    // Filling the image may leave its position at the end, but the value is read from the
    // beginning.
    image.Stream->SetPosition(0);
  }
  // `data` refers to the image's stream, which is handed over in the next statement. Only its
  // ownership moves, the object stays where it is, so the reference remains valid. The result has
  // to keep both together.
  auto data =
      std::make_unique<TKRVCompressedBLOBStream>(*image.Stream, slot == nullptr, descriptor);
  return std::make_unique<TKRVLocalBLOBStream>(std::move(image.Stream), std::move(data), fieldNo,
                                               mode);
}

bool TKRVTableData::HasPendingBlob(const std::byte* record, size_t fieldNo) {
  return pendingBlobs_.Find(record + Fields.Defs[fieldNo].MemoryOffset) != nullptr;
}

// Compares references, not contents: the same bytes stored twice count as different values.
bool TKRVTableData::HasSameBlob(const std::byte* record, const std::byte* stored,
                                size_t fieldNo) const {
  const TKRVFieldDef& field = Fields.Defs[fieldNo];
  return ReferenceIn(record, fieldNo, field) == ReferenceIn(stored, fieldNo, field);
}

// Another record that was put in this one's place has another key or counted number. Without these, only the place of
// its large object tells; if it has got that, too, it differs in most fields.
bool TKRVTableData::IsSameRecord(const TKRVLocalSession& session, const std::byte* record,
                                 const std::byte* stored, size_t blobFieldNo) {
  // Nulls on both sides aren't counted in `same`, since they say little about identity. BLOB
  // fields are left out of both counts, so a record in which only a BLOB differs still passes as
  // the same.
  size_t same = 0, changed = 0;
  for (size_t i = 0; i < Fields.Defs.GetCount(); ++i) {
    const TKRVFieldDef& field = Fields.Defs[i];
    if (IsBaseBlobType(field.Type)) continue;
    const bool isNull = IsBitSet(i, record);
    const bool isSame = isNull == IsBitSet(i, stored) &&
                        std::memcmp(record + field.MemoryOffset, stored + field.MemoryOffset,
                                    field.RecordSize) == 0;
    if (isSame && !isNull && IsAdvancedAutoincType(field.Declared)) return true;
    same += isSame && !isNull;
    changed += !isSame;
  }
  if (changed == 0) return true;
  for (const TKRVIndexDef& def : Indexes->Defs) {
    if (!(def.Unique || def.Primary) || !def.IsFor(session.SessionID)) continue;
    const TKRVBTreeRecordIndex& index = Indexes->GetIndex(def.ObjectID);
    const size_t columns = index.ColumnCount();
    // A key with a null doesn't identify a record, as a unique index may have several of them.
    // Such an index is passed over.
    bool isNull = false;
    for (size_t i = 0; i < columns; ++i) isNull |= IsBitSet(index.Keys().FieldOf(i), record);
    if (!isNull && index.CompareKeys(record, stored, columns) == 0) return true;
  }
  // With 3 fields the same and 2 changed, the reference decides; with 1 and 2 the record counts as
  // another. The minimum of 1 lets a record pass whose only field has changed. Two null BLOBs have
  // equal references but prove nothing, so the stored one must have a value.
  return changed <= std::max<size_t>(same, 1) && HasSameBlob(record, stored, blobFieldNo) &&
         !IsBitSet(blobFieldNo, stored);
}

// An empty value is stored as null, as in CloseBlob. DescribeBlob comes first because it throws
// for a field that can't have a BLOB, before the record is changed.
void TKRVTableData::SetBlob(std::byte* record, size_t fieldNo, std::span<const std::byte> value) {
  const TKRVBlobDescriptor descriptor = DescribeBlob(fieldNo);
  const std::lock_guard lock(Database.Lock());
  std::byte* const slot = record + Fields.Defs[fieldNo].MemoryOffset;
  SetBitValue(value.empty(), fieldNo, record);
  if (value.empty()) return pendingBlobs_.Drop(slot);
  // The pending value outlives this call and the caller's bytes, so it needs a copy of them.
  if (descriptor.CompressionAlgorithm == TKRVCompressionAlgorithm::None)
    return pendingBlobs_.Put(slot, TKRVBlobView{value, 0, std::ssize(value)}.Copy());
  auto image = std::make_unique<TKRVMemoryStream>();
  TKRVCompressedBLOBStream data(*image, true, descriptor);
  data.Write(value);
  // The number of blocks is known only after Write has packed the value.
  const auto blockCount = static_cast<int32_t>(data.Descriptor().BlockCount);
  pendingBlobs_.Put(slot, {std::move(image), blockCount, data.GetSize()});
}

// Copies the packed image without unpacking it, which is why both fields must have the same
// compression and block size. False leaves the record as it was, and the caller has to copy the
// value another way.
bool TKRVTableData::CopyStoredBlob(std::byte* record, size_t fieldNo, TKRVCursor& source,
                                   size_t sourceFieldNo, const std::byte* slot) {
  const TKRVFieldDef& to = Fields.Defs[fieldNo];
  const TKRVFieldDef& from = source.TableFieldDefs[sourceFieldNo];
  const auto reference = TKRVBlobReference::Read(slot);
  TKRVTableData& table = source.scan_->Table();
  if (!reference.IsValue() || from.BlobCompressionAlgorithm != to.BlobCompressionAlgorithm ||
      from.BlobCompressionMode != to.BlobCompressionMode || from.BlobBlockSize != to.BlobBlockSize)
    return false;
  TKRVBlobImage image;
  {
    // This lock ends with the block, before the target's is taken. As the method never holds both,
    // two copies in opposite directions can't wait for each other here.
    const std::lock_guard lock(table.Database.Lock());
    // The reference in the slot doesn't stand for the current value while another one is pending.
    if (table.pendingBlobs_.Find(slot)) return false;
    const TKRVSessionID session = source.Session->SessionID;
    const auto file = Blobs()->FileForLentBlobs();
    // A session that ignores page owners gets no lent value: IsWhole below reads image.Stream,
    // which is filled only in the other two branches.
    if (file && !source.Session->GetIgnorePageOwner())
      image.Lent = table.Blobs()->LendBlob(session, reference, file);
    if (image.Lent) {
      // The shared value is read when it is wanted.
    } else if (const auto view = table.Blobs()->ViewBlob(session, reference)) {
      image = view->Copy();
    } else {
      image.Stream = MakeStream(source.InMemory);
      table.Blobs()->ReadBlob(session, reference, image);
    }
  }
  // Backups and repairs report damaged values.
  if (source.Session->GetIgnorePageOwner() && !IsWhole(image, table.DescribeBlob(sourceFieldNo)))
    return false;
  const std::lock_guard lock(Database.Lock());
  pendingBlobs_.Put(record + to.MemoryOffset, std::move(image));
  SetBitValue(false, fieldNo, record);
  return true;
}

void TKRVTableData::CloseBlob(std::byte* record, TKRVLocalBLOBStream& stream) {
  // An unmodified stream leaves the slot alone, so that BlobChange finds the old reference and
  // writes nothing.
  if (!stream.Modified || !record) return;
  const std::lock_guard lock(Database.Lock());
  std::byte* const slot = record + Fields.Defs[stream.FieldNo()].MemoryOffset;
  // The size is asked first, because TakeImage gives the content away.
  const bool isEmpty = stream.GetSize() == 0;
  if (isEmpty)
    pendingBlobs_.Drop(slot);
  else
    pendingBlobs_.Put(slot, stream.TakeImage());
  SetBitValue(isEmpty, stream.FieldNo(), record);
}

}  // namespace krv
