// String atoms: every name that the engine keeps exists once, so names are compared by address.
// Atoms live until the engine ends. font_keys.h has constants for the names that the code itself
// uses.
#pragma once

#include <compare>
#include <functional>
#include <string_view>

namespace kerjet {

// Has the layout of the `const char*` that hosts see. The default is no atom, which is not the atom
// of the empty string.
class Atom {
 public:
  constexpr Atom() = default;
  // `text` must be null or what c_str() of an atom gave.
  static constexpr Atom FromPooled(const char* text) {
    Atom atom;
    atom.text_ = text;
    return atom;
  }

  constexpr const char* c_str() const { return text_; }  // null for no atom
  constexpr std::string_view view() const { return text_ ? text_ : ""; }
  constexpr explicit operator bool() const { return text_; }
  constexpr bool empty() const { return !text_ || !*text_; }

  // Orders atoms by address, not alphabetically.
  bool operator==(const Atom&) const = default;
  std::strong_ordering operator<=>(const Atom& other) const {
    return std::compare_three_way()(text_, other.text_);
  }

 private:
  const char* text_ = nullptr;
};

// The atom of a text, which ends at a NUL if it holds one. Throws std::bad_alloc.
Atom InternString(std::string_view text);
// No atom when the text was never made one; the pool doesn't grow.
Atom FindAtom(std::string_view text);

// The same for C strings: null gives no atom.
inline Atom InternString(const char* text) {
  return text ? InternString(std::string_view(text)) : Atom();
}
inline Atom FindAtom(const char* text) { return text ? FindAtom(std::string_view(text)) : Atom(); }

void MakeStringAtomPool();
void FreeStringAtomPool();

}  // namespace kerjet

template <>
struct std::hash<kerjet::Atom> {
  size_t operator()(kerjet::Atom atom) const noexcept {
    return std::hash<const void*>()(atom.c_str());
  }
};
