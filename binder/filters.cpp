// Filters and sinks share one record. A write goes to the client's proc; without a proc, to the
// target; without a target, it is discarded. A client's filter passes its output on to the target
// itself.

#include "filters.h"

#include <utility>

#include "errors.h"
#include "memory.h"
#include "references.h"
#include "registry.h"

namespace {

// The procs of a client. Either `write` or `plainWrite` is null. A sink has only one of these and
// `release`.
struct Client {
  void* user = nullptr;
  ZEVClientWrite* write = nullptr;
  ZEVFilterClientWrite* plainWrite = nullptr;
  ZEVDeleteProc* close = nullptr;
  ZEVFilterClientName* name = nullptr;
  ZEVDeleteProc* release = nullptr;
  ZEVFilterClientImage* image = nullptr;
  ZEVFilterClientCompression* compression = nullptr;

  void End() const {
    if (release) release(user);
  }
};

}  // namespace

struct ZEVFilter {
  ZEVFilter* target = nullptr;  // one reference; null for a sink
  Client client;
  binder::References references = {};
};

struct ZEVFilterChainState {
  ZEVFilter* last;  // one reference to each
  ZEVFilter* sink;
  binder::References references = {};  // only ever one
};

namespace binder {
namespace {

ZEVFilter* Share(ZEVFilter* object) {
  object->references.Add();
  return object;
}

void Release(ZEVFilter* object) {
  while (object && object->references.Drop()) {
    object->client.End();
    ZEVFilter* target = object->target;
    Delete(object);
    object = target;
  }
}

ZEVFilter& AsFilter(ZEVFilter* object) {
  if (!Required(object).target) ThrowMisuse("not a ZEVFilterImpl");
  return *object;
}

ZEVFilter* LastFilter(ZEVFilter* filter) {
  while (filter->target->target) filter = filter->target;
  return filter;
}

ZEVFilter* NewSink(const Client& client) {
  try {
    return New<ZEVFilter>(nullptr, client);
  } catch (...) {
    client.End();
    throw;
  }
}

ZEVFilter* NewFilter(ZEVFilter* target, const Client& client) {
  try {
    ZEVFilter* filter = New<ZEVFilter>(&Required(target), client);
    Share(target);
    return filter;
  } catch (...) {
    client.End();
    throw;
  }
}

void Write(ZEVFilter* object, const void* buffer, uint32_t length) {
  Required(object);
  while (!object->client.write && !object->client.plainWrite) {
    if (!object->target) return;
    object = object->target;
  }
  const Client& client = object->client;
  if (client.write)
    Check(client.write(client.user, buffer, length));
  else if (!client.plainWrite(client.user, buffer, length))
    throw InternalError(CoreError(ZEVErrorUnknown));
}

void CloseChain(ZEVFilter* filter) {
  for (; filter->target; filter = filter->target)
    if (filter->client.close) filter->client.close(filter->client.user);
}

void SetTarget(ZEVFilter* filter, ZEVFilter* target) {
  Share(target);
  Release(std::exchange(filter->target, target));
}

void SetDataSink(ZEVFilter* filter, ZEVFilter* sink) {
  ZEVFilter* last = LastFilter(&AsFilter(filter));
  for (ZEVFilter* next = &Required(sink); next; next = next->target)
    if (next == last) ThrowMisuse("illegal call to SetDataSink (would create loop)");
  CloseChain(filter);
  SetTarget(last, sink);
}

ZEVFilterChainState* GetChainState(ZEVFilter* filter) {
  ZEVFilter* last = LastFilter(&AsFilter(filter));
  auto* state = New<ZEVFilterChainState>(last, last->target);
  Share(state->last);
  Share(state->sink);
  return state;
}

template <typename Result, typename Make>
ZEVError* MakeInto(Result** made, Make&& make) {
  *made = nullptr;
  return ErrorOf([&] { *made = make(); });
}

// ---- Procs ----

ZEVError* ZEVFilterNewNullDataSinkV2Proc(ZEVFilter** sink) {
  return MakeInto(sink, [] { return NewSink({}); });
}
ZEVError* ZEVFilterNewClientDataSinkV2Proc(ZEVFilter** sink, void* user, ZEVClientWrite* write,
                                           ZEVDeleteProc* release) {
  return MakeInto(sink,
                  [&] { return NewSink({.user = user, .write = write, .release = release}); });
}
ZEVError* ZEVFilterNewIdentityFilterV2Proc(ZEVFilter** filter, ZEVFilter* target) {
  return MakeInto(filter, [&] { return NewFilter(target, {}); });
}
ZEVError* ZEVFilterNewFilterJPEGV2Proc(ZEVFilter** filter, ZEVFilter* target, void* user,
                                       ZEVClientWrite* write, ZEVDeleteProc* close,
                                       ZEVFilterClientName* name, ZEVDeleteProc* release,
                                       ZEVFilterClientImage* imageParameters,
                                       ZEVFilterClientCompression* compressionParameters) {
  return MakeInto(filter, [&] {
    return NewFilter(target, {.user = user,
                              .write = write,
                              .close = close,
                              .name = name,
                              .release = release,
                              .image = imageParameters,
                              .compression = compressionParameters});
  });
}
ZEVError* ZEVFilterNewClientFilterV2Proc(ZEVFilter** filter, ZEVFilter* target, void* user,
                                         ZEVClientWrite* write, ZEVDeleteProc* close,
                                         ZEVFilterClientName* name, ZEVDeleteProc* release) {
  return ZEVFilterNewFilterJPEGV2Proc(filter, target, user, write, close, name, release, nullptr,
                                      nullptr);
}
ZEVError* ZEVFilterAddRefV2Proc(ZEVFilter* object) {
  return ErrorOf([&] { Share(&Required(object)); });
}
void ZEVFilterReleaseProc(ZEVFilter* object) { Release(object); }
ZEVError* ZEVFilterWriteV2Proc(ZEVFilter* object, const void* buffer, uint32_t length) {
  return ErrorOf([&] { Write(object, buffer, length); });
}
int32_t ZEVFilterIsFilterProc(ZEVFilter* object) { return object && object->target; }
void ZEVFilterCloseProc(ZEVFilter* filter) {
  if (filter) CloseChain(filter);
}
const char* ZEVFilterGetPostScriptFilterProc(ZEVFilter* filter) {
  return ResultOr<const char*>(nullptr, [&] {
    const Client& client = AsFilter(filter).client;
    return client.name ? client.name(client.user) : "";
  });
}
ZEVError* ZEVFilterSetDataSinkV2Proc(ZEVFilter* filter, ZEVFilter* sink) {
  return ErrorOf([&] { SetDataSink(filter, sink); });
}
ZEVFilter* ZEVFilterPeekTargetProc(ZEVFilter* filter) {
  return ResultOr<ZEVFilter*>(nullptr, [&] { return AsFilter(filter).target; });
}
void ZEVFilterJPEGSetImageParametersProc(ZEVFilter* filter, int32_t first, int32_t second,
                                         int32_t third) {
  if (filter && filter->client.image)
    filter->client.image(filter->client.user, first, second, third);
}
void ZEVFilterJPEGSetCompressionParametersProc(ZEVFilter* filter, float quality) {
  if (filter && filter->client.compression)
    filter->client.compression(filter->client.user, quality);
}
ZEVError* ZEVFilterGetChainStateV2Proc(ZEVFilterChainState** state, ZEVFilter* filter) {
  return MakeInto(state, [&] { return GetChainState(filter); });
}
void ZEVFilterResetChainStateProc(ZEVFilterChainState* state) {
  if (!state || !state->references.Drop()) return;
  SetTarget(state->last, state->sink);
  Release(state->last);
  Release(state->sink);
  Delete(state);
}

// ---- Earlier procs ----

int32_t ZEVFilterWriteProc(ZEVFilter* object, const void* buffer, uint32_t length) {
  return ResultOr(0, [&] {
    Write(object, buffer, length);
    return 1;
  });
}
int32_t ZEVFilterSetDataSinkProc(ZEVFilter* filter, ZEVFilter* sink) {
  return ResultOr(0, [&] {
    SetDataSink(filter, sink);
    return 1;
  });
}
ZEVFilter* ZEVFilterNewNullDataSinkProc() {
  return ResultOr<ZEVFilter*>(nullptr, [] { return NewSink({}); });
}
ZEVFilter* ZEVFilterNewClientDataSinkProc(void* user, ZEVFilterClientWrite* write,
                                          ZEVDeleteProc* release) {
  return ResultOr<ZEVFilter*>(
      nullptr, [&] { return NewSink({.user = user, .plainWrite = write, .release = release}); });
}
ZEVFilter* ZEVFilterNewIdentityFilterProc(ZEVFilter* target) {
  return ResultOr<ZEVFilter*>(nullptr, [&] { return NewFilter(target, {}); });
}
ZEVFilter* ZEVFilterNewFilterJPEGProc(ZEVFilter* target, void* user, ZEVFilterClientWrite* write,
                                      ZEVDeleteProc* close, ZEVFilterClientName* name,
                                      ZEVDeleteProc* release, ZEVFilterClientImage* imageParameters,
                                      ZEVFilterClientCompression* compressionParameters) {
  return ResultOr<ZEVFilter*>(nullptr, [&] {
    return NewFilter(target, {.user = user,
                              .plainWrite = write,
                              .close = close,
                              .name = name,
                              .release = release,
                              .image = imageParameters,
                              .compression = compressionParameters});
  });
}
ZEVFilter* ZEVFilterNewClientFilterProc(ZEVFilter* target, void* user, ZEVFilterClientWrite* write,
                                        ZEVDeleteProc* close, ZEVFilterClientName* name,
                                        ZEVDeleteProc* release) {
  return ZEVFilterNewFilterJPEGProc(target, user, write, close, name, release, nullptr, nullptr);
}
ZEVFilterChainState* ZEVFilterGetChainStateProc(ZEVFilter* filter) {
  return ResultOr<ZEVFilterChainState*>(nullptr, [&] { return GetChainState(filter); });
}
ZEVFilter* ZEVFilterAddRefProc(ZEVFilter* object) { return object ? Share(object) : nullptr; }

}  // namespace

bool RegisterFilterInterface() {
  return RegisterInterface(
      "ZEVFilterInterface",
      {ZEVFilterInterface_PROCS(ZEV_PROC_ROW) ZEVFilterInterface_EARLIER_PROCS(ZEV_PROC_ROW)});
}

}  // namespace binder
