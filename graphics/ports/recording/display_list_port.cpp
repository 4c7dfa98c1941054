// The recording half of a display list. display_list_player.cpp reads what is written here.

#include "display_list_port.h"

#include <cstring>

#include "content_digest.h"
#include "kept_objects.h"
#include "paint_snapshots.h"
#include "record_format.h"
#include "record_stream.h"

namespace olm {

// The stream names paints, fonts, functions, spaces and halftones by id only; kept_ holds the
// objects behind the ids, so the records can be played only together with it.
DispListPort::DispListPort(zev::CZEVPositionableStream stream, bool snapshotPaints,
                           bool dropComments)
    : BasePort(PortType::DisplayList, nullptr),
      stream_(New<RecordStream>(std::move(stream))),
      kept_(std::make_unique<KeptObjects>()),
      snapshotPaints_(snapshotPaints),
      dropComments_(dropComments) {}

// An exception that left a destructor would end the program, so a failed flush is reported to the
// client instead.
DispListPort::~DispListPort() {
  try {
    stream_->Flush();
  } catch (const std::exception& failure) {
    zev::ZEVClientReportError(failure.what());
  }
}

int64_t DispListPort::RecordedBytes() const { return stream_->End(); }

// Stands for what the list would paint without reading it. IsNew ends the recursion when a list is
// met again through its own paints.
void DispListPort::AddContent(ContentDigest& digest) const {
  if (!digest.IsNew(this)) return;
  // Recording adds to the stream, so the length tells a list from its own earlier state.
  digest.Add(static_cast<uint64_t>(RecordedBytes()));
  if (hasText_) digest.AddAnswers();
  // The length doesn't show a change inside a paint that was recorded by id, so those paints add
  // their own content.
  for (const PaintServer* paint : changingPaints_) paint->AddContent(digest);
}

// The fields land in the stream in the order given and carry no type. What is passed here must
// match what the player reads for the opcode, which is why callers widen a bool to int32_t.
template <typename... Fields>
void DispListPort::Record(Opcode opcode, const Fields&... fields) {
  stream_->Write(static_cast<uint32_t>(opcode), fields...);
}

// Writes the word, the fields and then the matrix, unless it is an identity: then the bit stays
// clear and the player supplies one. Whatever else belongs to the record, such as an id or text
// runs, is written by the caller right afterwards.
void DispListPort::RecordWithMatrix(Opcode opcode, uint32_t bits, std::span<const uint32_t> fields,
                                    const FloatMatrix& matrix) {
  if (!matrix.IsIdentity()) bits |= kHasMatrix;
  stream_->Write(static_cast<uint32_t>(opcode) | bits);
  stream_->WriteBytes(fields.data(), fields.size_bytes());
  if (bits & kHasMatrix) stream_->Write(matrix);
}

void DispListPort::AddComment(int32_t kind, const void* data, size_t length) {
  if (dropComments_) return;
  // The length is stored as an int32_t, so a larger one could not be read back. Null data are fine
  // for an empty comment.
  if (length > INT32_MAX || (length > 0 && !data))
    throw OLMBadParamException("the data of a comment are missing or too long");
  Record(Opcode::Comment, kind, static_cast<int32_t>(length));
  stream_->WriteBytes(data, length);
}

// ---- Path ----

void DispListPort::NewPath() { Record(Opcode::NewPath); }
// Every segment is a record of its own, even in a long path; it is the player that gathers
// neighbours of the same kind.
void DispListPort::MoveTo(float x, float y) { Record(Opcode::MoveTo, x, y); }
void DispListPort::RMoveTo(float dx, float dy) { Record(Opcode::RMoveTo, dx, dy); }
void DispListPort::LineTo(float x, float y) { Record(Opcode::LineTo, x, y); }
void DispListPort::CurveTo(float x1, float y1, float x2, float y2, float x3, float y3) {
  Record(Opcode::CurveTo, x1, y1, x2, y2, x3, y3);
}
void DispListPort::CurveToV(float x2, float y2, float x3, float y3) {
  Record(Opcode::CurveToV, x2, y2, x3, y3);
}
void DispListPort::ClosePath() { Record(Opcode::ClosePath); }

namespace {

// The size of a point follows from the entry count in its header, which is copied out first.
int32_t BytesOf(const OLMHintedPoint* point) {
  HintedPointHeader header;
  std::memcpy(&header, point, sizeof header);
  // The count is checked before a size is computed from it, and the size must fit the int32_t that
  // precedes the point in the stream.
  if (header.entries < 0 || header.PointBytes() > INT32_MAX)
    throw OLMBadParamException("a hinted point has a wrong size");
  return static_cast<int32_t>(header.PointBytes());
}

}  // namespace

// One opcode, then for each point its length and its bytes. The player knows from the opcode
// whether one or three points follow.
void DispListPort::RecordHinted(Opcode opcode,
                                std::initializer_list<const OLMHintedPoint*> points) {
  for (const OLMHintedPoint* point : points) BytesOf(point);  // refuses before anything is written
  Record(opcode);
  for (const OLMHintedPoint* point : points) {
    stream_->Write(BytesOf(point));
    stream_->WriteBytes(point, BytesOf(point));
  }
}

void DispListPort::HintedMoveTo(const OLMHintedPoint& to) {
  RecordHinted(Opcode::HintedMoveTo, {&to});
}
void DispListPort::HintedLineTo(const OLMHintedPoint& to) {
  RecordHinted(Opcode::HintedLineTo, {&to});
}
void DispListPort::HintedCurveTo(const OLMHintedPoint& control1, const OLMHintedPoint& control2,
                                 const OLMHintedPoint& to) {
  RecordHinted(Opcode::HintedCurveTo, {&control1, &control2, &to});
}

// ---- State ----

void DispListPort::GSave() { Record(Opcode::GSave); }
void DispListPort::GRestore() { Record(Opcode::GRestore); }
void DispListPort::Translate(float x, float y) { Record(Opcode::Translate, x, y); }
void DispListPort::Scale(float sx, float sy) { Record(Opcode::Scale, sx, sy); }
void DispListPort::Concat(const FloatMatrix& matrix) { Record(Opcode::Concat, matrix); }
void DispListPort::SetLineWidth(float width) { Record(Opcode::SetLineWidth, width); }
void DispListPort::SetMiterLimit(float limit) { Record(Opcode::SetMiterLimit, limit); }
void DispListPort::SetLineCap(int32_t cap) { Record(Opcode::SetLineCap, cap); }
void DispListPort::SetLineJoin(int32_t join) { Record(Opcode::SetLineJoin, join); }
void DispListPort::SetFlat(float flatness) { Record(Opcode::SetFlat, flatness); }
void DispListPort::SetSmoothness(float smoothness) { Record(Opcode::SetSmoothness, smoothness); }
void DispListPort::SetStrokeAdjust(bool adjust) {
  Record(Opcode::SetStrokeAdjust, int32_t{adjust});
}

// The count goes ahead of the dashes, as the player needs it to know how many floats to read. An
// empty pattern is recorded as a count of 0 with nothing after it.
void DispListPort::SetLineDash(float phase, std::span<const float> dashes) {
  Record(Opcode::SetLineDash, phase, static_cast<int32_t>(dashes.size()));
  stream_->WriteBytes(dashes.data(), dashes.size_bytes());
}

void DispListPort::SetOverPrint(bool overprint) {
  // The usage flags only gather: switching overprint off later doesn't clear this one, because
  // earlier records may have painted with it.
  usage_.overprint |= overprint;
  Record(Opcode::SetOverPrint, int32_t{overprint});
}

void DispListPort::SetBlendingMode(int32_t mode) {
  // Overprint is not Normal either, but is deliberately left out of this flag.
  usage_.nonNormalBlend |= mode != OLMBlendNormal && mode != OLMBlendOverprint;
  Record(Opcode::SetBlendingMode, mode);
}

void DispListPort::SetAlpha(float alpha, bool isShape) {
  // At 0 or 1 nothing is mixed with what lies below, so only values such as 0.5 count as use of
  // alpha and transparency.
  if (alpha != 0 && alpha != 1) usage_.alpha = usage_.transparency = true;
  Record(Opcode::SetAlpha, alpha, int32_t{isShape});
}

void DispListPort::SetHalftone(Ref<OLMObject> halftone) {
  Record(Opcode::SetHalftone, kept_->halftones.Keep(std::move(halftone)));
}

void DispListPort::SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                               Ref<Function> fourth) {
  KeptRefs<Function>& functions = kept_->functions;
  // Elements of a braced list are evaluated from left to right, so the functions are kept in the
  // order of the arguments. The four ids are written as one block and read back one by one.
  const uint32_t ids[] = {functions.Keep(first), functions.Keep(second), functions.Keep(third),
                          functions.Keep(fourth)};
  Record(Opcode::SetTransfer, ids);
}

// ---- Paints ----

uint32_t DispListPort::KeepPaint(const Ref<PaintServer>& paint) {
  const uint32_t id = kept_->paints.Keep(paint);
  // A bare pointer is enough, since kept_ holds the paint. Constant paints are left out as they
  // can't change; AddContent asks the others each time.
  if (paint && paint->Kind() != PaintKind::Constant) changingPaints_.push_back(paint.get());
  return id;
}

// Records a colour or, with kAlphaServer in the bits, a soft mask. Returns the paint that the
// record names, which with snapshots need not be the one passed in; ShadingFill goes on with that
// result.
Ref<PaintServer> DispListPort::RecordPaint(Ref<PaintServer> paint, const FloatMatrix& matrix,
                                           bool flag, uint32_t bits) {
  const uint32_t fields[] = {flag};
  if (snapshotPaints_ && paint && paint->Kind() == PaintKind::Image) {
    ImageSnapshot snapshot(stream_, *paint);
    // Kept directly and not through KeepPaint, so this record adds nothing to changingPaints_: the
    // samples go into the stream itself.
    const uint32_t id = kept_->paints.Keep(snapshot.Paint());
    RecordWithMatrix(Opcode::SetPaint, bits | kHasSnapshot, fields, matrix);
    stream_->Write(id);
    // Must follow the id, because the player looks up the paint first and then reads the samples
    // for it.
    snapshot.WriteSamples();
    return snapshot.Paint();
  }
  if (snapshotPaints_ && paint) {
    SnapshotMeshData(*paint);
    paint = SnapshotComposite(std::move(paint));
  }
  // Taken after the snapshot, so that the id names the paint that SnapshotComposite gave back.
  const uint32_t id = KeepPaint(paint);
  RecordWithMatrix(Opcode::SetPaint, bits, fields, matrix);
  stream_->Write(id);
  return paint;
}

Ref<PaintServer> DispListPort::RecordColor(Ref<PaintServer> paint, const FloatMatrix& matrix,
                                           bool flag) {
  // Refused while recording, since the player treats a colour without a paint as damage. The usage
  // is gathered from the client's paint before RecordPaint may replace it.
  if (!paint) throw OLMBadParamException("the paint is missing");
  usage_.alpha |= paint->HasAlpha();
  usage_.transparency |= paint->UsesTransparency();
  usage_.intermediateValues |= paint->HasIntermediateValues();
  usage_.nonNormalBlend |= paint->UsesNonNormalBlend();
  return RecordPaint(std::move(paint), matrix, flag, 0);
}

void DispListPort::SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix,
                                  bool flag) {
  RecordColor(paint, matrix, flag);
}

void DispListPort::SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) {
  // A missing paint is allowed and recorded as such. A mask always counts as alpha, but as
  // transparency only if it has intermediate values: one that is just on or off sets the first
  // flag and not the second.
  if (paint) {
    usage_.alpha = true;
    usage_.transparency |= paint->HasIntermediateValues();
    usage_.nonNormalBlend |= paint->UsesNonNormalBlend();
  }
  RecordPaint(std::move(paint), matrix, flag, kAlphaServer);
}

// ---- Painting and clipping ----

void DispListPort::Fill() { Record(Opcode::Fill); }
void DispListPort::EOFill() { Record(Opcode::EOFill); }
void DispListPort::FillClip() { Record(Opcode::FillClip); }
void DispListPort::Stroke() { Record(Opcode::Stroke); }
void DispListPort::Clip() { Record(Opcode::Clip); }
void DispListPort::EOClip() { Record(Opcode::EOClip); }
void DispListPort::StrokePathClip() { Record(Opcode::StrokePathClip); }
void DispListPort::EndTransparencyGroup() { Record(Opcode::EndTransparencyGroup); }

void DispListPort::StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space,
                                          uint32_t flags) {
  // Any group counts, whatever its flags are and whatever is painted inside.
  usage_.alpha = usage_.transparency = true;
  Record(Opcode::StartTransparencyGroup, bounds, kept_->spaces.Keep(std::move(space)), flags);
}

void DispListPort::ShadingFill(Ref<PaintServer> paint) {
  if (snapshotPaints_) {  // only the record of a colour can carry samples
    // The record of a shading fill holds nothing but an id. So the paint is first set as a colour,
    // whose record takes the samples along, and the fill then names the paint that came of it.
    // Saving and restoring around it keeps the client's own colour in force.
    GSave();
    paint = RecordColor(std::move(paint), {}, false);
    GRestore();
  }
  Record(Opcode::ShadingFill, KeepPaint(paint));
}

// ---- Text ----

namespace {

// Applied to the client's run and again to what its font server makes of it, so a null run is
// refused too. A null pointer is accepted where the matching count is 0.
void CheckRun(const OLMTextRun* run) {
  if (!run || !run->server || run->dataLength < 0 || (run->dataLength > 0 && !run->data) ||
      run->designCount < 0 || (run->designCount > 0 && !run->designVector))
    throw OLMBadParamException("a text run lacks its font server, its data or its design vector");
}

}  // namespace

// Works in two passes: the first checks the runs and keeps their fonts, the second writes a single
// record for the whole chain.
void DispListPort::RecordText(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t mode,
                              uint32_t bits) {
  // The font servers are asked first, so that a failure leaves no half of a record.
  Vector<std::pair<const OLMTextRun*, uint32_t>> recorded;
  for (const OLMTextRun* run = runs; run; run = run->next) {
    CheckRun(run);
    const OLMFontServer* server = run->server;
    const OLMTextRun* use = run;
    OLMTextRun* copy = nullptr;
    // A server without this proc leaves `use` at the client's run, which is then recorded as it
    // is.
    if (server->CopyTextRun) server->CopyTextRun(server, run, &use, &copy);
    // Takes over the copy at once, before the check below can throw, and passes it on to be kept
    // with the font.
    decltype(KeptFont::copy) owned(copy, {server});
    CheckRun(use);
    recorded.emplace_back(
        use, kept_->fonts.Keep({use->font, use->encoding, use->server, std::move(owned)}));
  }
  // Leaves no trace of an empty chain: the player rejects a text record without runs.
  if (recorded.empty()) return;
  hasText_ = true;

  const uint32_t fields[] = {mode, static_cast<uint32_t>(recorded.size())};
  RecordWithMatrix(Opcode::Text, bits, fields, matrix);
  // Each run is a fixed record followed by its text and its design vector, the order in which
  // PlayText reads them. The links between runs are not stored; the player ties them again from
  // the count.
  for (const auto& [run, font] : recorded) {
    stream_->Write(TextRecord{.font = font,
                              .dataLength = run->dataLength,
                              .matrix = run->matrix,
                              .designCount = run->designCount,
                              .flags = run->flags,
                              .originX = run->originX,
                              .originY = run->originY});
    stream_->WriteBytes(run->data, run->dataLength);
    stream_->WriteBytes(run->designVector, run->designCount * sizeof(OLMFixed));
  }
}

void DispListPort::Show(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) {
  RecordText(runs, matrix, flags, 0);
}

// The same record as for Show, set apart by the kTextClip bit alone, by which the player chooses
// the proc.
void DispListPort::TextClip(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) {
  RecordText(runs, matrix, flags, kTextClip);
}

}  // namespace olm
