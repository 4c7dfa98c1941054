// A sweep from the top row down over the edges that reach it, from left to right. Edges begin and
// end in few rows, and there the spans are found with all rules. In the quiet rows between, the
// same edges stay side by side, and one look at their order gives the spans of all.

#include "scan_converter.h"

#include <algorithm>
#include <climits>
#include <optional>

namespace olm {

// Edges are sorted by the row and the place in which they begin.
struct EdgeStart {
  int64_t place;
  const ScanEdge* edge;
};

struct ScanScratch::Room {
  ScanEdges edges;
  Vector<EdgeStart> starts;
  Vector<ActiveEdge> active, merged, touching;
  Vector<size_t> spanEnds;
  Vector<RunSpan> rows[2];
  CoverageRows::Room coverage;
};

ScanScratch::ScanScratch() = default;
ScanScratch::~ScanScratch() = default;
ScanScratch::Room& ScanScratch::Get() {
  if (!room_) room_ = std::make_shared<Room>();
  return *room_;
}
void ScanScratch::ShareWith(ScanScratch& other) {
  other.Get();
  room_ = other.room_;
}

namespace {

ActiveEdge Activated(const ScanEdge& edge, const RowExtent* extents) {
  return {extents + edge.extent, edge.step, edge.bottom, edge.touchesLast};
}

constexpr int Floor(Fixed x) { return x >> 16; }
constexpr int Ceil(Fixed x) { return (x + 0xFFFF) >> 16; }

// Rows of whole pixels become a list of spans.
class SpanListRows : public SpanRunBuilder {
 public:
  static constexpr int kRowsPerPixel = 1;

  SpanListRows(CoverageRows::Room&, int top) : SpanRunBuilder(top) {}
  static RunRef FromRect(const Rect16& rect) { return NewRectRun(rect); }
  int AddPixelRows(std::span<const ActiveEdge>, std::span<const size_t>, int) { return 0; }
};

template <typename Rows>
class Sweep {
 public:
  Sweep(ScanScratch::Room& room, FillRule rule, Rows& rows, int top)
      : room_(room), rule_(rule), rows_(rows), row_(top) {
    spans_->clear();
    previous_->clear();
  }

  // Adds the rows of the edges in the room, which lie below those of the last call.
  void Run();

 private:
  int NextStart() const { return next_ == end_ ? INT_MAX : next_->edge->top; }
  void Activate();
  int AddEventRow();
  void AddTouching();
  void AddQuietRows(int end);
  bool AddQuietRow();
  void AddSpansAbove(int rows);
  // The winding number behind this edge, by the fill rule; 0: outside.
  int Turn(int winding, const ActiveEdge& edge) const {
    if (rule_ == FillRule::NonZero) return winding + edge.step;
    return rule_ == FillRule::EvenOdd ? !winding : 0;
  }

  void AddSpan(int start, int end);
  void AddEmptyRows();
  void EndRow();
  bool IsCovered(int start, int end) const;

  ScanScratch::Room& room_;
  const FillRule rule_;
  Rows& rows_;
  const EdgeStart *next_ = nullptr, *end_ = nullptr;  // edges that are still to begin
  int row_;
  Vector<RunSpan>*spans_ = &room_.rows[0], *previous_ = &room_.rows[1];  // this row and the last
  int emptyRows_ = 0;  // before this one, not added yet: the last rows of a run aren't empty
};

template <typename Rows>
void Sweep<Rows>::Run() {
  room_.active.clear();
  next_ = room_.starts.data();
  end_ = next_ + room_.starts.size();
  while (next_ != end_ || !room_.active.empty()) {
    for (; room_.active.empty() && row_ < NextStart(); ++row_) EndRow();
    Activate();
    const int end = AddEventRow();
    if (!room_.active.empty()) AddQuietRows(end);
  }
}

// The edges that begin in this row join those that go on, from left to right.
template <typename Rows>
void Sweep<Rows>::Activate() {
  Vector<ActiveEdge>& active = room_.active;
  const size_t old = active.size();
  for (; next_ != end_ && next_->edge->top == row_; ++next_) {
    active.push_back(Activated(*next_->edge, room_.edges.Extents()));
  }

  const auto before = [](const ActiveEdge& a, const ActiveEdge& b) {
    return a.extent->min < b.extent->min;
  };
  // Those that go on have hardly changed their order. A few new ones are quickly put between them,
  // many are merged.
  constexpr size_t kFew = 1000;
  const bool areFew = old * (active.size() - old) < kFew;
  for (size_t i = 1; i < (areFew ? active.size() : old); ++i) {
    if (!before(active[i], active[i - 1])) continue;
    const ActiveEdge edge = active[i];
    size_t place = i;
    for (; place > 0 && before(edge, active[place - 1]); --place) active[place] = active[place - 1];
    active[place] = edge;
  }
  if (areFew) return;
  room_.merged.resize(active.size());
  const auto middle = active.begin() + static_cast<ptrdiff_t>(old);
  std::merge(active.begin(), middle, middle, active.end(), room_.merged.begin(), before);
  active.swap(room_.merged);
}

// Returns the next row in which an edge begins or ends.
template <typename Rows>
int Sweep<Rows>::AddEventRow() {
  int nextEvent = NextStart();
  room_.touching.clear();
  ActiveEdge* kept = room_.active.data();
  int start = 0, end = 0, winding = 0;
  for (const ActiveEdge& edge : room_.active) {
    const bool endsHere = edge.bottom == row_;
    if (endsHere && edge.touchesLast) {
      room_.touching.push_back(edge);
      continue;
    }
    if (winding == 0) {
      start = edge.extent->Start();
      end = start + 1;
    }
    end = std::max(end, edge.extent->End());
    winding = Turn(winding, edge);
    if (winding == 0) AddSpan(start, end);
    if (endsHere) continue;
    *kept++ = {edge.extent + edge.step, edge.step, edge.bottom, edge.touchesLast};
    nextEvent = std::min(nextEvent, edge.bottom);
  }
  room_.active.resize(static_cast<size_t>(kept - room_.active.data()));
  if (!room_.touching.empty()) AddTouching();
  EndRow();
  ++row_;
  return nextEvent;
}

// What the row is only touched by counts where the row above has nothing.
template <typename Rows>
void Sweep<Rows>::AddTouching() {
  Vector<RunSpan>& spans = *spans_;
  const size_t before = spans.size();
  int start = 0, end = 0, winding = 0;
  for (const ActiveEdge& edge : room_.touching) {
    if (winding == 0) {
      start = edge.extent->Start();
      end = start + 1;
    }
    end = std::max(end, edge.extent->End());
    winding = Turn(winding, edge);
    if (winding == 0 && !IsCovered(start, end)) spans.push_back(MakeSpan(start, end));
  }
  if (spans.size() == before) return;
  std::ranges::sort(spans, {}, &RunSpan::start);
  std::swap(spans_, previous_);
  spans_->clear();
  for (const RunSpan& span : *previous_) AddSpan(span.start, span.end);
}

// Rows in which no edge begins or ends, until edges cross.
template <typename Rows>
void Sweep<Rows>::AddQuietRows(int end) {
  Vector<ActiveEdge>& active = room_.active;
  room_.spanEnds.clear();
  int winding = 0;
  for (size_t i = 0; i < active.size(); ++i) {
    winding = Turn(winding, active[i]);
    if (winding == 0) room_.spanEnds.push_back(i + 1);
  }
  bool knowsRow = true;
  if (row_ < end) AddEmptyRows();
  while (row_ < end) {
    if (const int rows = 4 * rows_.AddPixelRows(active, room_.spanEnds, end - row_)) {
      for (ActiveEdge& edge : active) edge.extent += rows * edge.step;
      row_ += rows;
      knowsRow = false;
    } else {
      if (!AddQuietRow()) break;
      knowsRow = true;
    }
  }
  if (knowsRow) return;
  AddSpansAbove(1);
  std::swap(spans_, previous_);
  spans_->clear();
}

// The spans of the row so many above that of the edges.
template <typename Rows>
void Sweep<Rows>::AddSpansAbove(int rows) {
  const ActiveEdge* edge = room_.active.data();
  for (const size_t end : room_.spanEnds) {
    const int start = edge->extent[-rows * edge->step].Start();
    int most = start + 1;  // a flat edge may reach further than the last one
    for (const ActiveEdge* last = room_.active.data() + end; edge != last; ++edge)
      most = std::max(most, edge->extent[-rows * edge->step].End());
    AddSpan(start, most);
  }
}

// False when the edges don't stand in the order of the row before.
template <typename Rows>
bool Sweep<Rows>::AddQuietRow() {
  Vector<ActiveEdge>& active = room_.active;
  for (size_t i = 1; i < active.size(); ++i)
    if (active[i].extent->Start() < active[i - 1].extent->Start()) return false;
  AddSpansAbove(0);
  for (ActiveEdge& edge : active) edge.extent += edge.step;
  EndRow();
  ++row_;
  return true;
}

template <typename Rows>
void Sweep<Rows>::AddSpan(int start, int end) {
  Vector<RunSpan>& spans = *spans_;
  if (!spans.empty() && spans.back().end >= start)
    spans.back().end = std::max(spans.back().end, static_cast<int16_t>(end));
  else
    spans.push_back(MakeSpan(start, end));
}

template <typename Rows>
void Sweep<Rows>::AddEmptyRows() {
  for (; emptyRows_ > 0; --emptyRows_) rows_.AddRow({});
}

template <typename Rows>
void Sweep<Rows>::EndRow() {
  if (spans_->empty()) {
    ++emptyRows_;
  } else {
    AddEmptyRows();
    rows_.AddRow(*spans_);
  }
  std::swap(spans_, previous_);
  spans_->clear();
}

// By the row above, whose spans lie apart, from left to right.
template <typename Rows>
bool Sweep<Rows>::IsCovered(int start, int end) const {
  const auto next = std::ranges::upper_bound(*previous_, start, {}, &RunSpan::start);
  return next != previous_->begin() && std::prev(next)->end >= end;
}

// ---- Paths ----

// Most small shapes have two edges, from the same top row to the same bottom row. In each row their
// span is what both reach, whatever the fill rule.
bool ArePair(std::span<const ScanEdge> edges) {
  if (edges.size() != 2) return false;
  const ScanEdge &a = edges[0], &b = edges[1];
  return a.top == b.top && a.bottom == b.bottom && a.step != b.step &&
         a.touchesLast == b.touchesLast;
}

template <typename Rows>
void AddPair(std::span<const ScanEdge> edges, const RowExtent* extents, Rows& rows) {
  ActiveEdge pair[2];
  std::ranges::transform(edges, pair,
                         [&](const ScanEdge& edge) { return Activated(edge, extents); });
  if (pair[1].extent->min < pair[0].extent->min) std::swap(pair[0], pair[1]);
  const auto spanOf = [&pair](int row) {
    const RowExtent &left = pair[0].extent[row * pair[0].step],
                    &right = pair[1].extent[row * pair[1].step];
    const int start = std::min(left.Start(), right.Start());
    return MakeSpan(start, std::max({start + 1, left.End(), right.End()}));
  };

  int left = edges[0].bottom - edges[0].top + 1;
  if (edges[0].touchesLast && left > 1) {
    const RunSpan above = spanOf(left - 2), last = spanOf(left - 1);
    if (above.start <= last.start && last.end <= above.end) --left;
  }
  constexpr size_t kBoth = 2;
  while (left > 0) {
    int done = 4 * rows.AddPixelRows(pair, {&kBoth, 1}, left);
    if (done == 0) {
      const RunSpan span = spanOf(0);
      rows.AddRow({&span, 1});
      done = 1;
    }
    for (ActiveEdge& edge : pair) edge.extent += done * edge.step;
    left -= done;
  }
}

// Of a path that is a rectangle in whole pixels: whether its points lie on one.
bool IsRectangle(std::span<const FixedPathPoint> points) {
  const size_t count = points.size();
  if (count > 6) return false;
  const auto sameX = [&](size_t a, size_t b) { return Floor(points[a].x) == Floor(points[b].x); };
  const auto sameY = [&](size_t a, size_t b) { return Floor(points[a].y) == Floor(points[b].y); };
  if (count < 4)
    return (count == 2 || (sameX(0, 2) && sameY(0, 2))) && (sameX(0, 1) || sameY(0, 1));
  for (const FixedPathPoint& point : points.subspan(1)) {
    if (point.code != PathCode::Line && point.code != PathCode::Close &&
        point.code != PathCode::ImplicitClose)
      return false;
  }
  for (size_t i = 4; i < count; ++i)
    if (!sameX(i, 0) || !sameY(i, 0)) return false;
  return (sameX(0, 1) && sameY(1, 2) && sameX(2, 3) && sameY(3, 0)) ||
         (sameY(0, 1) && sameX(1, 2) && sameY(2, 3) && sameX(3, 0));
}

// How many rows the lines of a path cross within the clip, all in all.
size_t CountRows(std::span<const FixedPathPoint> points, const Rect16& clip) {
  const auto row = [&](size_t i) {
    return std::clamp<int>(Floor(points[i].y), clip.top, clip.bottom);
  };
  size_t rows = 0;
  for (size_t i = 1; i < points.size(); ++i)
    rows += static_cast<size_t>(std::abs(row(i) - row(i - 1)));
  return rows;
}

template <typename Rows, typename... Offsets>
RunRef Convert(std::span<const FixedPathPoint> points, FillRule rule, const Rect16& clip,
               ScanScratch& scratch, Offsets... offsets) {
  while (!points.empty() && points.back().code == PathCode::Move)
    points = points.first(points.size() - 1);
  if (points.size() < 2) return NewEmptyRun();

  while (IsIdleMove(points, 0)) points = points.subspan(1);
  Rect32 bounds{points[0].x, points[0].y, points[0].x, points[0].y};
  for (size_t i = 1; i < points.size(); ++i) {
    if (IsIdleMove(points, i)) continue;
    const FixedPathPoint& point = points[i];
    bounds = {std::min(bounds.left, point.x), std::min(bounds.top, point.y),
              std::max(bounds.right, point.x), std::max(bounds.bottom, point.y)};
  }
  const int left = Floor(bounds.left), right = std::max(Ceil(bounds.right), left + 1);
  const int top = std::max<int>(Floor(bounds.top), clip.top);
  const int bottom =
      std::min<int>(std::max(Ceil(bounds.bottom), Floor(bounds.top) + 1), clip.bottom);
  if (top >= bottom || left >= clip.right || right <= clip.left) return NewEmptyRun();
  if (rule != FillRule::Outline && IsRectangle(points)) {
    const auto bound = [](int v) { return static_cast<int16_t>(v); };
    return Rows::FromRect({bound(left), bound(top), bound(right), bound(bottom)}, offsets...);
  }

  // Edges keep an extent for each row. Those of long hatches would fill the memory, so they are
  // taken band by band.
  const size_t most = std::max<size_t>(1 << 20, 16 * points.size());
  const int bands = static_cast<int>(CountRows(points, clip) / most) + 1;
  const int end = std::min<int>(Floor(bounds.bottom) + 1, clip.bottom);  // with a row only touched
  // Whether a corner on the clip's upper boundary marks the first row depends on the row above.
  const bool needsRowAbove =
      top > Floor(bounds.top) &&
      std::ranges::find(points, top * kFixedOne, &FixedPathPoint::y) != points.end();
  const int begin = needsRowAbove ? top - Rows::kRowsPerPixel : top;
  const int height = (end - begin) / bands + 1;
  ScanScratch::Room& room = scratch.Get();
  std::optional<Rows> rows;
  std::optional<Sweep<Rows>> sweep;
  for (int row = begin; row < end; row += height) {
    const Rect16 band{clip.left, static_cast<int16_t>(row), clip.right,
                      static_cast<int16_t>(std::min(row + height, end))};
    room.edges.Build(points, band, rule == FillRule::Outline, Rows::kRowsPerPixel);
    const std::span<const ScanEdge> edges = room.edges.Edges();
    const RowExtent* extents = room.edges.Extents();
    if (bands == 1 && rule != FillRule::Outline && ArePair(edges)) {
      rows.emplace(room.coverage, edges[0].top, offsets...);
      AddPair(edges, extents, *rows);
      break;
    }
    room.starts.clear();
    for (const ScanEdge& edge : edges)
      room.starts.push_back({(int64_t{edge.top} << 32) + extents[edge.extent].min, &edge});
    if (room.starts.empty()) continue;
    std::ranges::sort(room.starts, {}, &EdgeStart::place);
    if (!sweep) {
      const int first = room.starts[0].edge->top;
      rows.emplace(room.coverage, first, offsets...);
      sweep.emplace(room, rule, *rows, first);
    }
    sweep->Run();
  }
  return rows ? rows->Finish(left - 1, right + 1) : NewEmptyRun();
}

RunRef WithoutRowsAbove(int top, RunRef run) {
  if (run->IsEmpty() || run->bounds.top >= top) return run;
  Rect16 kept = run->bounds;
  kept.top = static_cast<int16_t>(top);
  return kept.IsEmpty() ? NewEmptyRun() : RunIntersect(*run, *NewRectRun(kept));
}

}  // namespace

RunRef ScanConvertPath(std::span<const FixedPathPoint> points, FillRule rule, const Rect16& clip,
                       ScanScratch& scratch) {
  return WithoutRowsAbove(clip.top, Convert<SpanListRows>(points, rule, clip, scratch));
}

RunRef ScanConvertPath(const DevicePath::QuarterPixels& path, FillRule rule, ScanScratch& scratch) {
  return WithoutRowsAbove(
      path.clip.top / CoverageRows::kRowsPerPixel - path.offsetY,
      Convert<CoverageRows>(path.points, rule, path.clip, scratch, path.offsetX, path.offsetY));
}

}  // namespace olm
