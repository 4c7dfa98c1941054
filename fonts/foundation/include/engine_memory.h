// The memory of the font engine: every block of it comes from the host, through these functions.
//
// Inside the engine a refused allocation is std::bad_alloc; the exports turn it into a status.
// Until InitEngineMemory (in the tests of single rooms) malloc plays the host.
#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "block_allocator.h"
#include "kerjet.h"

namespace kerjet {

void InitEngineMemory(const KJMemProcs& procs);
// Deletes every EngineLocal and every cache block, then gives the host all blocks that are left.
void TerminateEngineMemory();

// The main heap. Blocks are aligned for any type; null is the answer without memory.
void* KJMalloc(size_t size) noexcept;
void* KJRealloc(void* block, size_t size) noexcept;  // always moves; on failure `block` stays
void KJFree(void* block) noexcept;

void* Allocate(size_t size);  // KJMalloc that throws std::bad_alloc

// The host's procedures themselves, for the heap and the pools.
void* HostAllocate(size_t size) noexcept;
void HostFree(void* block) noexcept;
// Whether the host's `allocate` is running. An export that the host calls from there interrupts an
// operation of the engine.
bool IsHostAllocating();

// Base of classes whose objects live in the main heap: `new` and std::make_unique work as usual.
class Allocated {
 public:
  static void* operator new(size_t size) { return Allocate(size); }
  static void* operator new(size_t, void* place) { return place; }
  static void operator delete(void* block) noexcept { KJFree(block); }
};

// Base of the objects that a host holds and deletes through one export of the engine
// (KJDeleteFontInstance and its other names). It must be their first base.
class EngineObject : public Allocated {
 public:
  virtual ~EngineObject() = default;
};

template <typename T>
using Allocator = zev::BlockAllocator<T, Allocate, KJFree>;

template <typename T>
using Vector = std::vector<T, Allocator<T>>;
using String = std::basic_string<char, std::char_traits<char>, Allocator<char>>;

// std::hash that also knows String.
template <typename Key>
struct Hash : std::hash<Key> {};
template <>
struct Hash<String> : std::hash<std::string_view> {};

template <typename Key, typename Value, typename Hasher = Hash<Key>>
using HashMap =
    std::unordered_map<Key, Value, Hasher, std::equal_to<>, Allocator<std::pair<const Key, Value>>>;
template <typename Key, typename Hasher = Hash<Key>>
using HashSet = std::unordered_set<Key, Hasher, std::equal_to<>, Allocator<Key>>;
template <typename Key, typename Value, typename Less = std::less<>>
using Map = std::map<Key, Value, Less, Allocator<std::pair<const Key, Value>>>;

// The untyped part of an EngineLocal. TerminateEngineMemory deletes the objects through it.
class EngineLocalBase {
 public:
  // Deletes the object now; the next use makes a new one.
  void Reset() noexcept;
  static void ResetAll() noexcept;  // the youngest first

 protected:
  constexpr EngineLocalBase() = default;
  void Adopt(void* object, void (*destroy)(void*)) noexcept;

  void* object_ = nullptr;

 private:
  void (*destroy_)(void*) = nullptr;
  EngineLocalBase* older_ = nullptr;
};

// Engine-wide state that holds engine memory: made on first use, deleted when the engine ends at
// the latest. A plain static container won't do, since its destructor would run after the host has
// taken its memory away.
//
//     constinit EngineLocal<HashMap<Atom, CMapObj*>> cmapsByName;
template <typename T>
class EngineLocal : public EngineLocalBase {
 public:
  constexpr EngineLocal() = default;

  T* IfMade() const { return object_ ? &static_cast<Box*>(object_)->value : nullptr; }
  T& operator*() {
    if (!object_) Adopt(new Box, [](void* box) { delete static_cast<Box*>(box); });
    return static_cast<Box*>(object_)->value;
  }
  T* operator->() { return &**this; }

 private:
  struct Box : Allocated {
    T value{};
  };
};

}  // namespace kerjet
