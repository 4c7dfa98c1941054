/*
 * Functions from m numbers to n numbers, and the data sources that feed sampled functions and mesh
 * shadings. Part of olm.h, whose rules hold here too.
 */
#ifndef OLM_FUNCTION_H
#define OLM_FUNCTION_H

#include "zev.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ==== "OLMNewDataSourceInterface" and "OLMDataSourceInterface" ====
 * Packed values start with their highest bit and have at most 32 bits; 0 stands for the first
 * number of their decode pair, all ones for the second. Streams must be positionable.
 */
enum {
  OLMDataSourceBitArray = 0,
  OLMDataSourceFloatArray = 1,
  OLMDataSourceStream = 2,
  OLMDataSourceFloatStream = 3,
};

/* 1, 2, 4, 8, 12, 16, 24 or 32 bits. Samples beyond the buffer's end are 0. */
typedef ZEVContainer* OLMNewSampleFunctionDataSourceProcV2(ZEVSharedBuff* samples,
                                                           uint32_t bitsPerSample);
/* `decode` has a pair for x and one for y, `componentDecode` one for each component. */
typedef ZEVContainer* OLMNewStreamMeshDataSourceProcV2(
    ZEVContainer* stream, uint8_t bitsPerCoordinate, const float* decode, uint8_t bitsPerComponent,
    const float* componentDecode, uint32_t components, uint32_t bitsPerFlag);
/* Flags, coordinates and components are a float each. */
typedef ZEVContainer* OLMNewFloatStreamMeshDataSourceProcV2(ZEVContainer* stream);
typedef ZEVContainer* OLMNewFloatArrayMeshDataSourceProc(ZEVSharedBuff* floats);
typedef ZEVContainer* OLMNewBitArrayMeshDataSourceProcV2(
    ZEVSharedBuff* data, uint8_t bitsPerCoordinate, const float* decode, uint8_t bitsPerComponent,
    const float* componentDecode, uint32_t components, uint32_t bitsPerFlag);
#define OLMNewDataSourceInterface_PROCS(PROC)                               \
  PROC(NewSampleFunctionDataSource, OLMNewSampleFunctionDataSourceProcV2)   \
  PROC(NewStreamMeshDataSource, OLMNewStreamMeshDataSourceProcV2)           \
  PROC(NewFloatStreamMeshDataSource, OLMNewFloatStreamMeshDataSourceProcV2) \
  PROC(NewFloatArrayMeshDataSource, OLMNewFloatArrayMeshDataSourceProc)     \
  PROC(NewBitArrayMeshDataSource, OLMNewBitArrayMeshDataSourceProcV2)
ZEV_INTERFACE(OLMNewDataSourceInterface)

typedef uint8_t OLMDataSourceDataSourceEqualProc(ZEVContainer* source, ZEVContainer* other);
typedef int32_t OLMDataSourceGetDataSourceTypeProc(ZEVContainer* source);
/* Any output may be null. Buffers are borrowed; a stream comes with a reference for the caller. */
typedef void OLMDataSourceGetSampleFunctionDataSourceParametersProc(ZEVContainer* source,
                                                                    ZEVSharedBuff** samples,
                                                                    uint32_t* bitsPerSample);
typedef void OLMDataSourceGetStreamMeshDataSourceParametersProc(
    ZEVContainer* source, ZEVContainer** stream, uint8_t* bitsPerCoordinate, const float** decode,
    uint8_t* bitsPerComponent, const float** componentDecode, uint32_t* components,
    uint32_t* bitsPerFlag);
typedef void OLMDataSourceGetFloatStreamMeshDataSourceParametersProc(ZEVContainer* source,
                                                                     ZEVContainer** stream);
typedef void OLMDataSourceGetFloatArrayMeshDataSourceParametersProc(ZEVContainer* source,
                                                                    ZEVSharedBuff** floats);
typedef void OLMDataSourceGetBitArrayMeshDataSourceParametersProc(
    ZEVContainer* source, ZEVSharedBuff** data, uint8_t* bitsPerCoordinate, const float** decode,
    uint8_t* bitsPerComponent, const float** componentDecode, uint32_t* components,
    uint32_t* bitsPerFlag);
#define OLMDataSourceInterface_PROCS(PROC)                                                    \
  PROC(DataSourceEqual, OLMDataSourceDataSourceEqualProc)                                     \
  PROC(GetDataSourceType, OLMDataSourceGetDataSourceTypeProc)                                 \
  PROC(GetSampleFunctionDataSourceParameters,                                                 \
       OLMDataSourceGetSampleFunctionDataSourceParametersProc)                                \
  PROC(GetStreamMeshDataSourceParameters, OLMDataSourceGetStreamMeshDataSourceParametersProc) \
  PROC(GetFloatStreamMeshDataSourceParameters,                                                \
       OLMDataSourceGetFloatStreamMeshDataSourceParametersProc)                               \
  PROC(GetFloatArrayMeshDataSourceParameters,                                                 \
       OLMDataSourceGetFloatArrayMeshDataSourceParametersProc)                                \
  PROC(GetBitArrayMeshDataSourceParameters, OLMDataSourceGetBitArrayMeshDataSourceParametersProc)
ZEV_INTERFACE(OLMDataSourceInterface)

/* ==== "OLMNewFunctionInterface" and "OLMFunctionInterface" ====
 * A domain has a (least, most) pair for each input, a range one for each output; values are clamped
 * to them. A null domain is 0 to 1, a null range no limit. All arrays are copied.
 */
enum {
  OLMFunctionSampled = 0,
  OLMFunctionExponential = 1,
  OLMFunctionStitching = 2,
  OLMFunctionCalculator = 3,
};

/* A grid of samples, the first input running fastest; at most 8 inputs. It needs a range. */
typedef struct OLMSampledFunctionParams {
  int32_t order;        /* 1: linear; otherwise shadings interpolate cubically */
  const float* encode;  /* from the domain to sample numbers; null: the whole grid */
  const float* decode;  /* from samples to outputs; null: the range */
  const uint32_t* size; /* samples along each input */
} OLMSampledFunctionParams;

/* c0 + x^exponent (c1 - c0); null stands for all 0 and all 1. */
typedef struct OLMInterpFunctionParams {
  const float* c0;
  const float* c1;
  float exponent;
} OLMInterpFunctionParams;

/* k functions of one input, side by side. The domain of each must contain that of the whole. */
typedef struct OLMStitchFunctionParams {
  ZEVContainer* functions; /* a list */
  const float* bounds;     /* the k - 1 inputs at which the next function takes over */
  const float* encode;     /* for each function its inputs at the ends of its part; null: 0, 1 */
} OLMStitchFunctionParams;

/* A program of the PostScript calculator. It finds the inputs on a stack of 100 items and leaves
 * the outputs there. It needs a range. */
enum {
  OLMItemInteger = 0,
  OLMItemReal = 1,
  OLMItemBoolean = 2,
  OLMItemProcedure = 3,
  OLMItemOperator = 4,
};
enum {
  OLMOpAbs,
  OLMOpAdd,
  OLMOpAnd,
  OLMOpAtan,
  OLMOpBitshift,
  OLMOpCeiling,
  OLMOpCopy,
  OLMOpCos,
  OLMOpCvi,
  OLMOpCvr,
  OLMOpDiv,
  OLMOpDup,
  OLMOpEq,
  OLMOpExch,
  OLMOpExp,
  OLMOpFloor,
  OLMOpGe,
  OLMOpGt,
  OLMOpIdiv,
  OLMOpIf,
  OLMOpIfelse,
  OLMOpIndex,
  OLMOpLe,
  OLMOpLt,
  OLMOpLn,
  OLMOpLog,
  OLMOpMod,
  OLMOpMul,
  OLMOpNe,
  OLMOpNeg,
  OLMOpNot,
  OLMOpOr,
  OLMOpPop,
  OLMOpRoll,
  OLMOpRound,
  OLMOpSin,
  OLMOpSqrt,
  OLMOpSub,
  OLMOpTruncate,
  OLMOpXor
};
typedef struct OLMCalculatorBlock OLMCalculatorBlock;
typedef struct OLMCalculatorItem {
  int32_t type;
  union {
    int32_t integer; /* also booleans and operators */
    float real;
    const OLMCalculatorBlock* procedure;
  } value;
} OLMCalculatorItem;
struct OLMCalculatorBlock {
  uint32_t count;
  const OLMCalculatorItem* items;
};

/* The results of ApplyFunction when a program fails; the outputs are then the least of the range.
 */
enum {
  OLMCalculatorStackOverflow = 1,
  OLMCalculatorStackUnderflow = 2,
  OLMCalculatorTypeCheck = 3,
  OLMCalculatorUndefinedResult = 4,
  OLMCalculatorRangeCheck = 6,
};

typedef ZEVContainer* OLMNewSampledFunctionProcV2(uint32_t inputs, const float* domain,
                                                  uint32_t outputs, const float* range,
                                                  const OLMSampledFunctionParams* params,
                                                  ZEVContainer* samples);
typedef ZEVContainer* OLMNewInterpFunctionProcV2(uint32_t inputs, const float* domain,
                                                 uint32_t outputs, const float* range,
                                                 const OLMInterpFunctionParams* params);
typedef ZEVContainer* OLMNewStitchFunctionProcV2(uint32_t inputs, const float* domain,
                                                 uint32_t outputs, const float* range,
                                                 const OLMStitchFunctionParams* params);
typedef ZEVContainer* OLMNewPCFunctionProcV2(uint32_t inputs, const float* domain, uint32_t outputs,
                                             const float* range, const OLMCalculatorBlock* program);
#define OLMNewFunctionInterface_PROCS(PROC)             \
  PROC(NewSampledFunction, OLMNewSampledFunctionProcV2) \
  PROC(NewInterpFunction, OLMNewInterpFunctionProcV2)   \
  PROC(NewStitchFunction, OLMNewStitchFunctionProcV2)   \
  PROC(NewPCFunction, OLMNewPCFunctionProcV2)
ZEV_INTERFACE(OLMNewFunctionInterface)

typedef int32_t OLMFunctionGetTypeProc(ZEVContainer* function);
typedef uint32_t OLMFunctionGetDimInProc(ZEVContainer* function);
typedef uint32_t OLMFunctionGetDimOutProc(ZEVContainer* function);
typedef const float* OLMFunctionGetDomainProc(ZEVContainer* function);
typedef const float* OLMFunctionGetRangeProc(ZEVContainer* function);
/* For a function of that type only. Any output may be null. */
typedef void OLMFunctionGetSampledFunctionDataProc(ZEVContainer* function, int32_t* order,
                                                   const float** encode, const float** decode,
                                                   const uint32_t** size, ZEVContainer** samples);
typedef void OLMFunctionGetInterpFunctionDataProc(ZEVContainer* function, const float** c0,
                                                  const float** c1, float* exponent);
typedef void OLMFunctionGetStitchFunctionDataProc(ZEVContainer* function, ZEVContainer** functions,
                                                  const float** bounds, const float** encode);
typedef void OLMFunctionGetPCFunctionDataProc(ZEVContainer* function,
                                              const OLMCalculatorBlock** program);
typedef uint8_t OLMFunctionFunctionEqualProc(ZEVContainer* function, ZEVContainer* other);
/* 0, an error of the calculator, or OLMNoType when the call itself fails. */
typedef int32_t OLMFunctionApplyFunctionProc(ZEVContainer* function, const float* in, float* out);
#define OLMFunctionInterface_PROCS(PROC)                              \
  PROC(GetType, OLMFunctionGetTypeProc)                               \
  PROC(GetDimIn, OLMFunctionGetDimInProc)                             \
  PROC(GetDimOut, OLMFunctionGetDimOutProc)                           \
  PROC(GetDomain, OLMFunctionGetDomainProc)                           \
  PROC(GetRange, OLMFunctionGetRangeProc)                             \
  PROC(GetSampledFunctionData, OLMFunctionGetSampledFunctionDataProc) \
  PROC(GetInterpFunctionData, OLMFunctionGetInterpFunctionDataProc)   \
  PROC(GetStitchFunctionData, OLMFunctionGetStitchFunctionDataProc)   \
  PROC(GetPCFunctionData, OLMFunctionGetPCFunctionDataProc)           \
  PROC(FunctionEqual, OLMFunctionFunctionEqualProc)                   \
  PROC(ApplyFunction, OLMFunctionApplyFunctionProc)
ZEV_INTERFACE(OLMFunctionInterface)

/* ==== "OLMNewFunctionListInterface" and "OLMFunctionListInterface": repeats are allowed ==== */

typedef ZEVContainer* OLMNewFunctionListProcV2(ZEVContainer* first); /* null: an empty list */
#define OLMNewFunctionListInterface_PROCS(PROC) PROC(NewFunctionList, OLMNewFunctionListProcV2)
ZEV_INTERFACE(OLMNewFunctionListInterface)

typedef void OLMFunctionListAddFunctionProc(ZEVContainer* list, ZEVContainer* function);
typedef uint32_t OLMFunctionListGetNumFunctionsProc(ZEVContainer* list);
typedef ZEVContainer* OLMFunctionListGetNthFunctionProcV2(ZEVContainer* list, uint32_t index);
#define OLMFunctionListInterface_PROCS(PROC)                \
  PROC(AddFunction, OLMFunctionListAddFunctionProc)         \
  PROC(GetNumFunctions, OLMFunctionListGetNumFunctionsProc) \
  PROC(GetNthFunction, OLMFunctionListGetNthFunctionProcV2)
ZEV_INTERFACE(OLMFunctionListInterface)

#ifdef __cplusplus
}
#endif

#endif
