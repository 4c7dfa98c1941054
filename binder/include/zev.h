/*
 * libZEV.so, the interface binder: one registry in which the libraries of a process find each
 * other's procedures by name, and the memory, names, object handles, streams and errors they share.
 *
 * A host initialises the binder, gets one function, and reaches everything through it:
 *
 *     ZEVGetProcAddress* find = ZEVInitialize(NULL, NULL, NULL);
 *     _t_ZEVMemoryInterface memory;
 *     if (!find || !FetchZEVMemoryInterface(find, &memory)) return 1;
 *     void* block = memory.Alloc(100);
 *
 * A procedure is filed under three names: interface, method, and proc name. The proc name stands
 * for one signature of the method, so that versions stand side by side. In this header
 *   - the type of a function carries its proc name:     typedef void* ZEVMemAllocProc(size_t size);
 *   - X_PROCS lists the (method, proc name) pairs of interface X in their order;
 *   - _t_X is a record with one typed slot for each method. FetchX fills it by name and returns 1, or
 *     returns 0 and sets all slots to null when a proc is missing.
 * Procs of earlier versions stay registered under X_EARLIER_PROCS. Other libraries describe their
 * interfaces with the same words (ZEV_INTERFACE).
 *
 * Rules that hold everywhere
 *   - No exception crosses these functions. A ZEVError* result is null for success; otherwise the
 *     caller releases it. Unless said otherwise, other results are 0 or null for failure.
 *   - A new container (streams included) has no reference yet: whoever keeps it adds the first with
 *     AddRef, and the Release that takes the last one away destroys it. All other new objects come
 *     with one reference, which is the caller's.
 *   - References may be added and dropped on any thread, except those of filters and of the graphics
 *     manager's objects: whoever drops one of these uses the manager, which serves one thread at a time
 *     (olm.h). One thread at a time uses a filter chain, a stream (of a file: with all its copies), or a
 *     container that is being built.
 *   - Procs and clients may keep what they fetched until the unregister count changes.
 */
#ifndef ZEV_H
#define ZEV_H

#include <stddef.h>
#include <stdint.h>
#include <string.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct ZEVStringAtom ZEVStringAtom; /* a unique name: equal texts are the same atom */
typedef struct ZEVError ZEVError;
typedef struct ZEVContainer ZEVContainer; /* the handle of an object */
typedef struct ZEVSharedBuff ZEVSharedBuff;
typedef struct ZEVCacheItem ZEVCacheItem;
typedef struct ZEVCachePurge ZEVCachePurge;
typedef struct ZEVFilter ZEVFilter; /* a filter, or the data sink that ends a chain */
typedef struct ZEVFilterChainState ZEVFilterChainState;
typedef struct ZEVProgress ZEVProgress;

/* Any function; cast it to the type that its proc name stands for. */
typedef void (*ZEVProc)(void);

/* The lookup that a host hands to every library: null for names that are not registered. */
typedef ZEVProc ZEVGetProcAddress(const char* interfaceName, const char* method, const char* proc);

/* Destroys a client's object: called once, with the pointer that the client gave. */
typedef void ZEVDeleteProc(void* object);

/* ==== Describing an interface ====
 *
 *     #define MyInterface_PROCS(PROC) \
 *       PROC(Open, MyOpenProcV2)      \
 *       PROC(Close, MyCloseProc)
 *     ZEV_INTERFACE(MyInterface)
 *
 * declares _t_MyInterface and FetchMyInterface; the functions' types are global. In C++ the record
 * also knows its names.
 */
typedef struct ZEVProcName {
  const char* method;
  const char* proc;
} ZEVProcName;

#define ZEV_PROC_NAME(method, proc) {#method, #proc},
#define ZEV_FETCH_SLOT(method, proc)                                    \
  procs->method = (proc*)getProcAddress(interfaceName, #method, #proc); \
  missing |= !procs->method;
#ifdef __cplusplus
#define ZEV_SLOT(method, proc) ::proc* method;
#define ZEV_HIDDEN [[gnu::visibility("hidden")]]
/* Hidden: another library in the process may know the interface with other procs. */
#define ZEV_OWN_NAMES(Interface)                                   \
  ZEV_HIDDEN static constexpr const char* kInterface = #Interface; \
  ZEV_HIDDEN static constexpr ZEVProcName kProcs[] = {Interface##_PROCS(ZEV_PROC_NAME)};
#else
#define ZEV_SLOT(method, proc) proc* method;
#define ZEV_OWN_NAMES(Interface)
#endif

#define ZEV_INTERFACE(Interface)                                                                \
  typedef struct _t_##Interface {                                                               \
    Interface##_PROCS(ZEV_SLOT) ZEV_OWN_NAMES(Interface)                                        \
  } _t_##Interface;                                                                             \
  __attribute__((unused)) static inline int Fetch##Interface(ZEVGetProcAddress* getProcAddress, \
                                                             _t_##Interface* procs) {           \
    const char* interfaceName = #Interface;                                                     \
    int missing = 0;                                                                            \
    Interface##_PROCS(ZEV_FETCH_SLOT) if (missing) memset(procs, 0, sizeof *procs);             \
    return !missing;                                                                            \
  }

/* ==== "ZEV": registering, and the state of the binder ==== */

/* 1, or 0 when the three names are taken: a registration never replaces another, and the error callback
 * hears only "Unknown Hovan Error". So plug-ins that offer the same methods register them under an
 * interface name of their own each. Callers find those of an object by GetMethod, from its container. */
typedef int32_t ZEVRegisterProcAddress(const char* interfaceName, const char* method,
                                       const char* proc, ZEVProc address);
/* Hands a text to the host's error callback; this is that callback itself. */
typedef void ZEVReportError(const char* text);
/* Removes an interface with all its procs, and adds one to the unregister count in any case. */
typedef void ZEVUnregisterInterface(const char* interfaceName);
/* Clients that cached procs fetch them again when this count has changed. */
typedef int32_t ZEVGetUnregisterCount(void);
typedef void ZEVAssertNoObjects(void); /* does nothing */
typedef uint8_t ZEVIsMultiThreaded(void);

#define ZEV_PROCS(PROC)                                \
  PROC(ZEVRegisterProcAddress, ZEVRegisterProcAddress) \
  PROC(ZEVReportError, ZEVReportError)                 \
  PROC(ZEVUnregisterInterface, ZEVUnregisterInterface) \
  PROC(ZEVGetUnregisterCount, ZEVGetUnregisterCount)   \
  PROC(ZEVAssertNoObjects, ZEVAssertNoObjects)         \
  PROC(ZEVIsMultiThreaded, ZEVIsMultiThreaded)
ZEV_INTERFACE(ZEV)

/* ==== "ZEVMemoryInterface" ====
 * Blocks are aligned for any type. Null blocks are allowed everywhere.
 */
typedef void* ZEVMemAllocProc(size_t size); /* null when memory is exhausted */
/* Always moves; the old block stays as it was when memory is exhausted. */
typedef void* ZEVMemReallocProc(void* block, size_t size);
typedef void ZEVMemFreeProc(void* block);
typedef size_t ZEVMemGetBlockSizeProc(void* block); /* at least the size asked for */

#define ZEVMemoryInterface_PROCS(PROC) \
  PROC(Alloc, ZEVMemAllocProc)         \
  PROC(Realloc, ZEVMemReallocProc)     \
  PROC(Free, ZEVMemFreeProc)           \
  PROC(GetBlockSize, ZEVMemGetBlockSizeProc)
ZEV_INTERFACE(ZEVMemoryInterface)

/* ==== "ZEVMemDbgInterface": registered for clients that ask for it; nothing is measured ==== */

typedef void ZEVMemDbgStartWatchProc(void);
typedef void ZEVMemDbgStopWatchProc(void);
typedef void ZEVMemDbgVerifyHeapProc(void);
typedef size_t ZEVMemDbgGetCurAllocProc(void);       /* 0 */
typedef size_t ZEVMemDbgGetHighWaterAllocProc(void); /* 0 */
typedef void ZEVMemDbgReportStatsProc(void);
typedef void ZEVMemDbgSetFailureRateProc(void);

#define ZEVMemDbgInterface_PROCS(PROC)                    \
  PROC(StartWatch, ZEVMemDbgStartWatchProc)               \
  PROC(StopWatch, ZEVMemDbgStopWatchProc)                 \
  PROC(VerifyHeap, ZEVMemDbgVerifyHeapProc)               \
  PROC(GetCurAlloc, ZEVMemDbgGetCurAllocProc)             \
  PROC(GetHighWaterAlloc, ZEVMemDbgGetHighWaterAllocProc) \
  PROC(ReportStats, ZEVMemDbgReportStatsProc)             \
  PROC(SetFailureRate, ZEVMemDbgSetFailureRateProc)
ZEV_INTERFACE(ZEVMemDbgInterface)

/* ==== "ZEVErrorInterface" ====
 * An error is a message, the component that failed and its code, fixed once made. Making one hands
 * its message to the host's error callback.
 */
enum {
  ZEVErrorUnknown = 0, /* "Unknown Hovan Error", reported each time it is fetched */
  ZEVErrorOutOfMemory = 1,
  ZEVErrorSilent = 2, /* an empty message: stop, but there is nothing to tell */
};

/* `release` (may be null) is called with `info` when the error is destroyed. Never null: what keeps
 * the error from being made is returned instead. */
typedef ZEVError* ZEVNewErrorProc(const char* message, const char* component, int32_t id,
                                  void* info, ZEVDeleteProc* release);
/* One of the errors above, with a reference for the caller; any other index gives the first. */
typedef ZEVError* ZEVGetCoreErrorProc(int32_t index);
typedef ZEVError* ZEVErrorAddRefProc(ZEVError* error); /* the same error */
typedef void ZEVErrorReleaseProc(ZEVError* error);
typedef ZEVStringAtom* ZEVErrorGetMessageProc(ZEVError* error); /* the error's own reference */
typedef ZEVStringAtom* ZEVErrorGetComponentProc(ZEVError* error);
typedef int32_t ZEVErrorGetIDProc(ZEVError* error);
typedef void* ZEVGetErrorInfoProc(ZEVError* error);

#define ZEVErrorInterface_PROCS(PROC)           \
  PROC(NewError, ZEVNewErrorProc)               \
  PROC(GetCoreError, ZEVGetCoreErrorProc)       \
  PROC(AddRef, ZEVErrorAddRefProc)              \
  PROC(Release, ZEVErrorReleaseProc)            \
  PROC(GetErrorMessage, ZEVErrorGetMessageProc) \
  PROC(GetComponent, ZEVErrorGetComponentProc)  \
  PROC(GetID, ZEVErrorGetIDProc)                \
  PROC(GetErrorInfo, ZEVGetErrorInfoProc)
ZEV_INTERFACE(ZEVErrorInterface)

/* ==== "ZEVContainerInterface" ====
 * A container names the interfaces that an object offers and holds its implementation: instances,
 * each under an implementation name, ended by their delete proc with the last reference.
 */

/* The part of a container that clients may read without a call: it lies GetOffsetToPrimaryInstance
 * bytes into the container. Both texts are those of atoms, so they may be compared by address. */
typedef struct ZEVPrimaryInstance {
  const char* implementation; /* name of the instance registered last; null before there is one */
  const char* signature;      /* names of the interfaces, joined by "." */
  void* instance;
} ZEVPrimaryInstance;

typedef void ZEVReleaseContainerProc(ZEVContainer* container); /* null is ignored */
/* One instance and one interface. When it fails, `release` is called with the instance. */
typedef ZEVError* ZEVNewFullContainerV2Proc(ZEVContainer** container, void* instance,
                                            ZEVStringAtom* implementation, ZEVDeleteProc* release,
                                            ZEVStringAtom* interfaceName);
typedef ZEVError* ZEVNewContainerV2Proc(ZEVContainer** container);
/* Shares the instances of `source` and keeps it alive. */
typedef ZEVError* ZEVCloneContainerProc(ZEVContainer** container, ZEVContainer* source);
typedef int32_t ZEVAddRefContainerV2Proc(ZEVContainer* container); /* 1, or 0 for null */
/* Drops a reference without destroying the object, so that it can be returned as a new container. */
typedef void ZEVDecrementWithoutDeleteProc(ZEVContainer* container);
typedef ZEVError* ZEVRegisterInterfaceV2Proc(ZEVContainer* container, ZEVStringAtom* interfaceName);
/* When it fails, `release` is called with the instance. */
typedef ZEVError* ZEVRegisterInstanceV2Proc(ZEVContainer* container, void* instance,
                                            ZEVStringAtom* implementation, ZEVDeleteProc* release);
/* Searches the interfaces, the one registered last first. Not found: an error when `mustFind`, else
 * a null proc. */
typedef ZEVError* ZEVGetMethodV3Proc(ZEVProc* found, ZEVContainer* container, ZEVStringAtom* method,
                                     ZEVStringAtom* proc, uint8_t mustFind);
/* The same among the interfaces registered before `interfaceName`. */
typedef ZEVError* ZEVGetParentMethodV2Proc(ZEVProc* found, ZEVContainer* container,
                                           ZEVStringAtom* interfaceName, ZEVStringAtom* method,
                                           ZEVStringAtom* proc);
typedef void* ZEVGetInstanceProc(ZEVContainer* container, ZEVStringAtom* implementation);
typedef ZEVError* ZEVNGetInstanceProc(void** instance, ZEVContainer* container,
                                      ZEVStringAtom* implementation);
typedef const char* ZEVGetSignatureProc(ZEVContainer* container); /* null only for null */
typedef int32_t* ZEVGetRefCountAddrProc(ZEVContainer* container); /* null */
typedef ptrdiff_t ZEVGetOffsetToPrimaryInstProc(ZEVContainer* container);

#define ZEVContainerInterface_PROCS(PROC)                     \
  PROC(Release, ZEVReleaseContainerProc)                      \
  PROC(NewFullContainer, ZEVNewFullContainerV2Proc)           \
  PROC(NewContainer, ZEVNewContainerV2Proc)                   \
  PROC(CloneContainer, ZEVCloneContainerProc)                 \
  PROC(AddRef, ZEVAddRefContainerV2Proc)                      \
  PROC(DecrementWithoutDelete, ZEVDecrementWithoutDeleteProc) \
  PROC(RegisterInterface, ZEVRegisterInterfaceV2Proc)         \
  PROC(RegisterInstance, ZEVRegisterInstanceV2Proc)           \
  PROC(GetMethod, ZEVGetMethodV3Proc)                         \
  PROC(GetParentMethod, ZEVGetParentMethodV2Proc)             \
  PROC(GetInstance, ZEVGetInstanceProc)                       \
  PROC(NGetInstance, ZEVNGetInstanceProc)                     \
  PROC(GetSignature, ZEVGetSignatureProc)                     \
  PROC(DebugGetRefCountAddr, ZEVGetRefCountAddrProc)          \
  PROC(GetOffsetToPrimaryInstance, ZEVGetOffsetToPrimaryInstProc)
ZEV_INTERFACE(ZEVContainerInterface)

typedef ZEVContainer* ZEVNewContainerProc(void);
typedef ZEVContainer* ZEVNewFullContainerProc(void* instance, ZEVStringAtom* implementation,
                                              ZEVDeleteProc* release, ZEVStringAtom* interfaceName);
typedef void ZEVRegisterInterfaceProc(ZEVContainer* container, ZEVStringAtom* interfaceName);
typedef void ZEVRegisterInstanceProc(ZEVContainer* container, void* instance,
                                     ZEVStringAtom* implementation, ZEVDeleteProc* release);
typedef ZEVProc ZEVGetMethodProc(ZEVContainer* container, ZEVStringAtom* method,
                                 ZEVStringAtom* proc);
typedef ZEVError* ZEVGetMethodV2Proc(ZEVProc* found, ZEVContainer* container, ZEVStringAtom* method,
                                     ZEVStringAtom* proc);
typedef ZEVProc ZEVGetParentMethodProc(ZEVContainer* container, ZEVStringAtom* interfaceName,
                                       ZEVStringAtom* method, ZEVStringAtom* proc);

#define ZEVContainerInterface_EARLIER_PROCS(PROC)   \
  PROC(NewContainer, ZEVNewContainerProc)           \
  PROC(NewFullContainer, ZEVNewFullContainerProc)   \
  PROC(RegisterInterface, ZEVRegisterInterfaceProc) \
  PROC(RegisterInstance, ZEVRegisterInstanceProc)   \
  PROC(GetMethod, ZEVGetMethodProc)                 \
  PROC(GetMethod, ZEVGetMethodV2Proc)               \
  PROC(GetParentMethod, ZEVGetParentMethodProc)

/* ==== "ZEVStringInterface" ==== */

/* The atom of a text (null counts as ""), with a reference for the caller; null without memory. */
typedef ZEVStringAtom* ZEVNewStringAtomProc(const char* text);
typedef void ZEVDeleteStringAtomProc(ZEVStringAtom* atom);  /* drops one reference */
typedef const char* ZEVGetCStringProc(ZEVStringAtom* atom); /* never moves while the atom lives */
typedef void ZEVAddRefStringAtomProc(ZEVStringAtom* atom);

#define ZEVStringInterface_PROCS(PROC)            \
  PROC(NewStringAtom, ZEVNewStringAtomProc)       \
  PROC(DeleteStringAtom, ZEVDeleteStringAtomProc) \
  PROC(GetCString, ZEVGetCStringProc)             \
  PROC(AddRef, ZEVAddRefStringAtomProc)
ZEV_INTERFACE(ZEVStringInterface)

/* ==== "ZEVSharedBuffInterface": counted blocks of bytes ==== */

/* Over the client's `data`, which `release` (may be null) ends with the last reference; or, when
 * both are null, over `size` new bytes. */
typedef ZEVSharedBuff* ZEVSharedBuffNewBufferProc(size_t size, void* data, ZEVDeleteProc* release);
typedef void ZEVSharedBuffAddRefProc(ZEVSharedBuff* buffer);
typedef void ZEVSharedBuffReleaseProc(ZEVSharedBuff* buffer);
typedef void* ZEVSharedBuffGetBufferProc(ZEVSharedBuff* buffer);
typedef size_t ZEVSharedBuffGetSizeProc(ZEVSharedBuff* buffer);

#define ZEVSharedBuffInterface_PROCS(PROC)    \
  PROC(NewBuffer, ZEVSharedBuffNewBufferProc) \
  PROC(AddRef, ZEVSharedBuffAddRefProc)       \
  PROC(Release, ZEVSharedBuffReleaseProc)     \
  PROC(GetBuffer, ZEVSharedBuffGetBufferProc) \
  PROC(GetSize, ZEVSharedBuffGetSizeProc)
ZEV_INTERFACE(ZEVSharedBuffInterface)

/* ==== "ZEVCacheInterface": data that is expensive to build, purged when it grows too large ====
 *
 *     uint64_t start;
 *     void *data = cache.MarkNoPurge(item, &start), *built = data ? data : Build();
 *     if (!data) data = cache.Attach(item, built, size, Dispose, &start);
 *     if (data != built) Dispose(built, 0);  // another thread was first
 *     ... use data ...
 *     cache.MarkPurge(item);
 *
 * When more than 2,000,000 (in the clients' units) are attached, unmarked items go until 1,500,000
 * are left, on the thread that attaches: first those that were cheap to build for their size and not
 * used for long. */

/* Called when the data is thrown away: `purged` 1, or 0 with the item's last reference. It must not
 * wait for threads that use the cache. */
typedef void ZEVCacheDeleteProc(void* data, uint8_t purged);

typedef ZEVCacheItem* ZEVCacheNewCacheIDProc(void);
typedef void ZEVCacheAddRefProc(ZEVCacheItem* item);
typedef void ZEVCacheReleaseProc(ZEVCacheItem* item);
/* The data now attached: the earlier one when there was one, and then `data` stays the caller's. */
typedef void* ZEVCacheAttachProc(ZEVCacheItem* item, void* data, size_t size,
                                 ZEVCacheDeleteProc* release, const uint64_t* start);
/* The attached data grew by `size` since `start`. */
typedef void ZEVCacheAddProc(ZEVCacheItem* item, size_t size, const uint64_t* start);
/* Keeps the data from being purged until MarkPurge. Null when there is none: then `now` is set. */
typedef void* ZEVCacheMarkNoPurgeProc(ZEVCacheItem* item, uint64_t* now);
typedef void ZEVCacheMarkPurgeProc(ZEVCacheItem* item);
typedef uint32_t ZEVCacheGetCacheTimeProc(uint64_t* now); /* the low 32 bits */
typedef size_t ZEVCurrentCacheSizeProc(void);
/* Purging by hand: until the purge is deleted, on the same thread, the cache is locked for others.
 */
typedef ZEVCachePurge* ZEVCacheNewCachePurgeProc(void);
typedef int32_t ZEVCachePurgeNextBlockProc(ZEVCachePurge* purge); /* 1 when something was purged */
typedef void ZEVCacheDeleteCachePurgeProc(ZEVCachePurge* purge);

#define ZEVCacheInterface_PROCS(PROC)              \
  PROC(NewCacheID, ZEVCacheNewCacheIDProc)         \
  PROC(AddRef, ZEVCacheAddRefProc)                 \
  PROC(Release, ZEVCacheReleaseProc)               \
  PROC(Attach, ZEVCacheAttachProc)                 \
  PROC(Add, ZEVCacheAddProc)                       \
  PROC(MarkNoPurge, ZEVCacheMarkNoPurgeProc)       \
  PROC(MarkPurge, ZEVCacheMarkPurgeProc)           \
  PROC(GetCacheTime, ZEVCacheGetCacheTimeProc)     \
  PROC(CurrentCacheSize, ZEVCurrentCacheSizeProc)  \
  PROC(NewCachePurge, ZEVCacheNewCachePurgeProc)   \
  PROC(PurgeNextBlock, ZEVCachePurgeNextBlockProc) \
  PROC(DeleteCachePurge, ZEVCacheDeleteCachePurgeProc)
ZEV_INTERFACE(ZEVCacheInterface)

/* ==== "ZEVProgressInterface" ==== */

/* `fraction` of the work is done; non-zero asks to stop. `detail` and `code` are those that the
 * working component passed to Update. */
typedef int32_t ZEVProgressClientUpdate(void* user, float fraction, intptr_t detail, intptr_t code);

typedef ZEVProgress* ZEVProgressNewNullProgressProc(void); /* never asks to stop */
typedef ZEVProgress* ZEVProgressNewClientProgressProc(void* user, ZEVProgressClientUpdate* update,
                                                      ZEVDeleteProc* release);
typedef void ZEVProgressAddRefProc(ZEVProgress* progress);
typedef void ZEVProgressReleaseProc(ZEVProgress* progress);
typedef uint8_t ZEVProgressUpdateProc(ZEVProgress* progress, float fraction, intptr_t detail,
                                      intptr_t code); /* 1: stop */

#define ZEVProgressInterface_PROCS(PROC)                    \
  PROC(NewNullProgress, ZEVProgressNewNullProgressProc)     \
  PROC(NewClientProgress, ZEVProgressNewClientProgressProc) \
  PROC(AddRef, ZEVProgressAddRefProc)                       \
  PROC(Release, ZEVProgressReleaseProc)                     \
  PROC(Update, ZEVProgressUpdateProc)
ZEV_INTERFACE(ZEVProgressInterface)

/* ==== Streams ====
 * A stream is a container. Those of the binder (memory, buffer, file), external streams and
 * positionable client streams offer all four stream interfaces; the other client streams only what
 * their client can do.
 */
enum { ZEVSeekFromStart = 0, ZEVSeekFromHere = 1, ZEVSeekFromEnd = 2 };

/* "ZEVSimpleStreamInterface" */
typedef ZEVError* ZEVSimpleStreamReadProc(ZEVContainer* stream, uint32_t* count, void* buffer,
                                          uint32_t length);
typedef ZEVError* ZEVSimpleStreamWriteProc(ZEVContainer* stream, const void* buffer,
                                           uint32_t length);
#define ZEVSimpleStreamInterface_PROCS(PROC) \
  PROC(Read, ZEVSimpleStreamReadProc)        \
  PROC(Write, ZEVSimpleStreamWriteProc)
ZEV_INTERFACE(ZEVSimpleStreamInterface)

/* "ZEVRewindableStreamInterface". The copy shares the data and moves on its own, from the start. */
typedef ZEVError* ZEVRewindableStreamCreateIndependentlyRewindableStreamProc(ZEVContainer* stream,
                                                                             ZEVContainer** copy);
typedef ZEVError* ZEVRewindableStreamRewindProc(ZEVContainer* stream);
#define ZEVRewindableStreamInterface_PROCS(PROC)                   \
  PROC(CreateIndependentlyRewindableStream,                        \
       ZEVRewindableStreamCreateIndependentlyRewindableStreamProc) \
  PROC(Rewind, ZEVRewindableStreamRewindProc)
ZEV_INTERFACE(ZEVRewindableStreamInterface)

/* "ZEVPositionableStreamInterface" */
typedef ZEVError* ZEVPositionableStreamCreateIndependentlyPositionableStreamProc(
    ZEVContainer* stream, ZEVContainer** copy);
typedef ZEVError* ZEVPositionableStreamMarkProc(ZEVContainer* stream, int32_t* position);
typedef ZEVError* ZEVPositionableStreamSeekProc(ZEVContainer* stream, int32_t offset,
                                                int32_t origin);
#define ZEVPositionableStreamInterface_PROCS(PROC)                     \
  PROC(CreateIndependentlyPositionableStream,                          \
       ZEVPositionableStreamCreateIndependentlyPositionableStreamProc) \
  PROC(Mark, ZEVPositionableStreamMarkProc)                            \
  PROC(Seek, ZEVPositionableStreamSeekProc)
ZEV_INTERFACE(ZEVPositionableStreamInterface)

/* "ZEVStreamInterface": the same streams in plainer words. Positions count from the start. */
typedef uint32_t ZEVStreamReadProc2(ZEVContainer* stream, void* buffer, uint32_t length);
typedef ZEVError* ZEVStreamWriteProc3(ZEVContainer* stream, const void* buffer, uint32_t length);
typedef ZEVError* ZEVStreamSeekProc3(ZEVContainer* stream, int32_t position);
typedef int32_t ZEVStreamMarkProc(ZEVContainer* stream);
#define ZEVStreamInterface_PROCS(PROC) \
  PROC(Read, ZEVStreamReadProc2)       \
  PROC(Write, ZEVStreamWriteProc3)     \
  PROC(Seek, ZEVStreamSeekProc3)       \
  PROC(Mark, ZEVStreamMarkProc)
ZEV_INTERFACE(ZEVStreamInterface)

typedef int32_t ZEVStreamWriteProc2(ZEVContainer* stream, const void* buffer, uint32_t length);
typedef int32_t ZEVStreamSeekProc2(ZEVContainer* stream, int32_t position);
#define ZEVStreamInterface_EARLIER_PROCS(PROC) \
  PROC(Write, ZEVStreamWriteProc2)             \
  PROC(Seek, ZEVStreamSeekProc2)

/* The procs of clients' own streams. They get `user` as the client gave it. A null error means
 * success, a count beyond `length` failure. */
typedef ZEVError* ZEVClientRead(void* user, uint32_t* count, void* buffer, uint32_t length);
typedef ZEVError* ZEVClientWrite(void* user, const void* buffer, uint32_t length);
typedef ZEVError* ZEVClientCopy(void* user, void** copy); /* `copy`: the new stream's `user` */
typedef ZEVError* ZEVClientRewind(void* user);
typedef ZEVError* ZEVClientMark(void* user, int32_t* position);
typedef ZEVError* ZEVClientSeek(void* user, int32_t offset, int32_t origin);

/* "ZEVStreamFactoryInterface". `close` is called once, with the stream's last reference, or when
 * the stream can't be made. */
typedef ZEVError* ZEVNewPositionableMemoryStreamProc(ZEVContainer** stream);
typedef ZEVError* ZEVNewPositionableBufferStreamProc(ZEVContainer** stream, ZEVSharedBuff* buffer);
/* `mode` as for fopen. A file that can't be opened gives a stream that reads nothing and refuses
 * writes. On a full disk, writes fail until there is room. Up to 4,096 bytes that were accepted before
 * may still be in a buffer then; they are lost if the stream is released before there is room. A Seek
 * to the end writes them, or fails. */
typedef ZEVError* ZEVNewPositionableFileStreamProc(ZEVContainer** stream, const char* name,
                                                   const char* mode);
typedef ZEVError* ZEVNewClientSimpleStreamProc(ZEVContainer** stream, void* user,
                                               ZEVClientRead* read, ZEVClientWrite* write,
                                               ZEVDeleteProc* close);
typedef ZEVError* ZEVNewClientRewindableStreamProc(ZEVContainer** stream, void* user,
                                                   ZEVClientRead* read, ZEVClientWrite* write,
                                                   ZEVClientCopy* copyRewindable,
                                                   ZEVClientRewind* rewind, ZEVDeleteProc* close);
typedef ZEVError* ZEVNewClientPositionableStreamProc(
    ZEVContainer** stream, void* user, ZEVClientRead* read, ZEVClientWrite* write,
    ZEVClientCopy* copyRewindable, ZEVClientRewind* rewind, ZEVClientCopy* copyPositionable,
    ZEVClientMark* mark, ZEVClientSeek* seek, ZEVDeleteProc* close);
#define ZEVStreamFactoryInterface_PROCS(PROC)                           \
  PROC(NewPositionableMemoryStream, ZEVNewPositionableMemoryStreamProc) \
  PROC(NewPositionableBufferStream, ZEVNewPositionableBufferStreamProc) \
  PROC(NewPositionableFileStream, ZEVNewPositionableFileStreamProc)     \
  PROC(NewClientSimpleStream, ZEVNewClientSimpleStreamProc)             \
  PROC(NewClientRewindableStream, ZEVNewClientRewindableStreamProc)     \
  PROC(NewClientPositionableStream, ZEVNewClientPositionableStreamProc)
ZEV_INTERFACE(ZEVStreamFactoryInterface)

/* "ZEVNewStreamInterface": the older factory. External streams answer with counts and, in the
 * earlier form, with non-zero for success. */
typedef uint32_t ZEVExternalRead(void* user, void* buffer, uint32_t length);
typedef int32_t ZEVExternalWrite(void* user, const void* buffer, uint32_t length);
typedef int32_t ZEVExternalSeek(void* user, int32_t position);
typedef int32_t ZEVExternalTell(void* user);
typedef ZEVError* ZEVExternalSeek2(void* user, int32_t position);

typedef ZEVError* ZEVNewMemoryStreamProc3(ZEVContainer** stream);
typedef ZEVError* ZEVNewBufferStreamProc4(ZEVContainer** stream, ZEVSharedBuff* buffer);
typedef ZEVError* ZEVNewFileStreamProc3(ZEVContainer** stream, const char* name,
                                        const char* mode); /* always null; look at `stream` */
typedef ZEVError* ZEVNewExternalStreamProc4(ZEVContainer** stream, void* user,
                                            ZEVExternalRead* read, ZEVClientWrite* write,
                                            ZEVExternalSeek2* seek, ZEVExternalTell* tell,
                                            ZEVDeleteProc* close);
#define ZEVNewStreamInterface_PROCS(PROC)        \
  PROC(NewMemoryStream, ZEVNewMemoryStreamProc3) \
  PROC(NewBufferStream, ZEVNewBufferStreamProc4) \
  PROC(NewFileStream, ZEVNewFileStreamProc3)     \
  PROC(NewExternalStream, ZEVNewExternalStreamProc4)
ZEV_INTERFACE(ZEVNewStreamInterface)

typedef ZEVContainer* ZEVNewMemoryStreamProc2(void);
typedef ZEVContainer* ZEVNewBufferStreamProc3(ZEVSharedBuff* buffer);
typedef ZEVContainer* ZEVNewFileStreamProc2(const char* name, const char* mode);
typedef ZEVContainer* ZEVNewExternalStreamProc3(void* user, ZEVExternalRead* read,
                                                ZEVExternalWrite* write, ZEVExternalSeek* seek,
                                                ZEVExternalTell* tell, ZEVDeleteProc* close);
#define ZEVNewStreamInterface_EARLIER_PROCS(PROC) \
  PROC(NewMemoryStream, ZEVNewMemoryStreamProc2)  \
  PROC(NewBufferStream, ZEVNewBufferStreamProc3)  \
  PROC(NewFileStream, ZEVNewFileStreamProc2)      \
  PROC(NewExternalStream, ZEVNewExternalStreamProc3)

/* ==== "ZEVFilterInterface" ====
 * What is written to a filter passes through it to its target: the next filter, or the data sink
 * that ends the chain. A filter keeps its target alive. A client's filter passes its output on
 * itself: PeekTarget tells to whom. `release` ends the client's `user`, also when the object can't
 * be made.
 */
typedef const char* ZEVFilterClientName(void* user); /* the filter's name in PostScript */
/* Three numbers that the client and its filter agree on; the binder passes them through. */
typedef void ZEVFilterClientImage(void* user, int32_t first, int32_t second, int32_t third);
typedef void ZEVFilterClientCompression(void* user, float quality);

typedef ZEVError* ZEVFilterNewNullDataSinkV2Proc(ZEVFilter** sink); /* discards what it gets */
typedef ZEVError* ZEVFilterNewClientDataSinkV2Proc(ZEVFilter** sink, void* user,
                                                   ZEVClientWrite* write, ZEVDeleteProc* release);
typedef ZEVError* ZEVFilterNewIdentityFilterV2Proc(ZEVFilter** filter, ZEVFilter* target);
typedef ZEVError* ZEVFilterNewClientFilterV2Proc(ZEVFilter** filter, ZEVFilter* target, void* user,
                                                 ZEVClientWrite* write, ZEVDeleteProc* close,
                                                 ZEVFilterClientName* name, ZEVDeleteProc* release);
typedef ZEVError* ZEVFilterNewFilterJPEGV2Proc(ZEVFilter** filter, ZEVFilter* target, void* user,
                                               ZEVClientWrite* write, ZEVDeleteProc* close,
                                               ZEVFilterClientName* name, ZEVDeleteProc* release,
                                               ZEVFilterClientImage* imageParameters,
                                               ZEVFilterClientCompression* compressionParameters);
typedef ZEVError* ZEVFilterAddRefV2Proc(ZEVFilter* object); /* an error for null */
typedef void ZEVFilterReleaseProc(ZEVFilter* object);
typedef ZEVError* ZEVFilterWriteV2Proc(ZEVFilter* object, const void* buffer, uint32_t length);
typedef int32_t ZEVFilterIsFilterProc(ZEVFilter* object); /* 0 for a sink and for null */
typedef void ZEVFilterCloseProc(ZEVFilter* filter);       /* closes every filter down the chain */
typedef const char* ZEVFilterGetPostScriptFilterProc(ZEVFilter* filter);
/* Closes the chain's filters and lets the last one write to `sink`. */
typedef ZEVError* ZEVFilterSetDataSinkV2Proc(ZEVFilter* filter, ZEVFilter* sink);
typedef ZEVFilter* ZEVFilterPeekTargetProc(ZEVFilter* filter); /* the filter's own reference */
/* For JPEG filters; others ignore them. */
typedef void ZEVFilterJPEGSetImageParametersProc(ZEVFilter* filter, int32_t first, int32_t second,
                                                 int32_t third);
typedef void ZEVFilterJPEGSetCompressionParametersProc(ZEVFilter* filter, float quality);
/* Remembers the sink of a chain; ResetChainState puts it back and ends `state`. */
typedef ZEVError* ZEVFilterGetChainStateV2Proc(ZEVFilterChainState** state, ZEVFilter* filter);
typedef void ZEVFilterResetChainStateProc(ZEVFilterChainState* state);

#define ZEVFilterInterface_PROCS(PROC)                                      \
  PROC(NewNullDataSink, ZEVFilterNewNullDataSinkV2Proc)                     \
  PROC(NewClientDataSink, ZEVFilterNewClientDataSinkV2Proc)                 \
  PROC(NewIdentityFilter, ZEVFilterNewIdentityFilterV2Proc)                 \
  PROC(NewClientFilter, ZEVFilterNewClientFilterV2Proc)                     \
  PROC(NewFilterJPEG, ZEVFilterNewFilterJPEGV2Proc)                         \
  PROC(AddRef, ZEVFilterAddRefV2Proc)                                       \
  PROC(Release, ZEVFilterReleaseProc)                                       \
  PROC(Write, ZEVFilterWriteV2Proc)                                         \
  PROC(IsFilter, ZEVFilterIsFilterProc)                                     \
  PROC(Close, ZEVFilterCloseProc)                                           \
  PROC(GetPostScriptFilter, ZEVFilterGetPostScriptFilterProc)               \
  PROC(SetDataSink, ZEVFilterSetDataSinkV2Proc)                             \
  PROC(PeekTarget, ZEVFilterPeekTargetProc)                                 \
  PROC(SetImageParameters, ZEVFilterJPEGSetImageParametersProc)             \
  PROC(SetCompressionParameters, ZEVFilterJPEGSetCompressionParametersProc) \
  PROC(GetChainState, ZEVFilterGetChainStateV2Proc)                         \
  PROC(ResetChainState, ZEVFilterResetChainStateProc)
ZEV_INTERFACE(ZEVFilterInterface)

/* The earlier forms tell success by non-zero, the client's write included. */
typedef int32_t ZEVFilterClientWrite(void* user, const void* buffer, uint32_t length);

typedef int32_t ZEVFilterWriteProc(ZEVFilter* object, const void* buffer, uint32_t length);
typedef int32_t ZEVFilterSetDataSinkProc(ZEVFilter* filter, ZEVFilter* sink);
typedef ZEVFilter* ZEVFilterNewNullDataSinkProc(void);
typedef ZEVFilter* ZEVFilterNewClientDataSinkProc(void* user, ZEVFilterClientWrite* write,
                                                  ZEVDeleteProc* release);
typedef ZEVFilter* ZEVFilterNewIdentityFilterProc(ZEVFilter* target);
typedef ZEVFilter* ZEVFilterNewClientFilterProc(ZEVFilter* target, void* user,
                                                ZEVFilterClientWrite* write, ZEVDeleteProc* close,
                                                ZEVFilterClientName* name, ZEVDeleteProc* release);
typedef ZEVFilter* ZEVFilterNewFilterJPEGProc(ZEVFilter* target, void* user,
                                              ZEVFilterClientWrite* write, ZEVDeleteProc* close,
                                              ZEVFilterClientName* name, ZEVDeleteProc* release,
                                              ZEVFilterClientImage* imageParameters,
                                              ZEVFilterClientCompression* compressionParameters);
typedef ZEVFilterChainState* ZEVFilterGetChainStateProc(ZEVFilter* filter);
typedef ZEVFilter* ZEVFilterAddRefProc(ZEVFilter* object); /* the same object */

#define ZEVFilterInterface_EARLIER_PROCS(PROC)            \
  PROC(Write, ZEVFilterWriteProc)                         \
  PROC(SetDataSink, ZEVFilterSetDataSinkProc)             \
  PROC(NewNullDataSink, ZEVFilterNewNullDataSinkProc)     \
  PROC(NewClientDataSink, ZEVFilterNewClientDataSinkProc) \
  PROC(NewIdentityFilter, ZEVFilterNewIdentityFilterProc) \
  PROC(NewClientFilter, ZEVFilterNewClientFilterProc)     \
  PROC(NewFilterJPEG, ZEVFilterNewFilterJPEGProc)         \
  PROC(GetChainState, ZEVFilterGetChainStateProc)         \
  PROC(AddRef, ZEVFilterAddRefProc)

/* ==== Exports ====
 * Initialisations nest, each ended by one ZEVTerminate; only the first one's arguments count. One
 * thread initialises and terminates, while no other uses the binder. After the last ZEVTerminate
 * late releases of whatever it made are harmless, also when it has been initialised again.
 */

/* The source of the large chunks for the binder's own memory pool. Two threads never call these procs
 * at the same time. The memory procs of a host with one thread may use the binder themselves, for
 * instance to purge the cache when memory is short. */
typedef void* ZEVBlockAllocate(size_t size);
typedef void ZEVBlockFree(void* block);

/* Called with the new total after every cache attachment, under the lock of the cache. The binder's
 * own purges as described above. */
typedef void ZEVCacheGrowth(size_t total);

enum { ZEVMultiThreaded = 1 }; /* a flag of ZEVInitialize4 */

#if defined(__GNUC__)
#define ZEV_EXPORT __attribute__((visibility("default")))
#else
#define ZEV_EXPORT
#endif

ZEV_EXPORT int32_t ZEVGetVersion(void); /* 65800 */

/*
 * The lookup, or null on failure. Every argument may be null.
 *
 * Memory comes from the four memory procs when all are given, which are then registered as the
 * memory interface; else from a pool over the two block procs; else from a pool over malloc. With
 * memory of the host's, the binder counts as multi-threaded only when `flags` says so, and can't be
 * initialised again before it is terminated.
 */
ZEV_EXPORT ZEVGetProcAddress* ZEVInitialize4(ZEVBlockAllocate* blockAllocate,
                                             ZEVBlockFree* blockFree, ZEVMemAllocProc* allocate,
                                             ZEVMemReallocProc* reallocate, ZEVMemFreeProc* free,
                                             ZEVMemGetBlockSizeProc* blockSize,
                                             ZEVReportError* reportError,
                                             ZEVCacheGrowth* cacheGrowth, uint32_t flags,
                                             int32_t unregisterCount);
ZEV_EXPORT ZEVGetProcAddress* ZEVInitialize3(ZEVBlockAllocate* blockAllocate,
                                             ZEVBlockFree* blockFree, ZEVMemAllocProc* allocate,
                                             ZEVMemReallocProc* reallocate, ZEVMemFreeProc* free,
                                             ZEVMemGetBlockSizeProc* blockSize,
                                             ZEVReportError* reportError, int32_t unregisterCount);
ZEV_EXPORT ZEVGetProcAddress* ZEVInitialize2(ZEVBlockAllocate* blockAllocate,
                                             ZEVBlockFree* blockFree, ZEVMemAllocProc* allocate,
                                             ZEVMemReallocProc* reallocate, ZEVMemFreeProc* free,
                                             ZEVMemGetBlockSizeProc* blockSize,
                                             ZEVReportError* reportError);
ZEV_EXPORT ZEVGetProcAddress* ZEVInitialize(ZEVBlockAllocate* blockAllocate,
                                            ZEVBlockFree* blockFree, ZEVReportError* reportError);

ZEV_EXPORT ZEVGetProcAddress* ZEVGetGetProcAddress(void); /* null unless initialised */
ZEV_EXPORT int32_t ZEVTerminate(void);                    /* the unregister count */

/* For hosts that ask for a lock facility; there is none. */
ZEV_EXPORT int32_t ZEVLockSmithLockImpl(void); /* 0 */
ZEV_EXPORT void ZEVLockSmithUnlockImpl(void);
ZEV_EXPORT void ZEVLockSmithDeleteImpl(void);
ZEV_EXPORT void ZEVLockSmithAssertNoLocksImpl(void);

#ifdef __cplusplus
}
#endif

#endif
