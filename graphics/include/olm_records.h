/*
 * The records that the graphics manager, the font engine and their hosts all pass to each other:
 * points, rectangles, matrices and text.
 */
#ifndef OLM_RECORDS_H
#define OLM_RECORDS_H

#include <stdint.h>

/* Points are rows: x' = a x + c y + tx, y' = b x + d y + ty. */
typedef struct OLMMatrix {
  float a, b, c, d, tx, ty;
} OLMMatrix;
typedef struct OLMPoint {
  float x, y;
} OLMPoint;
/* x1 and y1 lie outside. */
typedef struct OLMRect {
  float x0, y0, x1, y1;
} OLMRect;
typedef struct OLMIntRect {
  int32_t x0, y0, x1, y1;
} OLMIntRect;
typedef struct OLMDeviceRect {
  int16_t x0, y0, x1, y1;
} OLMDeviceRect;

/* Described in olm_text.h. */
typedef struct OLMTextRun OLMTextRun;
typedef struct OLMFloatTextRun OLMFloatTextRun;

#endif
