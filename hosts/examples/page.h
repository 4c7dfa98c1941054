/* Shared by draw.c and text.c: a white RGB page with a port that draws on it in one colour. */
#include <olm.h>
#include <stdio.h>

typedef struct Page {
  _t_ZEVContainerInterface containers;
  _t_OLMImageInterface images;
  _t_OLMPortInterface ports;
  ZEVContainer *image, *port;
} Page;

/* The binder's error callback: it gets the errors of all libraries. In a host without a colour
   engine, as these are, "Missing Interface" is reported once at the start, which is harmless. */
static void PrintError(const char* text) { fprintf(stderr, "%s\n", text); }

/* A New proc returns an object without a reference: whoever keeps it adds the first. */
static ZEVContainer* Keep(const Page* page, ZEVContainer* object) {
  if (object) page->containers.AddRef(object);
  return object;
}

static int OpenPage(Page* page, ZEVGetProcAddress* find, int width, int height, const float* ink) {
  _t_OLMNewColorSpaceInterface spaces;
  _t_OLMNewImageInterface images;
  _t_OLMNewRasterPortInterface ports;
  _t_OLMNewPaintInterface paints;
  if (!FetchZEVContainerInterface(find, &page->containers) ||
      !FetchOLMImageInterface(find, &page->images) || !FetchOLMPortInterface(find, &page->ports) ||
      !FetchOLMNewColorSpaceInterface(find, &spaces) || !FetchOLMNewImageInterface(find, &images) ||
      !FetchOLMNewRasterPortInterface(find, &ports) || !FetchOLMNewPaintInterface(find, &paints))
    return 0;

  const OLMIntRect bounds = {0, 0, width, height};
  ZEVError* error = NULL;
  ZEVContainer* rgb = Keep(page, spaces.NewBaseColorSpace(OLMFamilyRGB, 0, 0));
  page->image = Keep(page, images.NewAlloc(rgb, &bounds, 24, 3 * width, 0, NULL, NULL, NULL, NULL));
  page->images.InitBuffer(page->image, 255);
  page->port = Keep(page, ports.NewImagePort(page->image, &error));
  if (!page->port) return 0;
  page->ports.PortOptions(page->port, OLMOptionsAdd,
                          OLMOptionAntiAliasPaths | OLMOptionAntiAliasText);

  ZEVContainer* paint = Keep(page, paints.NewConstantServer(rgb, ink));
  page->ports.SetColorServer(page->port, paint, NULL, 0);
  page->containers.Release(paint); /* the port holds it now */
  page->containers.Release(rgb);
  return 1;
}

/* Writes the page as a PPM file and releases it. 0 when drawing or writing failed. */
static int ClosePage(Page* page, const char* path) {
  const OLMIntRect* bounds = page->images.GetBounds(page->image);
  const int isDrawn = !page->ports.GetZEVError(page->port);
  FILE* file = isDrawn ? fopen(path, "wb") : NULL;
  int isWritten = 0;
  if (file) {
    fprintf(file, "P6 %d %d 255\n", bounds->x1, bounds->y1);
    fwrite(page->images.PeekBaseAddr(page->image), 3 * bounds->x1, bounds->y1, file);
    isWritten = !ferror(file);
    isWritten &= fclose(file) == 0;
  }
  if (isDrawn && !isWritten) perror(path);
  page->containers.Release(page->port);
  page->containers.Release(page->image);
  return isWritten;
}
