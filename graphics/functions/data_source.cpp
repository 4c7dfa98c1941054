// Arrays and streams are read alike, through a window of unread bytes: the whole of an array, or
// the chunk that a stream gave last.

#include "data_source.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace olm {
namespace {

using SimpleStream = _t_ZEVSimpleStreamInterface;

constexpr size_t kChunkBytes = 4096;

bool SameBytes(const zev::TZEVSharedBuffer& a, const zev::TZEVSharedBuffer& b) {
  return std::equal(a.data(), a.data() + a.size(), b.data(), b.data() + b.size());
}

void SeekToStart(const zev::CZEVPositionableStream& stream) {
  zev::Check(stream.Call<&_t_ZEVPositionableStreamInterface::Seek>(0, ZEVSeekFromStart));
}

}  // namespace

// ---- Samples ----

SampleFunctionDataSource::SampleFunctionDataSource(zev::TZEVSharedBuffer samples,
                                                   uint32_t bitsPerSample)
    : ObjDataSource(DataSourceKind::BitArray), samples_(std::move(samples)), bits_(bitsPerSample) {
  constexpr uint32_t kSizes[] = {1, 2, 4, 8, 12, 16, 24, 32};
  // Bits left over at the end form no sample: 5 bytes of 12-bit samples give 40 / 12 = 3. For
  // sizes outside the list the count stays 0, so ReadSample gives 0 before it comes to ReadPacked.
  if (std::ranges::count(kSizes, bits_)) count_ = uint64_t{samples_.size()} * 8 / bits_;
}

// Gathers the whole bytes that the sample touches, then cuts off the bits around it. Sample 0 of
// 12 bits ends at bit 12, so bytes 0 and 1 are read and shifted right by -12 & 7 = 4. The index
// must be below count_.
uint32_t SampleFunctionDataSource::ReadPacked(uint64_t index) const {
  const uint64_t first = index * bits_, end = first + bits_;
  uint64_t value = 0;
  for (uint64_t byte = first / 8; byte * 8 < end; ++byte)
    value = value << 8 | static_cast<uint8_t>(samples_.data()[byte]);
  return static_cast<uint32_t>(value >> (-end & 7) & ((uint64_t{1} << bits_) - 1));
}

bool SampleFunctionDataSource::Equal(const ObjDataSource& other) const {
  const auto* samples = dynamic_cast<const SampleFunctionDataSource*>(&other);
  return samples == this ||
         (samples && bits_ == samples->bits_ && SameBytes(samples_, samples->samples_));
}

// ---- Meshes ----

MeshDataSource::MeshDataSource(zev::TZEVSharedBuffer data, std::optional<MeshPacking> packing)
    : ObjDataSource(packing ? DataSourceKind::BitArray : DataSourceKind::FloatArray),
      buffer_(std::move(data)) {
  SetPacking(std::move(packing));
}

MeshDataSource::MeshDataSource(zev::CZEVPositionableStream stream,
                               std::optional<MeshPacking> packing)
    : ObjDataSource(packing ? DataSourceKind::SeqStream : DataSourceKind::FloatStream),
      stream_(std::move(stream)),
      chunk_(kChunkBytes) {
  SetPacking(std::move(packing));
}

// The least size of `decode` covers the pairs of x and y, and lets IsPacked() tell a packing by
// its decode alone.
void MeshDataSource::SetPacking(std::optional<MeshPacking> packing) {
  if (!packing) return;
  // Points of no bits would never reach the end of the data.
  if (packing->decode.size() < 4 || packing->bitsPerCoordinate == 0 ||
      packing->bitsPerCoordinate > 32 || packing->bitsPerComponent > 32 ||
      packing->bitsPerFlag > 32)
    throw OLMInternalException(
        "the values of a mesh need 1 to 32 bits for coordinates, at most 32 for others, and their "
        "decode pairs");
  packing_ = std::move(*packing);
}

std::span<const float> MeshDataSource::ComponentDecode() const {
  return IsPacked() ? std::span(packing_.decode).subspan(4) : std::span<const float>();
}

// Old bits may stay in held_, since ReadBits masks out what lies above heldBits_. For a stream
// buffer_ is empty, so the first read calls Refill.
void MeshDataSource::Rewind() {
  heldBits_ = 0;
  unread_ = {buffer_.data(), buffer_.size()};
  if (stream_) SeekToStart(stream_);
}

// Overwrites the chunk, so unread_ must be used up first. A short read isn't the end; only one of
// no bytes is.
bool MeshDataSource::Refill() {
  if (!stream_) return false;
  uint32_t count = 0;
  zev::Check(stream_.Call<&SimpleStream::Read>(&count, chunk_.data(), uint32_t{kChunkBytes}));
  unread_ = std::span(chunk_).first(std::min<size_t>(count, kChunkBytes));
  return !unread_.empty();
}

// Takes bytes until enough bits are held, and keeps the rest for the next call: 12 bits from the
// hex bytes AB CD give ABC, and D stays held. At most 7 bits are left over, so with 32 more they
// fit into held_. A count of 0 gives 0 without reading, even at the end.
std::optional<uint32_t> MeshDataSource::ReadBits(uint32_t count) {
  for (; heldBits_ < count; heldBits_ += 8) {
    if (unread_.empty() && !Refill()) return std::nullopt;
    held_ = held_ << 8 | static_cast<uint8_t>(unread_.front());
    unread_ = unread_.subspan(1);
  }
  heldBits_ -= count;
  return static_cast<uint32_t>(held_ >> heldBits_ & ((uint64_t{1} << count) - 1));
}

bool MeshDataSource::ReadStoredFloat(float& value) {
  // Floats take whole bytes, so no bits are held here and the copy can bypass ReadBits.
  if (unread_.size() >= sizeof value) {
    std::memcpy(&value, unread_.data(), sizeof value);
    unread_ = unread_.subspan(sizeof value);
    return true;
  }
  for (std::byte& byte : std::as_writable_bytes(std::span(&value, 1))) {  // across two chunks
    const std::optional<uint32_t> next = ReadBits(8);
    if (!next) return false;
    byte = static_cast<std::byte>(*next);
  }
  return true;
}

bool MeshDataSource::ReadPackedFloat(uint32_t bits, size_t pair, float& value) {
  const std::optional<uint32_t> stored = ReadBits(bits);
  if (!stored) return false;
  const double least = packing_.decode[2 * pair], most = packing_.decode[2 * pair + 1];
  // With no bits the divisor would be 0; the 1 makes the value `least` instead. With 8 bits and
  // the pair (0, 100), a stored 51 becomes 100 * 51 / 255 = 20.
  const double ones = std::max<double>(static_cast<double>((uint64_t{1} << bits) - 1), 1);
  value = static_cast<float>(least + (most - least) * *stored / ones);
  return true;
}

inline bool MeshDataSource::ReadFloat(uint32_t bits, size_t pair, float& value) {
  if (!(IsPacked() ? ReadPackedFloat(bits, pair, value) : ReadStoredFloat(value))) return false;
  if (!std::isfinite(value))
    throw OLMInternalException("a mesh has a number that is infinite or none");
  return true;
}

uint32_t MeshDataSource::ReadFlag() {
  AlignToByte();
  if (IsPacked()) return ReadBits(packing_.bitsPerFlag).value_or(kEndOfMesh);
  float flag;
  return ReadFloat(0, 0, flag) ? static_cast<uint32_t>(FloorToInt(std::trunc(flag))) : kEndOfMesh;
}

std::optional<FloatPoint> MeshDataSource::ReadPoint() {
  FloatPoint point;
  // Data may end before a point but not within it, so a missing x is the normal end and a missing
  // y an error.
  if (!ReadFloat(packing_.bitsPerCoordinate, 0, point.x)) return std::nullopt;
  if (!ReadFloat(packing_.bitsPerCoordinate, 1, point.y))
    throw OLMInternalException("a mesh ends in the middle of a point");
  return point;
}

void MeshDataSource::ReadValues(std::span<float> values) {
  if (IsPacked() && 2 * values.size() > ComponentDecode().size())
    throw OLMInternalException("a mesh has fewer decode pairs than colour components");
  // Pairs 0 and 1 belong to x and y, so component i uses pair 2 + i.
  for (size_t i = 0; i < values.size(); ++i)
    if (!ReadFloat(packing_.bitsPerComponent, 2 + i, values[i]))
      throw OLMInternalException("a mesh ends in the middle of a colour");
}

void MeshDataSource::CopyStreamInto(zev::CZEVPositionableStream destination) {
  if (!stream_ || copied_) return;
  // Rewinds the stream, and keeps other readings away from the chunk during the copy.
  const Pass pass(*this);
  SeekToStart(destination);
  while (Refill())
    zev::Check(destination.Call<&SimpleStream::Write>(unread_.data(),
                                                      static_cast<uint32_t>(unread_.size())));
  // Replaced only after the last write, so an error on the way leaves the mesh with its old
  // stream.
  stream_ = std::move(destination);
  copied_ = true;
}

// Packed arrays are compared by their bytes, but float arrays and streams only by identity.
bool MeshDataSource::Equal(const ObjDataSource& other) const {
  const auto* mesh = dynamic_cast<const MeshDataSource*>(&other);
  if (mesh == this) return true;
  if (!mesh || Kind() != mesh->Kind() || packing_ != mesh->packing_) return false;
  if (Kind() == DataSourceKind::BitArray) return SameBytes(buffer_, mesh->buffer_);
  return stream_.get() == mesh->stream_.get() && buffer_.get() == mesh->buffer_.get();
}

}  // namespace olm
