/* draw OUT.ppm: a flower of twelve petals, drawn by the graphics manager. */
#include "page.h"

int main(int argc, char** argv) {
  if (argc != 2) return PrintError("usage: draw OUT.ppm"), 2;
  ZEVGetProcAddress* find = ZEVInitialize(NULL, NULL, PrintError);
  const float blue[] = {0.1f, 0.3f, 0.7f};
  Page page;
  if (!find || !OLMInitialize(find) || !OpenPage(&page, find, 160, 160, blue)) return 1;

  const _t_OLMPortInterface* draw = &page.ports;
  draw->Translate(page.port, 80, 80);
  for (int petal = 0; petal < 12; ++petal) {
    draw->MoveTo(page.port, 0, 0);
    draw->CurveTo(page.port, 95, -35, 95, 35, 0, 0);
    draw->ClosePath(page.port);
    petal % 2 ? draw->Stroke(page.port) : draw->Fill(page.port);
    draw->Rotate(page.port, 30);
  }

  const int isWritten = ClosePage(&page, argv[1]);
  OLMTerminate();
  ZEVTerminate();
  return !isWritten;
}
