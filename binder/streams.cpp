// The procs by which clients use and make streams. The container of every stream holds a Stream
// object under the same implementation name, whatever the stream's source is.

#include "streams.h"

#include <utility>

#include "containers.h"
#include "errors.h"
#include "memory.h"
#include "registry.h"
#include "stores.h"

namespace binder {
namespace {

// The atoms under which streams are registered, made once by StartStreams. Every stream made here
// shares the implementation atom, which is how StreamOf finds it again.
struct Names {
  Atom implementation{"ZEVSimpleStreamZEVImpl"};
  Atom simple{"ZEVSimpleStreamInterface"};
  Atom rewindable{"ZEVRewindableStreamInterface"};
  Atom positionable{"ZEVPositionableStreamInterface"};
  Atom stream{"ZEVStreamInterface"};
};
constinit Names* names = nullptr;  // null while the binder is down

// Finds the Stream object in a client's container, and throws if the container holds none. The
// cast is right only because NewStreamContainer registers the pointer as a Stream*, not as that of
// a derived class. Callers run it inside ErrorOf or ResultOr, so that nothing is thrown into the
// client.
Stream& StreamOf(ZEVContainer* container) {
  void* stream = FindInstance(&Required(container), Required(names).implementation.get());
  if (!stream) ThrowNotOffered();
  return *static_cast<Stream*>(stream);
}

// A client's stream gets the caller's pointer even when the length is 0.
std::span<std::byte> Bytes(void* buffer, uint32_t length) {
  // Only a length above 0 demands a buffer: null with length 0 becomes an empty span, null with
  // length 16 goes to Required.
  auto* bytes = static_cast<std::byte*>(buffer);
  return {length ? &Required(bytes) : bytes, length};
}
std::span<const std::byte> Bytes(const void* buffer, uint32_t length) {
  // The const is dropped just to share the check above; the result is a span of const bytes again.
  return Bytes(const_cast<void*>(buffer), length);
}

int32_t Position(ZEVContainer* container) {
  const int64_t position = StreamOf(container).Mark();
  // Stores count in 64 bits, clients in 32. 2147483647 passes, but 2147483648 turns into
  // -2147483648 in the cast, differs, and is refused instead of reported wrongly.
  if (position != static_cast<int32_t>(position)) throw HVNException("invalid stream position");
  return position;
}

// For procs that return an error. The result is null before anything can fail, so the client never
// finds an old pointer there after an error. The pointer to the result must not be null itself.
template <typename Make>
ZEVError* MakeInto(ZEVContainer** stream, Make&& make) {
  *stream = nullptr;
  return ErrorOf([&] { *stream = make(); });
}
// For procs that have no error to return: a failure shows as a null stream.
template <typename Make>
ZEVContainer* MakeOrNull(Make&& make) {
  return ResultOr<ZEVContainer*>(nullptr, make);
}

// ---- Using a stream ----

ZEVError* ZEVSimpleStreamReadProc(ZEVContainer* stream, uint32_t* count, void* buffer,
                                  uint32_t length) {
  *count = 0;
  // If the read throws, the count stays 0.
  return ErrorOf([&] { *count = StreamOf(stream).Read(Bytes(buffer, length)); });
}
ZEVError* ZEVSimpleStreamWriteProc(ZEVContainer* stream, const void* buffer, uint32_t length) {
  return ErrorOf([&] { StreamOf(stream).Write(Bytes(buffer, length)); });
}
ZEVError* ZEVRewindableStreamCreateIndependentlyRewindableStreamProc(ZEVContainer* stream,
                                                                     ZEVContainer** copy) {
  return MakeInto(copy, [&] { return StreamOf(stream).CreateIndependentlyRewindable(); });
}
ZEVError* ZEVRewindableStreamRewindProc(ZEVContainer* stream) {
  return ErrorOf([&] { StreamOf(stream).Rewind(); });
}
ZEVError* ZEVPositionableStreamCreateIndependentlyPositionableStreamProc(ZEVContainer* stream,
                                                                         ZEVContainer** copy) {
  return MakeInto(copy, [&] { return StreamOf(stream).CreateIndependentlyPositionable(); });
}
ZEVError* ZEVPositionableStreamMarkProc(ZEVContainer* stream, int32_t* position) {
  *position = 0;
  // The position stays 0 if it can't be told or doesn't fit.
  return ErrorOf([&] { *position = Position(stream); });
}
ZEVError* ZEVPositionableStreamSeekProc(ZEVContainer* stream, int32_t offset, int32_t origin) {
  return ErrorOf([&] { StreamOf(stream).Seek(offset, origin); });
}

uint32_t ZEVStreamReadProc2(ZEVContainer* stream, void* buffer, uint32_t length) {
  // A failure gives 0, which a client can't tell from the end of the stream.
  return ResultOr<uint32_t>(0, [&] { return StreamOf(stream).Read(Bytes(buffer, length)); });
}
ZEVError* ZEVStreamWriteProc3(ZEVContainer* stream, const void* buffer, uint32_t length) {
  return ZEVSimpleStreamWriteProc(stream, buffer, length);
}
ZEVError* ZEVStreamSeekProc3(ZEVContainer* stream, int32_t position) {
  return ZEVPositionableStreamSeekProc(stream, position, ZEVSeekFromStart);
}
int32_t ZEVStreamMarkProc(ZEVContainer* stream) {
  // Here 0 means either the start or a failure.
  return ResultOr<int32_t>(0, [&] { return Position(stream); });
}
int32_t ZEVStreamWriteProc2(ZEVContainer* stream, const void* buffer, uint32_t length) {
  // These older signatures answer 1 for success and 0 for failure.
  return ResultOr(0, [&] {
    StreamOf(stream).Write(Bytes(buffer, length));
    return 1;
  });
}
int32_t ZEVStreamSeekProc2(ZEVContainer* stream, int32_t position) {
  return ResultOr(0, [&] {
    StreamOf(stream).Seek(position, ZEVSeekFromStart);
    return 1;
  });
}

// ---- Making one ----

ZEVError* ZEVNewPositionableMemoryStreamProc(ZEVContainer** stream) {
  return MakeInto(stream, NewMemoryStream);
}
ZEVError* ZEVNewPositionableBufferStreamProc(ZEVContainer** stream, ZEVSharedBuff* buffer) {
  return MakeInto(stream, [&] { return NewBufferStream(buffer); });
}
ZEVError* ZEVNewPositionableFileStreamProc(ZEVContainer** stream, const char* name,
                                           const char* mode) {
  return MakeInto(stream, [&] { return NewFileStream(name, mode); });
}
ZEVError* ZEVNewClientSimpleStreamProc(ZEVContainer** stream, void* user, ZEVClientRead* read,
                                       ZEVClientWrite* write, ZEVDeleteProc* close) {
  return MakeInto(stream, [&] {
    // The kind must match the procs given, since it decides which interfaces the container offers.
    // Procs that are not named keep their defaults.
    return NewClientStream({.user = user, .read = read, .write = write, .close = close},
                           StreamKind::Simple);
  });
}
ZEVError* ZEVNewClientRewindableStreamProc(ZEVContainer** stream, void* user, ZEVClientRead* read,
                                           ZEVClientWrite* write, ZEVClientCopy* copyRewindable,
                                           ZEVClientRewind* rewind, ZEVDeleteProc* close) {
  return MakeInto(stream, [&] {
    return NewClientStream({.user = user,
                            .read = read,
                            .write = write,
                            .copyRewindable = copyRewindable,
                            .rewind = rewind,
                            .close = close},
                           StreamKind::Rewindable);
  });
}
ZEVError* ZEVNewClientPositionableStreamProc(ZEVContainer** stream, void* user, ZEVClientRead* read,
                                             ZEVClientWrite* write, ZEVClientCopy* copyRewindable,
                                             ZEVClientRewind* rewind,
                                             ZEVClientCopy* copyPositionable, ZEVClientMark* mark,
                                             ZEVClientSeek* seek, ZEVDeleteProc* close) {
  return MakeInto(stream, [&] {
    return NewClientStream(
        {user, read, write, copyRewindable, rewind, copyPositionable, mark, seek, close},
        StreamKind::Positionable);
  });
}

ZEVError* ZEVNewMemoryStreamProc3(ZEVContainer** stream) {
  return MakeInto(stream, NewMemoryStream);
}
ZEVError* ZEVNewBufferStreamProc4(ZEVContainer** stream, ZEVSharedBuff* buffer) {
  return MakeInto(stream, [&] { return NewBufferStream(buffer); });
}
// Unlike ZEVNewPositionableFileStreamProc, this returns a null error even on failure, and the
// client has to look at the stream.
ZEVError* ZEVNewFileStreamProc3(ZEVContainer** stream, const char* name, const char* mode) {
  *stream = MakeOrNull([&] { return NewFileStream(name, mode); });
  return nullptr;
}
ZEVError* ZEVNewExternalStreamProc4(ZEVContainer** stream, void* user, ZEVExternalRead* read,
                                    ZEVClientWrite* write, ZEVExternalSeek2* seek,
                                    ZEVExternalTell* tell, ZEVDeleteProc* close) {
  return MakeInto(stream, [&] {
    return NewExternalStream(
        {.user = user, .read = read, .write = write, .seek = seek, .tell = tell, .close = close});
  });
}
ZEVContainer* ZEVNewMemoryStreamProc2() { return MakeOrNull(NewMemoryStream); }
ZEVContainer* ZEVNewBufferStreamProc3(ZEVSharedBuff* buffer) {
  return MakeOrNull([&] { return NewBufferStream(buffer); });
}
ZEVContainer* ZEVNewFileStreamProc2(const char* name, const char* mode) {
  return MakeOrNull([&] { return NewFileStream(name, mode); });
}
ZEVContainer* ZEVNewExternalStreamProc3(void* user, ZEVExternalRead* read, ZEVExternalWrite* write,
                                        ZEVExternalSeek* seek, ZEVExternalTell* tell,
                                        ZEVDeleteProc* close) {
  return MakeOrNull([&] {
    // The earlier signatures of write and seek go into members of their own, apart from those that
    // ZEVNewExternalStreamProc4 fills.
    return NewExternalStream({.user = user,
                              .read = read,
                              .plainWrite = write,
                              .plainSeek = seek,
                              .tell = tell,
                              .close = close});
  });
}

}  // namespace

// Takes over the stream, which is deleted here if no container can be made and otherwise ends
// through the proc registered with it. A simple stream offers one interface, a rewindable one two,
// and a positionable one all four.
ZEVContainer* NewStreamContainer(Stream* stream, StreamKind kind) {
  // Delete passes the Stream pointer itself to Free, so Stream must lie at the very start of the
  // allocated object.
  const auto end = [](void* ended) { Delete(static_cast<Stream*>(ended)); };
  ZEVContainer* made = nullptr;
  try {
    made = NewContainer();
  } catch (...) {
    end(stream);
    throw;
  }
  // Holds the container while the registrations below may throw; Yield then hands it to the
  // caller.
  ContainerRef container(made);
  // This is the check that the binder is up; the lines below use the names without another.
  RegisterInstance(made, stream, Required(names).implementation, end);
  if (kind == StreamKind::Positionable) {
    RegisterContainerInterface(made, names->positionable);
    RegisterContainerInterface(made, names->stream);
  }
  if (kind != StreamKind::Simple) RegisterContainerInterface(made, names->rewindable);
  RegisterContainerInterface(made, names->simple);
  return container.Yield();
}

void StartStreams() { names = New<Names>(); }

// Files are flushed first, while everything is still in place. The pointer becomes null before the
// atoms go, so that no later call finds names that are being destroyed.
void StopStreams() {
  FlushFiles();
  Delete(std::exchange(names, nullptr));
}

// Stops at the first interface that fails and returns false. Earlier signatures are registered
// beside the present ones under the same interface name, and the proc name tells them apart.
bool RegisterStreamInterfaces() {
  return RegisterInterface("ZEVStreamFactoryInterface",
                           {ZEVStreamFactoryInterface_PROCS(ZEV_PROC_ROW)}) &&
         RegisterInterface("ZEVSimpleStreamInterface",
                           {ZEVSimpleStreamInterface_PROCS(ZEV_PROC_ROW)}) &&
         RegisterInterface("ZEVRewindableStreamInterface",
                           {ZEVRewindableStreamInterface_PROCS(ZEV_PROC_ROW)}) &&
         RegisterInterface("ZEVPositionableStreamInterface",
                           {ZEVPositionableStreamInterface_PROCS(ZEV_PROC_ROW)}) &&
         RegisterInterface("ZEVNewStreamInterface",
                           {ZEVNewStreamInterface_EARLIER_PROCS(ZEV_PROC_ROW)
                                ZEVNewStreamInterface_PROCS(ZEV_PROC_ROW)}) &&
         RegisterInterface("ZEVStreamInterface", {ZEVStreamInterface_EARLIER_PROCS(ZEV_PROC_ROW)
                                                      ZEVStreamInterface_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
