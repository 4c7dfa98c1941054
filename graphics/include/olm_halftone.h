/*
 * Halftones: the parameters of the PostScript halftone types 1, 5, 6, 10 and 16. The graphics
 * manager keeps them for clients that print, and doesn't interpret them. Part of olm.h, whose rules
 * hold here too.
 *
 * Functions may be null. Thresholds come in a positionable stream. An empty name reads back as
 * null.
 */
#ifndef OLM_HALFTONE_H
#define OLM_HALFTONE_H

#include "zev.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ==== "OLMNewHalftoneInterface" and "OLMHalftoneInterface" ==== */

/* A screen of spots. */
typedef ZEVContainer* OLMNewHalftoneType1Proc(float frequency, float angle, ZEVContainer* spot,
                                              int32_t accurate, ZEVContainer* transfer,
                                              const char* name);
/* A halftone for each colorant of the list, and one for the rest. Both may be null. */
typedef ZEVContainer* OLMNewHalftoneType5Proc(ZEVContainer* defaultHalftone, ZEVContainer* list,
                                              const char* name);
/* A rectangle of 8-bit thresholds. */
typedef ZEVContainer* OLMNewHalftoneType6Proc(uint32_t width, uint32_t height,
                                              ZEVContainer* thresholds, ZEVContainer* transfer,
                                              const char* name);
/* Two squares of 8-bit thresholds, which tile at an angle. */
typedef ZEVContainer* OLMNewHalftoneType10Proc(uint32_t xSquare, uint32_t ySquare,
                                               ZEVContainer* thresholds, ZEVContainer* transfer,
                                               const char* name);
/* One or two rectangles of 16-bit thresholds. */
typedef ZEVContainer* OLMNewHalftoneType16Proc(uint32_t width, uint32_t height, uint32_t width2,
                                               uint32_t height2, ZEVContainer* thresholds,
                                               ZEVContainer* transfer, const char* name);
#define OLMNewHalftoneInterface_PROCS(PROC)         \
  PROC(NewHalftoneType1, OLMNewHalftoneType1Proc)   \
  PROC(NewHalftoneType5, OLMNewHalftoneType5Proc)   \
  PROC(NewHalftoneType6, OLMNewHalftoneType6Proc)   \
  PROC(NewHalftoneType10, OLMNewHalftoneType10Proc) \
  PROC(NewHalftoneType16, OLMNewHalftoneType16Proc)
ZEV_INTERFACE(OLMNewHalftoneInterface)

typedef int32_t OLMHalftoneGetTypeProc(ZEVContainer* halftone);
/* For a halftone of that type only. Any output may be null. */
typedef void OLMHalftoneGetParametersType1Proc(ZEVContainer* halftone, float* frequency,
                                               float* angle, ZEVContainer** spot, int32_t* accurate,
                                               ZEVContainer** transfer, const char** name);
typedef void OLMHalftoneGetParametersType5Proc(ZEVContainer* halftone,
                                               ZEVContainer** defaultHalftone, ZEVContainer** list,
                                               const char** name);
typedef void OLMHalftoneGetParametersType6Proc(ZEVContainer* halftone, uint32_t* width,
                                               uint32_t* height, ZEVContainer** thresholds,
                                               ZEVContainer** transfer, const char** name);
typedef void OLMHalftoneGetParametersType10Proc(ZEVContainer* halftone, uint32_t* xSquare,
                                                uint32_t* ySquare, ZEVContainer** thresholds,
                                                ZEVContainer** transfer, const char** name);
typedef void OLMHalftoneGetParametersType16Proc(ZEVContainer* halftone, uint32_t* width,
                                                uint32_t* height, uint32_t* width2,
                                                uint32_t* height2, ZEVContainer** thresholds,
                                                ZEVContainer** transfer, const char** name);
#define OLMHalftoneInterface_PROCS(PROC)                        \
  PROC(GetType, OLMHalftoneGetTypeProc)                         \
  PROC(GetParametersType1, OLMHalftoneGetParametersType1Proc)   \
  PROC(GetParametersType5, OLMHalftoneGetParametersType5Proc)   \
  PROC(GetParametersType6, OLMHalftoneGetParametersType6Proc)   \
  PROC(GetParametersType10, OLMHalftoneGetParametersType10Proc) \
  PROC(GetParametersType16, OLMHalftoneGetParametersType16Proc)
ZEV_INTERFACE(OLMHalftoneInterface)

/* ==== "OLMNewHalftoneListInterface" and "OLMHalftoneListInterface": halftones by colorant ==== */

/* A null halftone gives an empty list. */
typedef ZEVContainer* OLMNewHalftoneListProc(ZEVContainer* first, const char* colorant);
#define OLMNewHalftoneListInterface_PROCS(PROC) PROC(NewHalftoneList, OLMNewHalftoneListProc)
ZEV_INTERFACE(OLMNewHalftoneListInterface)

typedef void OLMHalftoneListAddHalftoneProc(ZEVContainer* list, ZEVContainer* halftone,
                                            const char* colorant);
typedef uint32_t OLMHalftoneListGetNumHalftonesProc(ZEVContainer* list);
typedef ZEVContainer* OLMHalftoneListGetNthHalftoneProc(ZEVContainer* list, uint32_t index);
typedef const char* OLMHalftoneListGetNthColorantProc(ZEVContainer* list, uint32_t index);
#define OLMHalftoneListInterface_PROCS(PROC)                \
  PROC(AddHalftone, OLMHalftoneListAddHalftoneProc)         \
  PROC(GetNumHalftones, OLMHalftoneListGetNumHalftonesProc) \
  PROC(GetNthHalftone, OLMHalftoneListGetNthHalftoneProc)   \
  PROC(GetNthColorant, OLMHalftoneListGetNthColorantProc)
ZEV_INTERFACE(OLMHalftoneListInterface)

#ifdef __cplusplus
}
#endif

#endif
