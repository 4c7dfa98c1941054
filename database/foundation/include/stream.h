// The engine's streams: over memory, over a file, and one that starts in memory and moves to a
// temporary file when it grows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

namespace krv {

class TKRVStream {
 public:
  TKRVStream() = default;
  virtual ~TKRVStream() = default;
  TKRVStream(const TKRVStream&) = delete;
  TKRVStream& operator=(const TKRVStream&) = delete;

  virtual int64_t GetSize() = 0;
  virtual void SetSize(int64_t size) = 0;

  // Read and Write move the position by the bytes that they return. These are fewer than asked for at the end of the
  // data and on a failure; SaveDataToStream and LoadDataFromStream raise an error then.
  virtual size_t Read(std::span<std::byte> buffer) = 0;
  virtual size_t Write(std::span<const std::byte> data) = 0;

  // A position may lie beyond the end: nothing is read there, and a write fills the gap with zeros. A negative
  // position is ignored.
  virtual int64_t GetPosition() = 0;
  virtual void SetPosition(int64_t position) = 0;

  // Copies this whole stream to where `dest` stands. Both positions end where they began.
  void SaveToStream(TKRVStream& dest);
  // Announces that `size` bytes will be written, so that a stream in memory needn't grow step by step.
  virtual void Reserve(int64_t /*size*/) {}
  // Replaces this stream's content; the position of `source` ends where it began.
  void LoadFromStream(TKRVStream& source);
  void LoadFromStreamRange(TKRVStream& source, int64_t count, int64_t from);

  // A lock for programs that share a stream between threads. No operation takes it by itself.
  void Lock() { lock_.lock(); }
  void Unlock() { lock_.unlock(); }

  size_t BlockSize = 102400;  // of whole-stream copies
  bool Modified = false;      // set by the streams of BLOB fields

 private:
  std::recursive_mutex lock_;
};

class TKRVMemoryStream : public TKRVStream {
 public:
  TKRVMemoryStream() = default;
  explicit TKRVMemoryStream(std::vector<std::byte> content) : content_(std::move(content)) {}

  int64_t GetSize() override { return static_cast<int64_t>(content_.size()); }
  void SetSize(int64_t size) override;
  size_t Read(std::span<std::byte> buffer) override;
  size_t Write(std::span<const std::byte> data) override;
  int64_t GetPosition() override { return position_; }
  void SetPosition(int64_t position) override {
    if (position >= 0) position_ = position;
  }

  void Reserve(int64_t size) override { content_.reserve(static_cast<size_t>(size)); }

  std::span<std::byte> Memory() { return content_; }

 private:
  std::vector<std::byte> content_;
  int64_t position_ = 0;
};

class TKRVFileStream : public TKRVStream {
 public:
  enum class Mode { Create, Read, ReadWrite };

  // Throws when the file can't be created (FileNotCreated) or opened (FileNotOpened).
  TKRVFileStream(const std::string& fileName, Mode mode);
  // Makes an unnamed file in a folder, or in TMPDIR, which no other process can open. It disappears with the stream.
  static std::unique_ptr<TKRVFileStream> CreateTemporary(const std::string& folder = {});
  ~TKRVFileStream() override;
  // A path by which this process can open the file again while the stream lives.
  std::string Path() const { return "/proc/self/fd/" + std::to_string(handle_); }

  int64_t GetSize() override;
  void SetSize(int64_t size) override;
  size_t Read(std::span<std::byte> buffer) override;
  size_t Write(std::span<const std::byte> data) override;
  int64_t GetPosition() override { return position_; }
  void SetPosition(int64_t position) override {
    if (position >= 0) position_ = position;
  }

 private:
  explicit TKRVFileStream(int handle) : handle_(handle) {}

  int handle_;
  int64_t position_ = 0;
};

// Data in memory, which move to a temporary file when they would exceed a limit.
class TKRVTemporaryStream : public TKRVStream {
 public:
  static constexpr int64_t InMemoryLimit = 1048576;

  explicit TKRVTemporaryStream(bool disableTempFiles = false)
      : data_(std::make_unique<TKRVMemoryStream>()), disableTempFiles_(disableTempFiles) {}

  int64_t GetSize() override { return data_->GetSize(); }
  void SetSize(int64_t size) override;
  size_t Read(std::span<std::byte> buffer) override { return data_->Read(buffer); }
  size_t Write(std::span<const std::byte> data) override;
  int64_t GetPosition() override { return data_->GetPosition(); }
  void SetPosition(int64_t position) override { data_->SetPosition(position); }
  void Reserve(int64_t size) override;

  bool InMemory() const { return inMemory_; }
  void SetMemoryLimit(int64_t size) { memoryLimit_ = size; }  // instead of InMemoryLimit

 private:
  void LeaveMemoryFor(int64_t size);

  std::unique_ptr<TKRVStream> data_;
  int64_t memoryLimit_ = InMemoryLimit;
  bool disableTempFiles_;
  bool inMemory_ = true;
};

// All or nothing: `code` is raised when fewer bytes than asked for were moved, or the position was
// not reached.
void SaveDataToStream(std::span<const std::byte> data, TKRVStream& stream, int32_t code);
void LoadDataFromStream(std::span<std::byte> buffer, TKRVStream& stream, int32_t code);
// Reads `size` bytes, where the size came from the stream itself and isn't trusted: no more memory
// is allocated than the stream holds.
std::vector<std::byte> LoadBytes(int64_t size, TKRVStream& stream, int32_t code);
void SetStreamPosition(TKRVStream& stream, int32_t code, int64_t position);

// SaveDataToStream and LoadDataFromStream for one number, little-endian.
template <class T>
void SaveValue(T value, TKRVStream& stream, int32_t code) {
  SaveDataToStream(std::as_bytes(std::span(&value, 1)), stream, code);
}
template <class T>
T LoadValue(TKRVStream& stream, int32_t code) {
  T value;
  LoadDataFromStream(std::as_writable_bytes(std::span(&value, 1)), stream, code);
  return value;
}

}  // namespace krv
