// All bytes of a font file or of a host's font stream. They don't move while a reference is held.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "engine_file.h"
#include "file_mapping.h"
#include "kerjet.h"
#include "ref_counted.h"

namespace kerjet {

class FontData : public RefCounted {
 public:
  // These give null when the bytes can't be read, and throw std::bad_alloc.
  //
  // Files of ordinary size are copied, so that overwriting one can't harm a font in use; large ones
  // are mapped.
  static Ref<FontData> FromFile(const char* path);
  // For a short look at a few places, as when names are read: only small files are copied.
  static Ref<FontData> Glance(const char* path);
  static Ref<FontData> FromStream(KJStream& stream);
  static Ref<FontData> FromBytes(Vector<uint8_t> bytes);

  std::span<const uint8_t> Bytes() const { return bytes_; }

 private:
  FontData() = default;
  ~FontData() override;
  static Ref<FontData> Load(const char* path, size_t largestCopy);
  std::span<uint8_t> Reserve(size_t size);

  std::span<const uint8_t> bytes_;
  void* block_ = nullptr;
  std::optional<platform::FileMapping> mapping_;
  Vector<uint8_t> given_;
};

}  // namespace kerjet
