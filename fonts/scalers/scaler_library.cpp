/*
 * Puts a header before each block that FreeType asks for and links the blocks in a list, so that
 * they can be freed without FreeType's help. Get makes the library on first use. When an
 * allocation is refused, End frees the list, forgets the library and raises the era before the
 * exception leaves. Whoever keeps a face compares eras to learn whether it still exists.
 */
#include "scaler_library.h"

#include FT_MODULE_H

#include <algorithm>
#include <cstring>
#include <new>

#include "engine_memory.h"
#include "linked_list.h"

namespace kerjet {
namespace {

// No font needs a block this large; a damaged count asks for one.
constexpr long kLargestBlock = 1 << 27;

constinit uint64_t era = 1;

class Library {
 public:
  ~Library() { End(); }

  FT_Library Get() {
    if (library_) return library_;
    if (FT_New_Library(&memory_, &library_) != FT_Err_Ok) throw std::bad_alloc();
    // `library_` is already set here, so if a module's allocation throws, End has reset it.
    FT_Add_Default_Modules(library_);
    return library_;
  }

 private:
  // The alignment makes the header's size a multiple of it, so the bytes behind the header are
  // aligned for any type.
  struct alignas(std::max_align_t) Block {
    ListLinks<Block> links;
  };

  static Library& Of(FT_Memory memory) { return *static_cast<Library*>(memory->user); }

  static void* AllocateBlock(FT_Memory memory, long size) {
    void* place = size <= kLargestBlock ? KJMalloc(sizeof(Block) + size) : nullptr;
    if (!place) {
      Of(memory).End();
      throw std::bad_alloc();
    }
    Block* block = new (place) Block;
    Of(memory).blocks_.PushFront(block);
    return block + 1;
  }

  static void FreeBlock(FT_Memory memory, void* bytes) {
    Block* block = static_cast<Block*>(bytes) - 1;
    Of(memory).blocks_.Remove(block);
    KJFree(block);
  }

  // Always moves, because the list links blocks by address. If the new block is refused, the old
  // one is already freed and the copy is never reached.
  static void* ResizeBlock(FT_Memory memory, long oldSize, long newSize, void* bytes) {
    void* moved = AllocateBlock(memory, newSize);
    std::memcpy(moved, bytes, std::min(oldSize, newSize));
    FreeBlock(memory, bytes);
    return moved;
  }

  // Faces read from memory, so blocks are all that the library holds.
  void End() {
    for (Block& block : blocks_) FreeBlock(&memory_, &block + 1);
    library_ = nullptr;
    ++era;
  }

  FT_MemoryRec_ memory_ = {this, AllocateBlock, FreeBlock, ResizeBlock};
  FT_Library library_ = nullptr;
  LinkedList<Block, &Block::links> blocks_;
};

constinit EngineLocal<Library> library;

}  // namespace

FT_Library ScalerLibrary() { return library->Get(); }

uint64_t ScalerEra() { return era; }

}  // namespace kerjet
