/*
 * Holds the bytes of a font, whether mapped from a file, copied from a file or stream, or given as
 * a vector. Whatever the source, readers see one constant span. The loading functions return null
 * for oversized or incompletely read data.
 */
#include "font_data.h"

#include "file_mapping.h"
#include "font_limits.h"

namespace kerjet {

FontData::~FontData() { KJFree(block_); }

// Must run at most once per object, because it overwrites the pointer that the destructor frees.
std::span<uint8_t> FontData::Reserve(size_t size) {
  block_ = Allocate(size);
  const std::span bytes(static_cast<uint8_t*>(block_), size);
  bytes_ = bytes;
  return bytes;
}

Ref<FontData> FontData::Load(const char* path, size_t largestCopy) {
  KJFile file;
  if (!file.Open(path) || file.StatusAtOpen().length > kMaxFontBytes) return nullptr;
  const size_t size = file.StatusAtOpen().length;
  auto data = Ref<FontData>::Adopt(new FontData);
  if (size > largestCopy) {
    data->mapping_.emplace(file.Descriptor(), 0, size);
    const std::span mapped = data->mapping_->Bytes();
    data->bytes_ = {reinterpret_cast<const uint8_t*>(mapped.data()), mapped.size()};
    // If the mapping failed, the file is copied like a small one.
    if (!mapped.empty()) return data;
  }
  return file.Read(data->Reserve(size)) == size ? data : nullptr;
}

// Files up to 2 MiB are copied and larger ones mapped; Glance draws that line at 512 KiB.
Ref<FontData> FontData::FromFile(const char* path) { return Load(path, 2 << 20); }
Ref<FontData> FontData::Glance(const char* path) { return Load(path, 512 << 10); }

Ref<FontData> FontData::FromStream(KJStream& stream) {
  size_t size = 0;
  stream.proc(&stream, KJStreamSize, nullptr, &size);
  if (size > kMaxFontBytes) return nullptr;
  size_t start = 0;
  stream.proc(&stream, KJStreamSeek, nullptr, &start);
  auto data = Ref<FontData>::Adopt(new FontData);
  for (std::span<uint8_t> rest = data->Reserve(size); !rest.empty();) {
    size_t count = rest.size();
    stream.proc(&stream, KJStreamRead, rest.data(), &count);
    // A count of 0 would repeat forever, and one above the rest would run past the buffer.
    if (count == 0 || count > rest.size()) return nullptr;
    rest = rest.subspan(count);
  }
  return data;
}

Ref<FontData> FontData::FromBytes(Vector<uint8_t> bytes) {
  auto data = Ref<FontData>::Adopt(new FontData);
  data->given_ = std::move(bytes);
  // The span must be taken after the move, from the vector that the object owns.
  data->bytes_ = data->given_;
  return data;
}

}  // namespace kerjet
