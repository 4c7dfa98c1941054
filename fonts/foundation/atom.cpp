// The texts are packed into blocks that never move; a hash table with linear probing finds them.
#include "atom.h"

#include <algorithm>

#include "engine_memory.h"
#include "font_keys.h"

namespace kerjet {
namespace {

// The number of slots stays a power of two, which the index mask relies on, and no more than half
// of them are taken, so a probe always meets an empty slot and ends.
class StringPool {
 public:
  StringPool() {
    // The constants are entered by their own pointers instead of being copied, so interning an
    // equal text gives the very address that the constant holds.
    for (Atom known : kKnownAtoms) Enter(known.c_str(), HashOf(known.view()));
  }

  Atom Find(std::string_view text) const {
    // For an unknown text the probe ends at an empty slot, whose null text makes no atom.
    return Atom::FromPooled(slots_[Probe(text, HashOf(text))].text);
  }

  Atom Intern(std::string_view text) {
    const size_t hash = HashOf(text);
    const char* found = slots_[Probe(text, hash)].text;
    return Atom::FromPooled(found ? found : Enter(Store(text), hash));
  }

 private:
  static constexpr size_t kBlockSize = 4096;
  static constexpr size_t kFirstSlots = 1024;

  struct Slot {
    const char* text = nullptr;
    size_t hash = 0;
  };

  static size_t HashOf(std::string_view text) { return std::hash<std::string_view>()(text); }

  // The slot that holds the text, or the empty one where it belongs.
  size_t Probe(std::string_view text, size_t hash) const {
    for (size_t i = hash;; ++i) {
      // The mask wraps the index round: with 1024 slots, a probe that starts at 1023 goes on at 0.
      const Slot& slot = slots_[i &= slots_.size() - 1];
      if (!slot.text || (slot.hash == hash && slot.text == text)) return i;
    }
  }

  static void Place(Vector<Slot>& slots, Slot slot) {
    size_t i = slot.hash;
    while (slots[i &= slots.size() - 1].text) ++i;
    slots[i] = slot;
  }

  const char* Enter(const char* text, size_t hash) {
    // With 1024 slots, the entry that finds 512 texts doubles the table to 2048 first. The larger
    // table is filled before it replaces the old one, so a failed allocation changes nothing.
    if (count_ >= slots_.size() / 2) {
      Vector<Slot> larger(slots_.size() * 2);
      for (const Slot& slot : slots_) {
        if (slot.text) Place(larger, slot);
      }
      slots_ = std::move(larger);
    }
    Place(slots_, {text, hash});
    ++count_;
    return text;
  }

  const char* Store(std::string_view text) {
    const size_t size = text.size() + 1;
    // What is left of the previous block stays unused. A text of 5000 bytes gets a block of
    // exactly 5001, which leaves no room in it.
    if (size > bytesLeft_) {
      const size_t blockSize = std::max(size, kBlockSize);
      writePointer_ = blocks_.emplace_back(blockSize).data();
      bytesLeft_ = blockSize;
    }
    text.copy(writePointer_, text.size());
    bytesLeft_ -= size;
    return std::exchange(writePointer_, writePointer_ + size);
  }

  Vector<Slot> slots_{kFirstSlots};
  size_t count_ = 0;
  Vector<Vector<char>> blocks_;  // zero-filled, which terminates the texts
  char* writePointer_ = nullptr;
  size_t bytesLeft_ = 0;
};

constinit EngineLocal<StringPool> pool;

// The slots compare as C strings, so a text with a NUL inside would never match its own entry.
// "ab\0c" becomes "ab".
std::string_view UpToNul(std::string_view text) { return text.substr(0, text.find('\0')); }

}  // namespace

Atom InternString(std::string_view text) { return pool->Intern(UpToNul(text)); }
Atom FindAtom(std::string_view text) { return pool->Find(UpToNul(text)); }

void MakeStringAtomPool() { *pool; }
void FreeStringAtomPool() { pool.Reset(); }

}  // namespace kerjet
