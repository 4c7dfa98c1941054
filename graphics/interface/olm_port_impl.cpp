// The procs of "Port": the drawing operations that every kind of port takes.

#include <bit>
#include <cmath>

#include "interfaces.h"
#include "interp_function.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// ---- The port itself ----

int32_t OLMPortGetPortTypeProc(ZEVContainer* port) {
  return StoredOr(int32_t{OLMNoType}, port,
                  [](const BasePort& p) { return static_cast<int32_t>(p.GetPortType()); });
}

// Both ways out return a new reference, so the client always has one to release. A handle that is
// no port gives an unknown error and not null, which would be easy to take for success.
ZEVError* OLMPortGetZEVErrorProc(ZEVContainer* port) {
  try {
    return ObjectOf<BasePort>(port).GetZEVError().NewReference();
  } catch (...) {
    return CZEVError(ZEVErrorUnknown).NewReference();
  }
}

// Gives 1 while the port holds an error, else 0; a handle that is no port gives 0 too. The port is
// taken as const, so asking does not clear the error, and OLMPortPeekErrorProc can share this
// code.
int32_t OLMPortGetErrorProc(ZEVContainer* port) {
  return StoredOr(0, port,
                  [](const BasePort& p) { return int{p.GetZEVError().Error() != nullptr}; });
}
int32_t OLMPortPeekErrorProc(ZEVContainer* port) { return OLMPortGetErrorProc(port); }
void OLMPortSetErrorProc(ZEVContainer*) {}

uint32_t OLMPortOptionsProcV2(ZEVContainer* port, int32_t operation, uint32_t bits) {
  // A read takes the const way and ignores bits. Every other operation returns whatever
  // PortOptions returns for it.
  if (operation == OLMOptionsRead)
    return StoredOr(0u, port, [](const BasePort& p) { return p.GetPortOptions(); });
  return StoredOr(0u, port, [&](BasePort& p) { return p.PortOptions(operation, bits); });
}
uint32_t OLMPortOptionsProc(ZEVContainer* port, int32_t operation, uint32_t bits) {
  // Unlike OLMPortOptionsProcV2, this returns the options as they are after the operation: the
  // first result is dropped and the options are read anew. Both steps share one lambda, so if the
  // first throws, the second is skipped and the answer is 0.
  return StoredOr(0u, port, [&](BasePort& p) {
    p.PortOptions(operation, bits);
    return p.PortOptions(OLMOptionsRead, 0);
  });
}

void OLMPortSetTextGridSizeProc(ZEVContainer* port, int32_t size) {
  Stored(port, [&](BasePort& p) { p.textGridSize = size; });
}

// ---- Plates ----

int32_t OLMPortIsSpotColorPlateProc(ZEVContainer* port, const char* colorant) {
  return StoredOr(0, port,
                  [&](const BasePort& p) { return int{p.IsSpotColorPlate(colorant, true)}; });
}
int32_t OLMPortIsSpotColorCsProc(ZEVContainer* port, ZEVContainer* space) {
  return StoredOr(0, port, [&](const BasePort& p) {
    // The space is resolved inside the lambda, so a bad handle for it is treated as an error of
    // this port, with 0 as the answer.
    return int{p.IsSpotColorCs(ObjectOf<ColorSpace>(space))};
  });
}
void OLMPortDefineSpotColorPlateProcV2(ZEVContainer* port, ZEVContainer* space) {
  Stored(port, [&](BasePort& p) { p.DefineSpotColorPlate(Required<ColorSpace>(space)); });
}
void OLMPortDefineAllSpotColorsAsPlatesProc(ZEVContainer* port, int32_t) {
  Stored(port, [](BasePort&) {});  // no port does it
}

// ---- Blending in linear light ----

void OLMPortSetLinearizationFunctionProc(ZEVContainer* port, ZEVContainer* function) {
  // A null function is allowed and takes away the present one, as a gamma of 1 does in
  // OLMPortSetBlendingGammaProc.
  Stored(port, [&](BasePort& p) { p.linearization.SetFunction(Optional<Function>(function)); });
}
void OLMPortSetBlendingGammaProc(ZEVContainer* port, float gamma) {
  Stored(port, [&](BasePort& p) {
    const OLMInterpFunctionParams power{nullptr, nullptr, gamma};
    // An exponent of 1 maps each value to itself, so no function is set in that case and an
    // earlier one is dropped. A gamma of 2.2 makes a new InterpFunction with 2.2 as its exponent.
    p.linearization.SetFunction(gamma == 1 ? nullptr
                                           : New<InterpFunction>(FunctionSignature{}, power));
  });
}
float OLMPortGetBlendingGammaProc(ZEVContainer*) { return 1; }

// ---- Path ----

// The fast path of frequent calls, which a port with a graphics state only stores there. This needs
// no arithmetic, and so not the library's own rounding mode: reading the host's takes longer than
// the rest of the call.
template <auto OfAny, auto OfStatePort, typename... Arguments>
void WriteDown(ZEVContainer* handle, Arguments... arguments) {
  // The port is only peeked at and not kept alive, so this template suits only methods that cannot
  // release the port on their way. OLMPortSetColorServerProcV4 shows what is needed otherwise.
  auto* port = static_cast<BasePort*>(PeekContainerImpl(handle, ObjectClass::Port));
  // A handle that is no port goes to the ordinary call as well, which deals with the error. Past
  // this line the port has a graphics state, and the cast to GStatePort below relies on just that.
  if (!port || !port->GetGState()) return StoredCall<OfAny>(handle, arguments...);
  try {
    // Has to span the call. It ends with the try block, so it is already over when an error is
    // stored below.
    const Operation operation(*port);
    (static_cast<GStatePort*>(port)->*OfStatePort)(arguments...);
  } catch (...) {
    // The exception must not travel into the host, so it ends here as the port's error.
    StoreCurrentError(port);
  }
}

// The same for a point that no matrix transforms. The little arithmetic that is left is exact, and
// causes no floating-point traps in the host, unless a coordinate is huge, infinite or NaN.
template <auto OfAny, auto OfStatePort>
void WriteDownPoint(ZEVContainer* handle, float x, float y) {
  // Floats without their sign sort like their bit patterns read as integers, so one integer
  // comparison finds huge values, infinities and NaNs alike. 2 to the power of 100 is 0x71800000
  // and infinity is 0x7F800000, with the NaNs above it; -1 is 0xBF800000, which becomes 0x3F800000
  // and passes. No floating-point comparison takes place that could trap on a NaN.
  constexpr uint32_t kNoSign = 0x7FFFFFFF, kLarge = std::bit_cast<uint32_t>(0x1p100f);
  const auto isLarge = [](float v) { return (std::bit_cast<uint32_t>(v) & kNoSign) >= kLarge; };
  const auto* port = static_cast<BasePort*>(PeekContainerImpl(handle, ObjectClass::Port));
  const BaseGState* state = port ? port->GetGState() : nullptr;
  // The state is tested first because the path is reached through it. A matrix with a proc means
  // that the point will be transformed, which is real arithmetic and so needs the ordinary call.
  if (!state || state->Path().Matrix().Proc() || isLarge(x) || isLarge(y))
    return StoredCall<OfAny>(handle, x, y);
  WriteDown<OfAny, OfStatePort>(handle, x, y);
}

// The first method serves the ordinary call, the second the fast path. Both must name the same
// operation, or the result would depend on the kind of port.
constexpr ::OLMPortNewPathProc& OLMPortNewPathProc =
    WriteDown<&BasePort::NewPath, &GStatePort::NewPath>;
constexpr ::OLMPortMoveToProc& OLMPortMoveToProc =
    WriteDownPoint<&BasePort::MoveTo, &GStatePort::MoveTo>;
constexpr ::OLMPortLineToProc& OLMPortLineToProc =
    WriteDownPoint<&BasePort::LineTo, &GStatePort::LineTo>;
constexpr ::OLMPortCurveToProc& OLMPortCurveToProc = StoredCall<&BasePort::CurveTo>;
constexpr ::OLMPortClosePathProc& OLMPortClosePathProc =
    WriteDown<&BasePort::ClosePath, &GStatePort::ClosePath>;
constexpr ::OLMPortRMoveToProc& OLMPortRMoveToProc = StoredCall<&BasePort::RMoveTo>;
constexpr ::OLMPortCurveToVProc& OLMPortCurveToVProc = StoredCall<&BasePort::CurveToV>;
constexpr ::OLMPortRectProc& OLMPortRectProc = StoredCall<&BasePort::Rect>;

void OLMPortHintedMoveToProc(ZEVContainer* port, const OLMHintedPoint* to) {
  // The pointer is checked inside the lambda, so that a missing point becomes an error of the
  // port.
  Stored(port, [&](BasePort& p) { p.HintedMoveTo(Given(to)); });
}
void OLMPortHintedLineToProc(ZEVContainer* port, const OLMHintedPoint* to) {
  Stored(port, [&](BasePort& p) { p.HintedLineTo(Given(to)); });
}
void OLMPortHintedCurveToProc(ZEVContainer* port, const OLMHintedPoint* control1,
                              const OLMHintedPoint* control2, const OLMHintedPoint* to) {
  // All three points are checked before HintedCurveTo is entered, so a missing one leaves the path
  // as it was.
  Stored(port, [&](BasePort& p) { p.HintedCurveTo(Given(control1), Given(control2), Given(to)); });
}

// ---- State ----

constexpr ::OLMPortGSaveProc& OLMPortGSaveProc = StoredCall<&BasePort::GSave>;
constexpr ::OLMPortGRestoreProc& OLMPortGRestoreProc = StoredCall<&BasePort::GRestore>;
constexpr ::OLMPortTranslateProc& OLMPortTranslateProc = StoredCall<&BasePort::Translate>;
constexpr ::OLMPortScaleProc& OLMPortScaleProc = StoredCall<&BasePort::Scale>;
constexpr ::OLMPortRotateProc& OLMPortRotateProc = StoredCall<&BasePort::Rotate>;
void OLMPortConcatProc(ZEVContainer* port, const OLMMatrix* matrix) {
  // Needs a lambda where its neighbours use StoredCall directly, because the client's matrix must
  // be converted first.
  Stored(port, [&](BasePort& p) { p.Concat(MatrixOf(matrix)); });
}

constexpr ::OLMPortSetFlatProc& OLMPortSetFlatProc = StoredCall<&BasePort::SetFlat>;
constexpr ::OLMPortSetSmoothnessProc& OLMPortSetSmoothnessProc =
    StoredCall<&BasePort::SetSmoothness>;
constexpr ::OLMPortSetLineWidthProc& OLMPortSetLineWidthProc = StoredCall<&BasePort::SetLineWidth>;
constexpr ::OLMPortSetLineCapProc& OLMPortSetLineCapProc = StoredCall<&BasePort::SetLineCap>;
constexpr ::OLMPortSetLineJoinProc& OLMPortSetLineJoinProc = StoredCall<&BasePort::SetLineJoin>;
constexpr ::OLMPortSetMiterLimitProc& OLMPortSetMiterLimitProc =
    StoredCall<&BasePort::SetMiterLimit>;
constexpr ::OLMPortSetStrokeAdjustProc& OLMPortSetStrokeAdjustProc =
    StoredCall<&BasePort::SetStrokeAdjust>;
void OLMPortSetLineDashProc(ZEVContainer* port, float phase, int32_t count, const float* dashes) {
  Stored(port, [&](BasePort& p) {
    // Must come before the cast to size_t below, which would turn -1 into the largest possible
    // size.
    if (count < 0) throw OLMBadParamException("the count of dashes is negative");
    // Called only for its check. With a count of 0 the pointer may be null, and SetLineDash gets
    // an empty span.
    if (count > 0) Given(dashes);
    p.SetLineDash(phase, {dashes, static_cast<size_t>(count)});
  });
}

constexpr ::OLMPortSetOverPrintProc& OLMPortSetOverPrintProc = StoredCall<&BasePort::SetOverPrint>;
constexpr ::OLMPortSetBlendingModeProc& OLMPortSetBlendingModeProc =
    StoredCall<&BasePort::SetBlendingMode>;
constexpr ::OLMPortSetAlphaProc& OLMPortSetAlphaProc =
    WriteDown<&BasePort::SetAlpha, &GStatePort::SetAlpha>;

// Shared by both ways through OLMPortSetColorServerProcV4, and leaves exceptions to the caller.
// Only the lowest bit of alphaIsShape counts: 1 and 3 mean true, 0 and 2 mean false.
void SetColor(BasePort& port, ZEVContainer* paint, const OLMMatrix* matrix, int32_t alphaIsShape) {
  port.SetColorServer(Required<PaintServer>(paint), MatrixOf(matrix), alphaIsShape & 1);
}
void OLMPortSetColorServerProcV4(ZEVContainer* handle, ZEVContainer* paint, const OLMMatrix* matrix,
                                 int32_t alphaIsShape) {
  auto* port = static_cast<BasePort*>(PeekContainerImpl(handle, ObjectClass::Port));
  const auto* server = static_cast<PaintServer*>(PeekContainerImpl(paint, ObjectClass::Paint));
  // The short way is only for a constant paint on a port with a graphics state. Wrong handles fail
  // these tests too and so reach the ordinary way, where resolving them again raises the error.
  if (!port || !port->GetGState() || !server || server->Kind() != PaintKind::Constant)
    return Stored(handle, [&](BasePort& p) { SetColor(p, paint, matrix, alphaIsShape); });
  // Like WriteDown, but keeps the port alive: releasing its present paint may call the client.
  const KeptAlive kept(*port);
  // The port is kept alive from outside the try block, so that it still exists when the handler
  // stores an error in it.
  try {
    const Operation operation(*port);
    // Resolves the paint once more from its handle; the pointer peeked at above served only to
    // learn its kind.
    SetColor(*port, paint, matrix, alphaIsShape);
  } catch (...) {
    StoreCurrentError(port);
  }
}
void OLMPortRemoveAlphaServerProc(ZEVContainer* port) {
  // A null server stands for having none, so the matrix and the flag beside it are mere fillers.
  Stored(port, [](BasePort& p) { p.SetAlphaServer(nullptr, {}, false); });
}
void OLMPortSetAlphaServerProcV4(ZEVContainer* port, ZEVContainer* paint, const OLMMatrix* matrix,
                                 int32_t isShape) {
  // Here null is a request to remove the alpha server and not a mistake. It has to be caught
  // before Required, which is for paints that must be given; matrix and isShape are ignored in
  // this case.
  if (!paint) return OLMPortRemoveAlphaServerProc(port);
  Stored(port, [&](BasePort& p) {
    p.SetAlphaServer(Required<PaintServer>(paint), MatrixOf(matrix), isShape & 1);
  });
}

void OLMPortSetTransferProc(ZEVContainer* port, ZEVContainer* first, ZEVContainer* second,
                            ZEVContainer* third, ZEVContainer* fourth) {
  Stored(port, [&](BasePort& p) {
    // Each of the four functions may be null on its own and is passed on in its own position.
    p.SetTransfer(Optional<Function>(first), Optional<Function>(second), Optional<Function>(third),
                  Optional<Function>(fourth));
  });
}
void OLMPortSetHalftoneProc(ZEVContainer* port, ZEVContainer* halftone) {
  Stored(port, [&](BasePort& p) {
    // A null halftone gives an empty reference. Any other handle must be of the Halftone class,
    // and it is looked up inside the lambda so that a failure is kept in the port.
    p.SetHalftone(
        Ref<OLMObject>(halftone ? GetContainerImpl(halftone, ObjectClass::Halftone) : nullptr));
  });
}

// ---- Painting and clipping: the earlier procs only keep the error, the later ones return it ----

constexpr ::OLMPortFillProc& OLMPortFillProc = StoredCall<&BasePort::Fill>;
constexpr ::OLMPortFillProcV2& OLMPortFillProcV2 = ReturnedCall<&BasePort::Fill>;
constexpr ::OLMPortEOFillProc& OLMPortEOFillProc = StoredCall<&BasePort::EOFill>;
constexpr ::OLMPortEOFillProcV2& OLMPortEOFillProcV2 = ReturnedCall<&BasePort::EOFill>;
constexpr ::OLMPortFillClipProc& OLMPortFillClipProc = StoredCall<&BasePort::FillClip>;
constexpr ::OLMPortFillClipProcV2& OLMPortFillClipProcV2 = ReturnedCall<&BasePort::FillClip>;
constexpr ::OLMPortStrokeProc& OLMPortStrokeProc = StoredCall<&BasePort::Stroke>;
constexpr ::OLMPortStrokeProcV2& OLMPortStrokeProcV2 = ReturnedCall<&BasePort::Stroke>;
constexpr ::OLMPortClipProc& OLMPortClipProc = StoredCall<&BasePort::Clip>;
constexpr ::OLMPortClipProcV2& OLMPortClipProcV2 = ReturnedCall<&BasePort::Clip>;
constexpr ::OLMPortEOClipProc& OLMPortEOClipProc = StoredCall<&BasePort::EOClip>;
constexpr ::OLMPortEOClipProcV2& OLMPortEOClipProcV2 = ReturnedCall<&BasePort::EOClip>;
constexpr ::OLMPortStrokePathClipProc& OLMPortStrokePathClipProc =
    StoredCall<&BasePort::StrokePathClip>;
constexpr ::OLMPortStrokePathClipProcV2& OLMPortStrokePathClipProcV2 =
    ReturnedCall<&BasePort::StrokePathClip>;
constexpr ::OLMPortEndTransparencyGroupProc& OLMPortEndTransparencyGroupProc =
    StoredCall<&BasePort::EndTransparencyGroup>;
constexpr ::OLMPortEndTransparencyGroupProcV2& OLMPortEndTransparencyGroupProcV2 =
    ReturnedCall<&BasePort::EndTransparencyGroup>;

// Gives both procs below the same operation, so that they differ only in what happens to an error.
// The lambda copies the pointer to the bounds and not the rectangle, so it must run before the
// client's call returns. Handles are resolved only when it runs, within the error handling of the
// caller.
auto StartingGroup(const OLMRect* bounds, ZEVContainer* space, int32_t isolated, int32_t knockout) {
  return [=](BasePort& p) {
    // Any nonzero number counts as true here, so an isolated of 2 sets its flag, unlike
    // alphaIsShape in SetColor. The two flags are independent and may both be set.
    p.StartTransparencyGroup(RectOf(bounds), Optional<ColorSpace>(space),
                             (isolated ? kGroupIsolated : 0) | (knockout ? kGroupKnockout : 0));
  };
}
void OLMPortStartTransparencyGroupProc(ZEVContainer* port, const OLMRect* bounds,
                                       ZEVContainer* space, int32_t isolated, int32_t knockout) {
  Stored(port, StartingGroup(bounds, space, isolated, knockout));
}
ZEVError* OLMPortStartTransparencyGroupProcV2(ZEVContainer* port, const OLMRect* bounds,
                                              ZEVContainer* space, int32_t isolated,
                                              int32_t knockout) {
  return Returned(port, StartingGroup(bounds, space, isolated, knockout));
}

// Captures the handle and the matrix pointer as they are, so this lambda too is good only during
// the client's call. The image must be given, and that is checked when the lambda runs.
auto PaintingImage(ZEVContainer* image, const OLMMatrix* matrix, uint32_t flags) {
  return [=](BasePort& p) { p.Image(Required<ImageObj>(image), MatrixOf(matrix), flags); };
}
void OLMPortImageProc(ZEVContainer* port, ZEVContainer* image, const OLMMatrix* matrix,
                      uint32_t flags) {
  Stored(port, PaintingImage(image, matrix, flags));
}
ZEVError* OLMPortImageProcV2(ZEVContainer* port, ZEVContainer* image, const OLMMatrix* matrix,
                             uint32_t flags) {
  return Returned(port, PaintingImage(image, matrix, flags));
}

auto FillingShading(ZEVContainer* paint) {
  return [=](BasePort& p) { p.ShadingFill(Required<PaintServer>(paint)); };
}
void OLMPortShadingFillProc(ZEVContainer* port, ZEVContainer* paint) {
  Stored(port, FillingShading(paint));
}
ZEVError* OLMPortShadingFillProcV2(ZEVContainer* port, ZEVContainer* paint) {
  return Returned(port, FillingShading(paint));
}

// ---- Text ----

template <auto Method, typename TextRun>
void StoredText(ZEVContainer* port, const TextRun* run, uint32_t mode, const OLMMatrix* matrix) {
  // Given checks the run, and its address is then taken again because the methods want a pointer.
  // TextRun is deduced from the proc type, which lets Show and ShowFloat share this template
  // though their runs may differ in type.
  Stored(port, [&](BasePort& p) { (p.*Method)(&Given(run), MatrixOf(matrix), mode); });
}
template <auto Method, typename TextRun>
ZEVError* ReturnedText(ZEVContainer* port, const TextRun* run, uint32_t mode,
                       const OLMMatrix* matrix) {
  return Returned(port, [&](BasePort& p) { (p.*Method)(&Given(run), MatrixOf(matrix), mode); });
}
// The version numbers do not line up across the text procs: for Show and ShowFloat it is V3 that
// returns the error, for TextClip already V2.
constexpr ::OLMPortShowProcV2& OLMPortShowProcV2 = StoredText<&BasePort::Show>;
constexpr ::OLMPortShowProcV3& OLMPortShowProcV3 = ReturnedText<&BasePort::Show>;
constexpr ::OLMPortTextClipProc& OLMPortTextClipProc = StoredText<&BasePort::TextClip>;
constexpr ::OLMPortTextClipProcV2& OLMPortTextClipProcV2 = ReturnedText<&BasePort::TextClip>;
constexpr ::OLMPortShowFloatProcV2& OLMPortShowFloatProcV2 = StoredText<&BasePort::ShowFloat>;
constexpr ::OLMPortShowFloatProcV3& OLMPortShowFloatProcV3 = ReturnedText<&BasePort::ShowFloat>;

}  // namespace

std::span<const PublishedInterface> PortInterfaces() {
  // A proc must be in one of these two lists to be in the table at all. The table is static
  // because the interface and the returned span outlive this call.
  static const zev::ProcRow procs[] = {OLMPortInterface_PROCS(ZEV_PROC_ROW)
                                           OLMPortInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMPortInterface", procs}};
  return interfaces;
}

}  // namespace olm
