// A shot as a studio would deliver it, drawn by computation: somebody with loose hair and a veil in
// front of an unevenly lit blue wall, on which they cast a shadow and which colours their outline.
#pragma once

#include "png_file.h"

struct StudioShot {
  Picture frame;
  Picture background;  // what is to take the place of the wall
  Picture matte;       // the truth: where the subject is, 255 where it hides the wall
};

// Always the same pictures for a size, 8 bits deep.
StudioShot DrawStudioShot(int width, int height);
