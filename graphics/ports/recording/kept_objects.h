// The objects that the records of a display list refer to, alive as long as the list.
//
// The stream is the client's and may come back changed, so it holds no pointers: a record names an
// object by an id, which is checked against the table for objects of that kind.
#pragma once

#include <memory>

#include "olm_text.h"
#include "paint_server.h"

namespace olm {

template <typename Entry>
class KeptTable {
 public:
  // The id of the entry, from 1.
  uint32_t Keep(Entry entry) {
    if (entries_.empty() || !(entries_.back() == entry)) entries_.push_back(std::move(entry));
    return static_cast<uint32_t>(entries_.size());
  }
  // Valid until the next Keep. OLMInternalException for an id that was never given.
  const Entry& At(uint32_t id) const {
    if (id - 1 >= entries_.size())
      throw OLMInternalException("a record of the display list is damaged");
    return entries_[id - 1];
  }

 private:
  Vector<Entry> entries_;
};

// A table of references, with the id 0 for null.
template <typename T>
class KeptRefs : public KeptTable<Ref<T>> {
 public:
  uint32_t Keep(Ref<T> object) { return object ? KeptTable<Ref<T>>::Keep(std::move(object)) : 0; }
  ZEVContainer* HandleOf(uint32_t id) const { return id ? this->At(id)->GetContainer() : nullptr; }
};

// The pointers of a text run.
struct KeptFont {
  struct FreeCopy {
    const OLMFontServer* server;
    void operator()(OLMTextRun* run) const { server->FreeTextRunCopy(server, nullptr, run); }
    bool operator==(const FreeCopy&) const = default;
  };

  void* font;
  void* encoding;
  const OLMFontServer* server;
  std::unique_ptr<OLMTextRun, FreeCopy> copy;  // owns the encoding, if the server made one

  bool operator==(const KeptFont&) const = default;
};

struct KeptObjects {
  KeptRefs<PaintServer> paints;
  KeptRefs<ColorSpace> spaces;
  KeptRefs<Function> functions;
  KeptRefs<OLMObject> halftones;
  KeptTable<KeptFont> fonts;
};

}  // namespace olm
