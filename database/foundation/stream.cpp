/*
 * Reads and writes bytes through one interface: in memory, in files, or in memory until a limit is
 * passed and then in a temporary file. Read and Write return how many bytes they managed;
 * LoadDataFromStream and SaveDataToStream turn a shortfall into an exception with the caller's
 * code. Copying between streams goes through these two in blocks, and puts both positions back
 * afterwards. SetSize pulls the position back when it would lie behind the new end.
 */
#include "stream.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "krv_exception.h"
#include "native_errors.h"
#include "standard_streams.h"
#include "temporary_file.h"

namespace krv {

namespace {

EKRVException ReadError(int32_t code, int64_t position, int64_t size, int64_t wanted,
                        int64_t read) {
  return EKRVException::CreateFmt(code,
                                  "Cannot read from stream. Position = %d, Stream size = %d, Block "
                                  "size = %d, Bytes Read = %d",
                                  position, size, wanted, read);
}

// Copies `count` bytes to the position of `dest`, in blocks.
void CopyBytes(TKRVStream& source, TKRVStream& dest, int64_t count, size_t blockSize,
               int32_t readCode, int32_t writeCode) {
  // A small count needs no full block, and a negative one copies nothing.
  std::vector<std::byte> block(
      std::min(blockSize, static_cast<size_t>(std::max(count, int64_t{0}))));
  while (count > 0) {
    // The last part may be shorter: 1000 bytes in blocks of 64 are 15 full blocks and one of 40.
    const auto part = std::span(block).first(std::min(block.size(), static_cast<size_t>(count)));
    LoadDataFromStream(part, source, readCode);
    SaveDataToStream(part, dest, writeCode);
    count -= static_cast<int64_t>(part.size());
  }
}

// Puts a stream back to where it stood.
class KeptPosition {
 public:
  explicit KeptPosition(TKRVStream& stream) : stream_(stream), position_(stream.GetPosition()) {}
  // Runs on exceptions too, so a failed copy also puts the positions back.
  ~KeptPosition() { stream_.SetPosition(position_); }
  KeptPosition(const KeptPosition&) = delete;

 private:
  TKRVStream& stream_;
  int64_t position_;
};

}  // namespace

void TKRVStream::SaveToStream(TKRVStream& dest) {
  if (BlockSize == 0)
    throw EKRVException(errors::SaveStreamBlockSizeZero, "Stream block size = 0 is not allowed");
  const KeptPosition here(*this), there(dest);
  SetPosition(0);
  CopyBytes(*this, dest, GetSize(), BlockSize, errors::SaveStreamRead, errors::SaveStreamWrite);
}

void TKRVStream::LoadFromStream(TKRVStream& source) {
  LoadFromStreamRange(source, source.GetSize(), 0);
}

// Replaces this stream's content, which is gone even when the copy fails. `source` must be another
// stream, since this one is emptied before the reading starts.
void TKRVStream::LoadFromStreamRange(TKRVStream& source, int64_t count, int64_t from) {
  if (BlockSize == 0)
    throw EKRVException(errors::LoadStreamBlockSizeZero, "Stream block size = 0 is not allowed");
  const KeptPosition here(*this), there(source);
  source.SetPosition(from);
  SetSize(0);
  SetPosition(0);
  // A count beyond the source reserves no more than the source's size; the copy then fails at its
  // end.
  Reserve(std::clamp<int64_t>(count, 0, source.GetSize()));
  CopyBytes(source, *this, count, BlockSize, errors::LoadStreamRead, errors::LoadStreamWrite);
}

void TKRVMemoryStream::SetSize(int64_t size) {
  content_.resize(static_cast<size_t>(std::max(size, int64_t{0})));
  // resize alone would keep the memory of an emptied stream.
  if (content_.empty()) content_.shrink_to_fit();
  position_ = std::min(position_, GetSize());
}

size_t TKRVMemoryStream::Read(std::span<std::byte> buffer) {
  // The position may lie behind the end, where subspan would be invalid.
  if (position_ >= GetSize()) return 0;
  const auto rest = std::span(content_).subspan(static_cast<size_t>(position_));
  const size_t count = std::min(buffer.size(), rest.size());
  std::copy_n(rest.data(), count, buffer.data());
  position_ += static_cast<int64_t>(count);
  return count;
}

size_t TKRVMemoryStream::Write(std::span<const std::byte> data) {
  if (data.empty()) return 0;  // also behind the end
  const auto start = static_cast<size_t>(position_);
  if (start == content_.size()) {
    content_.insert(content_.end(), data.begin(), data.end());
  } else {
    // Behind the end, resize fills the gap with zeros: 300 bytes at position 10 of an empty stream
    // make 310. `data` must not be part of this content, which may move.
    if (start + data.size() > content_.size()) content_.resize(start + data.size());
    std::ranges::copy(data, content_.data() + start);
  }
  position_ += static_cast<int64_t>(data.size());
  return data.size();
}

TKRVFileStream::TKRVFileStream(const std::string& fileName, Mode mode) {
  platform::OccupyStandardStreams();
  if (mode == Mode::Create) {
    // Empties an existing file. O_CLOEXEC closes the handle in programs that the process turns
    // into by exec.
    handle_ = open(fileName.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (handle_ < 0) {
      throw EKRVException::CreateFmt(errors::FileNotCreated, "Cannot create file. FileName = %s",
                                     fileName);
    }
  } else {
    handle_ = open(fileName.c_str(), (mode == Mode::Read ? O_RDONLY : O_RDWR) | O_CLOEXEC);
    if (handle_ < 0) {
      throw EKRVException::CreateFmt(errors::FileNotOpened,
                                     "Cannot open file. FileName = %s, Mode = %d", fileName,
                                     static_cast<int>(mode));
    }
  }
}

std::unique_ptr<TKRVFileStream> TKRVFileStream::CreateTemporary(const std::string& folder) {
  std::string name;
  const int handle = OpenTemporaryFile(name, folder);
  if (handle < 0) {
    throw EKRVWriteFailure(EKRVException::CreateFmt(errors::FileNotCreated,
                                                    "Cannot create file. FileName = %s", name));
  }
  return std::unique_ptr<TKRVFileStream>(new TKRVFileStream(handle));
}

TKRVFileStream::~TKRVFileStream() { close(handle_); }

int64_t TKRVFileStream::GetSize() {
  struct stat status {};
  return fstat(handle_, &status) == 0 ? status.st_size : 0;
}

void TKRVFileStream::SetSize(int64_t size) {
  size = std::max(size, int64_t{0});
  if (ftruncate(handle_, size) != 0) {
    throw EKRVWriteFailure(EKRVException::CreateFmt(
        errors::FileSizeNotSet, "Cannot set file size to %d: %s", size, std::strerror(errno)));
  }
  position_ = std::min(position_, size);
}

size_t TKRVFileStream::Read(std::span<std::byte> buffer) {
  size_t done = 0;
  while (done < buffer.size()) {
    const auto rest = buffer.subspan(done);
    // pread takes the position from this object and may return less than asked, so the loop goes
    // on until the buffer is full, the file ends or an error comes. After an interruption by a
    // signal, the call is just repeated.
    const ssize_t count = pread(handle_, rest.data(), rest.size(), position_);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    done += static_cast<size_t>(count);
    position_ += count;
  }
  return done;
}

size_t TKRVFileStream::Write(std::span<const std::byte> data) {
  size_t done = 0;
  while (done < data.size()) {
    const auto rest = data.subspan(done);
    // On a full disk the count written so far is returned, and the caller sees the shortfall.
    const ssize_t count = pwrite(handle_, rest.data(), rest.size(), position_);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    done += static_cast<size_t>(count);
    position_ += count;
  }
  return done;
}

void TKRVTemporaryStream::SetSize(int64_t size) {
  LeaveMemoryFor(size);
  data_->SetSize(size);
}

void TKRVTemporaryStream::Reserve(int64_t size) {
  LeaveMemoryFor(size);
  data_->Reserve(size);
}

size_t TKRVTemporaryStream::Write(std::span<const std::byte> data) {
  LeaveMemoryFor(GetPosition() + static_cast<int64_t>(data.size()));
  return data_->Write(data);
}

// Moves the content to a file once `size` passes the limit; exactly the limit still stays in
// memory. A stream that shrinks later stays in its file.
void TKRVTemporaryStream::LeaveMemoryFor(int64_t size) {
  if (!inMemory_ || disableTempFiles_ || size <= memoryLimit_) return;
  auto file = TKRVFileStream::CreateTemporary();
  file->LoadFromStream(*data_);
  // LoadFromStream leaves the file at position 0, so the position is copied separately. data_ is
  // replaced last: if the copying throws, the content in memory is still there.
  file->SetPosition(data_->GetPosition());
  data_ = std::move(file);
  inMemory_ = false;
}

void SaveDataToStream(std::span<const std::byte> data, TKRVStream& stream, int32_t code) {
  const int64_t position = stream.GetPosition();
  const size_t written = stream.Write(data);
  if (written == data.size()) return;
  throw EKRVWriteFailure(
      EKRVException::CreateFmt(code,
                               "Cannot write to stream. Position = %d, Stream size = %d, Block "
                               "size = %d, Bytes Write = %d",
                               position, stream.GetSize(), data.size(), written));
}

void LoadDataFromStream(std::span<std::byte> buffer, TKRVStream& stream, int32_t code) {
  const int64_t position = stream.GetPosition();
  const size_t read = stream.Read(buffer);
  if (read == buffer.size()) return;
  throw ReadError(code, position, stream.GetSize(), static_cast<int64_t>(buffer.size()),
                  static_cast<int64_t>(read));
}

std::vector<std::byte> LoadBytes(int64_t size, TKRVStream& stream, int32_t code) {
  const int64_t position = stream.GetPosition();
  const int64_t whole = stream.GetSize();
  // Checked before the allocation, so that a wrong size like 2^60 ends in a read error and not in
  // a lack of memory. Comparing with the rest avoids an overflow of position + size.
  if (size < 0 || size > whole - position) throw ReadError(code, position, whole, size, 0);
  std::vector<std::byte> bytes(static_cast<size_t>(size));
  LoadDataFromStream(bytes, stream, code);
  return bytes;
}

void SetStreamPosition(TKRVStream& stream, int32_t code, int64_t position) {
  const int64_t before = stream.GetPosition();
  stream.SetPosition(position);
  // A stream may settle on another position than the one asked for, so it is asked where it
  // stands.
  if (stream.GetPosition() == position) return;
  throw EKRVException::CreateFmt(code, "Cannot set stream position to %d. Position = %d, Size = %d",
                                 position, before, stream.GetSize());
}

}  // namespace krv
