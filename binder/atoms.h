// Interned strings (atoms): one reference-counted copy of every text in use, so that names compare
// by address.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>
#include <utility>

#include "zev.h"

struct ZEVStringAtom {
  std::atomic<int32_t> references;
  uint32_t session;         // see atoms.cpp
  ZEVStringAtom* links[2];  // in the table
  size_t hash;
  size_t length;
  char text[];  // ends with a zero
};

namespace binder {

// A text and its hash, for look-ups that should not make atoms. Null counts as the empty text.
struct Name {
  std::string_view text;
  size_t hash;

  Name(const char* text) : Name(std::string_view(text ? text : "")) {}
  explicit Name(std::string_view text) : text(text), hash(std::hash<std::string_view>()(text)) {}
  Name(const ZEVStringAtom* atom);
};

// One reference to an atom, or none.
class Atom {
 public:
  Atom() = default;
  explicit Atom(const Name& name);         // makes the atom when there is none
  static Atom Share(ZEVStringAtom* atom);  // adds a reference
  Atom(const Atom& other) { *this = Share(other.atom_); }
  Atom(Atom&& other) noexcept : atom_(std::exchange(other.atom_, nullptr)) {}
  Atom& operator=(Atom other) noexcept {
    std::swap(atom_, other.atom_);
    return *this;
  }
  ~Atom();

  ZEVStringAtom* get() const { return atom_; }
  const char* Text() const { return atom_ ? atom_->text : ""; }
  bool operator==(const Atom&) const = default;

 private:
  ZEVStringAtom* atom_ = nullptr;
};

void StartAtoms();
void StopAtoms();  // reports "string memory leak" when atoms are left
bool RegisterStringInterface();

}  // namespace binder
