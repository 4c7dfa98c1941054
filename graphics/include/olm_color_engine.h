/*
 * The interfaces of a colour engine, as the graphics manager uses them. A host that wants colour
 * management registers "TEQInterface2" with the binder before OLMInitialize, and the four OPP
 * interfaces if it wants spot colours mixed too; they stay until OLMTerminate has returned.
 * hosts/color_engine is such an engine.
 *
 * Without one the library reports "Missing Interface" once as it starts, and converts colours by
 * fixed formulas.
 *
 * A TEQStatus of 0 is success. New profiles and transforms come with one reference. Procs of the
 * type TEQUncalledProc must be registered, but are never called.
 */
#ifndef OLM_COLOR_ENGINE_H
#define OLM_COLOR_ENGINE_H

#include "zev.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t TEQStatus;
typedef TEQStatus TEQUncalledProc(void);

/* ==== "TEQInterface2": profiles, and transforms between them ==== */

typedef struct TEQProfile TEQProfile;
typedef struct TEQTransform TEQTransform;

/* Signatures of colour spaces, as in ICC profiles. */
enum {
  TEQSpaceGray = 0x47524159, /* "GRAY" */
  TEQSpaceRGB = 0x52474220,  /* "RGB " */
  TEQSpaceCMYK = 0x434D594B, /* "CMYK" */
  TEQSpaceLab = 0x4C616220,  /* "Lab " */
  TEQSpaceXYZ = 0x58595A20,  /* "XYZ " */
  TEQSpaceInks = 0x6E434C52, /* "nCLR": those of an OPP profile */
};
enum { TEQCodeXYZ = 0x6658595A }; /* "fXYZ": the engine's profile of XYZ */
enum { TEQPerceptual = 0, TEQRelative = 1, TEQSaturation = 2, TEQAbsolute = 3 }; /* intents */

enum { TEQOptionBlackPoint = 0x6B707463 }; /* 1: with black-point compensation */
typedef struct TEQOptions {
  uint32_t count; /* 0 or 1 */
  uint32_t key, value;
} TEQOptions;

/* The calibrations of olm_profile.h in double precision. Points are X, Y, Z. */
typedef struct TEQCalGray {
  double gamma, white[3], black[3];
} TEQCalGray;
typedef struct TEQCalRGB {
  double gamma[3], matrix[9], white[3], black[3];
} TEQCalRGB;
typedef struct TEQCalCMYK {
  double paper[3], blackInk[3], colorInks[9], overprints[33];
  int32_t reserved[12];
  double gamma, white[3], black[3];
} TEQCalCMYK;
typedef struct TEQCalLab {
  double white[3], black[3];
  int32_t range[4];
} TEQCalLab;

/* The bytes of one component in a rectangle of pixels. */
typedef struct TEQChannel {
  uint8_t* first;
  intptr_t rowStride, pixelStride;
  int32_t subtractive; /* 0 is no ink; otherwise 255 is, whatever the colour space */
} TEQChannel;
enum { TEQMostChannels = 64 };
typedef struct TEQBuffer {
  uint32_t version; /* 0 */
  uint32_t space, channelCount;
  uint32_t sampleBytes; /* 1 */
  uint32_t reserved[3];
  TEQChannel channels[TEQMostChannels];
} TEQBuffer;

typedef TEQStatus TEQ_ProfileFromCodeProc2(TEQProfile** profile, uint32_t code);
/* Copies an ICC profile, whose first four bytes are its size. For equal bytes it should answer the
 * same handle, with a further reference: only between profiles of one handle do colours keep their
 * numbers, and pure black one ink. */
typedef TEQStatus TEQ_MakeRAMProfileProc2(TEQProfile** profile, const void* data);
/* The further arguments are null. */
typedef TEQStatus TEQ_MakeCalGrayProc2(TEQProfile** profile, const TEQCalGray* cal, void*, void*);
typedef TEQStatus TEQ_MakeCalRGBProc2(TEQProfile** profile, const TEQCalRGB* cal, void*, void*);
typedef TEQStatus TEQ_MakeCalCMYKProc2(TEQProfile** profile, const TEQCalCMYK* cal, void*, void*,
                                       void*);
typedef TEQStatus TEQ_MakeCalLabProc2(TEQProfile** profile, const TEQCalLab* cal, void*, void*);
typedef TEQStatus TEQ_ReferenceProfileProc2(TEQProfile* profile);
typedef TEQStatus TEQ_UnReferenceProfileProc2(TEQProfile* profile);
typedef TEQStatus TEQ_ProfileSizeProc2(TEQProfile* profile, uint32_t* size);
typedef TEQStatus TEQ_ProfileDataProc2(TEQProfile* profile, void* data);
typedef TEQStatus TEQ_ProfileColorSpaceProc2(TEQProfile* profile, uint32_t* space);
typedef TEQStatus TEQ_MakeColorTransformProc2(TEQTransform** transform, TEQProfile* source,
                                              TEQProfile* destination, int32_t intent,
                                              const TEQOptions* options);
typedef TEQStatus TEQ_ReferenceTransformProc2(TEQTransform* transform);
typedef TEQStatus TEQ_UnReferenceTransformProc2(TEQTransform* transform);
typedef TEQStatus TEQ_TransformColorSpacesProc2(TEQTransform* transform, uint32_t* source,
                                                uint32_t* destination);
typedef TEQStatus TEQ_ConcatTransformsProc2(TEQTransform** both, TEQTransform* first,
                                            TEQTransform* second);
typedef TEQStatus TEQ_OptimizeTransformProc2(TEQTransform** faster, TEQTransform* transform,
                                             const TEQOptions* options);
typedef TEQStatus TEQ_ApplyGeneralProc2(TEQTransform* transform, const TEQBuffer* source,
                                        const TEQBuffer* destination, uint32_t rows,
                                        uint32_t pixels, uint32_t reserved);

#define TEQInterface2_CALLED_PROCS(PROC)                    \
  PROC(ProfileFromCode, TEQ_ProfileFromCodeProc2)           \
  PROC(MakeRAMProfile, TEQ_MakeRAMProfileProc2)             \
  PROC(MakeCalGray, TEQ_MakeCalGrayProc2)                   \
  PROC(MakeCalRGB, TEQ_MakeCalRGBProc2)                     \
  PROC(MakeCalCMYK, TEQ_MakeCalCMYKProc2)                   \
  PROC(MakeCalLab, TEQ_MakeCalLabProc2)                     \
  PROC(ReferenceProfile, TEQ_ReferenceProfileProc2)         \
  PROC(UnReferenceProfile, TEQ_UnReferenceProfileProc2)     \
  PROC(ProfileSize, TEQ_ProfileSizeProc2)                   \
  PROC(ProfileData, TEQ_ProfileDataProc2)                   \
  PROC(ProfileColorSpace, TEQ_ProfileColorSpaceProc2)       \
  PROC(MakeColorTransform, TEQ_MakeColorTransformProc2)     \
  PROC(ReferenceTransform, TEQ_ReferenceTransformProc2)     \
  PROC(UnReferenceTransform, TEQ_UnReferenceTransformProc2) \
  PROC(TransformColorSpaces, TEQ_TransformColorSpacesProc2) \
  PROC(ConcatTransforms, TEQ_ConcatTransformsProc2)         \
  PROC(OptimizeTransform, TEQ_OptimizeTransformProc2)       \
  PROC(ApplyGeneral, TEQ_ApplyGeneralProc2)

/* clang-format off */
#define TEQ_FOR_UNCALLED(X, P) \
  X(P, DefaultCallbacks) X(P, Initialize) X(P, Terminate) X(P, GetOption) X(P, SetOption) \
  X(P, PurgeCaches) X(P, BuildDatabase) X(P, MakeProfileList) X(P, ReferenceProfileList) \
  X(P, UnReferenceProfileList) X(P, ProfileListCount) X(P, ProfileListItemDescription) \
  X(P, ProfileListItemCode) X(P, ProfileFromDescription) X(P, OutputToInputCode) \
  X(P, EngineCount) X(P, EngineInfo) X(P, SetEngine) X(P, ProfilesMatch) X(P, QueryProfile) \
  X(P, MonitorProfile) X(P, MainMonitorProfile) X(P, MakeBufferProfile) X(P, MakeROMProfile) \
  X(P, ProfileInputCapable) X(P, ProfileOutputCapable) X(P, ProfileIntent) \
  X(P, SetProfileIntent) X(P, ProfileDescription) X(P, ProfilesEqual) X(P, ProfileFileName) \
  X(P, ProfileCopyright) X(P, ProfileHeader) X(P, ProfileTagInfo) X(P, ProfileCopyData) \
  X(P, SetProfileTag) X(P, MakeString) X(P, ReferenceString) X(P, UnReferenceString) \
  X(P, StringASCII) X(P, StringUnicode) X(P, MakeGamutTest) X(P, LoadTransform) \
  X(P, UnloadTransform) X(P, TransformComponents) X(P, ApplyTransform) X(P, MergeTransforms) \
  X(P, MakeCompressXYZ) X(P, MakeExtractChannel) X(P, MakeSubsetChannels) X(P, MakeSpotMixerXYZ) \
  X(P, MakeAlphaMixerXYZ) X(P, MakeCheckerMixerXYZ) X(P, MakeNOPTransform) \
  X(P, MakeTableTransform) X(P, ExtractCalRGB) X(P, MakeSimpleRGB) X(P, ExtractSimpleRGB) \
  X(P, ExtractCalGray) X(P, MakeCalBlack) X(P, ExtractCalBlack) X(P, ExtractCalLab) \
  X(P, MakeCallbackCMYK) X(P, MakeCalCSA) X(P, ExtractCSA) X(P, ExtractCRD) X(P, MakeSettings) \
  X(P, ReferenceSettings) X(P, UnReferenceSettings) X(P, GetSettingsProfile) \
  X(P, SetSettingsProfile) X(P, GetSettingsString) X(P, SetSettingsString) \
  X(P, GetSettingsUnsigned32) X(P, SetSettingsUnsigned32) X(P, LoadSettings) X(P, SaveSettings) \
  X(P, MakePresetList) X(P, ReferencePresetList) X(P, UnReferencePresetList) \
  X(P, PresetListCount) X(P, PresetListItemFile) X(P, PresetFileToName) X(P, PresetDirectory) \
  X(P, GetTEQGlobals) X(P, MakeNullWhiteXYZ) X(P, MakeTintMixerXYZ) X(P, ProfilesEquivalent) \
  X(P, SetProfileHeader) X(P, StringLocalized) X(P, FindDirectory) X(P, QueryTransform) \
  X(P, ProfileID) X(P, ProfileFromID) X(P, RestrictJPEG2000) X(P, RestrictV2Profile)
/* clang-format on */
#define TEQ_DECLARE_UNCALLED(unused, method) typedef TEQUncalledProc TEQ_##method##Proc2;
TEQ_FOR_UNCALLED(TEQ_DECLARE_UNCALLED, )
#define TEQ_UNCALLED_ROW(PROC, method) PROC(method, TEQ_##method##Proc2)
#define TEQInterface2_UNCALLED_PROCS(PROC) TEQ_FOR_UNCALLED(TEQ_UNCALLED_ROW, PROC)

#define TEQInterface2_PROCS(PROC) \
  TEQInterface2_CALLED_PROCS(PROC) TEQInterface2_UNCALLED_PROCS(PROC)
ZEV_INTERFACE(TEQInterface2)

/* ==== Spot colours ====
 * These objects are not reference-counted: each is deleted once. Procs that are given one copy what
 * they need. A New proc answers null without memory.
 */
typedef struct OPPTable OPPTable;
typedef struct OPPSpotColor OPPSpotColor;
typedef struct OPPProfile OPPProfile;
typedef struct OPPTransform OPPTransform;

/* ---- "OPPTableInterface": the colours of 256 tints, as bytes ---- */

typedef TEQStatus OPPTableSetBaseSpaceProc(OPPTable* table, uint32_t space);
typedef TEQStatus OPPTableSetIndexTableProc(OPPTable* table,
                                            const uint8_t* colors); /* after the space */
typedef OPPTable* OPPNewTableProc(void);
typedef void OPPDeleteTableProc(OPPTable* table);
typedef TEQUncalledProc OPPTableGetBaseSpaceProc, OPPTableGetIndexTableProc;
#define OPPTableInterface_PROCS(PROC)            \
  PROC(SetBaseSpace, OPPTableSetBaseSpaceProc)   \
  PROC(GetBaseSpace, OPPTableGetBaseSpaceProc)   \
  PROC(SetIndexTable, OPPTableSetIndexTableProc) \
  PROC(GetIndexTable, OPPTableGetIndexTableProc) \
  PROC(NewTable, OPPNewTableProc)                \
  PROC(DeleteTable, OPPDeleteTableProc)
ZEV_INTERFACE(OPPTableInterface)

/* ---- "OPPSpotColorInterface": an ink, and what its tints look like in an alternate space ---- */

typedef TEQStatus OPPSpotColorSetNameProc(OPPSpotColor* spot, const char* name, uint32_t reserved);
typedef TEQStatus OPPSpotColorSetAlternateSpaceProc(OPPSpotColor* spot, uint32_t space);
typedef TEQStatus OPPSpotColorSetAlternateSpaceProfileProc(OPPSpotColor* spot, OPPProfile* process);
typedef TEQStatus OPPSpotColorSetIndexTableProc(OPPSpotColor* spot, OPPTable* table);
typedef TEQStatus OPPSpotColorSetSolidityProc(OPPSpotColor* spot, double solidity);
typedef OPPSpotColor* OPPNewSpotColorProc(void);
typedef OPPSpotColor* OPPCopySpotColorProc(OPPSpotColor* spot);
typedef OPPSpotColor* OPPAssignSpotColorProc(OPPSpotColor* target, OPPSpotColor* source);
typedef void OPPDeleteSpotColorProc(OPPSpotColor* spot);
/* In place of a table: the colour of the full tint. */
typedef TEQStatus OPPSpotColorSetAltSpaceAndColorsProc(OPPSpotColor* spot, uint32_t space,
                                                       const float* color);
typedef TEQUncalledProc OPPSpotColorGetNameProc, OPPSpotColorGetAlternateSpaceProc,
    OPPSpotColorGetAlternateSpaceProfileProc, OPPSpotColorGetIndexTableProc,
    OPPSpotColorGetSolidityProc;
#define OPPSpotColorInterface_PROCS(PROC)                                  \
  PROC(SetName, OPPSpotColorSetNameProc)                                   \
  PROC(GetName, OPPSpotColorGetNameProc)                                   \
  PROC(SetAlternateSpace, OPPSpotColorSetAlternateSpaceProc)               \
  PROC(GetAlternateSpace, OPPSpotColorGetAlternateSpaceProc)               \
  PROC(SetAlternateSpaceProfile, OPPSpotColorSetAlternateSpaceProfileProc) \
  PROC(GetAlternateSpaceProfile, OPPSpotColorGetAlternateSpaceProfileProc) \
  PROC(SetIndexTable, OPPSpotColorSetIndexTableProc)                       \
  PROC(GetIndexTable, OPPSpotColorGetIndexTableProc)                       \
  PROC(SetSolidity, OPPSpotColorSetSolidityProc)                           \
  PROC(GetSolidity, OPPSpotColorGetSolidityProc)                           \
  PROC(NewSpotColor, OPPNewSpotColorProc)                                  \
  PROC(CopySpotColor, OPPCopySpotColorProc)                                \
  PROC(AssignSpotColor, OPPAssignSpotColorProc)                            \
  PROC(DeleteSpotColor, OPPDeleteSpotColorProc)                            \
  PROC(SetAltSpaceAndColors, OPPSpotColorSetAltSpaceAndColorsProc)
ZEV_INTERFACE(OPPSpotColorInterface)

/* ---- "OPPProfileInterface": the components of a process profile, followed by spot inks ---- */

enum { OPPProcessOnly = 1, OPPProcessAndSpots = 2, OPPSpotsOnly = 3 };

typedef TEQStatus OPPProfileSetTypeProc(OPPProfile* profile, int32_t type);
/* With a reference for the caller; fails when there is none. */
typedef TEQStatus OPPProfileGetProcessProfileDataProc(OPPProfile* profile, TEQProfile** process);
typedef TEQStatus OPPProfileSetProcessProfileDataProc(OPPProfile* profile, TEQProfile* process);
typedef uint32_t OPPProfileGetSpotCountProc(OPPProfile* profile);
typedef TEQStatus OPPProfileMakeProc(OPPProfile* profile, OPPProfile* process,
                                     OPPSpotColor* const* spots, uint32_t count);
typedef OPPProfile* OPPNewProfileProc(void);
typedef void OPPDeleteProfileProc(OPPProfile* profile);
typedef TEQUncalledProc OPPProfileGetTypeProc, OPPProfileGetSpotColorProc;
#define OPPProfileInterface_PROCS(PROC)                            \
  PROC(GetType, OPPProfileGetTypeProc)                             \
  PROC(SetType, OPPProfileSetTypeProc)                             \
  PROC(GetProcessProfileData, OPPProfileGetProcessProfileDataProc) \
  PROC(SetProcessProfileData, OPPProfileSetProcessProfileDataProc) \
  PROC(GetSpotCount, OPPProfileGetSpotCountProc)                   \
  PROC(GetSpotColor, OPPProfileGetSpotColorProc)                   \
  PROC(Make, OPPProfileMakeProc)                                   \
  PROC(NewProfile, OPPNewProfileProc)                              \
  PROC(DeleteProfile, OPPDeleteProfileProc)
ZEV_INTERFACE(OPPProfileInterface)

/* ---- "OPPTransformInterface": from the inks of a profile to a process profile ---- */

/* `unchanged` receives 1 when there are no spots to mix, else 0. */
typedef TEQStatus OPPTransformMakeProc(OPPTransform* transform, OPPProfile* inks,
                                       OPPProfile* process, int32_t intent, uint32_t reserved,
                                       int32_t* unchanged);
/* With a reference for the caller. */
typedef TEQStatus OPPTransformGetDataProc(OPPTransform* transform, TEQTransform** data);
typedef OPPTransform* OPPNewTransformProc(void);
typedef void OPPDeleteTransformProc(OPPTransform* transform);
typedef TEQUncalledProc OPPTransformApplyProc;
#define OPPTransformInterface_PROCS(PROC) \
  PROC(Make, OPPTransformMakeProc)        \
  PROC(Apply, OPPTransformApplyProc)      \
  PROC(GetData, OPPTransformGetDataProc)  \
  PROC(NewTransform, OPPNewTransformProc) \
  PROC(DeleteTransform, OPPDeleteTransformProc)
ZEV_INTERFACE(OPPTransformInterface)

#ifdef __cplusplus
}
#endif

#endif
