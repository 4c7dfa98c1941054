// Buffered writing and reading of the client's stream that holds a display list.
//
// The stream has one position, but a list may be written, played and asked for the samples of an
// image all at once. The writer and each reader therefore remember their own position, and seek
// there whenever they touch the stream. Errors that the stream's procs return are thrown as
// CZEVError. These procs can't use the list themselves: that would move the stream under them.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>

#include "olm_object.h"
#include "zev_holders.h"

namespace olm {

// Shared by the port and the snapshots of images, which may outlive it.
class RecordStream : public Allocated {
 public:
  explicit RecordStream(zev::CZEVPositionableStream stream);  // appends from where it stands

  void AddRef() { ++references_; }
  void Release() {
    if (--references_ <= 0) delete this;
  }

  // ---- Writing ----
  void WriteBytes(const void* bytes, size_t length);
  template <typename... Fields>
  void Write(const Fields&... fields) {
    constexpr size_t kSize = (sizeof fields + ...);
    static_assert(((sizeof fields % 4 == 0) && ...) && kSize <= kBufferSize);
    if (buffered_ + kSize > room_) Flush();
    std::byte* place = buffer_ + buffered_;
    ((std::memcpy(place, &fields, sizeof fields), place += sizeof fields), ...);
    buffered_ += kSize;
  }
  void Overwrite(int64_t position, const void* bytes, size_t length);  // what was written before
  void Flush();

  int64_t End() const { return flushed_ + static_cast<int64_t>(buffered_); }  // of what is written
  void AppendFrom(int64_t position);  // also moves the stream there

  // ---- Reading; fewer bytes than asked for only at the end of the stream ----
  size_t ReadAt(int64_t position, std::span<std::byte> bytes);

 private:
  static constexpr size_t kBufferSize = 1024;

  // Scope guard around calls of the client's stream. It sets `room_` to 0, so that any write to the
  // list meanwhile ends in Flush, which refuses it.
  class ClientCall {
   public:
    explicit ClientCall(RecordStream& stream) : stream_(stream) {
      if (stream.IsInCall())  // silent: the list can be drawn on afterwards
        throw CZEVError("The stream of a display list can't use the list", "HVN", ZEVErrorSilent);
      stream.room_ = 0;
    }
    ClientCall(const ClientCall&) = delete;
    ~ClientCall() { stream_.room_ = kBufferSize; }

   private:
    RecordStream& stream_;
  };
  bool IsInCall() const { return room_ == 0; }

  void Seek(int64_t position);
  void WriteAt(int64_t position, const void* bytes, size_t length);

  zev::CZEVPositionableStream stream_;
  int64_t flushed_ = 0;  // where the buffered bytes belong
  size_t buffered_ = 0;
  size_t room_ = kBufferSize;
  int32_t references_ = 0;
  std::byte buffer_[kBufferSize];
};

// Reads a stream from its start.
class RecordReader {
 public:
  explicit RecordReader(RecordStream& stream) : stream_(stream) {}

  int64_t Position() const { return bufferEnd_ - (end_ - next_); }
  void Seek(int64_t position);

  // False at the end of the stream; throws ZEVErrorUnknown for a word that is cut short.
  bool ReadRecordWord(uint32_t& word) {
    if (Available() < sizeof word) return RefillForRecordWord(word);
    word = Read<uint32_t>();
    return true;
  }

  // Throws the binder's silent error when the stream ends early. OLMInternalException when that is
  // before the end of what was recorded.
  template <typename Field>
  Field Read() {
    Field field;
    if (Available() >= sizeof field) {
      std::memcpy(&field, next_, sizeof field);
      next_ += sizeof field;
    } else {
      ReadAcrossBuffers(&field, sizeof field);
    }
    return field;
  }

  // Calls play(payload) for the records that come next, as long as they begin with `word` and lie
  // in the buffer before `limit`: the segments of a path, with no more than a loop between them.
  template <typename Payload, typename Play>
  void ReadRepeats(uint32_t word, int64_t limit, Play play) {
    constexpr ptrdiff_t kSize = sizeof word + sizeof(Payload);
    const std::byte* next = next_;
    int64_t room = std::min<int64_t>(Available(), limit - Position());
    for (; room >= kSize && std::memcmp(next, &word, sizeof word) == 0; room -= kSize) {
      Payload payload;
      std::memcpy(&payload, next + sizeof word, sizeof payload);
      next_ = next += kSize;
      play(payload);
    }
  }

  // A count that the stream itself gave: OLMInternalException when it is negative or more than the
  // stream holds. Memory is taken only as the bytes arrive.
  template <typename T>
  void ReadArray(Vector<T>& array, int64_t count) {
    constexpr int64_t kStep = 0x10000;
    if (count < 0) throw OLMInternalException("a record of the display list is damaged");
    array.clear();
    while (count > 0) {
      const size_t done = array.size(), step = std::min(count, kStep);
      array.resize(done + step);
      const std::span<std::byte> place = std::as_writable_bytes(std::span(array).subspan(done));
      if (ReadSome(place) < place.size())
        throw OLMInternalException("a record of the display list is damaged");
      count -= step;
    }
  }

 private:
  size_t Available() const { return end_ - next_; }
  size_t ReadSome(std::span<std::byte> bytes);
  bool RefillForRecordWord(uint32_t& word);
  void ReadAcrossBuffers(void* field, size_t size);

  RecordStream& stream_;
  const std::byte* next_ = buffer_;
  const std::byte* end_ = buffer_;
  int64_t bufferEnd_ = 0;  // the position in the stream that `end_` stands for
  int64_t endedAt_ = -1;   // where the stream had ended, until more is recorded
  std::byte buffer_[4096];
};

}  // namespace olm
