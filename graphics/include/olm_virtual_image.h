/*
 * Virtual images: images whose pixels a client hands over tile by tile, whenever a part of them is
 * painted. Part of olm.h, whose rules hold here too.
 */
#ifndef OLM_VIRTUAL_IMAGE_H
#define OLM_VIRTUAL_IMAGE_H

#include "olm.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ==== "OLMNewVirtualImageInterface" ====
 * One pass over an area, in pixels of the image, is begin, getTile as often as needed, end.
 */
typedef int32_t OLMVirtualImageBeginCallback(void* data, const OLMIntRect* area);
/* With `exact`, returns the tile of just this rectangle. Otherwise the client chooses the next
 * tile, and remembers which ones it has given: `area` is the same at each call. The pass ends once
 * the tiles cover the area, or at a null or repeated tile, even if a part is missing. A tile that
 * the client doesn't hold is deleted after its use. */
typedef ZEVContainer* OLMVirtualImageGetTileCallback(void* data, const OLMIntRect* area,
                                                     int32_t exact);
typedef void OLMVirtualImageEndCallback(void* data);
typedef void OLMVirtualImageDisposeCallback(void* data);

/* As NewImage. Tiles of 0 by 0 are the client's to choose; else a 0 is the image's width or height.
 */
typedef ZEVContainer* OLMNewVirtualImageProcV5(ZEVContainer* client, ZEVContainer* space,
                                               const OLMIntRect* bounds, int32_t bitsPerPixel,
                                               int32_t tileWidth, int32_t tileHeight,
                                               uint32_t encoding, const float* decode,
                                               const ImageChromaKey* key, void* reserved,
                                               const float* matte);
/* Any callback may be null. `dispose` is called once: when the client ends, or if this fails. */
typedef ZEVContainer* OLMNewVirtualImageClientProcV2(void* data,
                                                     OLMVirtualImageBeginCallback* begin,
                                                     OLMVirtualImageGetTileCallback* getTile,
                                                     OLMVirtualImageEndCallback* end,
                                                     OLMVirtualImageDisposeCallback* dispose);
typedef ZEVContainer* OLMNewVirtualImageTileProcV2(ZEVSharedBuff* pixels, const OLMIntRect* bounds,
                                                   uint32_t byteWidth);
#define OLMNewVirtualImageInterface_PROCS(PROC)               \
  PROC(NewVirtualImage, OLMNewVirtualImageProcV5)             \
  PROC(NewVirtualImageClient, OLMNewVirtualImageClientProcV2) \
  PROC(NewVirtualImageTile, OLMNewVirtualImageTileProcV2)
ZEV_INTERFACE(OLMNewVirtualImageInterface)

/* ==== "OLMVirtualImageInterface": drives a client and reads its tiles ==== */

typedef int32_t OLMVirtualImageBegin(ZEVContainer* client, const OLMIntRect* area);
typedef ZEVContainer* OLMVirtualImageGetTile(ZEVContainer* client, const OLMIntRect* area,
                                             int32_t exact);
typedef void OLMVirtualImageEnd(ZEVContainer* client);
typedef ZEVSharedBuff* OLMVirtualImageTileGetBuffer(ZEVContainer* tile);
typedef const OLMIntRect* OLMVirtualImageTileGetBounds(ZEVContainer* tile);
typedef uint32_t OLMVirtualImageTileGetByteWidth(ZEVContainer* tile);
/* The data of a client that was made with this dispose callback; null for others. */
typedef void* OLMVirtualImageGetClientProc(ZEVContainer* client,
                                           OLMVirtualImageDisposeCallback* dispose);
#define OLMVirtualImageInterface_PROCS(PROC)          \
  PROC(Begin, OLMVirtualImageBegin)                   \
  PROC(GetTile, OLMVirtualImageGetTile)               \
  PROC(End, OLMVirtualImageEnd)                       \
  PROC(GetBuffer, OLMVirtualImageTileGetBuffer)       \
  PROC(GetBounds, OLMVirtualImageTileGetBounds)       \
  PROC(GetByteWidth, OLMVirtualImageTileGetByteWidth) \
  PROC(GetClient, OLMVirtualImageGetClientProc)
ZEV_INTERFACE(OLMVirtualImageInterface)

#ifdef __cplusplus
}
#endif

#endif
