// Reading meshes. The points of a patch come in this order; a Coons patch lacks the inner four:
//
//     v   3   4   5   6        colours   1   2
//     ^   2  13  14   7                  0   3
//     |   1  12  15   8
//     |   0  11  10   9   --> u

#include "mesh_shading.h"

#include <algorithm>
#include <cstring>

namespace olm {
namespace {

// Points 0 to 11 form a closed ring around the patch with a corner at every third, which is why
// indexes wrap modulo 12.
constexpr size_t kBorderPoints = 12;

void ReadColors(MeshDataSource& source, size_t count, Mesh& mesh) {
  for (; count > 0; --count) {
    mesh.colors.resize(mesh.colors.size() + mesh.values);
    source.ReadValues(std::span(mesh.colors).last(mesh.values));
  }
}

// False at the end of the data.
bool ReadVertex(MeshDataSource& source, Mesh& mesh) {
  // The point is read before its colour, so at the end of the data nothing has been added to the
  // mesh.
  const std::optional<FloatPoint> point = source.ReadPoint();
  if (!point) return false;
  mesh.points.push_back(*point);
  ReadColors(source, 1, mesh);
  return true;
}

// The inner point next to each corner, such that the patch is the Coons surface of its border.
void AddInnerPoints(Vector<FloatPoint>& points) {
  // Expects the twelve border points to be the last in the list. The corners 0, 3, 6 and 9 yield
  // the points 12 to 15 in that order. `first` is taken before the list grows.
  const size_t first = points.size() - kBorderPoints;
  for (size_t corner = 0; corner < kBorderPoints; corner += 3) {
    // By the number of steps along the border from this corner.
    constexpr float kWeights[kBorderPoints] = {-4, 6, 0, -2, 3, 0, -1, 0, 3, -2, 0, 6};
    FloatPoint sum;
    // The weights add up to 9, so after the division a patch that is moved takes its inner points
    // along. For corner 0, the neighbours 1 and 11 count 6 each, the corner itself -4 and the
    // opposite corner 6 only -1.
    for (size_t step = 0; step < kBorderPoints; ++step) {
      const FloatPoint point = points[first + (corner + step) % kBorderPoints];
      sum = {sum.x + kWeights[step] * point.x, sum.y + kWeights[step] * point.y};
    }
    points.push_back({sum.x / 9, sum.y / 9});
  }
}

// Starts a patch with side 1, 2 or 3 of the last one: four points and two colours.
void ShareSide(size_t side, Mesh& mesh) {
  // Each finished patch holds 16 points, Coons patches too, since Decode adds their inner ones.
  // Side 1 copies the points 3 to 6, side 3 the points 9, 10, 11 and 0. This must run before any
  // point of the new patch is stored.
  const size_t points = mesh.points.size() - Mesh::kPatchPoints;
  for (size_t i = 0; i < 4; ++i)
    mesh.points.push_back(mesh.points[points + (3 * side + i) % kBorderPoints]);
  // Side 1 takes the colours 1 and 2, side 3 the colours 3 and 0. With three values each, side 3
  // reads the offsets 9 to 11, then 0 to 2.
  const size_t colors = Mesh::kPatchColors * mesh.values, first = mesh.colors.size() - colors;
  for (size_t i = 0; i < 2 * mesh.values; ++i)
    mesh.colors.push_back(mesh.colors[first + (side * mesh.values + i) % colors]);
}

}  // namespace

Ref<MeshDataSource> NewFloatStreamMesh(const zev::TZEVSharedBuffer& floats) {
  ZEVContainer* stream = nullptr;
  zev::Check(zev::GetInterfaceProcs<_t_ZEVStreamFactoryInterface>()->NewPositionableBufferStream(
      &stream, floats.get()));
  return New<MeshDataSource>(zev::CZEVPositionableStream(stream), std::nullopt);
}

ShadingTrianglePaintServer::ShadingTrianglePaintServer(PaintKind kind, ShadingType type,
                                                       ShadingParameters parameters,
                                                       Ref<MeshDataSource> source,
                                                       int32_t clientWord)
    : ShadingPaintServer(kind, type, std::move(parameters)),
      source_(std::move(source)),
      clientWord_(clientWord) {}

// Decodes into a local mesh and keeps it only on success. After an exception `mesh_` is still
// empty, so the next call tries again and reports the damage anew.
const Mesh& ShadingTrianglePaintServer::GetMesh() {
  if (mesh_) return *mesh_;
  Mesh mesh;
  // With functions, a colour in the data is the single parameter that they take.
  mesh.values = Functions().empty() ? static_cast<size_t>(GetColorSpace()->NumComponents()) : 1;
  const MeshDataSource::Pass pass(*source_);
  Decode(mesh);
  return mesh_.emplace(std::move(mesh));
}

// Must be called from the constructor of the class that implements Decode, once its own members
// are set: in the constructor of this base, Decode is still pure virtual. With a background
// nothing is read yet.
void ShadingTrianglePaintServer::ComputeBounds() {
  if (HasBackground()) return;
  try {
    GetMesh();
  } catch (const CZEVError&) {
    return;  // damaged data: every fill will report them
  }
  // Starts inside out, so that the first point sets all four sides. For patches the box holds the
  // control points; the surface lies within their hull, so it may be smaller than the box but
  // never larger.
  RectF box{kEndless.right, kEndless.bottom, kEndless.left, kEndless.top};
  for (const FloatPoint point : GetMesh().points)
    box = {std::min(box.left, point.x), std::min(box.top, point.y), std::max(box.right, point.x),
           std::max(box.bottom, point.y)};
  LimitTo(box);
}

// ---- Free-form triangles ----

ShadingFreePaintServer::ShadingFreePaintServer(ShadingParameters parameters,
                                               Ref<MeshDataSource> source, int32_t clientWord)
    : ShadingTrianglePaintServer(PaintKind::MeshShading, ShadingType::FreeForm,
                                 std::move(parameters), std::move(source), clientWord) {
  ComputeBounds();
}

void ShadingFreePaintServer::Decode(Mesh& mesh) const {
  MeshDataSource& source = *Source();
  for (uint32_t flag; (flag = source.ReadFlag()) != MeshDataSource::kEndOfMesh;) {
    // Data that end right after a flag end the mesh without an error. The flag is judged only once
    // a vertex has followed it, so leftover bits at the end do no harm.
    if (!ReadVertex(source, mesh)) return;
    if (flag > 2 || (flag > 0 && mesh.triangles.empty()))
      throw OLMInternalException(
          "a mesh has an unknown edge flag, or starts with one that continues a triangle");
    const auto vertex = static_cast<uint32_t>(mesh.points.size() - 1);
    if (flag > 0) {
      // Copied, because push_back may move the array. After the triangle 0, 1, 2, vertex 3 makes
      // 1, 2, 3 with flag 1 and 0, 2, 3 with flag 2.
      const std::array<uint32_t, 3> last = mesh.triangles.back();
      mesh.triangles.push_back({flag == 1 ? last[1] : last[0], last[2], vertex});
      continue;
    }
    for (int i = 0; i < 2; ++i) {
      source.ReadFlag();  // of no meaning here
      if (!ReadVertex(source, mesh))
        throw OLMInternalException("a mesh ends in the middle of a triangle");
    }
    mesh.triangles.push_back({vertex, vertex + 1, vertex + 2});
  }
}

// ---- Lattices ----

ShadingLatticePaintServer::ShadingLatticePaintServer(ShadingParameters parameters,
                                                     Ref<MeshDataSource> source,
                                                     int32_t verticesPerRow, int32_t clientWord)
    : ShadingTrianglePaintServer(PaintKind::LatticeShading, ShadingType::Lattice,
                                 std::move(parameters), std::move(source), clientWord),
      verticesPerRow_(verticesPerRow) {
  // Has to come before ComputeBounds, which may run Decode, where a row length of 0 would be a
  // division by zero.
  if (verticesPerRow < 1) throw OLMInternalException("the rows of a lattice need vertices");
  ComputeBounds();
}

void ShadingLatticePaintServer::Decode(Mesh& mesh) const {
  const auto perRow = static_cast<uint32_t>(verticesPerRow_);
  for (uint32_t vertex = 0; ReadVertex(*Source(), mesh); ++vertex) {
    Source()->AlignToByte();
    // The first row has nothing above it, and the first vertex of a row has no left neighbour.
    // With three per row, vertex 4 is the first to close a cell: triangles 0, 1, 3 and 3, 1, 4. An
    // unfinished last row still gives the cells it closes, and rows of one vertex give none.
    if (vertex < perRow || vertex % perRow == 0) continue;
    const uint32_t above = vertex - perRow;
    mesh.triangles.push_back({above - 1, above, vertex - 1});
    mesh.triangles.push_back({vertex - 1, above, vertex});
  }
}

// ---- Patches ----

ShadingPatchPaintServer::ShadingPatchPaintServer(ShadingParameters parameters, ShadingType type,
                                                 Ref<MeshDataSource> source, int32_t clientWord,
                                                 bool coversAll)
    : ShadingTrianglePaintServer(PaintKind::MeshShading, type, std::move(parameters),
                                 std::move(source), clientWord),
      coversAll_(coversAll) {
  if (type != ShadingType::CoonsPatches && type != ShadingType::TensorPatches)
    throw OLMInternalException("this type of mesh shading is unknown");
  ComputeBounds();
}

// The number of points a patch with flag 0 has in the data; in the mesh it has 16 either way.
size_t ShadingPatchPaintServer::StoredPoints() const {
  return GetShadingType() == ShadingType::CoonsPatches ? kBorderPoints : Mesh::kPatchPoints;
}

void ShadingPatchPaintServer::Decode(Mesh& mesh) const {
  MeshDataSource& source = *Source();
  for (uint32_t flag; (flag = source.ReadFlag()) != MeshDataSource::kEndOfMesh;) {
    std::optional<FloatPoint> point = source.ReadPoint();
    if (!point) return;
    if (flag > 3 || (flag > 0 && mesh.points.empty()))
      throw OLMInternalException(
          "a mesh has an unknown edge flag, or starts with one that continues a patch");
    // Taken before ShareSide, so that the four shared points count towards the total. A Coons
    // patch with flag 1 thus reads 8 points of its own instead of 12.
    const size_t end = mesh.points.size() + StoredPoints();
    if (flag > 0) ShareSide(flag, mesh);
    // The first point was read above, to detect the end of the data. Each round reads one more,
    // and the loop's last part stores it.
    for (mesh.points.push_back(*point); mesh.points.size() < end; mesh.points.push_back(*point))
      if (!(point = source.ReadPoint()))
        throw OLMInternalException("a mesh ends in the middle of a patch");
    if (StoredPoints() == kBorderPoints) AddInnerPoints(mesh.points);
    // Colours follow all the points. With a flag above 0, ShareSide has already added the first
    // two.
    ReadColors(source, flag > 0 ? 2 : 4, mesh);
  }
}

// With functions the new paint shares the source, as its data hold only parameters. Without them
// the colours themselves are in the data, so the mesh is written out again as floats.
Ref<PaintServer> ShadingPatchPaintServer::ConvertToColorSpace(const Ref<ColorSpace>& target,
                                                              ConstBlender& blender) {
  std::optional<ShadingParameters> parameters = ConvertedParameters(target, blender);
  if (!parameters) return nullptr;
  Ref<MeshDataSource> source = Source();
  if (Functions().empty()) {
    // The same patches, each on its own, with converted colours.
    const Mesh& mesh = GetMesh();
    const auto components = static_cast<size_t>(target->NumComponents());
    Vector<float> floats;
    const float* color = mesh.colors.data();
    for (size_t first = 0; first < mesh.points.size(); first += Mesh::kPatchPoints) {
      // Flag 0 makes each patch independent, so sides once shared are written in full. A Coons
      // patch leaves out its inner points, which Decode works out again. With three components it
      // takes 1 + 24 + 12 = 37 floats.
      floats.push_back(0);
      for (const FloatPoint point : std::span(mesh.points).subspan(first, StoredPoints()))
        floats.insert(floats.end(), {point.x, point.y});
      for (size_t corner = 0; corner < Mesh::kPatchColors; ++corner, color += mesh.values) {
        // The address is taken after the resize, which may move the floats. `color` advances by
        // the old number of values, the output by the new one.
        floats.resize(floats.size() + components);
        blender.Blend(color, &floats[floats.size() - components]);
      }
    }
    const std::span<const std::byte> bytes = std::as_bytes(std::span(floats));
    zev::TZEVSharedBuffer buffer(bytes.size());
    std::ranges::copy(bytes, buffer.data());
    source = NewFloatStreamMesh(buffer);
  }
  return New<ShadingPatchPaintServer>(std::move(*parameters), GetShadingType(), std::move(source),
                                      ClientWord(), coversAll_);
}

}  // namespace olm
