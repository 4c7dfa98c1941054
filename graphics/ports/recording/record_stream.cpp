/*
 * Gathers small writes to the client's stream in a buffer and reads them back in larger blocks.
 * Appended bytes wait until the next ones no longer fit, then go out at `flushed_`, the stream
 * position of the buffer's first byte. Overwriting, reading and moving the append position flush
 * first, so that the stream holds all that was recorded. RecordReader fetches its blocks through
 * ReadAt and compares its position with End() to tell a regular end from a stream that lost
 * recorded bytes.
 */
#include "record_stream.h"

#include <algorithm>
#include <utility>

namespace olm {

// ---- RecordStream ----

RecordStream::RecordStream(zev::CZEVPositionableStream stream) : stream_(std::move(stream)) {
  int32_t position = 0;
  zev::Check(stream_.Call<&_t_ZEVPositionableStreamInterface::Mark>(&position));
  flushed_ = position;
}

void RecordStream::Seek(int64_t position) {
  if (position < 0 || position > INT32_MAX) throw OLMInternalException();
  zev::Check(stream_.Call<&_t_ZEVPositionableStreamInterface::Seek>(static_cast<int32_t>(position),
                                                                    ZEVSeekFromStart));
}

void RecordStream::WriteAt(int64_t position, const void* bytes, size_t length) {
  if (length > INT32_MAX || position + length > INT32_MAX)
    throw HVNException("the display list is longer than a stream can be");
  const ClientCall call(*this);
  Seek(position);
  zev::Check(stream_.Call<&_t_ZEVSimpleStreamInterface::Write>(bytes, length));
}

void RecordStream::Flush() {
  // During a client call this goes on even with nothing buffered, because the ClientCall in
  // WriteAt is what throws.
  if (buffered_ == 0 && !IsInCall()) return;
  WriteAt(flushed_, buffer_, buffered_);
  // Reached only after a successful write. After an error the bytes stay buffered for the same
  // position.
  flushed_ += std::exchange(buffered_, 0);
}

void RecordStream::WriteBytes(const void* bytes, size_t length) {
  // With 1000 bytes buffered, 100 more flush the 1000 and are then buffered alone. More than 1024
  // go straight to the stream.
  if (buffered_ + length > room_) Flush();
  if (length > kBufferSize) {
    WriteAt(flushed_, bytes, length);
    flushed_ += length;
  } else if (length > 0) {
    std::memcpy(buffer_ + buffered_, bytes, length);
    buffered_ += length;
  }
}

void RecordStream::Overwrite(int64_t position, const void* bytes, size_t length) {
  Flush();
  WriteAt(position, bytes, length);
}

void RecordStream::AppendFrom(int64_t position) {
  Flush();
  const ClientCall call(*this);
  Seek(position);
  flushed_ = position;
}

size_t RecordStream::ReadAt(int64_t position, std::span<std::byte> bytes) {
  Flush();
  const ClientCall call(*this);
  Seek(position);
  size_t done = 0;
  while (done < bytes.size()) {
    const auto wanted = static_cast<uint32_t>(std::min<size_t>(bytes.size() - done, INT32_MAX));
    uint32_t count = 0;
    zev::Check(stream_.Call<&_t_ZEVSimpleStreamInterface::Read>(&count, &bytes[done], wanted));
    if (count == 0) break;
    // A stream that reports more than was asked for must not push `done` past the span.
    done += std::min(count, wanted);
  }
  return done;
}

// ---- RecordReader ----

void RecordReader::Seek(int64_t position) {
  next_ = end_ = buffer_;
  bufferEnd_ = position;
}

size_t RecordReader::ReadSome(std::span<std::byte> bytes) {
  size_t done = 0;
  while (done < bytes.size()) {
    if (Available() == 0) {
      if (bufferEnd_ == endedAt_ && stream_.End() <= endedAt_) break;
      const size_t count = stream_.ReadAt(bufferEnd_, buffer_);
      // A stream of 5000 bytes gives 4096, then 904, and that short block sets `endedAt_` to 5000.
      // There the stream isn't asked again until End() grows past it.
      if (count < sizeof buffer_) endedAt_ = bufferEnd_ + static_cast<int64_t>(count);
      if (count == 0) break;
      next_ = buffer_;
      end_ = buffer_ + count;
      bufferEnd_ += count;
    }
    const size_t step = std::min(Available(), bytes.size() - done);
    std::memcpy(&bytes[done], next_, step);
    next_ += step;
    done += step;
  }
  return done;
}

bool RecordReader::RefillForRecordWord(uint32_t& word) {
  const size_t count = ReadSome(std::as_writable_bytes(std::span(&word, 1)));
  if (count == sizeof word) return true;
  // One to three bytes are a word cut short. None is a regular end, provided that all that was
  // recorded has been read.
  if (count > 0) throw CZEVError(ZEVErrorUnknown);
  if (Position() < stream_.End())
    throw OLMInternalException("the display list's stream is shorter than what was recorded");
  return false;
}

void RecordReader::ReadAcrossBuffers(void* field, size_t size) {
  if (ReadSome({static_cast<std::byte*>(field), size}) == size) return;
  if (Position() < stream_.End())
    throw OLMInternalException("the display list's stream is shorter than what was recorded");
  throw CZEVError(ZEVErrorSilent);
}

}  // namespace olm
