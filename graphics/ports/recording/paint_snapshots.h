// Snapshots: paints for a display list that no longer depend on the client's samples.
#pragma once

#include "image_paint_server.h"
#include "record_stream.h"

namespace olm {

// The copy of an image paint whose samples go into the stream.
class ImageSnapshot {
 public:
  // OLMBadParamException for an image that has no pixels and isn't virtual.
  ImageSnapshot(Ref<RecordStream> stream, const PaintServer& imagePaint);

  const Ref<PaintServer>& Paint() const { return paint_; }
  void WriteSamples();  // at the end of the stream; only then can the paint be painted

 private:
  Ref<RecordStream> stream_;
  Ref<ImageObj> original_, copy_;
  Ref<PaintServer> paint_;
};

// Passes the samples that were written for `recorded`, and answers the paint to play with them.
// OLMInternalException when it is no snapshot, or when they aren't its own.
Ref<PaintServer> ReadImageSnapshot(RecordReader& reader, const Ref<PaintServer>& recorded);

// A composite of images over copies of them, or the paint itself when it is none.
Ref<PaintServer> SnapshotComposite(Ref<PaintServer> paint);

// A mesh that reads a client's stream reads a copy from now on. Nothing for other paints.
void SnapshotMeshData(const PaintServer& paint);

}  // namespace olm
