/*
 * Colour profiles, which make a colour space calibrated. Part of olm.h, whose rules hold here too.
 *
 * Without a colour engine (olm_color_engine.h) only profiles of calibration records can be made,
 * and they don't change how colours are converted. Where a handle of the engine's is passed in, the
 * profile takes a reference of its own.
 */
#ifndef OLM_PROFILE_H
#define OLM_PROFILE_H

#include "olm_color_engine.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ==== "OLMNewColorProfileInterface" ====
 * Points and colours of the records are X, Y, Z. Intents are TEQPerceptual and so on.
 */
typedef struct OLMCalGray {
  float white[3], black[3];
  float gamma;
} OLMCalGray;
typedef struct OLMCalRGB {
  float white[3], black[3];
  float matrix[9]; /* the colours of red, green and blue */
  float gamma[3];
} OLMCalRGB;
/* The engine defines what this record means. For that of hosts/color_engine `inks` are the colours
 * of the paper and of C, M, Y, K, CM, CY, CK, MY, MK, YK, CMY, CMK, CYK, MYK and CMYK on it, and
 * tints mix linearly in these colours raised to 1 / gamma. */
typedef struct OLMCalCMYK {
  float white[3], black[3];
  float inks[48];
  int32_t reserved[12];
  float gamma;
} OLMCalCMYK;
typedef struct OLMCalLab {
  float white[3], black[3];
  float range[4]; /* least and most of a, and of b */
} OLMCalLab;

typedef ZEVContainer* OLMNewColorProfileRGBProcV3(const OLMCalRGB* cal);
typedef ZEVContainer* OLMNewColorProfileGrayProcV3(const OLMCalGray* cal);
typedef ZEVContainer* OLMNewColorProfileCMYKProcV3(const OLMCalCMYK* cal);
typedef ZEVContainer* OLMNewColorProfileLabProcV3(const OLMCalLab* cal);
/* Reads one ICC profile from where a positionable stream stands. */
typedef ZEVContainer* OLMNewColorProfileICCProfileFromDataProcV3(int32_t intent,
                                                                 ZEVContainer* stream);
/* With a second profile this is a proofing profile: colours are converted for the first, then shown
 * by the second. Such a profile serves as a destination only. */
typedef ZEVContainer* OLMNewColorProfileICCProfileProcV3(int32_t intent, TEQProfile* first,
                                                         TEQProfile* second);
/* If it `owns` the cell, the profile finally deletes the OPP profile in it, and frees the cell
 * through "ZEVMemoryInterface". After a failure the cell is still the caller's. */
typedef ZEVContainer* OLMNewColorProfileOPPProfileProcV3(int32_t owns, int32_t intent,
                                                         OPPProfile** cell);
/* Transforms from XYZ to the device, by intent; any may be null. The first may instead lead from
 * the device to XYZ. */
typedef ZEVContainer* OLMNewColorProfileFromTEQTransProcV2(int32_t intent, TEQTransform* perceptual,
                                                           TEQTransform* relative,
                                                           TEQTransform* absolute,
                                                           TEQTransform* saturation);
/* The same for colours that come from the profile, with or without black-point compensation. Without
 * it, as with NewICCProfile, the black of a press is dark grey on a display: pure K of a common
 * profile becomes 55 of 255, with it and TEQRelative 35, and all four inks together 0. */
typedef ZEVContainer* OLMNewColorProfileICCProfileBPCProc(int32_t intent, TEQProfile* first,
                                                          TEQProfile* second,
                                                          int32_t blackPointCompensation);

#define OLMNewColorProfileInterface_PROCS(PROC)                           \
  PROC(NewRGBProfile, OLMNewColorProfileRGBProcV3)                        \
  PROC(NewGrayProfile, OLMNewColorProfileGrayProcV3)                      \
  PROC(NewCMYKProfile, OLMNewColorProfileCMYKProcV3)                      \
  PROC(NewLabProfile, OLMNewColorProfileLabProcV3)                        \
  PROC(NewICCProfileFromData, OLMNewColorProfileICCProfileFromDataProcV3) \
  PROC(NewICCProfile, OLMNewColorProfileICCProfileProcV3)                 \
  PROC(NewOPPProfile, OLMNewColorProfileOPPProfileProcV3)                 \
  PROC(NewProfileFromTEQTrans, OLMNewColorProfileFromTEQTransProcV2)      \
  PROC(NewICCProfileBPC, OLMNewColorProfileICCProfileBPCProc)
ZEV_INTERFACE(OLMNewColorProfileInterface)

/* ==== "OLMColorProfileInterface" ====
 * Handles of the engine's are borrowed, unless said otherwise.
 */
typedef int32_t OLMColorProfileGetFamilyProc(ZEVContainer* profile);
typedef int32_t OLMColorProfileGetNumComponentsProc(ZEVContainer* profile);
typedef int32_t OLMColorProfileGetIntentProc(ZEVContainer* profile);      /* -1 for a failure */
typedef const void* OLMColorProfileGetCalDataProc(ZEVContainer* profile); /* its record, or null */
/* These two come with a reference for the caller. */
typedef TEQProfile* OLMColorProfileGetICCProfileProc(ZEVContainer* profile);
typedef TEQProfile* OLMColorProfileGetICCProfile2Proc(ZEVContainer* profile);
/* The caller frees the bytes through "ZEVMemoryInterface". Null without a colour engine. */
typedef void* OLMColorProfileGetICCProfileDataProc(ZEVContainer* profile, uint32_t* size);
typedef int32_t OLMColorProfileIsOPPProc(ZEVContainer* profile);
typedef OPPProfile** OLMColorProfileGetOPPProfileProc(ZEVContainer* profile);
/* Three (least, most) pairs for Lab and XYZ, which the caller frees likewise; else null. */
typedef float* OLMColorProfileGetTEQRangeProc(ZEVContainer* profile);
/* From the device to XYZ, and from XYZ to the device. Asking for one that isn't there is an error.
 */
typedef TEQTransform* OLMColorProfileGetSrcTEQTransProc(ZEVContainer* profile);
typedef void OLMColorProfileSetSrcTEQTransProc(ZEVContainer* profile, void* unused,
                                               TEQTransform* transform);
typedef TEQTransform* OLMColorProfileGetTEQTransProc(ZEVContainer* profile, void* unused,
                                                     int32_t intent);
typedef void OLMColorProfileSetTEQTransProc(ZEVContainer* profile, void* unused, int32_t intent,
                                            TEQTransform* transform);
/* For a proofing profile: from XYZ through its first profile to its second. */
typedef TEQTransform* OLMColorProfileGetTEQSimulationProc2(ZEVContainer* profile, void* unused,
                                                           int32_t intent, TEQProfile** first,
                                                           TEQProfile** second);
typedef int32_t OLMColorProfileIsTransformProc(ZEVContainer* profile);
/* Between XYZ and `device`, with `extra` (or null) on the device's side and the black-point
 * compensation of `profile`. It comes with a reference for the caller. */
typedef TEQTransform* OLMColorProfileConsTEQXYZProfileProc(ZEVContainer* profile,
                                                           TEQProfile* device, TEQTransform* extra,
                                                           int32_t toDevice, int32_t intent);

#define OLMColorProfileInterface_PROCS(PROC)                                    \
  PROC(GetColorSpaceFamily, OLMColorProfileGetFamilyProc)                       \
  PROC(GetNumComponents, OLMColorProfileGetNumComponentsProc)                   \
  PROC(GetIntent, OLMColorProfileGetIntentProc)                                 \
  PROC(GetCalData, OLMColorProfileGetCalDataProc)                               \
  PROC(GetICCProfile, OLMColorProfileGetICCProfileProc)                         \
  PROC(GetICCProfile2, OLMColorProfileGetICCProfile2Proc)                       \
  PROC(GetICCProfileData, OLMColorProfileGetICCProfileDataProc)                 \
  PROC(IsOPP, OLMColorProfileIsOPPProc)                                         \
  PROC(GetOPPProfile, OLMColorProfileGetOPPProfileProc)                         \
  PROC(GetTEQRange, OLMColorProfileGetTEQRangeProc)                             \
  PROC(GetSrcTEQTrans, OLMColorProfileGetSrcTEQTransProc)                       \
  PROC(SetSrcTEQTrans, OLMColorProfileSetSrcTEQTransProc)                       \
  PROC(GetTEQTrans, OLMColorProfileGetTEQTransProc)                             \
  PROC(SetTEQTrans, OLMColorProfileSetTEQTransProc)                             \
  PROC(GetTEQSimulationTransformProfiles, OLMColorProfileGetTEQSimulationProc2) \
  PROC(IsTransform, OLMColorProfileIsTransformProc)                             \
  PROC(ConsTEQXYZProfile, OLMColorProfileConsTEQXYZProfileProc)
ZEV_INTERFACE(OLMColorProfileInterface)

#ifdef __cplusplus
}
#endif

#endif
