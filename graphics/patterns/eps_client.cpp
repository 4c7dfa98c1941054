/*
 * Draws EPS content through one of two routes: callbacks with their data, or the interface of
 * another component's container. Of picks the route, and a foreign container takes precedence when
 * playing.
 */
#include "eps_client.h"

#include "eps_paint_server.h"

namespace olm {

EPSClient::EPSClient(void* data, OLMEPSPlayProc* playEPS, OLMEPSPlayProc* playArtwork,
                     ZEVDeleteProc* release)
    : OLMObject(ObjectClass::EPSClient),
      data_(data),
      playEPS_(playEPS),
      playArtwork_(playArtwork),
      release_(release) {}

EPSClient::~EPSClient() {
  if (release_) release_(data_);
}

Ref<EPSClient> EPSClient::Of(ZEVContainer* handle) {
  if (OLMObject* own = FindContainerImpl(handle, ObjectClass::EPSClient))
    return Ref<EPSClient>(static_cast<EPSClient*>(own));
  // Without a release callback, the destructor has nothing to call for a wrapped container.
  auto client = New<EPSClient>(nullptr, nullptr, nullptr, nullptr);
  client->foreign_ = COLMEPSClient(handle);
  return client;
}

ZEVContainer* EPSClient::Handle() const { return foreign_ ? foreign_.get() : GetContainer(); }

Ref<PaintServer> EPSClient::NewPaint(Ref<ImageObj> image, const FloatMatrix& matrix,
                                     uint32_t flags) {
  // An image without pixels is dropped as a preview, but still gives the bounds.
  return New<EPSPaintServer>(Ref<EPSClient>(this), image->Pixels() ? image : nullptr,
                             &image->Bounds(), matrix, matrix, flags);
}

int32_t EPSClient::PlayEPS(ZEVContainer* port) const {
  // Keeps the client alive if the callback gives up the last reference to it. Declared first, it
  // is destroyed last, after the guard of the running operation.
  const KeptAlive kept(*this);
  const Operation playing(*this);
  if (foreign_) return foreign_.Call<&_t_OLMEPSClientInterface::PlayEPS>(port);
  return playEPS_ ? playEPS_(data_, port) : 0;
}

int32_t EPSClient::PlayArtwork(ZEVContainer* port) const {
  const KeptAlive kept(*this);
  const Operation playing(*this);
  if (foreign_) return foreign_.Call<&_t_OLMEPSClientInterface::PlayArtwork>(port);
  return playArtwork_ ? playArtwork_(data_, port) : 0;
}

}  // namespace olm
