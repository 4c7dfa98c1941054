#include "composite_paint_server.h"

#include <algorithm>

#include "composite_color_space.h"
#include "image_paint_server.h"
#include "raster_paint.h"

namespace olm {
namespace {

// Of images or paints.
template <typename Member>
Ref<ColorSpace> CompositeColorSpaceOf(std::span<const Ref<Member>> members) {
  Vector<Ref<ColorSpace>> spaces;
  for (const Ref<Member>& member : members) spaces.push_back(member->GetColorSpace());
  return MakeCompositeColorSpace(spaces);
}

// The members paint a row each in their own spaces, and their components are put side by side.
class RasterCompositePaintServer : public RasterPaintServer {
 public:
  explicit RasterCompositePaintServer(CompositePaintServer& paint)
      : RasterPaintServer(Ref<PaintServer>(&paint)),
        space_(paint.GetColorSpace()),
        revision_(paint.Revision()) {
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
    for (Member& member : members_) {
      PaintContext own = context;
      own.port = nullptr;
      own.deviceSpace = member.paint.Paint()->GetColorSpace();
      member.paint.Server()->Prepare(device, paintMatrix, current, own, false);
      if (device.IsEmpty()) return;
      context.usesAlpha |= own.usesAlpha;
      context.usesTransparency |= own.usesTransparency;
      const auto width = static_cast<size_t>(device.right - device.left);
      member.planeBytes = width + RowRequest::kSlack;
      // An alpha, a mask, and the colour with its spare bytes.
      const auto planes = static_cast<size_t>(own.deviceSpace->NumComponents()) + 5;
      member.buffer.resize(member.planeBytes * planes);
    }
  }

  // The first member says where the row lies, and how opaque it is.
  void PaintRow(const RowRequest& request, RowResult& result) override {
    const RowResult first = Ask(members_.front(), request);
    result.x = first.x;
    result.count = first.count;
    if (first.count <= 0) return;
    result.colorStride = GetColorSpace()->NumColorComponents();
    result.alpha = first.alpha;
    result.alphaStride = first.alphaStride;
    result.mask = first.mask;
    result.maskStride = first.maskStride;
    result.format = first.format;

    RowRequest row = request;
    row.x = first.x;
    row.width = first.count;
    for (Member& member : members_)
      Place(member, &member == &members_.front() ? first : Ask(member, row), row,
            result.colorStride);
  }

  void Finish() noexcept override {
    for (Member& member : members_) member.paint.Server()->Finish();
  }

 private:
  struct Member {
    IRasterPaint paint;
    CompositeChannels channels;
    Vector<uint8_t> buffer = {};
    size_t planeBytes = 0;
  };

  static RowResult Ask(Member& member, RowRequest request) {
    request.alpha = member.buffer.data();
    request.mask = request.alpha + member.planeBytes;
    request.color = request.mask + member.planeBytes;
    RowResult result(request);
    member.paint.Server()->PaintRow(request, result);
    return result;
  }

  // What the member leaves out of the row has no ink.
  static void Place(const Member& member, const RowResult& answer, const RowRequest& row,
                    int stride) {
    const uint8_t noInk = member.channels.subtractive ? 0 : 255;
    for (int c = 0; c < member.paint.Paint()->GetColorSpace()->NumColorComponents(); ++c) {
      uint8_t* to = row.color + member.channels.first + c;
      if (answer.count < row.width)
        for (int i = 0; i < row.width; ++i) to[i * stride] = noInk;
      if (answer.count <= 0) continue;
      const RowChannel channel = answer.Channel(c);
      to += (answer.x - row.x) * stride;
      for (int i = 0; i < answer.count; ++i) to[i * stride] = channel.samples[i * channel.stride];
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
    const PaintServer& member = *members_.emplace_back(New<ImagePaintServer>(image, matrix, 0));
    if (member.HasAlpha() != HasAlpha())
      throw OLMInternalException("the images of a composite must all have an alpha, or none");
    const int first = CompositeChannelIndex(*member.GetColorSpace(), *GetColorSpace()).first;
    for (int c = 0; c < member.GetColorSpace()->NumColorComponents(); ++c) ++uses[first + c];
  }
  if (!std::ranges::all_of(uses, [](int count) { return count == 1; }))
    throw OLMInternalException("each ink of a composite needs exactly one image");
  bounds_ = members_.front()->GetReach(kUnbounded);
}

CompositePaintServer::CompositePaintServer(Ref<PaintServer> first, Ref<ColorSpace> space)
    : PaintServer(PaintKind::CompositeOfPaints, std::move(space)) {
  bounds_ = first->GetReach(kUnbounded);
  AddMember(std::move(first));
}

void CompositePaintServer::AddMember(Ref<PaintServer> paint) {
  if (!paint->GetColorSpace() || paint->GetColorSpace()->HasAlpha())
    throw OLMInternalException("a paint with alpha can't be part of a composite");
  const auto isProcess = [](const PaintServer& member) {
    return member.GetColorSpace()->GetFamily() != ColorFamily::Separation;
  };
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
  if (paint->Kind() != PaintKind::CompositeOfPaints)
    paint = New<CompositePaintServer>(paint, std::move(space));
  static_cast<CompositePaintServer&>(*paint).AddMember(std::move(other));
  return paint;
}

}  // namespace olm
