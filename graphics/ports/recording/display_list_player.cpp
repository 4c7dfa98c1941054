// The playing half of a display list: reads records and calls the target's procs. Nothing that the
// stream says is trusted; lengths are checked by the reader, ids by the tables of kept objects.

#include <array>

#include "display_list_port.h"
#include "kept_objects.h"
#include "paint_snapshots.h"
#include "record_format.h"
#include "record_stream.h"

namespace olm {
namespace {

using Methods = OLMPortMethods;

// Lists play lists through the cells of their patterns, and a cell may be painted with itself.
class NestingGuard {
 public:
  // With 32 guards alive the next one throws. It throws before counting itself, because no
  // destructor runs for an object whose constructor threw, and the depth would then stay one too
  // high.
  NestingGuard() {
    if (depth_ == kMostNested)
      throw OLMInternalException("display lists play one another without end");
    ++depth_;
  }
  ~NestingGuard() { --depth_; }

 private:
  static constexpr int kMostNested = 32;
  // One count for every list, not one for each, so that a cycle through several different lists is
  // stopped too.
  static inline int depth_ = 0;
};

// Turns records into calls, one at a time, for the length of one DispListPort::Play. It refers to
// the reader and the kept objects without owning them, so both must outlive it. Each record has to
// be read to its end even if its payload goes unused, since the next word is taken from wherever
// the reader stands.
class Player {
 public:
  Player(RecordReader& reader, int64_t recorded, const KeptObjects& kept, const PortClient& target,
         OLMCommentProc* comments)
      : reader_(reader),
        recorded_(recorded),
        kept_(kept),
        target_(target),
        own_(static_cast<BasePort*>(FindContainerImpl(target.get(), ObjectClass::Port))),
        comments_(comments) {}

  void PlayRecord(uint32_t word);

 private:
  // A method whose arguments are the payload as it stands: `kCount` words of one type.
  template <auto Method, typename Field = float, size_t kCount = 1>
  void Pass() {
    // The array is filled in stream order and then unpacked into arguments, so for RMoveTo the
    // first float becomes dx and the second dy.
    std::apply([&](auto... fields) { target_.Call<Method>(fields...); },
               reader_.Read<std::array<Field, kCount>>());
  }

  // Calls a method of a port of the library's own without its proc, which would look for the port
  // each time. False for other ports, and when it failed: the proc then says why.
  template <typename Call>
  bool CallOwn(Call call) {
    if (!own_) return false;
    try {
      const Operation operation(*own_);
      call(*own_);
      return true;
    } catch (...) {
      // The callers answer false by making the same call through the proc, so a call passed in
      // here has to leave the port as it was when it throws.
      return false;
    }
  }

  // Plays a segment of a path, and the segments of the same kind that follow it.
  template <auto Method, auto OwnMethod, size_t kCount>
  void PassSegments(uint32_t word) {
    const auto pass = [this](const std::array<float, kCount>& payload) {
      std::apply(
          [&](auto... fields) {
            // Tried anew for each segment: one that the port refuses goes through the proc, and
            // the next one takes the short way again.
            if (!CallOwn([&](BasePort& port) { (port.*OwnMethod)(fields...); }))
              target_.Call<Method>(fields...);
          },
          payload);
    };
    pass(reader_.Read<std::array<float, kCount>>());
    // Play checks for the old end of the list only between calls of PlayRecord, so this loop over
    // further segments is given recorded_ as well.
    reader_.ReadRepeats<std::array<float, kCount>>(word, recorded_, pass);
  }

  bool ReadFlag() { return reader_.Read<int32_t>() != 0; }
  // The matrix is in the payload only if the word has kHasMatrix. The recorder leaves out an
  // identity, and then nothing is read here.
  OLMMatrix ReadMatrix(uint32_t word) {
    return word & kHasMatrix ? reader_.Read<OLMMatrix>() : OLMMatrix{1, 0, 0, 1, 0, 0};
  }
  template <typename T>
  ZEVContainer* ReadHandle(const KeptRefs<T>& table) {
    return table.HandleOf(reader_.Read<uint32_t>());
  }
  // The result points into `bytes` and holds until that buffer is filled again.
  const OLMHintedPoint* ReadHintedPoint(Vector<std::byte>& bytes);

  void PlayComment();
  void PlayHintedCurve();
  void PlayLineDash();
  void PlayAlpha();
  void PlayPaint(uint32_t word);
  void PlayGroupStart();
  void PlayTransfer();
  void PlayText(uint32_t word);

  // An OLMTextRun only points to its data, so each run of a text needs buffers of its own until
  // the call is made.
  struct RunData {
    Vector<std::byte> text;
    Vector<OLMFixed> design;
  };

  RecordReader& reader_;
  int64_t recorded_;  // the end of the list when playing began
  const KeptObjects& kept_;
  const PortClient target_;
  BasePort* const own_;  // the same port, if it is one of the library's own
  OLMCommentProc* comments_;

  // Payloads of varying length; the memory serves record after record.
  Vector<std::byte> bytes_[3];
  Vector<float> dashes_;
  Vector<OLMTextRun> runs_;
  // Never cleared, so the buffers of earlier texts are used again. Growing it can move entries
  // whose buffers runs_ already points into, which relies on a moved Vector handing over its
  // memory.
  Vector<RunData> runData_;
};

// The masked part of the word chooses the case; its other bits say what the payload holds. Every
// case must read exactly the fields, in number, type and order, that DispListPort writes for that
// opcode.
[[gnu::always_inline]] inline void Player::PlayRecord(uint32_t word) {
  switch (static_cast<Opcode>(word & kOpcodeMask)) {
    // clang-format off
    case Opcode::Comment: return PlayComment();
    case Opcode::NewPath: return target_.Call<&Methods::NewPath>();
    case Opcode::ClosePath: return target_.Call<&Methods::ClosePath>();
    case Opcode::MoveTo: return PassSegments<&Methods::MoveTo, &BasePort::MoveTo, 2>(word);
    case Opcode::RMoveTo: return Pass<&Methods::RMoveTo, float, 2>();
    case Opcode::LineTo: return PassSegments<&Methods::LineTo, &BasePort::LineTo, 2>(word);
    case Opcode::CurveTo: return PassSegments<&Methods::CurveTo, &BasePort::CurveTo, 6>(word);
    case Opcode::CurveToV: return Pass<&Methods::CurveToV, float, 4>();
    case Opcode::HintedMoveTo: return target_.Call<&Methods::HintedMoveTo>(ReadHintedPoint(bytes_[0]));
    case Opcode::HintedLineTo: return target_.Call<&Methods::HintedLineTo>(ReadHintedPoint(bytes_[0]));
    case Opcode::HintedCurveTo: return PlayHintedCurve();
    case Opcode::Clip: return target_.Call<&Methods::Clip>();
    case Opcode::EOClip: return target_.Call<&Methods::EOClip>();
    case Opcode::StrokePathClip: return target_.Call<&Methods::StrokePathClip>();
    case Opcode::GSave: return target_.Call<&Methods::GSave>();
    case Opcode::GRestore: return target_.Call<&Methods::GRestore>();
    // Unlike the matrices of paints and texts this one is always present, even an identity. It was
    // written as a FloatMatrix, so the two types must have the same layout.
    case Opcode::Concat: {
      const auto matrix = reader_.Read<OLMMatrix>();
      return target_.Call<&Methods::Concat>(&matrix);
    }
    case Opcode::Scale: return Pass<&Methods::Scale, float, 2>();
    case Opcode::Translate: return Pass<&Methods::Translate, float, 2>();
    case Opcode::SetLineWidth: return Pass<&Methods::SetLineWidth>();
    case Opcode::SetLineDash: return PlayLineDash();
    case Opcode::SetLineCap: return Pass<&Methods::SetLineCap, int32_t>();
    case Opcode::SetLineJoin: return Pass<&Methods::SetLineJoin, int32_t>();
    case Opcode::SetMiterLimit: return Pass<&Methods::SetMiterLimit>();
    case Opcode::SetOverPrint: return target_.Call<&Methods::SetOverPrint>(ReadFlag());
    case Opcode::Fill: return target_.Call<&Methods::Fill>();
    case Opcode::EOFill: return target_.Call<&Methods::EOFill>();
    case Opcode::Stroke: return target_.Call<&Methods::Stroke>();
    case Opcode::SetPaint: return PlayPaint(word);
    case Opcode::SetAlpha: return PlayAlpha();
    case Opcode::StartTransparencyGroup: return PlayGroupStart();
    case Opcode::EndTransparencyGroup: return target_.Call<&Methods::EndTransparencyGroup>();
    case Opcode::SetBlendingMode: return Pass<&Methods::SetBlendingMode, int32_t>();
    case Opcode::FillClip: return target_.Call<&Methods::FillClip>();
    case Opcode::SetTransfer: return PlayTransfer();
    case Opcode::SetHalftone: return target_.Call<&Methods::SetHalftone>(ReadHandle(kept_.halftones));
    case Opcode::Text: return PlayText(word);
    case Opcode::SetFlat: return Pass<&Methods::SetFlat>();
    case Opcode::SetSmoothness: return Pass<&Methods::SetSmoothness>();
    case Opcode::ShadingFill: return target_.Call<&Methods::ShadingFill>(ReadHandle(kept_.paints));
    case Opcode::SetStrokeAdjust: return target_.Call<&Methods::SetStrokeAdjust>(ReadFlag());
      // clang-format on
  }
  // Every case returns, so only an opcode without a case gets here.
  throw OLMInternalException("a record of the display list is damaged");
}

void Player::PlayComment() {
  const auto [kind, length] = reader_.Read<std::array<int32_t, 2>>();
  // Read even when nobody listens to comments; otherwise the next record word would be taken from
  // the middle of these bytes.
  reader_.ReadArray(bytes_[0], length);
  if (comments_) comments_(target_.get(), kind, bytes_[0].data(), bytes_[0].size());
}

const OLMHintedPoint* Player::ReadHintedPoint(Vector<std::byte>& bytes) {
  reader_.ReadArray(bytes, reader_.Read<int32_t>());
  HintedPointHeader header;
  // The length in the stream has to cover the header before the header can be copied out and asked
  // for its own size.
  if (bytes.size() < sizeof header)
    throw OLMInternalException("a record of the display list is damaged");
  std::memcpy(&header, bytes.data(), sizeof header);
  // The target receives a bare pointer without a length, so the size that follows from the header
  // must agree with the bytes that were really read.
  if (header.PointBytes() != std::ssize(bytes))
    throw OLMInternalException("a record of the display list is damaged");
  return reinterpret_cast<const OLMHintedPoint*>(bytes.data());
}

// Each point gets its own buffer, as all three must be valid at the call. The first two are read
// in statements of their own because the order in which arguments are evaluated is not fixed; only
// the last read may stand in the call.
void Player::PlayHintedCurve() {
  const OLMHintedPoint* control1 = ReadHintedPoint(bytes_[0]);
  const OLMHintedPoint* control2 = ReadHintedPoint(bytes_[1]);
  target_.Call<&Methods::HintedCurveTo>(control1, control2, ReadHintedPoint(bytes_[2]));
}

void Player::PlayLineDash() {
  const auto phase = reader_.Read<float>();
  const auto count = reader_.Read<int32_t>();
  reader_.ReadArray(dashes_, count);
  target_.Call<&Methods::SetLineDash>(phase, count, dashes_.data());
}

void Player::PlayAlpha() {
  // Read before the call, so that the flag, which comes second in the stream, is the only read
  // left among the arguments.
  const auto alpha = reader_.Read<float>();
  target_.Call<&Methods::SetAlpha>(alpha, ReadFlag());
}

// The payload is the flag, the matrix if the word announces one, the id and, for a snapshot, the
// samples. The same record serves colours and soft masks; kAlphaServer tells them apart.
void Player::PlayPaint(uint32_t word) {
  const int32_t flag = reader_.Read<int32_t>() & 1;
  const OLMMatrix matrix = ReadMatrix(word);
  const auto id = reader_.Read<uint32_t>();
  // The short way is for plain colours only. A snapshot still has samples to be read from the
  // stream, a soft mask goes to another method, and id 0 stands for no paint, which is dealt with
  // below.
  if (id && !(word & (kHasSnapshot | kAlphaServer))) {
    const Ref<PaintServer> color = kept_.paints.At(id);
    const FloatMatrix m{matrix.a, matrix.b, matrix.c, matrix.d, matrix.tx, matrix.ty};
    if (CallOwn([&](BasePort& port) { port.SetColorServer(color, m, flag); })) return;
  }
  ZEVContainer* paint = kept_.paints.HandleOf(id);
  // Declared out here because `paint` is a bare pointer to the container of the snapshot, which
  // must live until the proc has returned.
  Ref<PaintServer> snapshot;
  if (word & kHasSnapshot) {
    snapshot = ReadImageSnapshot(reader_, kept_.paints.At(id));
    paint = snapshot->GetContainer();
  }
  // Before the check for null, since a soft mask may be recorded without a paint, while a colour
  // may not.
  if (word & kAlphaServer) return target_.Call<&Methods::SetAlphaServer>(paint, &matrix, flag);
  if (!paint) throw OLMInternalException("a record of the display list is damaged");
  target_.Call<&Methods::SetColorServer>(paint, &matrix, flag);
}

// Bounds, space and flags are read one statement at a time to keep the order of the stream. The
// flags were recorded as one word and are split here into the two arguments of the proc.
void Player::PlayGroupStart() {
  const auto bounds = reader_.Read<OLMRect>();
  ZEVContainer* space = ReadHandle(kept_.spaces);
  const auto flags = reader_.Read<uint32_t>();
  target_.Call<&Methods::StartTransparencyGroup>(&bounds, space, (flags & kGroupIsolated) != 0,
                                                 (flags & kGroupKnockout) != 0);
}

void Player::PlayTransfer() {
  ZEVContainer* functions[4];
  // Four ids in a row, in the order in which SetTransfer recorded them.
  for (ZEVContainer*& function : functions) function = ReadHandle(kept_.functions);
  target_.Call<&Methods::SetTransfer>(functions[0], functions[1], functions[2], functions[3]);
}

void Player::PlayText(uint32_t word) {
  const auto mode = reader_.Read<uint32_t>();
  const auto count = reader_.Read<int32_t>();
  // RecordText writes no record for an empty text, so a count of 0 is damage as much as a negative
  // one. Past this check runs_ has a first run to hand over.
  if (count <= 0) throw OLMInternalException("a record of the display list is damaged");
  const OLMMatrix matrix = ReadMatrix(word);

  runs_.clear();
  for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
    const auto record = reader_.Read<TextRecord>();
    // Entries are added only when this text has more runs than any before it: after a text of
    // three runs, one of two adds nothing.
    if (i == runData_.size()) runData_.emplace_back();
    RunData& data = runData_[i];
    reader_.ReadArray(data.text, record.dataLength);
    reader_.ReadArray(data.design, record.designCount);
    const KeptFont& font = kept_.fonts.At(record.font);
    runs_.push_back({.next = nullptr,
                     .font = font.font,
                     .encoding = font.encoding,
                     .server = font.server,
                     .data = data.text.data(),
                     .dataLength = record.dataLength,
                     .matrix = record.matrix,
                     .designVector = data.design.empty() ? nullptr : data.design.data(),
                     .designCount = record.designCount,
                     .flags = record.flags,
                     .originX = record.originX,
                     .originY = record.originY});
  }
  // Linked only when all runs are in place, because growing runs_ may move them and leave earlier
  // links dangling. With three runs, 0 points to 1 and 1 to 2, and run 2 keeps its null, which
  // ends the chain.
  for (size_t i = 1; i < runs_.size(); ++i) runs_[i - 1].next = &runs_[i];

  if (word & kTextClip) return target_.Call<&Methods::TextClip>(runs_.data(), mode, &matrix);
  target_.Call<&Methods::Show>(runs_.data(), mode, &matrix);
}

}  // namespace

void DispListPort::Play(const PortClient& target, OLMCommentProc* comments) {
  const NestingGuard nesting;
  const OpenedToClient opened(*this);  // what is recorded meanwhile doesn't disturb the player
  // Noted before the first record is played. If the target draws into this same list, the list
  // grows while it is read, and the reader would never reach a moving end.
  const int64_t recorded = stream_->End();
  RecordReader reader(*stream_);
  Player player(reader, recorded, *kept_, target, comments);
  for (uint32_t word; reader.ReadRecordWord(word);) {
    player.PlayRecord(word);
    // If the list ended at 400 and playing has made it longer, this stops as soon as the reader is
    // at 400, so the records just added are not played in turn. A list that hasn't grown ends
    // through ReadRecordWord instead.
    if (stream_->End() != recorded && reader.Position() >= recorded) return;  // played into itself
  }
  // Skipped when the list was played into itself, as new records then lie beyond the reader's
  // position.
  stream_->AppendFrom(reader.Position());
}

}  // namespace olm
