// The value of a BLOB field of a data set's current record, open for reading or writing.
#pragma once

#include <optional>

#include "data_set.h"

namespace krv {

class TKRVDataSet;
class TKRVLocalBLOBStream;

// The destructor stores the written value in the record. Post ends all streams before it stores the
// record, even if it then refuses the record, and raises their errors. Cancel ends them, too, and so
// does what posts or cancels by itself, such as Refresh. Then Write raises SaveBlobField.
//
// The stream of a memo has its text in UTF-8, like a field's strings. The text is kept in memory
// until the stream ends.
//
// The stream of a BLOB has its bytes. A compressed BLOB can be read anywhere, but only grows at its
// end: elsewhere Write raises SaveBlobField. To change more than the end, cut the BLOB off first with
// SetSize.
class TKRVBLOBStream : public TKRVStream {
 public:
  // Throws when writing to a data set that is read-only (BlobStreamReadOnlyDataSet) or isn't being
  // edited (BlobWriteNotEditing), and when another user has deleted the record (BlobRecordGone).
  // bmWrite starts with an empty value.
  TKRVBLOBStream(TKRVDataSet& dataSet, TField& field, TBlobStreamMode mode);
  ~TKRVBLOBStream() override;

  int64_t GetSize() override;
  // SetSize and Write throw when the stream was opened for reading (BlobResizeReadOnly,
  // BlobStreamReadOnly).
  void SetSize(int64_t size) override;
  size_t Read(std::span<std::byte> buffer) override;
  size_t Write(std::span<const std::byte> data) override;
  int64_t GetPosition() override;
  void SetPosition(int64_t position) override;
  void Truncate() { SetSize(GetPosition()); }

 private:
  friend class TKRVDataSet;

  void Change();
  void RequireWritable(int32_t code) const;
  void LoadText();
  void StoreText();  // in the cursor's stream; TextNotUtf8, CharacterUnknown

  TKRVDataSet& dataSet_;
  TField& field_;
  TKRVLocalBLOBStream* engineStream_;  // the cursor's
  TKRVStream* content_;                // `engineStream_`, or the text
  std::optional<TKRVMemoryStream> text_;
};

}  // namespace krv
