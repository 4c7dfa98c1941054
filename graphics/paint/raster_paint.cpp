/*
 * Ties a paint to the server that makes its rows. The server of a run can instead live in memory
 * within the paint object, which then ends its life by hand.
 */
#include "raster_paint.h"

#include "raster_run_servers.h"

namespace olm {

const Ref<ColorSpace>& RasterPaintServer::GetColorSpace() const {
  static constinit const Ref<ColorSpace> none;
  return paint_ ? paint_->GetColorSpace() : none;
}

IRasterPaint::IRasterPaint(Ref<PaintServer> paint) : paint_(std::move(paint)) {
  if (paint_) server_ = paint_->MakeRasterServer();
}

IRasterPaint IRasterPaint::OfRun(const Run& run) { return IRasterPaint(MakeRunServer(run)); }

IRasterPaintRun::IRasterPaintRun(const Run& run) {
  RasterPaintServer* server = PlaceRunServer(run, place_);
  server->AddRef();  // so that no Ref deletes it
  IRasterPaint::operator=(IRasterPaint(Ref<RasterPaintServer>(server)));
}
IRasterPaintRun::~IRasterPaintRun() {
  RasterPaintServer* server = Server();
  // The reference has to go before the destructor runs, since releasing it still touches the
  // server's count.
  IRasterPaint::operator=({});
  server->~RasterPaintServer();
}

}  // namespace olm
