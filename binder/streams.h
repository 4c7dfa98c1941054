// Stream objects: a stream is a container that holds a Stream instance under a name known to the
// stream procs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "atoms.h"
#include "zev.h"

namespace binder {

class Stream {
 public:
  virtual ~Stream() = default;
  virtual size_t Read(std::span<std::byte> bytes) = 0;
  virtual void Write(std::span<const std::byte> bytes) = 0;
  virtual ZEVContainer* CreateIndependentlyRewindable() = 0;
  virtual void Rewind() = 0;
  virtual ZEVContainer* CreateIndependentlyPositionable() = 0;
  virtual int64_t Mark() = 0;
  virtual void Seek(int32_t offset, int32_t origin) = 0;
};

enum class StreamKind { Simple, Rewindable, Positionable };

// Publishes a stream that New made; ends it when that fails.
ZEVContainer* NewStreamContainer(Stream* stream, StreamKind kind);

// Streams of the binder's own.
ZEVContainer* NewMemoryStream();
ZEVContainer* NewBufferStream(ZEVSharedBuff* buffer);
ZEVContainer* NewFileStream(const char* name, const char* mode);

// Streams that a client implements. Procs that the kind lacks are null.
struct StreamClient {
  void* user = nullptr;
  ZEVClientRead* read = nullptr;
  ZEVClientWrite* write = nullptr;
  ZEVClientCopy* copyRewindable = nullptr;
  ZEVClientRewind* rewind = nullptr;
  ZEVClientCopy* copyPositionable = nullptr;
  ZEVClientMark* mark = nullptr;
  ZEVClientSeek* seek = nullptr;
  ZEVDeleteProc* close = nullptr;
};
ZEVContainer* NewClientStream(const StreamClient& client, StreamKind kind);

// The callbacks of an external stream. Some come in two variants, of which one is null.
struct ExternalClient {
  void* user = nullptr;
  ZEVExternalRead* read = nullptr;
  ZEVExternalWrite* plainWrite = nullptr;
  ZEVClientWrite* write = nullptr;
  ZEVExternalSeek* plainSeek = nullptr;
  ZEVExternalSeek2* seek = nullptr;
  ZEVExternalTell* tell = nullptr;
  ZEVDeleteProc* close = nullptr;
};
ZEVContainer* NewExternalStream(const ExternalClient& client);

void StartStreams();
void StopStreams();
bool RegisterStreamInterfaces();

}  // namespace binder
