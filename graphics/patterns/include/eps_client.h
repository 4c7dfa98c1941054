// The host's callbacks that draw EPS content.
#pragma once

#include "image_paint_server.h"
#include "olm_eps.h"
#include "zev_holders.h"

namespace olm {

class EPSClient : public OLMObject, public EPSPaintSource {
 public:
  // Callbacks that are null do nothing.
  EPSClient(void* data, OLMEPSPlayProc* playEPS, OLMEPSPlayProc* playArtwork,
            ZEVDeleteProc* release);
  ~EPSClient() override;

  // The client behind a handle. For another component's container with the methods of
  // "OLMEPSClientInterface", it is a new one that calls these. Throws for other handles.
  static Ref<EPSClient> Of(ZEVContainer* handle);
  ZEVContainer* Handle() const;  // borrowed; the one that Of was given

  // PlayEPS and PlayArtwork throw when the client is already drawing, so that artwork can't paint
  // itself endlessly.
  int32_t PlayEPS(ZEVContainer* port) const;
  int32_t PlayArtwork(ZEVContainer* port) const;

  Ref<PaintServer> NewPaint(Ref<ImageObj> image, const FloatMatrix& matrix,
                            uint32_t flags) override;

 private:
  using COLMEPSClient = zev::TZEVContainerBase<_t_OLMEPSClientInterface>;

  void* data_;
  OLMEPSPlayProc *playEPS_, *playArtwork_;
  ZEVDeleteProc* release_;
  COLMEPSClient foreign_;  // in place of the callbacks
};

}  // namespace olm
