/*
 * Puts the C++ holders for ports and colour spaces behind a table of plain functions. The
 * functions that create or draw do their work inside Reporting, which turns exceptions into
 * reports, and Held makes a null handle such an exception. Draw reaches the methods of the port
 * itself, while CallProc hands the port's container to an interface of the graphics manager.
 * Handles are allocated with new here, so they have to come back through the Dispose entries.
 */
#include "olm_draw_procs.h"

#include "olm_image_client.h"

namespace ZEV_HIDDEN olm {
namespace {

using Methods = OLMPortMethods;

// Returns the result of `body`. Reports an exception, and returns `failure` then; without it
// nothing, null or 0.
template <typename Body, typename... Failure>
auto Reporting(Body body, Failure... failure) -> decltype(body()) {
  try {
    return body();
  } catch (const std::exception& exception) {
    zev::ZEVClientReportError(exception.what());
  } catch (...) {
    zev::ZEVClientReportError("unknown ZEV error");
  }
  // With no failure value this value-initialises the result: void() for a body without result,
  // null for a pointer. Otherwise it converts the given value, as in int32_t(OLMNoType).
  return decltype(body())(failure...);
}

// Throws, so it may only be called inside a body that Reporting runs.
template <typename T>
T& Held(T* holder) {
  if (!holder) throw zev::HVNException("invalid container");
  return *holder;
}

// A null handle is fine, as delete ignores it.
template <typename T>
void Dispose(T* holder) {
  delete holder;
}

// The method is a template argument, so that each instance is a plain function whose address fits
// the table. An error that the method returns is thrown by Call and reported here.
template <auto Method, typename... Arguments>
void Draw(COLMPort* port, Arguments... arguments) {
  Reporting([&] { Held(port).Call<Method>(arguments...); });
}

template <typename Procs, auto Proc, typename... Arguments>
void CallProc(COLMPort* port, Arguments... arguments) {
  Reporting([&] { (RequireProcs<Procs>().*Proc)(Held(port).get(), arguments...); });
}

// Make returns a class derived from COLMPort. Copying it into a plain COLMPort lets Dispose delete
// every port by its exact type.
template <auto Make>
COLMPort* NewPort(void* target, void* value) {
  return Reporting([&] { return new COLMPort(Make(target, value)); });
}

COLMColorSpace* NewBaseColorSpace(int32_t family, void*, int32_t hasAlpha) {
  return Reporting([&] {
    return new COLMColorSpace(RequireProcs<_t_OLMNewColorSpaceInterface>().NewBaseColorSpace(
        family, hasAlpha != 0, true));
  });
}

int32_t GetFamily(COLMColorSpace* space) {
  return Reporting([&] { return Held(space).Call<&_t_OLMColorSpaceInterface::GetFamily>(); },
                   OLMNoType);
}

COLMPort* NewImagePort(const OLMDeviceRect* bounds, uint32_t byteWidth, void* pixels,
                       COLMColorSpace* space, int32_t bitsPerPixel, uint32_t encoding) {
  return Reporting([&] {
    // Held would call these two an invalid container, so they get a message of their own.
    if (!bounds || !pixels) throw zev::HVNException("an argument is missing");
    const OLMIntRect wide = {bounds->x0, bounds->y0, bounds->x1, bounds->y1};
    // The buffer refers to the caller's pixels, and drawing on the port writes there: they must
    // stay in place as long as the port is drawn on.
    const auto buffer = zev::TZEVSharedBuffer::Adopt(zev::CZEVSharedBuff::NewBuffer(1, pixels));
    const zev::ZEVContainerRef image(RequireProcs<_t_OLMNewImageInterface>().NewImage(
        Held(space).get(), &wide, bitsPerPixel, buffer.get(), byteWidth, encoding, nullptr, nullptr,
        nullptr, nullptr));
    return new COLMPort(COLMRasterPort::OfImage(image.get()));
  });
}

void Image(COLMPort* port, const DCImageRecord* description, const OLMMatrix* matrix,
           uint32_t flags) {
  Reporting([&] {
    const zev::ZEVContainerRef image(NewOLMImageFromDesc(Held(description)));
    Held(port).Call<&Methods::Image>(image.get(), matrix, flags);
  });
}

void SetConstantColor(COLMPort* port, COLMColorSpace* space, const float* values) {
  Reporting([&] {
    const zev::ZEVContainerRef paint(
        RequireProcs<_t_OLMNewPaintInterface>().NewConstantServer(Held(space).get(), values));
    Held(port).Call<&Methods::SetColorServer>(paint.get(), nullptr, false);
  });
}

// The method takes one argument more than the table's function, so Draw can't be entered in the
// table directly.
void ShowFloat(COLMPort* port, const OLMFloatTextRun* runs, uint32_t mode) {
  Draw<&Methods::ShowFloat>(port, runs, mode, nullptr);
}

COLMPort* NewDisplayListPort() {
  return Reporting([] {
    return new COLMPort(
        COLMDisplayListPort(zev::CZEVPositionableStream::NewMemoryStream(), false, false));
  });
}

// A null list is reported by CallProc. The target is resolved outside Reporting, where Held would
// throw into the client, so a null target is passed on as null instead.
void PlayDisplayList(COLMPort* list, COLMPort* target, OLMCommentProc* comments) {
  CallProc<_t_OLMDisplayListPortInterface, &_t_OLMDisplayListPortInterface::PlayDisplayList>(
      list, target ? target->get() : nullptr, comments);
}

}  // namespace

// constinit guarantees that the table is filled before any dynamic initialisation runs. The type
// of each field selects the template arguments: MoveTo gets the Draw with two floats, and the two
// Dispose entries delete different types. The initialisers must keep the order of the fields.
constinit const DrawProcs OLMDrawProcs = {
    .NewBaseColorSpace = NewBaseColorSpace,
    .GetFamily = GetFamily,
    .DisposeColorSpace = Dispose,
    .NewWindowPort = NewPort<COLMRasterPort::OfWindow>,
    .NewBitmapPort = NewPort<COLMRasterPort::OfBitmap>,
    .NewImagePort = NewImagePort,
    .NoOperation = [] {},
    .DisposePort = Dispose,
    .reserved = {},
    .NewPath = Draw<&Methods::NewPath>,
    .ClosePath = Draw<&Methods::ClosePath>,
    .MoveTo = Draw<&Methods::MoveTo>,
    .LineTo = Draw<&Methods::LineTo>,
    .CurveTo = Draw<&Methods::CurveTo>,
    .Clip = Draw<&Methods::Clip>,
    .EOClip = Draw<&Methods::EOClip>,
    .Fill = Draw<&Methods::Fill>,
    .Stroke = Draw<&Methods::Stroke>,
    .GSave = Draw<&Methods::GSave>,
    .GRestore = Draw<&Methods::GRestore>,
    .Concat = Draw<&Methods::Concat>,
    .Image = Image,
    .SetLineWidth = Draw<&Methods::SetLineWidth>,
    .SetLineDash = Draw<&Methods::SetLineDash>,
    .SetLineCap = Draw<&Methods::SetLineCap>,
    .GRestoreAll = CallProc<_t_OLMRasterPortInterface, &_t_OLMRasterPortInterface::GRestoreAll>,
    .InitClip = CallProc<_t_OLMRasterPortInterface, &_t_OLMRasterPortInterface::InitClip>,
    .SetMatrix = CallProc<_t_OLMGStatePortInterface, &_t_OLMGStatePortInterface::SetMatrix>,
    .SetConstantColor = SetConstantColor,
    .ShowFloat = ShowFloat,
    .NewDisplayListPort = NewDisplayListPort,
    .PlayDisplayList = PlayDisplayList,
};

}  // namespace olm
