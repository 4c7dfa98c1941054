// New paints.

#include "composite_paint_server.h"
#include "constant_paint_cache.h"
#include "eps_paint_server.h"
#include "function_shading.h"
#include "gradient_paint_server.h"
#include "image_paint_server.h"
#include "interfaces.h"
#include "mesh_shading.h"
#include "pattern_paint_server.h"
#include "pc_function.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// Values comes without a count, so it must hold one float for each component of the space.
ZEVContainer* OLMNewConstantServerProcV2(ZEVContainer* space, const float* values) {
  return ReportedInAnyRounding<ZEVContainer*>(nullptr, [&] {
    // The cache is created on the first call that finds none and stays in constantPaintCache for
    // later ones. Paints are obtained from it by space and values instead of being made here.
    ConstantPaintCache* cache = constantPaintCache.get();
    if (!cache) cache = &constantPaintCache.Emplace();
    return HandleOf(cache->GetPaint(ObjectOf<ColorSpace>(space), &Given(values)));
  });
}

// ---- Shadings ----

ShadingParameters ShadingOf(ZEVContainer* space, ZEVContainer* functions, const OLMMatrix* matrix,
                            const float* background, const OLMRect* bbox, int32_t antiAlias) {
  // The arguments common to the shading procs are gathered here. The space has to be in place
  // first, as the background's length depends on it. A null function list is acceptable at this
  // point.
  ShadingParameters parameters{Required<ColorSpace>(space), Optional<FunctionList>(functions),
                               MatrixOf(matrix)};
  // A null background leaves the vector empty, which is how a shading without one is told apart.
  // Otherwise one float per component is copied, four for a space with four components, so the
  // client's array is not needed afterwards.
  if (background)
    parameters.background.assign(background, background + parameters.space->NumComponents());
  // Without a box the member keeps its default, and RectOf is not called with null.
  if (bbox) parameters.bbox = RectOf(bbox);
  parameters.antiAlias = antiAlias;
  return parameters;
}

// One body serves the shadings that are described by a block of coordinates. Callers name Server,
// while Coords is left to be deduced from the proc type that the instantiation is bound to.
template <typename Server, typename Coords>
ZEVContainer* NewShadingWithCoords(ZEVContainer* space, const Coords* coords,
                                   ZEVContainer* functions, const OLMMatrix* matrix,
                                   const float* background, const OLMRect* bbox,
                                   int32_t antiAlias) {
  return Made([&] {
    return New<Server>(ShadingOf(space, functions, matrix, background, bbox, antiAlias),
                       Given(coords));
  });
}
// The published proc type to the left of the & supplies Coords and fixes the whole signature. If
// the interface's declaration changes, this binding stops compiling instead of being called with
// the wrong arguments.
constexpr ::OLMNewAxialShadingServerProcV2& OLMNewAxialShadingServerProcV2 =
    NewShadingWithCoords<ShadingAxialPaintServer>;
constexpr ::OLMNewRadialShadingServerProcV2& OLMNewRadialShadingServerProcV2 =
    NewShadingWithCoords<ShadingRadialPaintServer>;

ZEVContainer* OLMNewFunctionShadingServerProcV2(ZEVContainer* space,
                                                const FunctionShadingDomain* domain,
                                                ZEVContainer* functions, const OLMMatrix* matrix,
                                                const float* background, const OLMRect* bbox,
                                                int32_t antiAlias) {
  return Made([&] {
    // The domain brings a matrix of its own, which goes to the server beside the shading's matrix
    // and does not replace it.
    const FunctionShadingDomain& given = Given(domain);
    return New<ShadingFunctionPaintServer>(
        ShadingOf(space, functions, matrix, background, bbox, antiAlias),
        RectF{given.x0, given.y0, given.x1, given.y1}, MatrixOf(given.matrix));
  });
}

ZEVContainer* OLMNewGradientServerProcV4(OLMGradient* gradient, const OLMMatrix* matrix,
                                         float originX, float originY, float length, float angle,
                                         float focalDistance, float focalAngle, int32_t,
                                         int32_t transfer) {
  // A null gradient gives a null paint at once, before Made is entered.
  if (!gradient) return nullptr;
  return Made([&] {
    // Any nonzero transfer counts as true. The unnamed int32_t parameter before it is ignored.
    return GradientPaintServer::OfGradient(Ref<OLMGradient>(gradient),
                                           {MatrixOf(matrix), originX, originY, length, angle,
                                            focalDistance, focalAngle, transfer != 0});
  });
}
ZEVContainer* OLMNewGradientServerProcV3(OLMGradient* gradient, const OLMMatrix* matrix,
                                         float originX, float originY, float length, float angle,
                                         float focalDistance, float focalAngle,
                                         int32_t clientValue) {
  // The older proc is the newer one with transfer off. Its clientValue is passed along but lands
  // in the parameter that V4 leaves unnamed, so it has no effect on the paint.
  return OLMNewGradientServerProcV4(gradient, matrix, originX, originY, length, angle,
                                    focalDistance, focalAngle, clientValue, false);
}

// ---- Patterns and soft masks ----

Ref<DispListPort> CellOf(ZEVContainer* port) {
  // The container is first resolved as a port of any kind and then narrowed, since a pattern's
  // cell and a soft mask's group have to be display lists.
  return Ref<DispListPort>(&As<DispListPort>(ObjectOf<BasePort>(port)));
}

// The result is a function that gives 1 - x. With 0.25 on the stack, the program pushes 1, exch
// swaps the two so that 1 lies below 0.25, and sub leaves 0.75. The ends swap likewise: 0 becomes
// 1 and 1 becomes 0.
Ref<Function> NewInversion() {
  // The items, the block and the range are handed over by pointer, so they are static and outlast
  // the call.
  static constexpr OLMCalculatorItem kItems[] = {{OLMItemReal, {.real = 1}},
                                                 {OLMItemOperator, {.integer = OLMOpExch}},
                                                 {OLMItemOperator, {.integer = OLMOpSub}}};
  static constexpr OLMCalculatorBlock kProgram = {std::size(kItems), kItems};
  static constexpr float kUnit[] = {0, 1};
  return New<PCFunction>(FunctionSignature{.range = kUnit}, &kProgram);
}

ZEVContainer* OLMNewPatternServerProcV6(ZEVContainer* cell, const OLMMatrix* matrix,
                                        const OLMRect* bounds, const OLMPoint* steps,
                                        ZEVContainer* space, const float* values, int32_t type,
                                        uint32_t flags) {
  return Made([&] {
    // Both forms share the cell, matrix, bounds and remaining flags, so only form varies. The two
    // flags removed here are already expressed by the choice of form and by the mask's transfer
    // function, and the server does not get them a second time.
    const auto make = [&](auto form) {
      return New<PatternPaintServer>(CellOf(cell), MatrixOf(matrix), RectOf(bounds),
                                     flags & ~(OLMPatternInverted | OLMPatternSoftMask), form);
    };
    // For a soft mask the steps, space, values and type are ignored. The backdrop is 1 in
    // DeviceGray, which is white, and OLMPatternInverted adds the inverting transfer function.
    if (flags & OLMPatternSoftMask) {
      return make(PatternPaintServer::Mask{
          ColorSpace::DeviceGray(), {1}, flags & OLMPatternInverted ? NewInversion() : nullptr});
    }
    // Null steps become a zero point. The tiling gets a paint of its own if both space and values
    // are there; with either one missing it gets null, even if the other was given.
    return make(PatternPaintServer::Tiling{
        steps ? FloatPoint{steps->x, steps->y} : FloatPoint{},
        space && values ? Required<PaintServer>(OLMNewConstantServerProcV2(space, values))
                        : nullptr,
        type});
  });
}

ZEVContainer* OLMNewSoftMaskServerProc(ZEVContainer* group, const OLMMatrix* matrix,
                                       const OLMRect* bounds, uint32_t flags, ZEVContainer* space,
                                       const float* backdrop, ZEVContainer* transfer) {
  return Made([&] {
    PatternPaintServer::Mask mask{Required<ColorSpace>(space), {}, Optional<Function>(transfer)};
    // The smaller of the two sizes limits the copy, so it neither reads more floats than the space
    // has components nor writes past the mask's backdrop. Entries beyond the space's components
    // keep the zeros they were initialized with.
    std::copy_n(&Given(backdrop),
                std::min<size_t>(mask.space->NumComponents(), mask.backdrop.size()),
                mask.backdrop.begin());
    return New<PatternPaintServer>(CellOf(group), MatrixOf(matrix), RectOf(bounds), flags, mask);
  });
}

// ---- EPS ----

ZEVContainer* OLMNewEPSServerProc(ZEVContainer* client, ZEVContainer* image,
                                  const OLMIntRect* bounds, const OLMMatrix* matrix) {
  return Made([&] {
    // The converted rectangle needs an address for the constructor, and this local lends one for
    // the duration of the call. Null bounds are passed as a null pointer and not as the zero
    // rectangle, so the server can tell no bounds from empty ones.
    const Rect32 given = bounds ? RectOf(bounds) : Rect32{};
    return New<EPSPaintServer>(EPSClient::Of(client), Optional<ImageObj>(image),
                               bounds ? &given : nullptr, MatrixOf(matrix), MatrixOf(matrix));
  });
}
ZEVContainer* OLMNewEPSServerProcV2(ZEVContainer* client, const OLMIntRect* bounds,
                                    const OLMMatrix* matrix) {
  // Without an image argument, null is passed for it, which OLMNewEPSServerProc accepts.
  return OLMNewEPSServerProc(client, nullptr, bounds, matrix);
}
ZEVContainer* OLMNewEPSServer2Proc(ZEVContainer* client, ZEVContainer* image,
                                   const OLMMatrix* matrix, const OLMMatrix* paintMatrix) {
  return Made([&] {
    // Here the image is required and no bounds are given. A null paintMatrix falls back to matrix,
    // which gives the server the same matrix twice, just as OLMNewEPSServerProc does.
    return New<EPSPaintServer>(EPSClient::Of(client), Required<ImageObj>(image), nullptr,
                               MatrixOf(matrix), MatrixOf(paintMatrix ? paintMatrix : matrix));
  });
}

// ---- Meshes ----

Ref<MeshDataSource> MeshOf(ZEVContainer* mesh) {
  // Meshes arrive as data sources, so the container is resolved as ObjDataSource first and then
  // narrowed to the kind that the mesh servers read.
  return Ref<MeshDataSource>(&As<MeshDataSource>(ObjectOf<ObjDataSource>(mesh)));
}

// Types 8 and 9 are refused with an error, unknown ones without.
bool IsKnownMeshType(int32_t type) {
  constexpr int32_t kLastReserved = 9;
  // Types 8 and 9 pass this test so that their refusal comes later, inside Made. A type of 10
  // fails it, and the caller gets null without a shading ever being tried.
  return type == OLMMeshFreeForm || (type >= OLMMeshCoonsPatches && type <= kLastReserved);
}

ZEVContainer* OLMNewMeshShadingServerProcV2(ZEVContainer* space, int32_t type, ZEVContainer* mesh,
                                            const OLMMatrix* matrix, ZEVContainer* functions,
                                            const float* background, const OLMRect* bbox,
                                            int32_t antiAlias, int32_t clientWord) {
  // This test stands outside Made on purpose of order: an unknown type must return before the
  // space or the mesh is looked at.
  if (!IsKnownMeshType(type)) return nullptr;
  // The return type is written out because the two branches make different classes, which would
  // otherwise give the lambda conflicting types.
  return Made([&]() -> Ref<PaintServer> {
    const ShadingParameters shading =
        ShadingOf(space, functions, matrix, background, bbox, antiAlias);
    if (type == OLMMeshFreeForm)
      return New<ShadingFreePaintServer>(shading, MeshOf(mesh), clientWord);
    // Every known type but the free form arrives here, the reserved ones included.
    return New<ShadingPatchPaintServer>(shading, ShadingType{type}, MeshOf(mesh), clientWord);
  });
}

ZEVContainer* OLMNewLatticeShadingServerProcV2(ZEVContainer* space, ZEVContainer* mesh,
                                               int32_t verticesPerRow, const OLMMatrix* matrix,
                                               ZEVContainer* functions, const float* background,
                                               const OLMRect* bbox, int32_t antiAlias,
                                               int32_t clientWord) {
  return Made([&] {
    // The number of vertices per row has no place in the general mesh proc, which is why lattices
    // are made by this one.
    return New<ShadingLatticePaintServer>(
        ShadingOf(space, functions, matrix, background, bbox, antiAlias), MeshOf(mesh),
        verticesPerRow, clientWord);
  });
}

ZEVContainer* OLMNewMeshShadingFloatServerProc(ZEVContainer* space, int32_t type,
                                               ZEVSharedBuff* floats, const OLMMatrix* matrix,
                                               ZEVContainer* functions, const float* background,
                                               const OLMRect* bbox, int32_t noBackground) {
  // The type is tested only if there is a buffer. An unknown type with a buffer thus returns null
  // quietly, while a missing buffer goes on to the exception below whatever the type is.
  if (floats && !IsKnownMeshType(type)) return nullptr;
  return Made([&] {
    // The free form is a known type and passes the test above, so it has to be turned away here.
    if (!floats || type == OLMMeshFreeForm)
      throw OLMBadParamException("floats in a buffer can only be patches");
    // This proc has no arguments for antialiasing or a client word, so false and 0 stand in for
    // them. The shared buffer is wrapped as a mesh source, which lets the same patch server read
    // it.
    return New<ShadingPatchPaintServer>(
        ShadingOf(space, functions, matrix, background, bbox, false), ShadingType{type},
        NewFloatStreamMesh(zev::TZEVSharedBuffer::Share(floats)), 0, noBackground);
  });
}

ZEVContainer* OLMNewImageServerProcV2(ZEVContainer* image, const OLMMatrix* matrix,
                                      uint32_t flags) {
  return Made([&] {  // a client's paint replaces the soft mask
    // The other flag bits reach NewImageServer as they came.
    return NewImageServer(Required<ImageObj>(image), MatrixOf(matrix), flags & ~OLMImageMask);
  });
}

ZEVContainer* OLMNewCompositeServerProcV3(ZEVContainer* images, const OLMMatrix* matrix) {
  return Made([&]() -> Ref<PaintServer> {
    const auto list = Required<ImageList>(images);  // never empty
    // A single image needs no compositing, so it gets a plain image paint with no flags set. Both
    // branches use the same matrix, and the lambda names PaintServer as its result because they
    // make different classes.
    if (list->Objects().size() == 1)
      return New<ImagePaintServer>(list->Objects()[0], MatrixOf(matrix), 0);
    return New<CompositePaintServer>(list->Objects(), MatrixOf(matrix));
  });
}
// The reference can bind only if both versions have the same signature. Should V3 gain a
// parameter, V2 will need a function of its own.
constexpr ::OLMNewCompositeServerProcV2& OLMNewCompositeServerProcV2 = OLMNewCompositeServerProcV3;

}  // namespace

std::span<const PublishedInterface> PaintInterfaces() {
  // As there is no comma between the two macros, the rows must supply it. Earlier procs are listed
  // in the same array, so they are published under the same interface name as the current ones.
  static const zev::ProcRow procs[] = {OLMNewPaintInterface_PROCS(ZEV_PROC_ROW)
                                           OLMNewPaintInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMNewPaintInterface", procs}};
  return interfaces;
}

}  // namespace olm
