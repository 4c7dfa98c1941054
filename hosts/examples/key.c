/* key OUT.ppm: a red disc, shot before a green backing, is keyed over a gradient. */
#include <kvx32.h>
#include <stdio.h>

enum { kSide = 160, kGreen = 1, kComposite = 23 };
static uint8_t shot[kSide][kSide][3], background[kSide][kSide][3], result[kSide][kSide][3];

int main(int argc, char** argv) {
  if (argc != 2) return fputs("usage: key OUT.ppm\n", stderr), 2;
  for (int y = 0; y < kSide; ++y) {
    for (int x = 0; x < kSide; ++x) {
      const int isDisc = (x - 80) * (x - 80) + (y - 80) * (y - 80) < 50 * 50;
      shot[y][x][0] = isDisc ? 200 : 40;
      shot[y][x][1] = isDisc ? 60 : 190;
      shot[y][x][2] = 50;
      background[y][x][2] = (uint8_t)(90 + y);
    }
  }

  ControlBlock controls;
  KelInitControls(controls);
  KelSetPixMax(controls, 255);
  controls[KEL_COLOR_INDEX] = kGreen;
  controls[KEL_BACKING_COLOR] = 40;      /* red */
  controls[KEL_BACKING_COLOR + 1] = 50;  /* blue */
  controls[KEL_BACKING_COLOR + 2] = 190; /* the backing's own channel comes last */
  /* A green backing needs other values here than a blue one. */
  controls[KEL_GATE_2] = controls[KEL_CLASSIC_GATE_1] = controls[KEL_YCRCB_VAL] = 50;
  controls[KEL_CLASSIC_GATE_2] = 0;
  KelEnableInput(controls, KEL_BACKGROUND);
  KelSetOutputBufferIndex(kComposite, controls);

  ImageSlotArray images = {0};
  images[KEL_FOREGROUND] = KelMakeImage(shot, KEL_8_BIT, kSide, kSide, 3, 0, KEL_RGBA);
  images[KEL_BACKGROUND] = KelMakeImage(background, KEL_8_BIT, kSide, kSide, 3, 0, KEL_RGBA);
  images[KEL_OUTPUT] = KelMakeImage(result, KEL_8_BIT, kSide, kSide, 3, 0, KEL_RGBA);
  const int isKeyed = KelRender(images, controls);
  for (int slot = 0; slot < KEL_SLOTS; ++slot) KelDestroyImage(images[slot]);

  if (!isKeyed) return fputs("The frame can't be keyed.\n", stderr), 1;
  FILE* file = fopen(argv[1], "wb");
  if (!file || fprintf(file, "P6 %d %d 255\n", kSide, kSide) < 0 ||
      fwrite(result, sizeof result, 1, file) != 1 || fclose(file) != 0) {
    perror(argv[1]);
    return 1;
  }
  return 0;
}
