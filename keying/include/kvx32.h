/* The keying library kvx32: pulls a matte from a shot against a coloured backing, removes spill and
 * flare, and composites the subject over a new background.
 *
 * A host owns all memory it passes: the pixels, the image array and the control block. For a
 * sequence of frames it
 *   1. fills a control block with KelInitControls and KelExecuteCommands, or brings a saved one,
 *   2. puts image records made by KelMakeImage into the slots of the inputs and of the output,
 *   3. enables the optional inputs with KelEnableInput,
 *   4. calls KelRender for every frame,
 *   5. releases the records with KelDestroyImage.
 * Callbacks and the log are shared by the whole process: set the callbacks before the first render,
 * and render one frame at a time.
 * The library stays in memory when it is closed, with its callbacks: a host that is unloaded before the process
 * ends switches them off.
 *
 * Loading the library sets the locale of the process for a moment. A host whose numbers have a decimal
 * comma loads it before it starts threads that print or read numbers. */
#ifndef KVX32_H
#define KVX32_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#ifdef __GNUC__
#pragma GCC visibility push(default)
#endif

/* What a component of a pixel is. */
enum KelPixelType {
  KEL_8_BIT = 1,
  KEL_16_BIT = 2, /* 0 to 65535: video of 10 bits is shifted up by 6 */
  KEL_FLOAT = 3,  /* 0 to 1 */
  KEL_ONE_BIT = 4 /* one bit of a byte that several images share; of use inside the library only */
};

/* The order of the components in a pixel. Images of three channels have no alpha. */
enum KelPixelOrder { KEL_RGBA = 0, KEL_ARGB = 1, KEL_ABGR = 2, KEL_BGRA = 3, KEL_GRAB = 4 };

/* An image over somebody else's pixels. Rows run from the top. */
typedef struct KelImg {
  int32_t width;
  int32_t height;
  int32_t channels;
  int32_t rowPad; /* components between the end of a row and the next */
  int32_t shift;  /* 1: every pixel; 2, 3, 4: every second, fourth, eighth pixel and row */
  uint32_t type;  /* KelPixelType */
  int32_t order;  /* KelPixelOrder; of a one-bit image, the mask of its bit */
  void *data;
  int32_t pixelStride; /* bytes */
  int32_t rowStride;   /* bytes */
  float maxValue;      /* of a component at full scale; set by KelMakeImage, not by hosts */
} KelImg;

/* The images of a render; a null pointer is an absent image. All have the size of the foreground;
 * their pixels may differ in type and order. A matte is read from its alpha, or from its red, as gray,
 * when it has no alpha or one that has been opaque everywhere since the input was enabled. The control block
 * remembers that until the input is disabled, or an opaque matte comes whose colours are gray, with black and white.
 * The garbage matte is black where nothing of the shot is to remain, the holdout matte white where all is. An alpha
 * of the foreground is ignored. */
enum KelSlot {
  KEL_FOREGROUND = 0,
  KEL_CLEAN_PLATE = 1, /* the backing without the subject */
  KEL_BACKGROUND = 2,
  KEL_GARBAGE_MATTE = 3,
  KEL_HOLDOUT_MATTE = 4,
  KEL_OUTPUT = 25,
  KEL_AUXILIARY_DISPLAY = 47,
  KEL_SLOTS = 48
};
typedef KelImg *ImageSlotArray[KEL_SLOTS];

/* The settings of the library. */
enum { KEL_CONTROLS = 250 };
typedef int32_t ControlBlock[KEL_CONTROLS];

/* The entries of a control block that a host may want to set itself, besides those that have a
 * function below. All others are set by name: see KelExecuteCommands. */
enum KelControl {
  KEL_ALGORITHM = 0,      /* 0 main, 1 classic, 2 main with soft edges treated apart */
  KEL_MONO = 24,          /* 0 for a coloured backing; 3 black, 4 grey, 5 white */
  KEL_BACKING_COLOR = 75, /* three entries in the range of KEL_PIX_MAX, which a render changes: the
                             two other channels, then that of the backing; -1, -1, -1 until it is
                             known: no keying then */
  /* The size of the frames that blur, shrink and kernels were set for, in thousandths of a pixel. In
   * frames of another size, such as a preview's, these scale with it; with 0 they count the pixels at
   * hand. Renders without a backing colour set both, to the largest of their frames. Blocks that are mixed, as
   * halfway between key frames, need the same size. */
  KEL_REFERENCE_WIDTH = 14,
  KEL_REFERENCE_HEIGHT = 15,
  KEL_SCREEN_CORRECT = 123, /* 1: the backing is evened out */
  KEL_SHADOW = 99,          /* 1: and shadows on it are kept */
  KEL_COMPOSITE = 199,   /* 1: the composite can be made. 0: a render that is to put it out copies
                             the frame instead */
  KEL_COLOR_INDEX = 120, /* the channel of the backing: 0 blue, 1 green, 2 red; the other two come
                             in the order red, green, blue, or blue, green for a red backing */
  KEL_LOGGING = 130, /* 1: the library appends to its log, the file that the environment variable
                        KVX_LOG_FILE names */
  /* KelInitControls writes these four for a blue backing. With a green one set those in brackets,
   * or faces turn pink: also when settings bring the values of KelInitControls, which nobody chose. */
  KEL_GATE_2 = 107,        /* spill suppression in warm colours (50) */
  KEL_CLASSIC_GATE_1 = 49, /* the same of the classic algorithm, in cool colours (50) */
  KEL_CLASSIC_GATE_2 = 54, /* and in warm ones (0) */
  KEL_YCRCB_VAL = 132,     /* noise that the video correction expects in dark colours (50) */
  KEL_PIX_MAX = 179 /* the full scale that colours in the block go up to, 255 or 65535; a render
                       fits them, and this, to the pixels of its foreground */
};

/* Images */

/* Describes pixels of the host; null when memory runs out or the arguments describe no image. */
KelImg *KelMakeImage(void *data, int type, int width, int height, int channels, int rowPad,
                     int order);
KelImg *makeKelImg(void *data, int type, int width, int height, int channels, int rowPad,
                   int order);

/* Releases the record, never the pixels. Null is ignored. */
void KelDestroyImage(KelImg *image);
void destroyKelImg(KelImg *image);

/* Divides premultiplied colours by their alpha, in place. 0 when the image has no alpha. */
int KelLumaPremul(KelImg *image);

/* A generous limit for the memory of one render, in bytes; one of less than 10,000 pixels can take 1.5 MB
 * all the same. KelRender takes a quarter of it, for frames of real numbers up to 0.4, with all stages on up to
 * three quarters, and the editing window then up to all of it. */
int KelBytesNeeded(int width, int height, int channels, int type);

/* Controls */

/* Writes the factory settings over the whole block. */
void KelInitControls(ControlBlock controls);

/* 1234, when host and library agree on the layout of an initialised block. */
int KelGetEndianTest(ControlBlock controls);

/* The optional inputs by slot, KEL_CLEAN_PLATE to KEL_HOLDOUT_MATTE. For the background
 * KelInputIsEnabled returns the compositing mode: 2 over the image, 1 over a plain colour. */
void KelEnableInput(ControlBlock controls, int slot);
void KelDisableInput(ControlBlock controls, int slot);
int KelInputIsEnabled(ControlBlock controls, int slot);

void KelSetFrameInfo(ControlBlock controls, int start, int current, int finish);

/* 1 while no backing colour is known. */
int KelNoBacking(ControlBlock controls);

/* 1 when two blocks differ in a setting. What a render notes for itself, such as the pixels of the crop
 * and the size and range of its frame, is none. */
int KelControlsChanged(ControlBlock a, ControlBlock b);

/* The value of a component at full scale: 255 or 65535. Colours and thresholds that were set, before or
 * after, are in that range; the others follow it. Call it only before the first render, which converts all
 * of them to the range of its frame. */
void KelSetPixMax(ControlBlock controls, int value);

/* 1: rows are counted from the bottom. */
void KelSetFlipDisplay(ControlBlock controls, int value);

/* What a render writes to the output: 15 the processed foreground with its matte as alpha, by which its
 * colours are premultiplied (an image of olm.h needs a `matte` of zeros for it), 16 the matte, 23 the
 * composite. Mind the order of the arguments. */
void KelSetOutputBufferIndex(int index, ControlBlock controls);
int KelGetOutputBufferIndex(ControlBlock controls);

/* Settings files */

/* Writes the controls as a text of commands. 0 when the file can't be written. */
int KelSaveControls(ControlBlock controls, const char *path);

/* Runs a file of such commands on the block. Each line sets one control, by the names and in the
 * units that KelSaveControls writes; lines that begin with # are comments. BackingColor, Reflected, Veiling,
 * Tolerance, Correction, the controls that begin with Mono, and their Classic fellows have three values in
 * the order of KEL_BACKING_COLOR, all other colours red, green, blue:
 *
 *   setBackingColor 36 50 190
 *   setCleanup 1
 *
 * What a file doesn't set stays as it is, except for two controls that it starts from: Algorithm
 * becomes 0 and BGMode 2, over the background image. A file that KelSaveControls wrote also has the inputs and
 * the output of its shot: afterwards call KelEnableInput for each input that this shot has, and
 * KelSetOutputBufferIndex. Returns 0, or 1 when a command fails (those
 * before it have taken effect) or the file can't be read, which changes nothing. A file can't reach
 * anything but the block, may have 256 KB, and is stopped after 2 seconds of processor time. The first
 * argument is not used. */
int KelExecuteCommands(void *unused, ControlBlock controls, const char *path);

/* Rendering */

/* Keys the foreground and writes the output. 1, or 0 when memory ran out and the output is not to
 * be used. An output of another size than the foreground's stays untouched, with 1.
 *
 * The control BGMode says what a composite is laid over: 1 a plain colour, 2 the background image, 3 a
 * ramp, 4 a checkerboard. The classic algorithm ignores it: it composites over the background image
 * whenever there is one, and else puts out the subject alone. */
int KelRender(ImageSlotArray images, ControlBlock controls);

/* The editing window */

/* Opens the window on the X display and returns when the user has closed it. After OK it returns 1:
 * the block holds the new controls and the output, if there is one, the keyed current frame. In
 * every other case it returns 0, and the block is as it was. Why a window could not be opened, or
 * that the connection to the display was lost, is printed on the standard error stream. To type accents
 * with dead keys or an input method, the host must have called setlocale(LC_CTYPE, ""). */
int KelOpenUI(ImageSlotArray images, ControlBlock controls);

/* Callbacks. Each setter returns its argument; null switches a callback off. Without
 * the two for memory the library uses its own, and keeps large blocks between frames of one size. */

typedef const char *(*KelGlueVersionFn)(int zero);
/* Puts the images of the frame `offset` frames from the current one into the slots. 0: done. */
typedef int (*KelChangeFrameFn)(ImageSlotArray images, int offset);
/* Loads a file into the slot of its kind. 0: done; -3: its size is not that of the foreground. */
typedef int (*KelLoadImageFn)(ImageSlotArray images, const char *path);
typedef void *(*KelAllocateBytesFn)(int count);
typedef void (*KelFreeBytesFn)(void *bytes);
/* Says that the image in KEL_AUXILIARY_DISPLAY is new. */
typedef void (*KelAuxDisplayFn)(void);

KelGlueVersionFn KelGlueVersionFunc(KelGlueVersionFn callback);
KelChangeFrameFn KelChangeFrameFunc(KelChangeFrameFn callback);
KelLoadImageFn KelGetCleanPlateFunc(KelLoadImageFn callback);
KelLoadImageFn KelGetBackgroundFunc(KelLoadImageFn callback);
KelLoadImageFn KelGetGarbageFunc(KelLoadImageFn callback);
KelLoadImageFn KelGetHoldoutFunc(KelLoadImageFn callback);
KelAllocateBytesFn KelAllocateBytesFunc(KelAllocateBytesFn callback);
KelFreeBytesFn KelFreeBytesFunc(KelFreeBytesFn callback);
KelAuxDisplayFn KelAuxDisplayFunc(KelAuxDisplayFn callback);

#ifdef __GNUC__
#pragma GCC visibility pop
#endif
#ifdef __cplusplus
}
#endif

#endif
