/*
 * EPS files and other foreign artwork. The graphics manager reads none of it: the host supplies a
 * client whose callbacks draw the content on a port. A client becomes a paint through the
 * NewEPSServer procs of "OLMNewPaintInterface", or part of an image. Such a paint shows the image's
 * pixels, its preview, when there are any, and else what PlayArtwork draws.
 */
#ifndef OLM_EPS_H
#define OLM_EPS_H

#include "olm.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ==== "OLMNewEPSClientInterface" and "OLMEPSClientInterface" ==== */

/* The result is the host's own business. */
typedef int32_t OLMEPSPlayProc(void* data, ZEVContainer* port);

/* `release` is called once: when the client ends, or if this fails. Any of the three may be null.
 * Artwork can't paint itself: that fails. */
typedef ZEVContainer* OLMNewEPSClientProc(void* data, OLMEPSPlayProc* playEPS,
                                          OLMEPSPlayProc* playArtwork, ZEVDeleteProc* release);
#define OLMNewEPSClientInterface_PROCS(PROC) PROC(NewEPSClient, OLMNewEPSClientProc)
ZEV_INTERFACE(OLMNewEPSClientInterface)

typedef int32_t OLMEPSContainerPlayEPS(ZEVContainer* client, ZEVContainer* port);
typedef int32_t OLMEPSContainerPlayArtwork(ZEVContainer* client, ZEVContainer* port);
#define OLMEPSClientInterface_PROCS(PROC) \
  PROC(PlayEPS, OLMEPSContainerPlayEPS)   \
  PROC(PlayArtwork, OLMEPSContainerPlayArtwork)
ZEV_INTERFACE(OLMEPSClientInterface)

typedef OLMEPSContainerPlayEPS OLMEPSImagePlayEPS;
typedef OLMEPSContainerPlayArtwork OLMEPSImagePlayArtwork;
#define OLMEPSClientInterface_EARLIER_PROCS(PROC) \
  PROC(PlayEPS, OLMEPSImagePlayEPS)               \
  PROC(PlayArtwork, OLMEPSImagePlayArtwork)

/* ==== "OLMNewEPSImageInterface" ==== */

/* With a preview, given as to NewImage. Its rows are whole 32-bit words whatever `byteWidth` is. */
typedef ZEVContainer* OLMNewEPSImageProcV2(ZEVContainer* client, ZEVContainer* space,
                                           const OLMIntRect* bounds, int32_t bitsPerPixel,
                                           ZEVSharedBuff* pixels, uint32_t byteWidth,
                                           uint32_t encoding, const float* decode,
                                           const ImageChromaKey* key, void* reserved,
                                           const float* matte);
typedef ZEVContainer* OLMNewEPSEmptyImageProc(ZEVContainer* client, const OLMIntRect* bounds);
/* The image becomes the client's preview. */
typedef void OLMMakeEPSImageProc(ZEVContainer* image, ZEVContainer* client);
typedef OLMNewEPSClientProc OLMNewEPSImageClientProc;
#define OLMNewEPSImageInterface_PROCS(PROC)       \
  PROC(NewEPSImage, OLMNewEPSImageProcV2)         \
  PROC(NewEPSEmptyImage, OLMNewEPSEmptyImageProc) \
  PROC(MakeEPSImage, OLMMakeEPSImageProc)         \
  PROC(NewEPSImageClient, OLMNewEPSImageClientProc)
ZEV_INTERFACE(OLMNewEPSImageInterface)

#ifdef __cplusplus
}
#endif

#endif
