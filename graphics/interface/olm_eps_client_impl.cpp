// EPS clients, and the images that stand for their graphics.

#include "eps_client.h"
#include "image_arguments.h"
#include "interfaces.h"
#include "proc_conventions.h"

namespace olm {
namespace {

// ---- Clients ----

ZEVContainer* OLMNewEPSClientProc(void* data, OLMEPSPlayProc* playEPS, OLMEPSPlayProc* playArtwork,
                                  ZEVDeleteProc* release) {
  // The caller gives up data together with its release proc, so a failed construction must dispose
  // of data too, and not just a finished client at the end of its life.
  return Made([&] {
    try {
      return New<EPSClient>(data, playEPS, playArtwork, release);
    } catch (...) {
      // After a failed New the data is released here, and the exception then goes on to Made. A
      // caller that passed a release proc must therefore not free data itself when no client comes
      // back.
      if (release) release(data);
      throw;
    }
  });
}

// Play is a pointer to a member function, which lets one body serve both ways of playing.
template <auto Play>
int32_t PlayOn(ZEVContainer* client, ZEVContainer* port) {
  return Reported(0, [&] {
    return (static_cast<EPSClient*>(GetContainerImpl(client, ObjectClass::EPSClient))->*Play)(port);
  });
}
constexpr auto& OLMEPSContainerPlayEPS = PlayOn<&EPSClient::PlayEPS>;
constexpr auto& OLMEPSContainerPlayArtwork = PlayOn<&EPSClient::PlayArtwork>;
// Clients for containers and for images are the same EPSClient objects, so these names lead to the
// very functions above and a change to one changes both.
constexpr auto& OLMEPSImagePlayEPS = OLMEPSContainerPlayEPS;
constexpr auto& OLMEPSImagePlayArtwork = OLMEPSContainerPlayArtwork;
constexpr auto& OLMNewEPSImageClientProc = OLMNewEPSClientProc;

// ---- Images ----

ZEVContainer* OLMNewEPSImageProcV2(ZEVContainer* client, ZEVContainer* space,
                                   const OLMIntRect* bounds, int32_t bitsPerPixel,
                                   ZEVSharedBuff* pixels, uint32_t, uint32_t encoding,
                                   const float* decode, const ImageChromaKey* key, void*,
                                   const float* matte) {
  return Made([&] {
    // The space is resolved first because its number of components decides how many decode, matte
    // and key values ImageLayoutOf takes.
    const auto samples = Required<ColorSpace>(space);
    // There is no byte width among the arguments, so the layout gets 0 for it.
    return ImageObj::NewEPS(
        EPSClient::Of(client), samples,
        ImageLayoutOf(*samples, bounds, bitsPerPixel, 0, encoding, decode, key, matte),
        zev::TZEVSharedBuffer::Share(pixels));
  });
}

ZEVContainer* OLMNewEPSEmptyImageProc(ZEVContainer* client, const OLMIntRect* bounds) {
  return Made([&] { return ImageObj::NewEmptyEPS(EPSClient::Of(client), RectOf(bounds)); });
}

void OLMMakeEPSImageProc(ZEVContainer* image, ZEVContainer* client) {
  Reported([&] { ObjectOf<ImageObj>(image).SetEPSClient(EPSClient::Of(client)); });
}

}  // namespace

std::span<const PublishedInterface> EPSClientInterfaces() {
  // Nothing separates the two macro lists, so the rows have to bring their own commas.
  static const zev::ProcRow procs[] = {OLMEPSClientInterface_PROCS(ZEV_PROC_ROW)
                                           OLMEPSClientInterface_EARLIER_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow newProcs[] = {OLMNewEPSClientInterface_PROCS(ZEV_PROC_ROW)};
  static const zev::ProcRow imageProcs[] = {OLMNewEPSImageInterface_PROCS(ZEV_PROC_ROW)};
  static const PublishedInterface interfaces[] = {{"OLMEPSClientInterface", procs},
                                                  {"OLMNewEPSClientInterface", newProcs},
                                                  {"OLMNewEPSImageInterface", imageProcs}};
  return interfaces;
}

}  // namespace olm
