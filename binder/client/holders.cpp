/*
 * Implements the holders' reference counting on the binder's procs. A holder takes over or adds
 * one reference when it is filled and gives it back on destruction; text, address and size are
 * read once and kept beside the pointer. Failures become exceptions, except that NewBuffer returns
 * null in the font engine's form. Releases go through BinderProcs, whose cached procs still work
 * after ZEVClientTerminate.
 */
#include "binder_procs.h"
#include "zev_holders.h"

namespace ZEV_HIDDEN zev {

ZEVStringAtomRef::ZEVStringAtomRef(const char* text)
    : atom_(BinderProcs<_t_ZEVStringInterface>().NewStringAtom(text)) {
  // The destructor doesn't run after a throw here, and there is no reference to give back.
  if (!atom_) ThrowZEVOutOfMemory();
  text_ = BinderProcs<_t_ZEVStringInterface>().GetCString(atom_);
}

ZEVStringAtomRef ZEVStringAtomRef::Share(ZEVStringAtom* atom) {
  ZEVStringAtomRef shared;
  if (atom) {
    BinderProcs<_t_ZEVStringInterface>().AddRef(atom);
    shared.atom_ = atom;
    shared.text_ = BinderProcs<_t_ZEVStringInterface>().GetCString(atom);
  }
  return shared;
}

ZEVStringAtomRef::~ZEVStringAtomRef() {
  if (atom_) BinderProcs<_t_ZEVStringInterface>().DeleteStringAtom(atom_);
}

ZEVContainerRef::ZEVContainerRef(ZEVContainer* container) : container_(container) {
  if (!BinderProcs<_t_ZEVContainerInterface>().AddRef(container)) {
    container_ = nullptr;
    throw HVNException("invalid container");
  }
}

ZEVContainerRef::ZEVContainerRef(const ZEVContainerRef& other) : container_(other.container_) {
  if (container_) BinderProcs<_t_ZEVContainerInterface>().AddRef(container_);
}

void ZEVContainerRef::Reset() {
  // The pointer is cleared first, so a delete proc that comes back to this holder finds it empty.
  if (ZEVContainer* container = std::exchange(container_, nullptr))
    BinderProcs<_t_ZEVContainerInterface>().Release(container);
}

ZEVContainer* ZEVContainerRef::Yield() {
  // The count may fall to 0 with the object still alive; the next holder adds a reference again.
  if (container_) BinderProcs<_t_ZEVContainerInterface>().DecrementWithoutDelete(container_);
  return std::exchange(container_, nullptr);
}

CZEVPositionableStream CZEVPositionableStream::NewMemoryStream() {
  ZEVContainer* stream = nullptr;
  Check(BinderProcs<_t_ZEVStreamFactoryInterface>().NewPositionableMemoryStream(&stream));
  return CZEVPositionableStream(stream);
}

ZEVContainer* NewZEVFullContainer(void* object, const ZEVStringAtomRef& interfaceName,
                                  const ZEVStringAtomRef& implementation, ZEVDeleteProc* release) {
  ZEVContainer* container = nullptr;
  Check(BinderProcs<_t_ZEVContainerInterface>().NewFullContainer(
      &container, object, implementation.get(), release, interfaceName.get()));
  return container;
}

ZEVSharedBuff* CZEVSharedBuff::NewBuffer(size_t size, void* data, ZEVDeleteProc* release) {
  // GetInterfaceProcs returns null where BinderProcs would throw, so a missing interface also
  // reaches the line that releases `data`. The caller hands `data` over in either case and must
  // not free it after a failure.
  const auto* procs = GetInterfaceProcs<_t_ZEVSharedBuffInterface>();
  if (procs)
    if (ZEVSharedBuff* buffer = procs->NewBuffer(size, data, release)) return buffer;
  if (data && release) release(data);
  if (CurrentClientForm() == ClientForm::FontEngine) return nullptr;
  ThrowZEVOutOfMemory();
}

void* CZEVSharedBuff::GetBuffer(ZEVSharedBuff* buffer) {
  return buffer ? BinderProcs<_t_ZEVSharedBuffInterface>().GetBuffer(buffer) : nullptr;
}

size_t CZEVSharedBuff::GetSize(ZEVSharedBuff* buffer) {
  return buffer ? BinderProcs<_t_ZEVSharedBuffInterface>().GetSize(buffer) : 0;
}

TZEVSharedBuffer TZEVSharedBuffer::Adopt(ZEVSharedBuff* buffer) {
  TZEVSharedBuffer adopted;
  adopted.buffer_ = buffer;
  // Both getters accept null, so adopting null gives an empty holder.
  adopted.data_ = static_cast<std::byte*>(CZEVSharedBuff::GetBuffer(buffer));
  adopted.size_ = CZEVSharedBuff::GetSize(buffer);
  return adopted;
}

TZEVSharedBuffer TZEVSharedBuffer::Share(ZEVSharedBuff* buffer) {
  if (buffer) BinderProcs<_t_ZEVSharedBuffInterface>().AddRef(buffer);
  return Adopt(buffer);
}

TZEVSharedBuffer::~TZEVSharedBuffer() {
  if (buffer_) BinderProcs<_t_ZEVSharedBuffInterface>().Release(buffer_);
}

void* ZEVClientAllocate(size_t size) {
  void* block = BinderProcs<_t_ZEVMemoryInterface>().Alloc(size);
  if (!block) ThrowZEVOutOfMemory();
  return block;
}

void ZEVClientFree(void* block) {
  // Null needs no lookup of the procs, which could throw.
  if (block) BinderProcs<_t_ZEVMemoryInterface>().Free(block);
}

}  // namespace zev
