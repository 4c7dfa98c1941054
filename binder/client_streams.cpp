// Streams that a client implements with callbacks.

#include "errors.h"
#include "memory.h"
#include "streams.h"

namespace binder {
namespace {

// Checks the count that a client's read proc has returned. It is -1, a large unsigned number, after
// some failures.
size_t CheckedCount(uint32_t count, std::span<const std::byte> buffer) {
  // A short count passes. With a buffer of 4 bytes, -1 arrives as 4294967295 and throws.
  if (count > buffer.size()) throw HVNException("a client's stream failed to read");
  return count;
}

// The destructor closes the client's user pointer, so a copy of this object would close it twice;
// hence copying is deleted.
class ZEVClientStream : public Stream {
 public:
  explicit ZEVClientStream(const StreamClient& client) : client_(client) {}
  ZEVClientStream(const ZEVClientStream&) = delete;
  ZEVClientStream& operator=(const ZEVClientStream&) = delete;
  ~ZEVClientStream() override {
    if (client_.close) client_.close(client_.user);
  }

  size_t Read(std::span<std::byte> bytes) override {
    // A proc that succeeds without setting the count is taken to have read nothing.
    uint32_t count = 0;
    Check(Required(client_.read)(client_.user, &count, bytes.data(), bytes.size()));
    return CheckedCount(count, bytes);
  }
  void Write(std::span<const std::byte> bytes) override {
    Check(Required(client_.write)(client_.user, bytes.data(), bytes.size()));
  }
  ZEVContainer* CreateIndependentlyRewindable() override {
    // The procs for marking, seeking and positionable copies are left out, since the new stream is
    // rewindable and no more.
    StreamClient copy = {.read = client_.read,
                         .write = client_.write,
                         .copyRewindable = client_.copyRewindable,
                         .rewind = client_.rewind,
                         .close = client_.close};
    // The client fills in a user pointer for the new stream, which that stream closes by itself.
    // If this fails, no stream exists yet and nothing is closed.
    Check(Required(client_.copyRewindable)(client_.user, &copy.user));
    return NewClientStream(copy, StreamKind::Rewindable);
  }
  void Rewind() override { Check(Required(client_.rewind)(client_.user)); }
  ZEVContainer* CreateIndependentlyPositionable() override {
    // Takes over every proc; the user pointer is still this stream's own until the next line
    // replaces it.
    StreamClient copy = client_;
    Check(Required(client_.copyPositionable)(client_.user, &copy.user));
    return NewClientStream(copy, StreamKind::Positionable);
  }
  int64_t Mark() override {
    int32_t position = 0;
    Check(Required(client_.mark)(client_.user, &position));
    return position;
  }
  void Seek(int32_t offset, int32_t origin) override {
    Check(Required(client_.seek)(client_.user, offset, origin));
  }

 private:
  StreamClient client_;
};

// Serves clients of an older shape: read returns its count directly, and write and seek come in
// two forms, one answering a success flag and one an error.
class ExternalStream : public Stream {
 public:
  explicit ExternalStream(const ExternalClient& client) : client_(client) {}
  ExternalStream(const ExternalStream&) = delete;
  ExternalStream& operator=(const ExternalStream&) = delete;
  ~ExternalStream() override {
    if (client_.close) client_.close(client_.user);
  }

  size_t Read(std::span<std::byte> bytes) override {
    // There is no error to check here, so a failed read shows only by a count larger than the
    // buffer.
    return CheckedCount(Required(client_.read)(client_.user, bytes.data(), bytes.size()), bytes);
  }
  void Write(std::span<const std::byte> bytes) override {
    // The form with a flag is preferred when the client has it.
    if (client_.plainWrite)
      CheckPlain(client_.plainWrite(client_.user, bytes.data(), bytes.size()));
    else
      Check(Required(client_.write)(client_.user, bytes.data(), bytes.size()));
  }
  ZEVContainer* CreateIndependentlyRewindable() override {
    ThrowMisuse("Cannot create independently rewindable stream from old client stream");
  }
  ZEVContainer* CreateIndependentlyPositionable() override {
    ThrowMisuse("Cannot create independently rewindable stream from old client");
  }
  // Goes through Seek, so that the choice between the two seek procs is made in one place.
  void Rewind() override { Seek(0, ZEVSeekFromStart); }
  int64_t Mark() override { return Required(client_.tell)(client_.user); }
  void Seek(int32_t offset, int32_t origin) override {
    if (origin == ZEVSeekFromEnd) ThrowMisuse("Cannot seek from end on old client stream");
    // Client procs get a position from the start, so an offset from here is added to the mark:
    // offset -5 at 20 seeks to 15. The sum is made in 64 bits, and 2147483647 plus 1 is refused
    // instead of wrapping.
    int64_t position = offset;
    if (origin == ZEVSeekFromHere) position += Mark();
    if (position != static_cast<int32_t>(position)) throw HVNException("invalid stream position");
    if (client_.plainSeek)
      CheckPlain(client_.plainSeek(client_.user, position));
    else
      Check(Required(client_.seek)(client_.user, position));
  }

 private:
  // Zero means failure, and the flag tells no more, so the error is the unknown one.
  static void CheckPlain(int32_t success) {
    if (!success) throw InternalError(CoreError(ZEVErrorUnknown));
  }

  ExternalClient client_;
};

// The client's stream is closed even if making our stream fails.
template <typename T, typename Client>
ZEVContainer* Publish(const Client& client, StreamKind kind) {
  // Only New is inside the try. Once the stream exists its destructor closes the client, and
  // closing here too would do it twice.
  Stream* stream = nullptr;
  try {
    stream = New<T>(client);
  } catch (...) {
    if (client.close) client.close(client.user);
    throw;
  }
  return NewStreamContainer(stream, kind);
}

}  // namespace

ZEVContainer* NewClientStream(const StreamClient& client, StreamKind kind) {
  return Publish<ZEVClientStream>(client, kind);
}

// Published as positionable because Mark and Seek work, though both calls for independent copies
// throw.
ZEVContainer* NewExternalStream(const ExternalClient& client) {
  return Publish<ExternalStream>(client, StreamKind::Positionable);
}

}  // namespace binder
