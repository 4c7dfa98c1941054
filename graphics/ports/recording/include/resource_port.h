// A port that draws nothing, and notes what the page uses. Its spot colours become its plates.
#pragma once

#include "port.h"

namespace olm {

class ResourcePort : public GStatePort {
 public:
  // The flags are only ever set, never cleared.
  struct Resources {
    bool usesTransparency = false;
    bool usesNonNormalBlend = false;
    bool usesNonInkPreservingBlend = false;
    bool usesNonIsolatedBlend = false;  // a blend mode or overprint outside an isolated group
    bool usesOverPrint = false;
    bool usesText = false;
    bool usesGradient = false;
    bool usesGradientMesh = false;
    bool marksProcessPlates = false;
  };

  ResourcePort();

  const Resources& Used() const { return used_; }

  // The painting operations leave the path as it is.
  void Fill() override { RecordState(); }
  void EOFill() override { RecordState(); }
  void FillClip() override { RecordState(); }
  void Stroke() override { RecordState(); }
  void ShadingFill(Ref<PaintServer> paint) override;
  void Show(const OLMTextRun* runs, const FloatMatrix& matrix, uint32_t flags) override;
  void StartTransparencyGroup(const RectF& bounds, Ref<ColorSpace> space, uint32_t flags) override;

 private:
  // The key of a played cell: everything that decides which resources its drawing adds.
  struct PlayedCell {
    Ref<PaintServer> paint;
    uint64_t content;  // a digest
    bool inSoftMask, isIsolated;

    bool operator==(const PlayedCell&) const = default;
  };
  class Playing;

  bool IsIsolated() const;
  void RecordState();
  void RecordColor(PaintServer& paint);
  void RecordSoftMask(PaintServer& mask);
  void RecordShading(const PaintServer& paint);
  void RecordPlates(const Ref<ColorSpace>& space);
  void RecordInk(const Ref<ColorSpace>& space);
  void PlayCell(PaintServer& paint, bool asSoftMask);

  Resources used_;
  bool inSoftMask_ = false;  // the colours of a soft mask's cell mark no plates
  // While cells are played for a fill, nothing in them can change, so each is played only once. Cells of the latest
  // fills aren't played again until their content changes.
  Vector<PlayedCell> played_, playedBefore_;
  int depth_ = 0;  // of the cells that are being played
};

}  // namespace olm
