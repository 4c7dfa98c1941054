/*
 * Picks the piece whose part of the domain holds the input, maps the input to the piece's own
 * through its encode pair and lets the piece compute the outputs. The constructor checks that the
 * pieces fit together. PieceAt and Encoded serve single points, EvaluateRun splits a run at the
 * bounds, and BuildTable puts tables in place of the pieces under the same bounds. The number of
 * pieces is fixed at construction, so functions added to the list later are ignored.
 */
#include "stitch_function.h"

#include <algorithm>
#include <cmath>

namespace olm {
namespace {

// Stitching functions may be pieces of each other, and share them.
constexpr int kDeepestNesting = 255;
// Shared pieces count as often as they are named, since BuildTable visits them that often. If each
// level names the next one twice, 19 levels come to 2^20 - 2 pieces and pass, but 20 don't.
constexpr size_t kMostPieces = 1 << 20;

// Runs before bounds_ is set up with pieces_ - 1 numbers, which can't wrap around because the
// count is at least 1.
size_t CountOf(const Ref<FunctionList>& list) {
  if (!list || list->Objects().empty())
    throw HVNException("StitchFunction: Must have function list to construct stitch function.");
  return list->Objects().size();
}

}  // namespace

StitchFunction::StitchFunction(const FunctionSignature& signature, Ref<FunctionList> list,
                               const float* bounds, const float* encode)
    : Function(FunctionType::Stitching, signature),
      list_(std::move(list)),
      pieces_(CountOf(list_)),
      bounds_(bounds, bounds ? pieces_ - 1 : 0),
      encode_(encode, 2 * pieces_, {0, 1}) {
  for (const Ref<Function>& piece : Pieces()) {
    CheckPiece(*piece);
    ++allPieces_;
    if (piece->Type() != FunctionType::Stitching) continue;
    const auto& nested = static_cast<const StitchFunction&>(*piece);
    // A nested function was complete before it could be named here, so its totals already cover
    // the levels below it.
    allPieces_ += nested.allPieces_;
    nesting_ = std::max(nesting_, nested.nesting_ + 1);
  }
  if (nesting_ > kDeepestNesting || allPieces_ > kMostPieces)
    throw OLMInternalException("stitching functions are nested too deep or have too many parts");
  if (!bounds && pieces_ > 1)
    throw OLMInternalException("the bounds of a stitching function are missing");
}

void StitchFunction::CheckPiece(const Function& piece) const {
  if (piece.DimIn() != 1 || piece.DimOut() != DimOut())
    throw OLMInternalException(
        "the parts of a stitching function need one input, and all as many outputs as the whole");
  if (piece.Domain()[0] > Domain()[0] || piece.Domain()[1] < Domain()[1])
    throw HVNException("StitchFunction: invalid function domain.");
  if (Range().empty()) return;
  if (piece.Range().empty())
    throw HVNException(
        "StitchFunction: Individual functions must have range within stitch function range.");
  for (size_t i = 0; i < Range().size(); i += 2)
    if (piece.Range()[i] < Range()[i] || piece.Range()[i + 1] > Range()[i + 1])
      throw HVNException(
          "StitchFunction: Range of individual functions must be within stitch function range.");
}

size_t StitchFunction::PieceAt(float x) const {
  // With bounds 0.5 and 0.5, an x of 0.5 goes to piece 2 and passes over the one without width.
  // NaN is not less than a bound and ends up in the last piece.
  size_t piece = 0;
  while (piece + 1 < pieces_ && !(x < bounds_[piece])) ++piece;
  return piece;
}

float StitchFunction::Encoded(size_t piece, float x) const {
  const float start = Start(piece), end = End(piece);
  const float first = encode_[2 * piece], last = encode_[2 * piece + 1];
  if (start == end) return first;
  return first + (x - start) * (last - first) / (end - start);
}

FunctionError StitchFunction::Evaluate(const float* in, float* out) const {
  const float x = ClampInput(0, in[0]);
  const size_t piece = PieceAt(x);
  const float t = Encoded(piece, x);
  // The pieces' ranges lie within this function's.
  return Pieces()[piece]->Evaluate(&t, out);
}

// A piece has the pixels from its start on, wherever the ones before have ended.
void StitchFunction::EvaluateRun(const FunctionRun& run, float start, float step) const {
  // The loop below walks upwards through the pieces. A stitched piece gets a negative step when
  // its encode pair descends, and leaves here.
  if (!(step > 0)) return Function::EvaluateRun(run, start, step);
  size_t piece = PieceAt(start);
  for (int done = 0; done < run.count; ++piece) {
    // The number of the first pixel at or past the piece's end. From 0 in steps of 0.25, an end at
    // 0.5 gives 2, so the pixel on the bound goes to the piece above, as in PieceAt.
    const double pixels = std::ceil((double{End(piece)} - start) / step);
    const bool isLast = piece + 1 == pieces_;
    // Compares before converting, as a quotient too large for int would be undefined. The last
    // piece takes the rest, so the loop ends before it runs out of pieces.
    const int end = isLast || !(pixels < run.count) ? run.count : static_cast<int>(pixels);
    if (end <= done) continue;
    const float width = End(piece) - Start(piece);
    const float slope = width == 0 ? 0 : (encode_[2 * piece + 1] - encode_[2 * piece]) / width;
    const float first = static_cast<float>(start + double{step} * done);
    Pieces()[piece]->EvaluateRun(run.Part(done, end - done), Encoded(piece, first), step * slope);
    done = end;
  }
}

// The narrowest piece needs its steps, and the others get them too.
double StitchFunction::StepsBetween(float from, float to) const {
  const auto [least, most] = std::minmax(from, to);
  const double whole = double{most} - least;
  double steps = kUsualSteps;
  // Steps are spread evenly, so a piece that covers a tenth of the interval and needs 64 steps
  // there asks for 640 in the whole.
  for (size_t piece = 0; piece < pieces_ && whole > 0; ++piece) {
    const float start = std::max(Start(piece), least), end = std::min(End(piece), most);
    if (start <= end)
      steps = std::max(
          steps, Pieces()[piece]->StepsBetween(Encoded(piece, start), Encoded(piece, end)) * whole /
                     (double{end} - start));
  }
  return steps;
}

void StitchFunction::EvaluateEnd(const FunctionRun& pixel, float x) const {
  x = ClampInput(0, x);
  // At the start of the domain the first piece that touches it counts, even one without width,
  // which PieceAt would pass over. With bounds 0 and 0.5 in a domain from 0 to 1, x = 0 gets piece
  // 0, not 1.
  const bool isFirst = x == Domain()[0] && x < Domain()[1];
  size_t piece = PieceAt(x);
  if (isFirst)
    for (piece = 0; piece + 1 < pieces_ && bounds_[piece] < x;) ++piece;
  // Away from the start, a piece without width can only be the last one. It counts with its last
  // encode value, where Encoded would give the first.
  const bool isLast = !isFirst && Start(piece) == End(piece);
  Pieces()[piece]->EvaluateEnd(pixel, isLast ? encode_[2 * piece + 1] : Encoded(piece, x));
}

Ref<Function> StitchFunction::BuildTable(std::span<const float> range,
                                         ConstBlender& blender) const {
  auto tables = New<FunctionList>();
  for (size_t i = 0; i < pieces_; ++i) {
    blender.SelectPiece(i);
    // A blender that evaluates pieces itself knows one level of them.
    Ref<Function> table = blender.TakesFunctionInput()
                              ? Pieces()[i]->Function::BuildTable(range, blender)
                              : Pieces()[i]->BuildTable(range, blender);
    if (!table) return nullptr;
    tables->Add(std::move(table));
  }
  const FunctionSignature signature{static_cast<uint32_t>(DimIn()), Domain().data(),
                                    static_cast<uint32_t>(range.size() / 2)};
  // A single piece has no bounds, and the constructor accepts that.
  return New<StitchFunction>(signature, std::move(tables), Bounds().data(), Encode().data());
}

bool StitchFunction::Equal(const Function& other) const {
  if (this == &other) return true;
  if (!Function::Equal(other)) return false;
  const auto& stitch = static_cast<const StitchFunction&>(other);
  return bounds_ == stitch.bounds_ && encode_ == stitch.encode_ &&
         std::ranges::equal(Pieces(), stitch.Pieces(),
                            [](const auto& a, const auto& b) { return a->Equal(*b); });
}

}  // namespace olm
