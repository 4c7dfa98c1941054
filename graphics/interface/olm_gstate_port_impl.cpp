// The procs of "GStatePort": queries of the graphics state, the path and the clip.

#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// The casts between these types below rest on this check. It compares sizes alone, so the order
// and the type of the fields must be kept in step by hand.
static_assert(sizeof(OLMMatrix) == sizeof(FloatMatrix) && sizeof(OLMPoint) == sizeof(FloatPoint));

int32_t OLMGStatePortIsGStatePortProc(ZEVContainer* port) {
  return Reported(0, [&] {
    // A dynamic_cast of a null pointer gives null, so a failed search and a port of another class
    // both end in 0 here.
    OLMObject* object = FindContainerImpl(port, ObjectClass::Port);
    return int{dynamic_cast<GStatePort*>(object) != nullptr};
  });
}

// ---- Matrix ----

const OLMMatrix* OLMGStatePortGetHVNMatrixProc(ZEVContainer* port) {
  // This hands out the address of the matrix that GetMatrix refers to, seen as an OLMMatrix,
  // whereas the next proc fills in a copy that the caller owns.
  return StoredOr<const OLMMatrix*>(nullptr, port, [](const GStatePort& p) {
    return reinterpret_cast<const OLMMatrix*>(&p.GetMatrix());
  });
}
void OLMGStatePortGetMatrixProc(ZEVContainer* port, OLMMatrix* matrix) {
  Stored(port, [&](const GStatePort& p) {
    const FloatMatrix& m = p.GetMatrix();
    // The six values are placed by position, so OLMMatrix must keep declaring them in this order.
    Given(matrix) = {m.a, m.b, m.c, m.d, m.tx, m.ty};
  });
}
void OLMGStatePortSetMatrixProc(ZEVContainer* port, const OLMMatrix* matrix) {
  Stored(port, [&](GStatePort& p) { p.SetMatrix(MatrixOf(matrix)); });
}

// ---- The rest of the state ----

void OLMGStatePortGetStrokeParamsProc(ZEVContainer* port, float* lineWidth, float* dashPhase,
                                      int32_t* dashCount, const float** dashes, int32_t* lineCap,
                                      int32_t* lineJoin, float* miterLimit, int32_t* strokeAdjust) {
  Stored(port, [&](const GStatePort& p) {
    const StrokeParams& stroke = p.GetGState()->stroke;
    Put(lineWidth, stroke.lineWidth);
    Put(dashPhase, stroke.dashPhase);
    // The count and the pointer belong together. A solid line has no dashes: the count is then 0
    // and the pointer must not be read. The array is the stroke's own and not a copy.
    Put(dashCount, static_cast<int32_t>(stroke.dashes.size()));
    Put(dashes, stroke.dashes.data());
    Put(lineCap, static_cast<int32_t>(stroke.lineCap));
    Put(lineJoin, static_cast<int32_t>(stroke.lineJoin));
    Put(miterLimit, stroke.miterLimit);
    Put(strokeAdjust, int32_t{stroke.strokeAdjust});
  });
}
void OLMGStatePortGetTransparencyGroupInfoProc(ZEVContainer* port, int32_t* depth,
                                               int32_t* isolated, int32_t* knockout) {
  Stored(port, [&](const GStatePort& p) {
    const BaseGState& state = *p.GetGState();
    Put(depth, state.groupDepth);
    // Comparing with 0 turns a bit of any position into 0 or 1. With just kGroupKnockout set,
    // isolated becomes 0 and knockout becomes 1.
    Put(isolated, int32_t{(state.groupFlags & kGroupIsolated) != 0});
    Put(knockout, int32_t{(state.groupFlags & kGroupKnockout) != 0});
  });
}
ZEVContainer* OLMGStatePortGetColorServerProcV2(ZEVContainer* port) {
  // The type has to be named, since nullptr alone would not tell the template that a container
  // pointer is returned.
  return StoredOr<ZEVContainer*>(
      nullptr, port, [](const GStatePort& p) { return HandleOf(p.GetGState()->colorServer); });
}
ZEVContainer* OLMGStatePortGetAlphaServerProcV2(ZEVContainer* port) {
  return StoredOr<ZEVContainer*>(
      nullptr, port, [](const GStatePort& p) { return HandleOf(p.GetGState()->alphaServer); });
}

// ---- Path ----

// Passes segments on to a client, who may leave procs out.
class ClientPath : public PathSegmentSink {
 public:
  ClientPath(OLMPathMoveProc* move, OLMPathLineProc* line, OLMPathCurveProc* curve,
             OLMPathCloseProc* close, void* client)
      : move_(move), line_(line), curve_(curve), close_(close), client_(client) {}

  // A proc that was left out counts as one that returned true, so a client interested in lines
  // alone does not have to supply the other three. Otherwise the client's own answer is passed
  // back to the iteration.
  bool Move(FloatPoint to) override { return !move_ || move_(&Border(to), client_); }
  bool Line(FloatPoint to) override { return !line_ || line_(&Border(to), client_); }
  bool Curve(FloatPoint control1, FloatPoint control2, FloatPoint to) override {
    return !curve_ || curve_(&Border(control1), &Border(control2), &Border(to), client_);
  }
  bool Close() override { return !close_ || close_(client_); }

 private:
  // This views the same bytes as the other point type without copying. The points are by-value
  // parameters of the methods above, so the addresses a client receives are good during its
  // callback and no longer; it has to copy what it wants to keep.
  static const OLMPoint& Border(const FloatPoint& point) {
    return reinterpret_cast<const OLMPoint&>(point);
  }

  OLMPathMoveProc* move_;
  OLMPathLineProc* line_;
  OLMPathCurveProc* curve_;
  OLMPathCloseProc* close_;
  void* client_;
};

void OLMGStatePortIteratePathSegsProc(ZEVContainer* port, OLMPathMoveProc* move,
                                      OLMPathLineProc* line, OLMPathCurveProc* curve,
                                      OLMPathCloseProc* close, void* client) {
  Stored(port, [&](GStatePort& p) {
    // The adapter lives on the stack for this one iteration, and the client pointer is passed
    // through it unread.
    ClientPath path(move, line, curve, close, client);
    p.IteratePathSegs(path);
  });
}

// ---- Comments ----

int32_t OLMGStatePortPSPassThroughProcV2() { return 0; }
void OLMGStatePortAddCommentProc(ZEVContainer* port, int32_t kind, const void* data,
                                 size_t length) {
  // Nothing here needs the graphics state, so the lambda asks for no more than a BasePort.
  Stored(port, [&](BasePort& p) { p.AddComment(kind, data, length); });
}

}  // namespace

std::span<const PublishedInterface> GStatePortInterfaces() {
  // This array and the next are static because the returned span still refers to them after the
  // function has ended.
  static const zev::ProcRow procs[] = {OLMGStatePortInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMGStatePortInterface", procs}};
  return interfaces;
}

}  // namespace olm
