/*
 * Joins several paints into one whose pixels hold the members' components side by side. A
 * composite of images gets its members in its constructor, while a composite of paints grows
 * through AddMember, mostly by way of CombinePaints. To paint, the raster server lets each member
 * paint a row into a buffer of its own and then interleaves the answers at that member's channels.
 * Prepare has to run before PaintRow, since it sets the areas and sizes the buffers that the rows
 * rely on. The colour space depends on the global colour revision, so Prepare makes it again when
 * that has moved on.
 */
#include "composite_paint_server.h"

#include <algorithm>
#include <cstring>

#include "composite_color_space.h"
#include "image_paint_server.h"
#include "olm.h"
#include "raster_paint.h"

namespace olm {
namespace {

// The composite space of images or paints.
template <typename Member>
Ref<ColorSpace> CompositeColorSpaceOf(std::span<const Ref<Member>> members) {
  Vector<Ref<ColorSpace>> spaces;
  for (const Ref<Member>& member : members) spaces.push_back(member->GetColorSpace());
  return MakeCompositeColorSpace(spaces);
}

// The members paint a row each in their own spaces, and their components are put side by side. Where a
// member has nothing, its inks are none; where none has anything, nothing is painted.
class RasterCompositePaintServer : public RasterPaintServer {
 public:
  explicit RasterCompositePaintServer(CompositePaintServer& paint)
      : RasterPaintServer(Ref<PaintServer>(&paint)),
        space_(paint.GetColorSpace()),
        revision_(paint.Revision()) {
    // GetColorSpace() returns space_ here, which the initializers have already set. The channel
    // positions are looked up once and kept when Prepare renews the space.
    for (const Ref<PaintServer>& member : paint.Members())
      members_.push_back({IRasterPaint(member),
                          CompositeChannelIndex(*member->GetColorSpace(), *GetColorSpace())});
  }

  const Ref<ColorSpace>& GetColorSpace() const override { return space_; }

  void Prepare(Rect16& device, const FloatMatrix& paintMatrix, const FloatMatrix& current,
               PaintContext& context, bool) override {
    if (revision_ != ColorRevision()) {
      space_ = CompositeColorSpaceOf(Paint()->Members());
      revision_ = ColorRevision();
    }
    // The edge of a plate that is smaller than the others isn't repeated.
    constexpr uint32_t kExtending =
        OLMOptionAntiAliasPaths | OLMOptionExtendImages | OLMOptionInterpolateImages;
    // The casts hold because MakeRasterServer accepts only composites of images, whose constructor
    // makes ImagePaintServers.
    const bool areAlike = std::ranges::all_of(Paint()->Members(), [&](const auto& member) {
      return static_cast<const ImagePaintServer&>(*member).Image()->Bounds() ==
             static_cast<const ImagePaintServer&>(*Paint()->Members().front()).Image()->Bounds();
    });
    Rect16 reach{};
    for (Member& member : members_) {
      // The member gets a copy of the context, so its options, port and colour space don't leak to
      // the caller or to the next member. Just the two flags below are carried back.
      PaintContext own = context;
      if (!areAlike) own.options &= ~kExtending;
      own.port = nullptr;
      own.deviceSpace = member.paint.Paint()->GetColorSpace();
      // The area goes in as the whole device rectangle and comes back as what the member really
      // reaches. PaintRow clips with it later.
      member.area = device;
      member.paint.Server()->Prepare(member.area, paintMatrix, current, own, false);
      context.usesAlpha |= own.usesAlpha;
      context.usesTransparency |= own.usesTransparency;
      if (member.area.IsEmpty()) continue;
      // The first area that isn't empty is taken as it is, so the initial rectangle at the origin
      // can't widen the union.
      reach = reach.IsEmpty() ? member.area : UnionRect(reach, member.area);
      const auto width = static_cast<size_t>(member.area.right - member.area.left);
      member.planeBytes = width + RowRequest::kSlack;
      // A plane for the alpha, one for the mask, and those of the colour with its spare bytes.
      const auto planes = static_cast<size_t>(own.deviceSpace->NumComponents()) + 5;
      member.buffer.resize(member.planeBytes * planes);
    }
    device = reach;
    // Members that don't fill the reach can leave holes in it. Areas from 0 to 10 and from 20 to
    // 30 reach from 0 to 30, but nothing is painted from 10 to 20.
    context.usesAlpha |= std::ranges::any_of(
        members_, [&](const Member& member) { return !Contains(member.area, reach); });
  }

  // The first member that has a pixel says how opaque it is.
  void PaintRow(const RowRequest& request, RowResult& result) override {
    const int stride = GetColorSpace()->NumColorComponents();
    const auto width = static_cast<size_t>(request.width);
    // The row starts as unpainted and opaque. Place raises the mask and sets the alpha where a
    // member has pixels.
    std::memset(request.mask, 0, width);
    std::memset(request.alpha, 255, width);
    for (Member& member : members_) {
      // No ink is 0 in a subtractive space and 255 in an additive one. The whole row is filled
      // first, because the member may cover a part of it or nothing.
      const uint8_t noInk = member.channels.subtractive ? 0 : 255;
      for (int c = 0; c < member.Components(); ++c)
        for (int i = 0; i < request.width; ++i)
          request.color[i * stride + member.channels.first + c] = noInk;
      // A row from 10 to 30 and an area from 15 to 25 give a part at 15 with a width of 10. If
      // they don't meet, the width is zero or negative, and the member keeps its fill of no ink.
      RowRequest part = request;
      part.x = std::max<int>(request.x, member.area.left);
      part.width = std::min<int>(request.x + request.width, member.area.right) - part.x;
      if (part.width > 0 && request.y >= member.area.top && request.y < member.area.bottom)
        Place(member, Ask(member, part), request, stride);
    }
    result.colorStride = stride;
    // The mask is handed over only if some pixel isn't fully covered.
    if (std::ranges::any_of(request.mask, request.mask + width, [](uint8_t m) { return m != 255; }))
      result.mask = request.mask;
    if (Paint()->HasAlpha()) result.alpha = request.alpha;
  }

  void Finish() noexcept override {
    for (Member& member : members_) member.paint.Server()->Finish();
  }

 private:
  struct Member {
    int Components() const { return paint.Paint()->GetColorSpace()->NumColorComponents(); }

    IRasterPaint paint;
    CompositeChannels channels;
    Rect16 area = {};  // where it paints
    Vector<uint8_t> buffer = {};
    size_t planeBytes = 0;
  };

  // The request is a copy, so it can be pointed at the member's buffer while the caller keeps the
  // row's own pointers for Place. The layout is the one Prepare sized: alpha first, then the mask,
  // then the colour.
  static RowResult Ask(Member& member, RowRequest request) {
    request.alpha = member.buffer.data();
    request.mask = request.alpha + member.planeBytes;
    request.color = request.mask + member.planeBytes;
    RowResult result(request);
    member.paint.Server()->PaintRow(request, result);
    return result;
  }

  static void Place(const Member& member, const RowResult& answer, const RowRequest& row,
                    int stride) {
    // The answer may start further right than the row. With a row at 10, an answer at 15, a stride
    // of 4 and a first channel of 3, the first sample goes to byte 5 * 4 + 3 = 23.
    const int first = answer.x - row.x;
    const auto maskAt = [&](int i) {
      return answer.mask ? answer.mask[i * answer.maskStride] : uint8_t{255};
    };
    for (int c = 0; c < member.Components(); ++c) {
      const RowChannel channel = answer.Channel(c);
      uint8_t* to = row.color + first * stride + member.channels.first + c;
      // A pixel with a mask of 0 keeps the fill of no ink. A partly covered one takes the full
      // sample, as its coverage travels in the mask.
      for (int i = 0; i < answer.count; ++i)
        if (maskAt(i)) to[i * stride] = channel.samples[i * channel.stride];
    }
    uint8_t *alphas = row.alpha + first, *masks = row.mask + first;
    for (int i = 0; i < answer.count; ++i) {
      // This must come before the mask is raised: a mask of 0 still means that no earlier member
      // has painted the pixel. Afterwards the test would fail and the alpha would be lost.
      if (answer.alpha && masks[i] == 0) alphas[i] = answer.alpha[i * answer.alphaStride];
      masks[i] = std::max(masks[i], maskAt(i));
    }
  }

  Ref<ColorSpace> space_;  // with the profiles of its inks as they were at that revision
  uint32_t revision_;
  Vector<Member> members_;
};

}  // namespace

CompositePaintServer::CompositePaintServer(std::span<const Ref<ImageObj>> images,
                                           const FloatMatrix& matrix)
    : PaintServer(PaintKind::CompositeOfImages, CompositeColorSpaceOf(images), matrix) {
  Vector<int> uses(static_cast<size_t>(GetColorSpace()->NumComponents()));
  for (const Ref<ImageObj>& image : images) {
    if (!image->Pixels())
      throw OLMInternalException("the images of a composite need pixels: none can be virtual");
    // The member is added before its alpha is compared, because HasAlpha() asks the front member.
    // The first image is thus compared with itself.
    const PaintServer& member = *members_.emplace_back(New<ImagePaintServer>(image, matrix, 0));
    if (member.HasAlpha() != HasAlpha())
      throw OLMInternalException("the images of a composite must all have an alpha, or none");
    const int first = CompositeChannelIndex(*member.GetColorSpace(), *GetColorSpace()).first;
    for (int c = 0; c < member.GetColorSpace()->NumColorComponents(); ++c) ++uses[first + c];
  }
  // A count of 0 is an ink without an image, and 2 is an ink that two images claim.
  if (!std::ranges::all_of(uses, [](int count) { return count == 1; }))
    throw OLMInternalException("each ink of a composite needs exactly one image");
  bounds_ = members_.front()->GetReach(kUnbounded);
  for (const Ref<PaintServer>& member : members_)
    bounds_ = UnionRect(bounds_, member->GetReach(kUnbounded));
}

CompositePaintServer::CompositePaintServer(Ref<PaintServer> first, Ref<ColorSpace> space)
    : PaintServer(PaintKind::CompositeOfPaints, std::move(space)) {
  // The reach has to be read before the paint is moved away. The first paint then goes through the
  // same checks as later ones.
  bounds_ = first->GetReach(kUnbounded);
  AddMember(std::move(first));
}

// The checks all come before the paint is added, so a composite is unchanged when one of them
// throws.
void CompositePaintServer::AddMember(Ref<PaintServer> paint) {
  if (!paint->GetColorSpace() || paint->GetColorSpace()->HasAlpha())
    throw OLMInternalException("a paint with alpha can't be part of a composite");
  const auto isProcess = [](const PaintServer& member) {
    return member.GetColorSpace()->GetFamily() != ColorFamily::Separation;
  };
  // The sum includes the new paint: an RGB paint leaves room for 61 inks under the limit of 64.
  int components = paint->GetColorSpace()->NumComponents();
  for (const Ref<PaintServer>& member : members_) {
    if (isProcess(*member) && isProcess(*paint))
      throw OLMInternalException("a composite can have only one paint in process colours");
    components += member->GetColorSpace()->NumComponents();
  }
  if (components > TEQMostChannels) throw OLMInternalException("a composite has too many inks");
  members_.push_back(std::move(paint));
}

Ref<RasterPaintServer> CompositePaintServer::MakeRasterServer() {
  if (Kind() != PaintKind::CompositeOfImages)
    throw OLMInternalException("paints can't be added to a composite of images");
  return New<RasterCompositePaintServer>(*this);
}

Ref<PaintServer> CombinePaints(Ref<PaintServer> paint, Ref<PaintServer> other,
                               Ref<ColorSpace> space) {
  // An existing composite is extended in place, so others that hold it see the new member too, and
  // `space` is then unused.
  if (paint->Kind() != PaintKind::CompositeOfPaints)
    paint = New<CompositePaintServer>(paint, std::move(space));
  static_cast<CompositePaintServer&>(*paint).AddMember(std::move(other));
  return paint;
}

}  // namespace olm
