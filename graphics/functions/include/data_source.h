// Data sources: the samples of sampled functions and the vertices of mesh shadings, as clients
// deliver them in shared buffers or streams.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "matrix.h"
#include "olm_object.h"
#include "zev_holders.h"

namespace olm {

enum class DataSourceKind : int32_t { BitArray, FloatArray, SeqStream, FloatStream };

// The object behind a client's handle: of one of the two classes below.
class ObjDataSource : public OLMObject {
 public:
  DataSourceKind Kind() const { return kind_; }
  virtual bool Equal(const ObjDataSource& other) const = 0;

 protected:
  explicit ObjDataSource(DataSourceKind kind) : OLMObject(ObjectClass::DataSource), kind_(kind) {}

 private:
  DataSourceKind kind_;
};

// Unsigned samples of one size, packed without gaps, highest bit first.
class SampleFunctionDataSource : public ObjDataSource {
 public:
  SampleFunctionDataSource(zev::TZEVSharedBuffer samples, uint32_t bitsPerSample);

  const zev::TZEVSharedBuffer& Buffer() const { return samples_; }
  uint32_t BitsPerSample() const { return bits_; }

  // 0 beyond the end, and for sizes other than 1, 2, 4, 8, 12, 16, 24 and 32 bits.
  uint32_t ReadSample(uint64_t index) const {
    if (index >= count_) return 0;
    return bits_ == 8 ? static_cast<uint8_t>(samples_.data()[index]) : ReadPacked(index);
  }

  bool Equal(const ObjDataSource& other) const override;

 private:
  uint32_t ReadPacked(uint64_t index) const;

  zev::TZEVSharedBuffer samples_;
  uint32_t bits_;
  uint64_t count_ = 0;
};

// How the values of a mesh are packed.
struct MeshPacking {
  uint8_t bitsPerCoordinate = 0, bitsPerComponent = 0;
  uint32_t bitsPerFlag = 0;
  Vector<float> decode;  // (least, most) for x, for y and for each component

  bool operator==(const MeshPacking&) const = default;
};

// Edge flags, points and colour values, read in order: packed, or a float each. Errors of a stream
// are thrown as CZEVError.
class MeshDataSource : public ObjDataSource {
 public:
  static constexpr uint32_t kEndOfMesh = 0xFFFF;

  // Without a packing the data are floats. A packing needs 1 to 32 bits for a coordinate and at
  // most 32 for the rest, else OLMInternalException.
  MeshDataSource(zev::TZEVSharedBuffer data, std::optional<MeshPacking> packing);
  MeshDataSource(zev::CZEVPositionableStream stream, std::optional<MeshPacking> packing);

  const zev::TZEVSharedBuffer& Buffer() const { return buffer_; }        // of arrays
  const zev::CZEVPositionableStream& Stream() const { return stream_; }  // of streams
  const MeshPacking& Packing() const { return packing_; }                // empty for floats
  std::span<const float> ComponentDecode() const;

  // One reading of the data from their start. A client's stream may call the library from its
  // procs, but a second Pass over the same mesh throws there (see Operation).
  class Pass {
   public:
    explicit Pass(MeshDataSource& mesh) : kept_(mesh), reading_(mesh) { mesh.Rewind(); }

   private:
    KeptAlive kept_;
    Operation reading_;
  };

  // The four functions that follow need a Pass.
  void AlignToByte() { heldBits_ = 0; }
  uint32_t ReadFlag();  // from the next byte boundary; kEndOfMesh at the end
  // These two throw OLMInternalException when the data end in the middle, and for floats that are
  // infinite or no numbers.
  std::optional<FloatPoint> ReadPoint();  // nothing at the end
  void ReadValues(std::span<float> values);

  // Copies a stream's data into `destination` and reads from there afterwards, so that the client
  // may change or close its own. Does nothing for arrays, and nothing the second time.
  void CopyStreamInto(zev::CZEVPositionableStream destination);

  bool Equal(const ObjDataSource& other) const override;

 private:
  bool IsPacked() const { return !packing_.decode.empty(); }
  void SetPacking(std::optional<MeshPacking> packing);
  void Rewind();
  bool Refill();
  std::optional<uint32_t> ReadBits(uint32_t count);
  // A stored float, or `bits` bits decoded by pair number `pair`. False at the end of the data.
  bool ReadFloat(uint32_t bits, size_t pair, float& value);
  bool ReadStoredFloat(float& value);
  bool ReadPackedFloat(uint32_t bits, size_t pair, float& value);

  zev::TZEVSharedBuffer buffer_;
  zev::CZEVPositionableStream stream_;
  MeshPacking packing_;
  bool copied_ = false;

  Vector<std::byte> chunk_;            // of a stream
  std::span<const std::byte> unread_;  // in the buffer or the chunk
  uint64_t held_ = 0;                  // bits read ahead of `unread_`: the lowest heldBits_
  uint32_t heldBits_ = 0;
};

}  // namespace olm
