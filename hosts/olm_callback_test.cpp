// A host's callbacks may do anything without harm. In every place where the library calls its
// client, the client uses, changes and releases the objects in use.

#include <cstring>
#include <span>
#include <utility>

#include "surfaces.h"
#include "test_canvas.h"
#include "test_square_font.h"

namespace {

// Makes the library call its client in the middle of its work, and lets that client act on the
// objects involved. The helpers build paints, lists and glyph runs whose callbacks end up in
// Call(), which counts the call and runs act. A test sets act, starts an operation on port, and
// then looks at the pixels, the count and the reports. act and calls are static, since callbacks
// without captures have no way to the test. Where pixels are compared, act is set after the page
// is built and cleared before its group ends.
class Callbacks : public Canvas {
 protected:
  // act refers to local variables of a test that has returned by now, and release callbacks can
  // still come when the base class tidies up.
  ~Callbacks() override { Quiet(); }

  // The action that every callback runs, and the number of calls.
  static inline std::function<void()> act;
  // Nested calls count too, because the number is raised before act runs.
  static inline int calls = 0;
  static void Call() {
    ++calls;
    if (act) act();
  }
  void Quiet() { act = nullptr; }

  // Everything that changes a port, ends what is open on it, or leaves something open.
  void Disturb(ZEVContainer* target) {
    const OLMRect bounds = {1, 0, 5, 4};
    const OLMMatrix matrix = {2, 0, 0, 2, 1, 1};
    const OLMDeviceRect spot = {1, 1, 3, 3};
    const float gray = 0.5f;
    ZEVContainer* paint = Keep(OLMNewPaintInterface.NewConstantServer(Space(OLMFamilyGray), &gray));
    // One restore more than the two states that NewBusyPage() has saved.
    draw.GRestore(target), draw.GRestore(target), draw.GRestore(target);
    draw.Concat(target, &matrix), draw.SetAlpha(target, 0.3f, 0);
    draw.SetColorServer(target, paint, nullptr, 0);
    // A refusal is a valid answer here, so the errors are released without a check.
    for (const auto paintPath : {draw.Fill, draw.Stroke, draw.Clip, draw.FillClip}) {
      draw.Rect(target, 0, 0, 3, 3);
      errors.Release(paintPath(target));
    }
    // This path is left unpainted, so the group calls that follow come while a path is under way.
    draw.MoveTo(target, 1, 1), draw.LineTo(target, 9, 9), draw.ClosePath(target);
    errors.Release(draw.EndTransparencyGroup(target));
    // The group and the GSave after it stay open. If the port took them in the middle of an
    // operation, EndGroup() would later end these and not its own.
    errors.Release(draw.StartTransparencyGroup(target, &bounds, nullptr, 1, 0));
    draw.GSave(target), draw.NewPath(target);
    OLMRasterPortInterface.GRestoreAll(target);
    OLMRasterPortInterface.InitClip(target);
    OLMRasterPortInterface.InFill(target, &spot);
    OLMRasterPortInterface.GetImage(target, 0, -1, nullptr);
    OLMGStatePortInterface.AddComment(target, 1, "abc", 3);
    // The callers pass raster ports, so the last two calls hand a port of another kind to the
    // interfaces of multiplexing and display lists.
    OLMMultiPlexPortInterface.RemovePort(target, port);
    OLMDisplayListPortInterface.PlayDisplayList(target, port, nullptr);
  }

  // A gray page with a clip, two saved states and an open group, so that there is much to end.
  void NewBusyPage() {
    const OLMRect all = {0, 0, 12, 6};
    NewPage(OLMFamilyGray, 12, 6);
    // The clip ends at x = 11 on a page 12 wide, so paint in the last column would show that the
    // clip was lost.
    draw.Rect(port, 0, 0, 11, 6);
    Succeeds(draw.Clip(port));
    draw.NewPath(port), draw.GSave(port);
    Succeeds(draw.StartTransparencyGroup(port, &all, nullptr, 0, 0));
    draw.GSave(port);
  }
  // Undoes the GSave inside the group, then puts the group on the page, where its pixels can be
  // compared. The outer GSave of NewBusyPage() stays open.
  void EndGroup() {
    draw.GRestore(port);
    errors.Release(draw.EndTransparencyGroup(port));
  }

  // All four callbacks go through Call(), not just the one that delivers pixels. Each pixel has
  // the value 80, which Picture() shows as '+'.
  ZEVContainer* NewVirtualPaint() {
    ZEVContainer* client = OLMNewVirtualImageInterface.NewVirtualImageClient(
        this, [](void*, const OLMIntRect*) { return Call(), 1; },
        [](void* test, const OLMIntRect* area, int32_t) {
          Call();
          // area is read after act has run, so it has to stay valid even if act released the paint
          // or the port.
          const auto width = static_cast<uint32_t>(area->x1 - area->x0);
          auto* self = static_cast<Callbacks*>(test);
          // The buffer has width times height bytes without gaps: 20 for an area 5 wide and 4
          // high.
          ZEVSharedBuff* pixels = self->NewBuffer(Bytes(width * (area->y1 - area->y0), 80));
          return self->OLMNewVirtualImageInterface.NewVirtualImageTile(pixels, area, width);
        },
        [](void*) { Call(); }, [](void*) { Call(); });
    const OLMIntRect bounds = {0, 0, 12, 6};
    return OLMNewPaintInterface.NewImageServer(
        OLMNewVirtualImageInterface.NewVirtualImage(client, Space(OLMFamilyGray), &bounds, 8, 5, 4,
                                                    0, nullptr, nullptr, nullptr, nullptr),
        nullptr, 0);
  }
  // The cell's path is laid before Call() and filled after it, so it has to survive what act does
  // in between. The release callback goes through Call() as well, so a count can include the end
  // of the artwork.
  ZEVContainer* NewArtwork() {
    ZEVContainer* client = OLMNewEPSClientInterface.NewEPSClient(
        this, nullptr,
        [](void* test, ZEVContainer* cell) {
          auto* self = static_cast<Callbacks*>(test);
          self->draw.Rect(cell, 1, 1, 6, 4);
          Call();
          self->Failure(self->draw.Fill(cell));
          return 0;
        },
        [](void*) { Call(); });
    const OLMIntRect bounds = {0, 0, 8, 5};
    return OLMNewPaintInterface.NewEPSServer(client, &bounds, nullptr);
  }
  // A comment stands on each side of the fill, so a play with a comment callback calls back before
  // and after the rectangle is painted.
  ZEVContainer* NewList() {
    ZEVContainer *stream = nullptr, *list = nullptr;
    Succeeds(streams.NewPositionableMemoryStream(&stream));
    list = Keep(OLMDisplayListPortInterface.NewPort(stream, 0, 0));
    OLMDisplayListPortInterface.AddComment(list, 1, "abc", 3);
    draw.Rect(list, 2, 1, 7, 3);
    errors.Release(draw.Fill(list));
    OLMDisplayListPortInterface.AddComment(list, 2, "", 0);
    return list;
  }
  // The rectangle takes columns 1 to 9, hence ".+++++++++.." for a paint that fills it.
  void FillWith(ZEVContainer* paint) {
    draw.SetColorServer(port, paint, nullptr, 0);
    draw.Rect(port, 1, 1, 10, 5);
    Failure(draw.Fill(port));
  }
  void Show(uint32_t mode, uint8_t format) {
    font.format = format;
    font.draw = &draw;
    server = SquareFont::Server();
    // act runs before the maps are fetched, so they are made for a port that it has already worked
    // on.
    server.GetGlyphMaps = [](auto... arguments) {
      Call();
      return SquareFont::GetGlyphMaps(arguments...);
    };
    // Here act runs after the outline is appended, between the glyphs of a run. The font's answer
    // is stored first and returned unchanged.
    server.AppendOutline = [](auto... arguments) {
      const uint8_t isDone = SquareFont::AppendOutline(arguments...);
      return Call(), isDone;
    };
    const OLMTextRun run = {
        nullptr, &font, nullptr,        &server, "abc", 3, {kOne, 0, 0, kOne, 0, 0},
        nullptr, 0,     OLMRunAbsolute, kOne,    kOne};
    Failure(draw.Show(port, &run, mode, nullptr));
  }

  std::vector<std::string> Pictures() {
    std::vector<std::string> rows;
    for (int y = 0; y < 6; ++y) rows.push_back(Picture(y));
    return rows;
  }

  SquareFont font;
  OLMFontServer server{};
};

// A client's positionable stream that reports each call. It deletes itself when it is closed;
// nothing may call it after that.
struct TellingStream {
  // The library's stream gets the bare pointer as its user data, and Close frees it.
  static ZEVContainer* New(const _t_ZEVStreamFactoryInterface& streams, std::function<void()> tell,
                           std::vector<std::byte> bytes = {}) {
    auto* self = new TellingStream{std::move(tell), std::move(bytes)};
    ZEVContainer* stream = nullptr;
    EXPECT_FALSE(streams.NewClientPositionableStream(&stream, self, Read, Write, nullptr, nullptr,
                                                     nullptr, Mark, Seek, Close));
    return stream;
  }

  std::function<void()> tell;
  std::vector<std::byte> bytes;
  size_t position = 0;

 private:
  // tell runs first, and the callers look at bytes and position only afterwards, so they see what
  // nested operations have changed.
  static TellingStream& Called(void* user) {
    auto& self = *static_cast<TellingStream*>(user);
    self.tell();
    return self;
  }
  // Gives what is left when more is asked for: of 48 bytes, a request for 64 at position 0 gets
  // 48, and one at position 40 gets 8.
  static ZEVError* Read(void* user, uint32_t* count, void* buffer, uint32_t length) {
    TellingStream& self = Called(user);
    *count = static_cast<uint32_t>(std::min<size_t>(length, self.bytes.size() - self.position));
    std::memcpy(buffer, &self.bytes[self.position], *count);
    self.position += *count;
    return nullptr;
  }
  // Overwrites in place and grows only at the end: with 10 bytes, 4 written at position 8 make 12,
  // while 4 written at position 2 leave 10.
  static ZEVError* Write(void* user, const void* buffer, uint32_t length) {
    TellingStream& self = Called(user);
    self.bytes.resize(std::max(self.bytes.size(), self.position + length));
    std::memcpy(&self.bytes[self.position], buffer, length);
    self.position += length;
    return nullptr;
  }
  static ZEVError* Mark(void* user, int32_t* position) {
    return *position = static_cast<int32_t>(Called(user).position), nullptr;
  }
  // The last argument is ignored: an offset counts from the start of the bytes.
  static ZEVError* Seek(void* user, int32_t offset, int32_t) {
    return Called(user).position = static_cast<size_t>(offset), nullptr;
  }
  // Doesn't run tell, so act gets no call from a stream that is being deleted.
  static void Close(void* user) { delete static_cast<TellingStream*>(user); }
};

// The operations that call their client.
struct Operation {
  const char* name;
  std::function<void()> run;
  bool drawsOnThePort = false;  // the client is asked to, and what it draws may show
};

// Each operation runs twice on equal pages, first undisturbed for the expected pixels, then with
// Disturb() in its callbacks. The second run must give the same pixels, leave no error and report
// the refused calls.
TEST_F(Callbacks, MayDoAnythingToThePortThatCallsThem) {
  const auto closed = [](const OLMPoint*, void*) -> uint8_t { return Call(), 1; };
  const Operation operations[] = {
      {"a virtual image", [&] { FillWith(NewVirtualPaint()); }},
      {"a virtual soft mask",
       [&] {
         draw.SetAlphaServer(port, NewVirtualPaint(), nullptr, 0);
         draw.Rect(port, 1, 1, 10, 5);
         Failure(draw.Fill(port));
       }},
      {"artwork", [&] { FillWith(NewArtwork()); }},
      {"segments of a path",
       [&] {
         // The rectangle brings a move, lines and a close, and the curve the remaining kind, so
         // each of the four callbacks has a segment.
         draw.Rect(port, 2, 2, 6, 4);
         draw.CurveTo(port, 1, 2, 3, 4, 5, 6);
         OLMGStatePortInterface.IteratePathSegs(
             port, closed, closed,
             [](const OLMPoint*, const OLMPoint*, const OLMPoint*, void*) -> uint8_t {
               return Call(), 1;
             },
             [](void*) -> uint8_t { return Call(), 1; }, nullptr);
         Failure(draw.Fill(port));
       }},
      {"glyphs", [&] { Show(OLMShowFill, OLMGlyphMaps1Bit); }},
      {"outlines", [&] { Show(OLMShowFill, OLMGlyphMapsUseOutlines); }, true},
      {"stroked outlines", [&] { Show(OLMShowStroke, OLMGlyphMapsUseOutlines); }, true},
      {"a clip of outlines", [&] { Show(OLMShowClip, OLMGlyphMapsUseOutlines); }, true},
  };
  for (const Operation& operation : operations) {
    SCOPED_TRACE(operation.name);
    Quiet();
    // Reports of the operation before would otherwise satisfy the last check.
    reports.clear();
    calls = 0;
    NewBusyPage();
    operation.run();
    // An operation that doesn't call its client would pass the second run without testing
    // anything.
    EXPECT_GT(calls, 0);
    EXPECT_FALSE(draw.GetError(port));
    EndGroup();
    const std::vector<std::string> expected = Pictures();
    // Stray paint shows best on blank ground, so the reference must have some: three blank pixels
    // side by side.
    EXPECT_THAT(expected, testing::Contains(testing::HasSubstr("...")));

    NewBusyPage();
    // Set only now, so that this page is built like the first one.
    act = [&] { Disturb(port); };
    operation.run();
    Quiet();
    EndGroup();
    // What the client draws in its outline callback may become part of the picture, so for these
    // it is enough that the run comes to an end.
    if (operation.drawsOnThePort) continue;
    EXPECT_EQ(Pictures(), expected);
    EXPECT_FALSE(draw.GetError(port)) << "it goes on drawing";
    EXPECT_THAT(reports, testing::Contains(testing::HasSubstr("in the middle of an operation")));
  }
}

// Questions are answered in the middle of an operation, where changes are refused. The matrix
// moves by 2 and 1, so the point (1, 1) maps to x = 1 + 2 = 3.
TEST_F(Callbacks, MayAskThePortThatCallsThem) {
  NewBusyPage();
  const OLMMatrix moved = {1, 0, 0, 1, 2, 1};
  draw.Concat(port, &moved);
  act = [&] {
    OLMMatrix matrix{};
    OLMPoint point = {1, 1};
    OLMGStatePortInterface.GetMatrix(port, &matrix);
    EXPECT_EQ(matrix.tx, 2);
    EXPECT_TRUE(OLMRasterPortInterface.MapPoint(port, &point));
    EXPECT_EQ(point.x, 3);
    EXPECT_TRUE(OLMGStatePortInterface.GetColorServer(port));
    EXPECT_EQ(draw.GetPortType(port), 0);
    draw.PortOptions(port, OLMOptionsRead, 0);
  };
  FillWith(NewVirtualPaint());
  EXPECT_FALSE(draw.GetError(port));

  // While tiles of a virtual image are being fetched, the port still gives the client's own image.
  const auto imageOf = [this](ZEVContainer* paint) {
    // Starts as null, so that act skips its comparison when the paint gives no image.
    ZEVContainer* image = nullptr;
    OLMPaintInterface.GetImageParameters(paint, &image, nullptr, nullptr);
    return image;
  };
  ZEVContainer* image = imageOf(Keep(NewVirtualPaint()));
  act = [&] {
    if (ZEVContainer* shown = imageOf(OLMGStatePortInterface.GetColorServer(port))) {
      EXPECT_EQ(shown, image);
    }
  };
  // Mask and image are both virtual, so act can run while tiles of either are fetched.
  draw.SetAlphaServer(port, NewVirtualPaint(), nullptr, 0);
  Failure(draw.Image(port, image, nullptr, 0));
}

// The client drops its last reference to the object in use: the port, the list or the paint.
TEST_F(Callbacks, MayReleaseWhatIsAtWork) {
  // Handles on which the client has one reference each, to be given up in the next callback.
  std::vector<ZEVContainer*> dropped;
  // The vector is emptied before anything is released. A release can call back and come here
  // again, and must then find nothing to release twice.
  const auto dropAll = [&] {
    for (ZEVContainer* handle : std::exchange(dropped, {})) containers.Release(handle);
  };
  // Makes a second port on the page of NewPage(), with this AddRef as the client's only claim. The
  // page isn't in dropped, so its pixels can be read after the port has gone.
  const auto newPort = [&] {
    ZEVError* error = nullptr;
    NewPage(OLMFamilyGray, 12, 6);
    ZEVContainer* own = OLMNewRasterPortInterface.NewImagePort(page, &error);
    containers.AddRef(own);
    dropped.push_back(own);
    return port = own;
  };
  const auto owned = [&](ZEVContainer* handle) {
    containers.AddRef(handle);
    dropped.push_back(handle);
    return handle;
  };
  // Stays set for the whole test. After the first callback of an operation dropped is empty, and
  // later ones do nothing.
  act = dropAll;
  newPort();
  FillWith(owned(NewVirtualPaint()));
  EXPECT_EQ(Picture(2), ".+++++++++..");
  newPort();
  FillWith(owned(NewArtwork()));
  EXPECT_EQ(Picture(2), ".#####......");
  // Both formats must give three glyphs, two columns wide and three apart: columns 1 and 2, 4 and
  // 5, 7 and 8.
  for (const uint8_t format : {OLMGlyphMaps1Bit, OLMGlyphMapsUseOutlines}) {
    newPort();
    Show(OLMShowFill, format);
    EXPECT_EQ(Picture(2), ".##.##.##...");
  }

  ZEVContainer* stream = nullptr;
  Succeeds(streams.NewPositionableMemoryStream(&stream));
  newPort();
  ZEVContainer* list = owned(OLMDisplayListPortInterface.NewPort(stream, 0, 0));
  // The comment precedes the fill, so port and list lose their last references before the
  // rectangle is painted, and it must still appear.
  OLMDisplayListPortInterface.AddComment(list, 1, "abc", 3);
  draw.Rect(list, 2, 1, 7, 3);
  Failure(draw.Fill(list));
  OLMDisplayListPortInterface.PlayDisplayList(
      list, port, [](ZEVContainer*, int32_t, const void*, size_t) { Call(); });
  EXPECT_EQ(Picture(2), "..#####.....");
  // The last two handles would still be here if the comment hadn't called back.
  EXPECT_TRUE(dropped.empty());
}

// A port that is being destroyed releases its paint when it has no graphics state any more.
TEST_F(Callbacks, MayDrawOnAPortThatEnds) {
  ZEVError* error = nullptr;
  ZEVContainer* ending = OLMNewRasterPortInterface.NewImagePort(
      NewImage(Space(OLMFamilyGray), 12, 6, Bytes(72, 255)), &error);
  containers.AddRef(ending);
  // The paint isn't kept, so the port has the only reference and lets it go as it ends.
  draw.SetColorServer(ending, NewArtwork(), nullptr, 0);
  calls = 0;
  act = [&] { Disturb(ending); };
  containers.Release(ending);
  // The artwork is never painted, so the one call is its release callback.
  EXPECT_EQ(calls, 1);
}

// act runs at both comments of the list, so the list is extended and played again while it is
// being played.
TEST_F(Callbacks, MayChangeTheListThatIsPlayed) {
  NewPage(OLMFamilyGray, 12, 6);
  ZEVContainer* list = NewList();
  act = [&] {
    draw.Rect(list, 0, 0, 12, 6);
    Failure(draw.Fill(list));
    // Without a comment callback the inner play doesn't lead back to act, which would otherwise
    // call itself without end.
    OLMDisplayListPortInterface.PlayDisplayList(list, port, nullptr);
  };
  OLMDisplayListPortInterface.PlayDisplayList(
      list, port, [](ZEVContainer*, int32_t, const void*, size_t) { Call(); });
  EXPECT_FALSE(draw.GetError(list));
}

// act paints the artwork from its own drawing callback. It takes a new page each time, so the
// refusal can't come from a busy port and has to come from the artwork.
TEST_F(Callbacks, ArtworkThatPaintsItselfEnds) {
  NewPage(OLMFamilyGray, 12, 6);
  ZEVContainer* artwork = Keep(NewArtwork());
  calls = 0;
  act = [&] {
    // The second attempt shows whether the artwork is still barred after the first was refused.
    for (int i = 0; i < 2; ++i) {
      NewPage(OLMFamilyGray, 12, 6);
      FillWith(artwork);
    }
  };
  FillWith(artwork);
  EXPECT_EQ(calls, 1);
  EXPECT_THAT(reports, testing::Contains(testing::HasSubstr("in the middle of an operation")));
}

// Each level makes its own artwork, so no object is used twice and only a limit on the depth can
// end this. The call on port itself counts as the first level.
TEST_F(Callbacks, ArtworkThatPaintsNewArtworkEnds) {
  // Static, because the callback without captures has to reach it. It refers to this test, so it
  // is emptied at the end.
  static std::function<int32_t(ZEVContainer*)> paintNewArtwork;
  calls = 0;
  paintNewArtwork = [&](ZEVContainer* cell) {
    Call();
    if (calls > 1000) return 0;  // it would go on for ever
    const OLMIntRect bounds = {0, 0, 8, 5};
    ZEVContainer* client = OLMNewEPSClientInterface.NewEPSClient(
        nullptr, nullptr, [](void*, ZEVContainer* inner) { return paintNewArtwork(inner); },
        nullptr);
    draw.SetColorServer(cell, OLMNewPaintInterface.NewEPSServer(client, &bounds, nullptr), nullptr,
                        0);
    draw.Rect(cell, 1, 1, 6, 4);
    errors.Release(draw.Fill(cell));
    return 0;
  };
  NewPage(OLMFamilyGray, 12, 6);
  paintNewArtwork(port);
  EXPECT_GT(calls, 10);
  EXPECT_LT(calls, 100);
  EXPECT_TRUE(draw.GetError(port));
  paintNewArtwork = nullptr;
}

// A mesh is read when its paint is made, when a list copies it, and, with a background, when it is
// painted: each time the client paints with the mesh, lets lists copy it, and drops it.
TEST_F(Callbacks, OfMeshStreamsMayUseTheMesh) {
  // A triangle that covers the page: flag, x, y and gray of each corner.
  const std::vector<float> corners = {0, 0, 0, 0.5f, 0, 40, 0, 0.5f, 0, 0, 40, 0.5f};
  // Twelve floats, 48 bytes. The far corner of the page, (12, 6), has 12 + 6 = 18, less than 40,
  // so it lies inside the slanting edge.
  const std::span<const std::byte> bytes = std::as_bytes(std::span(corners));
  // Differs from the mesh's gray of 0.5, so a lost mesh shows in the picture.
  const float background = 1;
  for (const bool releases : {false, true}) {
    SCOPED_TRACE(releases);
    Quiet();
    NewPage(OLMFamilyGray, 12, 6);
    ZEVContainer* mesh = OLMNewDataSourceInterface.NewFloatStreamMeshDataSource(
        TellingStream::New(streams, [] { Call(); }, {bytes.begin(), bytes.end()}));
    containers.AddRef(mesh);
    const auto newPaint = [&](const float* beyond) {
      return OLMNewPaintInterface.NewMeshShadingServer(Space(OLMFamilyGray), OLMMeshFreeForm, mesh,
                                                       nullptr, nullptr, beyond, nullptr, 0, 0);
    };
    ZEVContainer* paint = newPaint(&background);
    containers.AddRef(paint);
    // Setting the paint on the list is enough to have the mesh copied; nothing is drawn.
    const auto copy = [&] {
      ZEVContainer* stream = nullptr;
      Succeeds(streams.NewPositionableMemoryStream(&stream));
      ZEVContainer* list = Keep(OLMDisplayListPortInterface.NewPort(stream, 1, 0));
      draw.SetColorServer(list, paint, nullptr, 0);
    };
    // Copying the mesh or making a paint of it reads the same stream, which calls back again. The
    // flag lets that inner call return at once.
    bool isActing = false;
    act = [&] {
      if (std::exchange(isActing, true)) return;
      Disturb(port);
      // mesh and paint are dropped together, so this test covers both: copy() needs paint, and
      // newPaint() needs mesh.
      if (mesh) copy(), Keep(newPaint(nullptr));
      if (releases)
        for (ZEVContainer** handle : {&mesh, &paint})
          if (ZEVContainer* last = std::exchange(*handle, nullptr)) containers.Release(last);
      isActing = false;
    };
    calls = 0;
    FillWith(paint);
    EXPECT_GT(calls, 1);
    EXPECT_EQ(Picture(2), ".+++++++++..");
    EXPECT_THAT(reports, testing::Contains(testing::HasSubstr("in the middle of an operation")));
    // act has released both handles by now, so there is nothing left to copy or release.
    if (releases) continue;

    calls = 0;
    copy();
    EXPECT_GT(std::exchange(calls, 0), 1);
    Quiet();
    NewPage(OLMFamilyGray, 12, 6);
    // The mesh has been copied and this paint has no background, so neither making it nor painting
    // with it may read the client's stream.
    FillWith(newPaint(nullptr));
    EXPECT_EQ(calls, 0) << "the list has a copy";
    EXPECT_EQ(Picture(2), ".+++++++++..");
    containers.Release(mesh), containers.Release(paint);
  }
}

// Changes that the list's own stream makes to the list are refused, and leave no incomplete record.
TEST_F(Callbacks, OfAListsStreamMayUseTheList) {
  NewPage(OLMFamilyGray, 12, 6);
  ZEVContainer* list = nullptr;
  // Drawing in the list can write to its stream, which comes back here; the count ends that
  // recursion. list is still null while NewPort() runs.
  const auto use = [&] {
    if (!list || calls++ > 100) return;
    draw.Rect(list, 2, 1, 7, 3);
    errors.Release(draw.Fill(list));
    OLMDisplayListPortInterface.PlayDisplayList(list, port, nullptr);
  };
  list = OLMDisplayListPortInterface.NewPort(TellingStream::New(streams, use), 0, 0);
  containers.AddRef(list);
  for (int i = 0; i < 100; ++i) {
    draw.Rect(list, 2, 1, 7, 3);
    errors.Release(draw.Fill(list));
  }
  OLMDisplayListPortInterface.PlayDisplayList(list, port, nullptr);
  EXPECT_GT(calls, 0);
  // The same rectangle many times over looks like one, so refused fills don't matter, but a broken
  // record would.
  EXPECT_EQ(Picture(2), "..#####.....");
  // The stream reaches local variables through use, so the list has to end inside the test.
  containers.Release(list);
}

TEST_F(Callbacks, OfWindowsMayDoAnythingToo) {
  SurfaceSetDesktop(12, 6, 24);
  static ZEVContainer* window;
  SurfaceContext* desktop = SurfaceNewWindowContext(SurfaceGetDesktopWindow());
  // The context is handed over before Call(), so it is already set when act releases the window.
  const auto contextProc = [](int32_t action, void*, void** context, uint32_t*, void* desktops) {
    if (action == OLMContextAcquire) *context = desktops;
    Call();
  };
  for (const bool releases : {false, true}) {
    ZEVError* error = nullptr;
    Quiet();
    window = OLMNewRasterPortInterface.NewWindowPort(SurfaceGetDesktopWindow(), this, &error);
    containers.AddRef(window);
    OLMRasterPortInterface.SetCursorProc(window,
                                         [](int32_t, const OLMDeviceRect*, void*) { Call(); });
    OLMRasterPortInterface.SetWinDCProc(window, contextProc, desktop);
    draw.GSave(window);
    port = window;
    calls = 0;
    act = [&] {
      // The exchange leaves null behind, so only the first callback releases the window.
      if (!releases)
        Disturb(window);
      else if (ZEVContainer* last = std::exchange(window, nullptr))
        containers.Release(last);
    };
    draw.Rect(port, 1, 1, 5, 5);
    Failure(draw.Fill(port));
    // The same number in both rounds: what Disturb() tries from inside a callback mustn't reach
    // the callbacks again.
    EXPECT_EQ(calls, 4);
    Quiet();
    if (window) containers.Release(window);
    // Starts at 1, so a read that stores nothing fails the check. The pixel (2, 2) lies in the
    // filled rectangle, and 0 is black.
    SurfaceColor color = 1;
    const SurfacePixels pixel = {reinterpret_cast<uint8_t*>(&color), 4, 1, 1, 32, {}};
    EXPECT_TRUE(SurfaceReadPixels(desktop, {2, 2}, &pixel));
    EXPECT_EQ(color, 0u);
  }
}

}  // namespace
