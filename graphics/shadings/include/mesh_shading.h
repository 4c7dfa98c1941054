// Shadings made of triangles or of curved patches, whose corners have colours, or a parameter that
// the shading's functions turn into a colour. Later parts lie over earlier ones.
//
// The data are read once: when the paint is made, to find its bounds, or by the first fill if it
// has a background. Damaged data are an error of the fill, OLMInternalException; the paint can be
// made, and has no bounds.
#pragma once

#include <array>

#include "data_source.h"
#include "shading_paint_server.h"

namespace olm {

// A mesh as it was read. Triangles name their corners; each corner has a point and a colour.
// Patches have 16 points and 4 colours each, in the order of the data.
struct Mesh {
  static constexpr size_t kPatchPoints = 16, kPatchColors = 4;

  size_t values = 0;  // of a colour
  Vector<FloatPoint> points;
  Vector<float> colors;
  Vector<std::array<uint32_t, 3>> triangles;
};

class ShadingTrianglePaintServer : public ShadingPaintServer {
 public:
  const Ref<MeshDataSource>& Source() const { return source_; }
  int32_t ClientWord() const { return clientWord_; }  // stored for the client, not used
  const Mesh& GetMesh();

  bool MayLeaveUnpainted() const override { return true; }
  Ref<RasterPaintServer> MakeRasterServer() override;

 protected:
  ShadingTrianglePaintServer(PaintKind kind, ShadingType type, ShadingParameters parameters,
                             Ref<MeshDataSource> source, int32_t clientWord);
  void ComputeBounds();  // for the constructors of subclasses

 private:
  virtual void Decode(Mesh& mesh) const = 0;

  Ref<MeshDataSource> source_;
  int32_t clientWord_;
  std::optional<Mesh> mesh_;
};

// Each vertex starts with a flag: 0 begins a new triangle, 1 and 2 add one to a side of the last.
class ShadingFreePaintServer final : public ShadingTrianglePaintServer {
 public:
  ShadingFreePaintServer(ShadingParameters parameters, Ref<MeshDataSource> source,
                         int32_t clientWord);

 private:
  void Decode(Mesh& mesh) const override;
};

// Vertices in rows of equal length, without flags.
class ShadingLatticePaintServer final : public ShadingTrianglePaintServer {
 public:
  // OLMInternalException for rows without vertices.
  ShadingLatticePaintServer(ShadingParameters parameters, Ref<MeshDataSource> source,
                            int32_t verticesPerRow, int32_t clientWord);

  int32_t VerticesPerRow() const { return verticesPerRow_; }

 private:
  void Decode(Mesh& mesh) const override;

  int32_t verticesPerRow_;
};

// Each patch starts with a flag: 0 for a new one, 1 to 3 for the side that it shares with the last.
class ShadingPatchPaintServer final : public ShadingTrianglePaintServer {
 public:
  // OLMInternalException for types other than the two of patches. With `coversAll`, the client
  // promises that no pixel stays unpainted.
  ShadingPatchPaintServer(ShadingParameters parameters, ShadingType type,
                          Ref<MeshDataSource> source, int32_t clientWord, bool coversAll = false);

  bool MayLeaveUnpainted() const override { return !coversAll_; }
  Ref<PaintServer> ConvertToColorSpace(const Ref<ColorSpace>& target,
                                       ConstBlender& blender) override;

 private:
  void Decode(Mesh& mesh) const override;
  size_t StoredPoints() const;

  bool coversAll_;
};

// A source that reads the floats of a buffer through a stream.
Ref<MeshDataSource> NewFloatStreamMesh(const zev::TZEVSharedBuffer& floats);

}  // namespace olm
