/*
 * Ports that make no pixels: display lists, multiplex ports and resource ports. Draw on them
 * through "OLMPortInterface".
 *
 * Wherever these procs take a port to draw on, it may be any component's: a container with the
 * methods of OLMPortMethods_PROCS.
 */
#ifndef OLM_RECORDING_H
#define OLM_RECORDING_H

#include "olm.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ==== "OLMDisplayListPortInterface" ====
 * A display list records what is drawn on it into a positionable stream, from its present position
 * on, and plays the stream from its start onto other ports. It keeps alive the paints and other
 * objects that it was given; the stream names them by numbers that mean nothing without this port.
 * The stream is up to date after every PlayDisplayList and when the port has ended. A stream of the
 * host's own can't use the list that it is called for.
 *
 * A port of the host's own gets other calls than were made on the list:
 *
 *     ShowFloat    Show
 *     Image        GSave, SetColorServer with the image as a paint, the path of its outline, Fill,
 *                  GRestore. For the two kinds of mask, SetAlphaServer replaces SetColorServer, so a
 *                  port that ignores soft masks paints a filled square. The flags of that paint have
 *                  OLMImageMask: it doesn't replace the soft mask that is set, but both count
 *     Rect         MoveTo, three times LineTo, ClosePath
 *     Rotate       Concat
 *
 * PortOptions, SetTextGridSize, SetLinearizationFunction and SetBlendingGamma are not recorded.
 */

/* `data` is valid during the call only. */
typedef void OLMCommentProc(ZEVContainer* target, int32_t kind, const void* data, size_t length);

/* With `snapshotPaints` the samples of images and meshes are copied as they are recorded. A port on
 * which such a list is played gets virtual images, whose PeekBaseAddr is null. */
typedef ZEVContainer* OLMDisplayListPortNewPortProcV5(ZEVContainer* stream, int32_t snapshotPaints,
                                                      int32_t dropComments);
typedef int32_t OLMDisplayListPortIsDisplayListPortProc(ZEVContainer* port);
/* Ends at the first error that the target returns, and at a damaged record; the list keeps the
 * error. `comments` may be null. */
typedef void OLMDisplayListPortPlayDisplayListProc(ZEVContainer* list, ZEVContainer* target,
                                                   OLMCommentProc* comments);
typedef void OLMDisplayListPortAddCommentProc(ZEVContainer* list, int32_t kind, const void* data,
                                              size_t length);
#define OLMDisplayListPortInterface_PROCS(PROC)                    \
  PROC(NewPort, OLMDisplayListPortNewPortProcV5)                   \
  PROC(IsDisplayListPort, OLMDisplayListPortIsDisplayListPortProc) \
  PROC(PlayDisplayList, OLMDisplayListPortPlayDisplayListProc)     \
  PROC(AddComment, OLMDisplayListPortAddCommentProc)
ZEV_INTERFACE(OLMDisplayListPortInterface)

typedef ZEVContainer* OLMDisplayListPortNewPortProcV4(ZEVContainer* stream, int32_t snapshotPaints);
#define OLMDisplayListPortInterface_EARLIER_PROCS(PROC) \
  PROC(NewPort, OLMDisplayListPortNewPortProcV4)

/* ==== "OLMMultiPlexPortInterface" ====
 * A multiplex port passes what is drawn on it to its members, the newest first. The first member
 * that returns an error keeps the call from the others. SetBlendingGamma and DefineSpotColorPlate
 * aren't passed on, since they don't draw: call them for each member.
 */
typedef ZEVContainer* OLMMultiPlexPortNullPortV2Proc(void); /* without members */
typedef ZEVContainer* OLMMultiPlexPortNewPortV2Proc(ZEVContainer* first);
/* 0 when the port would come to contain itself. A port added twice gets every call twice. */
typedef int32_t OLMMultiPlexPortAppendPortProc(ZEVContainer* multiplex, ZEVContainer* port);
typedef int32_t OLMMultiPlexPortRemovePortProc(ZEVContainer* multiplex, ZEVContainer* port);
#define OLMMultiPlexPortInterface_PROCS(PROC)      \
  PROC(NullPort, OLMMultiPlexPortNullPortV2Proc)   \
  PROC(NewPort, OLMMultiPlexPortNewPortV2Proc)     \
  PROC(AppendPort, OLMMultiPlexPortAppendPortProc) \
  PROC(RemovePort, OLMMultiPlexPortRemovePortProc)
ZEV_INTERFACE(OLMMultiPlexPortInterface)

/* ==== "OLMResourcePortInterface" ====
 * A resource port notes what the drawing on it uses, the cells of patterns and soft masks included, and EPS
 * artwork that has no preview.
 */
typedef ZEVContainer* OLMResourcePortNewPortProc(void);
typedef int32_t OLMResourcePortHasTransparencyProc(ZEVContainer* port); /* blend modes count */
typedef int32_t OLMResourcePortHasNonNormalBlendModesProc(ZEVContainer* port);
/* A blend mode or overprint outside an isolated group. */
typedef int32_t OLMResourcePortHasNonIsolatedBlendsProc(ZEVContainer* port);
/* Difference, Exclusion, Hue, Saturation, Color or Luminosity. */
typedef int32_t OLMResourcePortHasNonInkPreservingBlendModesProc(ZEVContainer* port);
typedef int32_t OLMResourcePortHasOverPrintProc(ZEVContainer* port);
typedef int32_t OLMResourcePortHasTextProc(ZEVContainer* port);
typedef int32_t OLMResourcePortHasGradientProc(ZEVContainer* port); /* axial or radial */
typedef int32_t OLMResourcePortHasGradientMeshProc(ZEVContainer* port);
typedef int32_t OLMResourcePortMarksProcessPlatesProc(ZEVContainer* port);
/* A Separation space; null past the last. Cyan, Magenta, Yellow and Black are process plates. Not named are
 * the inks of soft masks, and of DeviceN spaces without a list of their inks. The colour set when a group
 * starts counts as used. */
typedef ZEVContainer* OLMResourcePortGetNthSpotColorProcV2(ZEVContainer* port, uint32_t index);
#define OLMResourcePortInterface_PROCS(PROC)                                            \
  PROC(NewPort, OLMResourcePortNewPortProc)                                             \
  PROC(HasTransparency, OLMResourcePortHasTransparencyProc)                             \
  PROC(HasNonNormalBlendModes, OLMResourcePortHasNonNormalBlendModesProc)               \
  PROC(HasNonIsolatedBlends, OLMResourcePortHasNonIsolatedBlendsProc)                   \
  PROC(HasNonInkPreservingBlendModes, OLMResourcePortHasNonInkPreservingBlendModesProc) \
  PROC(HasOverPrint, OLMResourcePortHasOverPrintProc)                                   \
  PROC(HasText, OLMResourcePortHasTextProc)                                             \
  PROC(HasGradient, OLMResourcePortHasGradientProc)                                     \
  PROC(HasGradientMesh, OLMResourcePortHasGradientMeshProc)                             \
  PROC(MarksProcessPlates, OLMResourcePortMarksProcessPlatesProc)                       \
  PROC(GetNthSpotColor, OLMResourcePortGetNthSpotColorProcV2)
ZEV_INTERFACE(OLMResourcePortInterface)

#ifdef __cplusplus
}
#endif

#endif
