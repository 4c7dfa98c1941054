// Questions about paints.

#include "constant_paint_server.h"
#include "eps_paint_server.h"
#include "function_shading.h"
#include "gradient_paint_server.h"
#include "image_paint_server.h"
#include "interfaces.h"
#include "mesh_shading.h"
#include "pattern_paint_server.h"
#include "proc_conventions.h"
#include "process_conversion.h"

namespace olm {
namespace {

// Takes two steps: the handle leads to a PaintServer of whatever kind, and only then is that
// narrowed to Server. Both steps belong inside the lambda given to Reported, since either of them
// can be the point where a wrong handle fails.
template <typename Server>
Server& PaintAs(ZEVContainer* paint) {
  return As<Server>(ObjectOf<PaintServer>(paint));
}

// Fills OLMMatrix by position, so the order a, b, c, d, tx, ty has to stay that of its fields. The
// output may be null: OLMPaintGetEPSParametersProc passes null for a matrix that its own signature
// lacks.
void PutMatrix(OLMMatrix* output, const FloatMatrix& m) {
  Put(output, {m.a, m.b, m.c, m.d, m.tx, m.ty});
}

// ---- All paints ----

int32_t OLMPaintGetTypeProc(ZEVContainer* paint) {
  // The value of PaintKind goes to the client as a plain number, so renumbering that enum would
  // change the interface. OLMNoType is the answer when no kind can be read from the handle.
  return Reported(int32_t{OLMNoType},
                  [&] { return static_cast<int32_t>(ObjectOf<PaintServer>(paint).Kind()); });
}
uint32_t OLMPaintGetFlagsProc(ZEVContainer* paint) {
  return Ask<PaintServer>(paint, [](PaintServer& p) { return p.Flags(); });
}
ZEVContainer* OLMPaintGetColorSpaceProcV2(ZEVContainer* paint) {
  return Ask<PaintServer>(paint, [](PaintServer& p) { return HandleOf(p.GetColorSpace()); });
}

// Catches nothing itself; both callers run it within Reported. A null rect is passed on to RectOf,
// not handled here.
OLMRect BoundingBoxOf(ZEVContainer* paint, const OLMRect* rect) {
  const RectF box = ObjectOf<PaintServer>(paint).GetBoundingBox(RectOf(rect));
  return {box.left, box.top, box.right, box.bottom};
}
// The rectangle asked about is written first, so that a failing query still leaves a usable
// answer. For a rect of 0, 0, 10, 10 and a paint that throws, reached stays 0, 0, 10, 10. With a
// null rect there is no such fallback, and reached keeps what the client had in it.
void OLMPaintGetBoundingBoxProc(ZEVContainer* paint, const OLMRect* rect, OLMRect* reached) {
  if (rect) Put(reached, *rect);
  Reported([&] { Put(reached, BoundingBoxOf(paint, rect)); });
}
// The client gets a pointer and supplies no storage, so the result lives in one static rectangle
// that all calls share. It outlives the call, but the next successful call overwrites it. A
// failing call returns null and leaves the rectangle alone, because the assignment happens only
// after BoundingBoxOf has returned.
const OLMRect* OLMPaintGetBBoxProc(ZEVContainer* paint, const OLMRect* rect) {
  static constinit OLMRect reached{};
  return Reported<const OLMRect*>(nullptr, [&] { return &(reached = BoundingBoxOf(paint, rect)); });
}

uint8_t OLMPaintEqualProc(ZEVContainer* paint, ZEVContainer* other) {
  // Nulls are settled before a handle is resolved: two nulls are equal and give 1, a null and a
  // paint give 0.
  if (!paint || !other) return paint == other;
  // The second handle is resolved within the lambda too, so that a failure there is treated like a
  // failure of the first.
  return Ask<PaintServer>(paint,
                          [&](PaintServer& p) { return p.Equal(ObjectOf<PaintServer>(other)); });
}

// ---- Constants ----

const float* OLMPaintGetConstantValuesProc(ZEVContainer* paint) {
  // The narrowing happens inside the lambda, so a paint of another kind fails there and not in the
  // client. The result is a bare pointer without a count, and the client must not free it.
  return Ask<PaintServer>(
      paint, [](PaintServer& p) { return As<ConstantPaintServer>(p).GetValues().data(); });
}
const float* OLMPaintGetConstantColorValuesProc(ZEVContainer* paint) {
  return Ask<PaintServer>(
      paint, [](PaintServer& p) { return As<ConstantPaintServer>(p).GetColorValues().data(); });
}
float OLMPaintGetConstantAlphaProc(ZEVContainer* paint) {
  return Ask<PaintServer>(
      paint, [](PaintServer& p) { return As<ConstantPaintServer>(p).GetConstantAlpha(); });
}

// ---- Gradients ----

template <typename Server>
void GetGradient(ZEVContainer* paint, OLMGradient** gradient, OLMMatrix* matrix, float* originX,
                 float* originY, float* length, float* angle, float* focalDistance,
                 float* focalAngle, int32_t* transfer) {
  // Axial and radial paints share this code. No output is cleared beforehand, so a handle that
  // does not lead to a Server leaves all of the client's variables as they were.
  Reported([&] {
    Server& server = PaintAs<Server>(paint);
    Put(gradient, server.GradientForClient());
    // Without a gradient there is no placement to tell of. The client then gets the result of
    // GradientForClient and the server's own matrix, while originX and all later outputs stay
    // unwritten.
    if (!server.Gradient()) return PutMatrix(matrix, server.Matrix());
    const GradientPlacement& placement = server.Placement();
    // With a gradient the matrix is that of the placement, not server.Matrix(). It belongs
    // together with the origin, length and angle that follow, so they must all come from the same
    // placement.
    PutMatrix(matrix, placement.matrix);
    Put(originX, placement.originX);
    Put(originY, placement.originY);
    Put(length, placement.length);
    Put(angle, placement.angle);
    Put(focalDistance, placement.focalDistance);
    Put(focalAngle, placement.focalAngle);
    Put(transfer, placement.transfer);
  });
}

void OLMPaintGetAxialParametersProcV3(ZEVContainer* paint, OLMGradient** gradient,
                                      OLMMatrix* matrix, float* originX, float* originY,
                                      float* length, float* angle, int32_t* transfer) {
  // The axial proc has no outputs for a focal point, so the two that only radial paints report are
  // left out with null.
  GetGradient<ShadingAxialPaintServer>(paint, gradient, matrix, originX, originY, length, angle,
                                       nullptr, nullptr, transfer);
}
void OLMPaintGetAxialParametersProc2(ZEVContainer* paint, OLMGradient** gradient, OLMMatrix* matrix,
                                     float* originX, float* originY, float* length, float* angle) {
  OLMPaintGetAxialParametersProcV3(paint, gradient, matrix, originX, originY, length, angle,
                                   nullptr);
}
// The radial signature matches the template parameter for parameter, so the proc is bound directly
// and needs no forwarding function. The binding compiles only while both signatures stay the same.
constexpr ::OLMPaintGetRadialParametersProcV3& OLMPaintGetRadialParametersProcV3 =
    GetGradient<ShadingRadialPaintServer>;
void OLMPaintGetRadialParametersProc2(ZEVContainer* paint, OLMGradient** gradient,
                                      OLMMatrix* matrix, float* originX, float* originY,
                                      float* length, float* angle, float* focalDistance,
                                      float* focalAngle) {
  OLMPaintGetRadialParametersProcV3(paint, gradient, matrix, originX, originY, length, angle,
                                    focalDistance, focalAngle, nullptr);
}

// ---- Shadings ----

// The outputs that all shadings have.
struct ShadingOutputs {
  // Callers fill this struct by position. These two have the same type, so exchanging them would
  // compile and silently swap the color space with the functions.
  ZEVContainer **space, **functions;
  OLMMatrix* matrix;
  // This and bbox receive pointers to values and not copies, so the client must not free them.
  const float** background;
  const OLMRect** bbox;
  int32_t* antiAlias;
};

// `getOwn` writes the outputs that only a Server has.
template <typename Server, typename GetOwn>
void GetShading(ZEVContainer* paint, const ShadingOutputs& outputs, GetOwn getOwn) {
  // Supports the cast of bbox below. Only the sizes are compared, so the order of the fields,
  // left, top, right, bottom, has to be kept equal by hand.
  static_assert(sizeof(OLMRect) == sizeof(RectF));
  // Both handles are cleared before the paint is looked at, so that after a failure the client
  // finds null there and no stale handle. The other outputs are not cleared.
  Put(outputs.space, nullptr);
  Put(outputs.functions, nullptr);
  Reported([&] {
    const Server& server = PaintAs<Server>(paint);
    // Runs before the common outputs are written. If it throws, as it can for triangle meshes, the
    // space and the functions are still null and the matrix, background, bbox and antiAlias are
    // untouched.
    getOwn(server);
    const ShadingParameters& given = server.Parameters();
    Put(outputs.space, HandleOf(given.space));
    Put(outputs.functions, HandleOf(given.functions));
    PutMatrix(outputs.matrix, given.matrix);
    Put(outputs.background, DataOf<float>(given.background));
    // Points at the rectangle inside the paint's parameters, so it is valid no longer than they
    // are. A shading without a bounding box gives null.
    Put(outputs.bbox, given.bbox ? reinterpret_cast<const OLMRect*>(&*given.bbox) : nullptr);
    Put(outputs.antiAlias, given.antiAlias);
  });
}

// For shadings whose only output of their own is their coordinates. Coords is not named by the
// users of this template: it is deduced from the proc type to which the instance is bound.
template <typename Server, typename Coords>
void GetShadingWithCoords(ZEVContainer* paint, ZEVContainer** space, Coords* coords,
                          ZEVContainer** functions, OLMMatrix* matrix, const float** background,
                          const OLMRect** bbox, int32_t* antiAlias) {
  GetShading<Server>(paint, {space, functions, matrix, background, bbox, antiAlias},
                     [&](const Server& server) { Put(coords, server.Coords()); });
}
constexpr ::OLMPaintGetAxialShadingParametersProc& OLMPaintGetAxialShadingParametersProc =
    GetShadingWithCoords<ShadingAxialPaintServer>;
constexpr ::OLMPaintGetRadialShadingParametersProc& OLMPaintGetRadialShadingParametersProc =
    GetShadingWithCoords<ShadingRadialPaintServer>;

void OLMPaintGetFunctionShadingParametersProc(ZEVContainer* paint, ZEVContainer** space,
                                              FunctionShadingDomain* domain,
                                              ZEVContainer** functions, OLMMatrix* matrix,
                                              const float** background, const OLMRect** bbox,
                                              int32_t* antiAlias) {
  const auto getDomain = [&](const ShadingFunctionPaintServer& server) {
    // The test is needed because the struct is read below as well as written.
    if (!domain) return;
    // The rectangle is regrouped into a horizontal and a vertical pair: left 0, top 2, right 1,
    // bottom 3 becomes 0, 1, 2, 3. The matrix member is a pointer that the client sets before the
    // call, so it is carried over into the new value.
    const RectF& rect = server.Domain();
    *domain = {domain->matrix, rect.left, rect.right, rect.top, rect.bottom};
    PutMatrix(domain->matrix, server.DomainMatrix());
  };
  GetShading<ShadingFunctionPaintServer>(
      paint, {space, functions, matrix, background, bbox, antiAlias}, getDomain);
}

void OLMPaintGetTriangleShadingParametersProc(ZEVContainer* paint, ZEVContainer** space,
                                              int32_t* type, ZEVContainer** mesh, OLMMatrix* matrix,
                                              ZEVContainer** functions, const float** background,
                                              const OLMRect** bbox, int32_t* antiAlias,
                                              int32_t* clientWord) {
  Put(mesh, nullptr);
  const auto getMesh = [&](const ShadingTrianglePaintServer& server) {
    // Being a ShadingTrianglePaintServer does not settle the kind, so that is checked too. The
    // throw comes before the first output, which leaves mesh, space and functions null.
    if (server.Kind() != PaintKind::MeshShading)
      throw OLMInternalException("the paint is no mesh shading");
    Put(type, static_cast<int32_t>(server.GetShadingType()));
    Put(mesh, HandleOf(server.Source()));
    Put(clientWord, server.ClientWord());
  };
  GetShading<ShadingTrianglePaintServer>(
      paint, {space, functions, matrix, background, bbox, antiAlias}, getMesh);
}

void OLMPaintGetLatticeShadingParametersProc(ZEVContainer* paint, ZEVContainer** space,
                                             ZEVContainer** mesh, int32_t* verticesPerRow,
                                             OLMMatrix* matrix, ZEVContainer** functions,
                                             const float** background, const OLMRect** bbox,
                                             int32_t* antiAlias, int32_t* clientWord) {
  // GetShading clears only the handles that all shadings share, so the mesh has to be cleared
  // here.
  Put(mesh, nullptr);
  const auto getMesh = [&](const ShadingLatticePaintServer& server) {
    Put(mesh, HandleOf(server.Source()));
    Put(verticesPerRow, server.VerticesPerRow());
    Put(clientWord, server.ClientWord());
  };
  // The braces follow the order of ShadingOutputs and not that of the parameters, where functions
  // comes after matrix.
  GetShading<ShadingLatticePaintServer>(
      paint, {space, functions, matrix, background, bbox, antiAlias}, getMesh);
}

// ---- Composites ----

uint32_t OLMPaintNumCompositePaintServersProc(ZEVContainer* paint) {
  // Asks the base class, so a paint that has no members answers 0 here, while
  // OLMPaintGetPaintServerFromCompositeProc throws for it.
  return Ask<PaintServer>(paint,
                          [](PaintServer& p) { return static_cast<uint32_t>(p.Members().size()); });
}
ZEVContainer* OLMPaintGetPaintServerFromCompositeProc(ZEVContainer* paint, uint32_t index) {
  return Ask<PaintServer>(paint, [&](PaintServer& p) {
    // Two cases are kept apart: a paint without members is an error, an index past the end is just
    // null. With three members, index 2 gives the last one and index 3 gives null, so a client can
    // loop until null.
    if (p.Members().empty()) throw OLMInternalException("the paint is no composite of paints");
    return index < p.Members().size() ? HandleOf(p.Members()[index]) : nullptr;
  });
}

ZEVContainer* OLMPaintConvertCompositeToProcessV3Proc(ZEVContainer* paint, ZEVContainer* process,
                                                      ZEVContainer* plates, uint32_t options) {
  return Reported<ZEVContainer*>(nullptr, [&] {
    // The process space must be given, while plates may be null. The inner braces join the process
    // space and the options into one argument.
    Ref<PaintServer> converted = ConvertPaintToProcess(Required<PaintServer>(paint),
                                                       {Required<ColorSpace>(process), options},
                                                       Optional<ColorSpace>(plates));
    // The converted paint is held only by this local reference, so it is moved to the client, who
    // then owns it. A mere HandleOf would give a handle whose reference ends with the lambda. A
    // null result is passed on as null.
    return converted ? HandOver(std::move(converted)) : nullptr;
  });
}

// ---- Images ----

void OLMPaintGetImageParametersV3Proc(ZEVContainer* paint, ZEVContainer** image, OLMMatrix* matrix,
                                      uint32_t* flags) {
  // Cleared outside the lambda so that a failure leaves null; matrix and flags then keep their old
  // values.
  Put(image, nullptr);
  Reported([&] {
    const auto& server = PaintAs<ImagePaintServer>(paint);
    Put(image, HandleOf(server.Image()));
    PutMatrix(matrix, server.Matrix());
    Put(flags, server.Flags());
  });
}

// ---- Patterns and EPS ----

void OLMPaintGetPatternParametersV2Proc(ZEVContainer* paint, ZEVContainer** cell, OLMMatrix* matrix,
                                        OLMRect* bounds, OLMPoint* steps, ZEVContainer** color,
                                        int32_t* type, uint32_t* flags, ZEVContainer** groupSpace,
                                        const float** backdrop, ZEVContainer** transfer) {
  // The paint is narrowed before anything is written, so for a paint of another kind all outputs
  // keep what the client had in them, the handles included.
  Reported([&] {
    const auto& pattern = PaintAs<PatternPaintServer>(paint);
    const RectF& cellBounds = pattern.CellBounds();
    const PatternPaintServer::Tiling& tiling = pattern.GetTiling();
    Put(cell, HandleOf(pattern.GetCell()));
    PutMatrix(matrix, pattern.Matrix());
    Put(bounds, {cellBounds.left, cellBounds.top, cellBounds.right, cellBounds.bottom});
    Put(steps, {tiling.steps.x, tiling.steps.y});
    Put(color, HandleOf(tiling.initialColor));
    Put(type, tiling.type);
    Put(flags, pattern.Flags());
    // The last three outputs all come from the pattern's mask. OLMPaintGetPatternParametersProc
    // has no room for them and passes null.
    Put(groupSpace, HandleOf(pattern.GetMask().space));
    Put(backdrop, pattern.GetMask().backdrop.data());
    Put(transfer, HandleOf(pattern.GetMask().transfer));
  });
}
void OLMPaintGetPatternParametersProc(ZEVContainer* paint, ZEVContainer** cell, OLMMatrix* matrix,
                                      OLMRect* bounds, OLMPoint* steps, ZEVContainer** color,
                                      int32_t* type, uint32_t* flags) {
  OLMPaintGetPatternParametersV2Proc(paint, cell, matrix, bounds, steps, color, type, flags,
                                     nullptr, nullptr, nullptr);
}
void OLMPaintSetPatternInitColorServerProc(ZEVContainer* pattern) {
  // Changes nothing in the pattern. The handle is still resolved, so that one which is no pattern
  // fails here.
  Reported([&] { PaintAs<PatternPaintServer>(pattern); });
}

void OLMPaintGetEPSParametersProcV2(ZEVContainer* paint, ZEVContainer** client,
                                    ZEVContainer** image, OLMIntRect* bounds, OLMMatrix* matrix,
                                    OLMMatrix* paintMatrix) {
  Reported([&] {
    const auto& eps = PaintAs<EPSPaintServer>(paint);
    const Rect32& rect = eps.EPSBounds();
    Put(client, eps.Client()->Handle());
    Put(image, HandleOf(eps.Image()));
    Put(bounds, {rect.left, rect.top, rect.right, rect.bottom});
    // Two different matrices: the first is that of the EPS, the second that of the paint itself.
    // OLMPaintGetEPSParametersProc offers only the first.
    PutMatrix(matrix, eps.EPSMatrix());
    PutMatrix(paintMatrix, eps.Matrix());
  });
}
void OLMPaintGetEPSParametersProc(ZEVContainer* paint, ZEVContainer** client, ZEVContainer** image,
                                  OLMIntRect* bounds, OLMMatrix* matrix) {
  OLMPaintGetEPSParametersProcV2(paint, client, image, bounds, matrix, nullptr);
}
ZEVContainer* OLMPaintGetEPSClientProc(ZEVContainer* paint) {
  return Reported<ZEVContainer*>(nullptr,
                                 [&] { return PaintAs<EPSPaintServer>(paint).Client()->Handle(); });
}

}  // namespace

std::span<const PublishedInterface> PaintQueryInterfaces() {
  // Both lists of procs are joined into one table under one interface name. The arrays are static
  // because the returned span refers to them after the function has ended.
  static const zev::ProcRow procs[] = {OLMPaintInterface_PROCS(ZEV_PROC_ROW)
                                           OLMPaintInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMPaintInterface", procs}};
  return interfaces;
}

}  // namespace olm
