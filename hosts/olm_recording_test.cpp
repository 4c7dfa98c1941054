// Display lists, multiplex ports and resource ports, with a port of the host's own as a witness.

#include <cstring>
#include <random>
#include <sstream>

#include "olm_text.h"
#include "test_graphics_manager.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Log = std::vector<std::string>;

// ---- A port that writes down its calls ----

struct Witness {
  // Put in front of each logged method name, so that two witnesses can share one log: "b" and Fill
  // give "bFill".
  std::string name;
  // Borrowed, not owned: deleting a Witness leaves the log alone, so a test may pass a local log
  // as long as the port gets no calls after that log is gone.
  Log* log;
  bool fails = false;  // at Fill
};
// Globals, because the port methods below are plain functions that get nothing but the port. The
// Recording constructor fills both in before it makes any witness.
_t_ZEVContainerInterface containerProcs;
ZEVStringAtom* witnessAtom;
// The result of the lookup is dereferenced unchecked, so this is only for ports made by
// NewWitness.
Witness& WitnessOf(ZEVContainer* port) {
  return *static_cast<Witness*>(containerProcs.GetInstance(port, witnessAtom));
}

// The fallback for numbers and for containers, which come out as addresses. Those still compare
// equal between a recording and its playback, as both pass on the same container. The pointer
// overloads below read what they point to without a null check, so calls that reach a witness must
// give them real data.
void Describe(std::ostream& text, const auto& value) { text << ' ' << value; }
void Describe(std::ostream& text, const OLMMatrix* m) {
  text << " [" << m->a << ' ' << m->ty << ']';
}
void Describe(std::ostream& text, const OLMRect* rect) { text << ' ' << rect->y1; }
void Describe(std::ostream& text, const float* dashes) { text << ' ' << dashes[1]; }
// The third word is the number of four-word entries, and the last word of the last entry is
// written. One entry leads to index 2 + 4 = 6, which is 41 in the first row of DrawEverything's
// hints; with no entries the index is 2, the zero count itself.
void Describe(std::ostream& text, const OLMHintedPoint* point) {
  const auto* words = reinterpret_cast<const int32_t*>(point);
  text << ' ' << words[2 + 4 * words[2]];
}
// Follows the whole chain, so a run lost behind the first one changes the text.
void Describe(std::ostream& text, const OLMTextRun* run) {
  for (; run; run = run->next) {
    text << ' ' << std::string_view(static_cast<const char*>(run->data), run->dataLength)
         << run->font << run->originY
         << (run->designCount ? run->designVector[run->designCount - 1] : 0);
  }
}

// The method name is a template argument, so each method gets a function of its own that knows its
// name without any state. Result and Arguments are deduced from the procedure type that the OFFER
// macro casts to.
template <const char* kMethod, typename Result, typename... Arguments>
Result Witnessed(ZEVContainer* port, Arguments... arguments) {
  std::ostringstream text;
  text << WitnessOf(port).name << kMethod;
  (Describe(text, arguments), ...);
  WitnessOf(port).log->push_back(text.str());
  // Gives zero, a null pointer or nothing, whichever the signature asks for. A witness therefore
  // can't report a failure through its return value.
  return Result();
}
// The names have to be arrays at namespace scope, since a string literal can't be a template
// argument for a const char*.
#define METHOD_NAME(method, proc) constexpr char k##method[] = #method;
OLMPortMethods_PROCS(METHOD_NAME)

    class Recording : public GraphicsManager {
 protected:
  Recording() {
    Start();
    containerProcs = containers;
    witnessAtom = strings.NewStringAtom("Witness");
    _t_ZEV binder;
    FetchZEV(find, &binder);
    // Each procedure is registered under its method and the name of its signature type. The cast
    // to ZEVProc drops the real type, so that name has to match the function passed with it.
    const auto offer = [&](const char* method, const char* proc, auto* address) {
      binder.ZEVRegisterProcAddress("Witness", method, proc, reinterpret_cast<ZEVProc>(address));
    };
    // Fill comes in its earlier version only.
#define OFFER(method, proc)              \
  if (std::strcmp(#method, "Fill") != 0) \
    offer(#method, #proc, static_cast<proc*>(Witnessed<k##method>));
    OLMPortMethods_PROCS(OFFER)
        offer("Fill", "OLMPortFillProc", static_cast<OLMPortFillProc*>(Witnessed<kFill>));
    // The only way a witness reports its failure, since its Fill returns an empty result. It
    // writes nothing to the log, so expected logs needn't allow for it. The plus turns the lambda
    // into the function pointer that offer casts.
    offer(
        "PeekError", "OLMPortPeekErrorProc",
        +[](ZEVContainer* port) -> int32_t { return WitnessOf(port).fails; });
  }
  ~Recording() override { strings.DeleteStringAtom(witnessAtom); }

  // The container owns the Witness and deletes it through the callback. The log must be passed by
  // the caller and may be shared.
  ZEVContainer* NewWitness(Log& calls, const char* name = "") {
    ZEVContainer* port = nullptr;
    EXPECT_FALSE(containers.NewFullContainer(
        &port, new Witness{name, &calls}, witnessAtom,
        [](void* witness) { delete static_cast<Witness*>(witness); }, witnessAtom));
    return Keep(port);
  }
  // Each call replaces the member stream, so it belongs to the newest list only.
  // ListsWithChangedBytes relies on this to reach the bytes of the list it has just made.
  ZEVContainer* NewList(bool snapshots = false) {
    EXPECT_FALSE(streams.NewPositionableMemoryStream(&stream));
    return Keep(lists.NewPort(Keep(stream), snapshots, false));
  }
  ZEVContainer* NewGray(float gray) {
    return Keep(OLMNewPaintInterface.NewConstantServer(NewSpace(OLMFamilyGray), &gray));
  }
  // The error is released first; after that the pointer is only tested for null and not read.
  bool Failed(ZEVError* error) {
    errors.Release(error);
    return error;
  }

  // Every operation that a list records.
  void DrawEverything(ZEVContainer* port) {
    const auto& p = OLMPortInterface;
    const OLMMatrix matrix = {2, 0, 0, 2, 0, 7}, identity = {1, 0, 0, 1, 0, 0};
    const OLMRect bounds = {0, 0, 8, 9};
    const float dashes[] = {1, 2.5f};
    // Rows laid out as Describe reads them: the third word counts the entries. The different last
    // words, 41 and 43, show whether the points of a curve arrive in the right order.
    const int32_t hints[][7] = {{0, 0, 1, 0, 0, 0, 41}, {0, 0, 0}, {0, 0, 1, 0, 0, 0, 43}};
    const auto hinted = [&](int i) { return reinterpret_cast<const OLMHintedPoint*>(hints[i]); };
    static const OLMFontServer server = {};
    OLMFixed design[] = {5, 6};
    // Declared before the run that links to it. The runs, the design vector and the arrays above
    // are locals that are gone when a list is played, so a matching log shows that the list kept
    // their contents and not their addresses.
    OLMTextRun second = {nullptr, this, nullptr, &server, "de", 2, {}, design, 2, 0, 0, 9};
    const OLMTextRun first = {&second, &held, nullptr, &server, "abc", 3, {}, nullptr, 0, 0, 0, 8};
    // The commas put all three assignments under the condition. Later rounds reuse the same
    // containers, so a list also meets paints that it has already recorded.
    if (!paint) paint = NewGray(0.5f), function = NewBlend({0}, {1}), space = NewSpace(1);

    // From here on there are 42 calls, one log line each, and the first test counts on that
    // number. GSave and the transparency group are both closed again at the end, so rounds can
    // follow one another.
    p.GSave(port), p.Translate(port, 1, 2), p.Scale(port, 3, 4), p.Concat(port, &matrix);
    p.NewPath(port), p.MoveTo(port, 1, 2), p.RMoveTo(port, 3, 4), p.LineTo(port, 5, 6);
    p.CurveTo(port, 1, 2, 3, 4, 5, 6), p.CurveToV(port, 7, 8, 9, 10), p.ClosePath(port);
    p.HintedMoveTo(port, hinted(0)), p.HintedLineTo(port, hinted(1));
    p.HintedCurveTo(port, hinted(2), hinted(1), hinted(0));
    p.SetLineWidth(port, 2), p.SetLineDash(port, 3, 2, dashes), p.SetLineCap(port, 1);
    p.SetLineJoin(port, 2), p.SetMiterLimit(port, 7), p.SetStrokeAdjust(port, 1);
    p.SetOverPrint(port, 1), p.SetBlendingMode(port, 3), p.SetAlpha(port, 0.25f, 1);
    p.SetFlat(port, 4), p.SetSmoothness(port, 0.5f), p.SetHalftone(port, nullptr);
    p.SetTransfer(port, nullptr, function, nullptr, function);
    p.SetColorServer(port, paint, &matrix, 1), p.SetAlphaServer(port, paint, &identity, 0);
    // A null server is recorded too, and has to come back as null.
    p.SetAlphaServer(port, nullptr, &identity, 0);
    p.StartTransparencyGroup(port, &bounds, space, 0, 1);
    p.Clip(port), p.EOClip(port), p.StrokePathClip(port), p.EOFill(port), p.FillClip(port);
    p.Stroke(port), p.ShadingFill(port, paint), p.Show(port, &first, 3, &matrix);
    p.TextClip(port, &second, 4, &identity), p.EndTransparencyGroup(port), p.GRestore(port);
  }

  _t_OLMDisplayListPortInterface& lists = OLMDisplayListPortInterface;
  ZEVContainer *stream = nullptr, *paint = nullptr, *function = nullptr, *space = nullptr;
  Log calls;
};

TEST_F(Recording, ListsAndMultiplexPortsPassEveryOperationOn) {
  ZEVContainer* list = NewList();
  // The witness hears the calls directly while the list records them, so its log is the standard
  // that each playback is compared with.
  ZEVContainer* both = Keep(OLMMultiPlexPortInterface.NewPort(NewWitness(calls)));
  EXPECT_TRUE(OLMMultiPlexPortInterface.AppendPort(both, list));
  for (int i = 0; i < 20; ++i) DrawEverything(both);  // more than any buffer holds
  EXPECT_EQ(calls.size(), 20 * 42u);
  // The comparison of logs below would miss an argument garbled before it reached either port, so
  // a few lines are checked against the values in DrawEverything. The dashes appear as offset 3,
  // count 2 and second length 2.5.
  EXPECT_THAT(calls, testing::IsSupersetOf({"CurveTo 1 2 3 4 5 6", "HintedCurveTo 43 0 41",
                                            "SetLineDash 3 2 2.5", "SetAlpha 0.25 1"}));
  // The second round shows that playing doesn't use up the list or leave it standing at its end.
  for (int round = 0; round < 2; ++round) {
    Log played;
    lists.PlayDisplayList(list, NewWitness(played), nullptr);
    EXPECT_EQ(played, calls);
  }
  EXPECT_FALSE(OLMPortInterface.GetError(list));
  EXPECT_THAT(reports, IsEmpty());
}

TEST_F(Recording, MultiplexPortsServeTheNewestFirstAndStopAtAnError) {
  const auto& multiplex = OLMMultiPlexPortInterface;
  ZEVContainer *a = NewWitness(calls, "a"), *b = NewWitness(calls, "b");
  // A null port starts out empty and takes ports later, whereas NewPort starts with one.
  ZEVContainer *inner = Keep(multiplex.NewPort(a)), *outer = Keep(multiplex.NullPort());
  EXPECT_TRUE(multiplex.AppendPort(outer, inner) && multiplex.AppendPort(outer, b) &&
              multiplex.AppendPort(outer, b));
  // Neither a port inside one of its own members nor a port inside itself is accepted; a call
  // would otherwise go round for ever.
  EXPECT_FALSE(multiplex.AppendPort(inner, outer) || multiplex.AppendPort(outer, outer));
  // Only direct members can be removed, and a belongs to inner.
  EXPECT_FALSE(multiplex.RemovePort(outer, a));
  EXPECT_FALSE(Failed(OLMPortInterface.Fill(outer)));
  // Takes out one of the two entries for b, which is why b is called just once from here on.
  EXPECT_TRUE(multiplex.RemovePort(outer, b));
  WitnessOf(b).fails = true;
  EXPECT_TRUE(Failed(OLMPortInterface.Fill(outer)));
  OLMPortInterface.GSave(outer);
  // The first Fill goes to b twice and then through inner to a. The second stops at the failing b,
  // so there is no "aFill" after it. GSave reaches both again, as the error doesn't shut the port.
  EXPECT_THAT(calls, ElementsAre("bFill", "bFill", "aFill", "bFill", "bGSave", "aGSave"));
  // A colour space isn't a port, so there is no multiplex port for it.
  EXPECT_FALSE(multiplex.NewPort(NewSpace(OLMFamilyGray)));
}

TEST_F(Recording, RecordingGoesOnAtTheEndWhateverPlayingDid) {
  ZEVContainer *list = NewList(), *witness = NewWitness(calls);
  // The failing Fill ends the first play before this comment is passed on. An operation recorded
  // from where playing stopped would overwrite it, and its size makes such damage plain.
  const std::string comment(5000, 'c');
  OLMPortInterface.Fill(list);
  lists.AddComment(list, 7, comment.data(), comment.size());
  WitnessOf(witness).fails = true;
  lists.PlayDisplayList(list, witness, nullptr);
  EXPECT_TRUE(OLMPortInterface.GetError(list));

  // Recorded after the failed play, and expected behind the comment.
  OLMPortInterface.GSave(list);
  WitnessOf(witness).fails = false;
  lists.PlayDisplayList(
      list, witness, [](ZEVContainer* port, int32_t kind, const void* data, size_t size) {
        WitnessOf(port).log->push_back(std::to_string(kind) +
                                       std::string(static_cast<const char*>(data), size));
      });
  // The first "Fill" is from the play that failed, the rest from the full one. The comment comes
  // out as its kind, 7, followed by its text.
  EXPECT_THAT(calls, ElementsAre("Fill", "Fill", "7" + comment, "GSave"));

  calls.clear();
  list = NewList();
  OLMPortInterface.GSave(list);
  // A list played into itself appends what it held at the start and then ends, instead of chasing
  // its own new records: one GSave becomes two.
  lists.PlayDisplayList(list, list, nullptr);
  lists.PlayDisplayList(list, witness, nullptr);
  EXPECT_THAT(calls, ElementsAre("GSave", "GSave"));
}

TEST_F(Recording, DamagedRecordsAreErrors) {
  // Each row is a whole stream of words that starts with an opcode. The sizes are chosen to catch
  // unchecked arithmetic: 0x40000000 dashes of four bytes make 2^32 bytes, which is 0 in 32 bits.
  const std::vector<int32_t> kLists[] = {
      {41},                             // no such opcode
      {0, 1, -1},                       // a comment of negative length
      {0, 1, 0x7FFFFFFF},               // or longer than the stream
      {20, 0, 0x40000000},              // too many dashes
      {8, 12, 0, 0, 1},                 // a hinted point whose length isn't that of its entries
      {28, 0, 1},                       // a paint that was never kept
      {28, 0, 0},                       // no colour
      {30, 0, 0, 0, 0, 0x7F001000, 0},  // an address for a colour space
      {36, 0, -1},                      // a negative count of runs
  };
  for (const std::vector<int32_t>& words : kLists) {
    ZEVContainer* list = Keep(lists.NewPort(NewStream(words), false, false));
    lists.PlayDisplayList(list, NewWitness(calls), nullptr);
    EXPECT_TRUE(OLMPortInterface.GetError(list)) << words[0];
  }
  // No damaged record may reach the port, not even in part.
  EXPECT_THAT(calls, IsEmpty());
}

TEST_F(Recording, ListsWithChangedBytesDoNoHarm) {
  _t_ZEVStreamInterface bytes;
  ASSERT_TRUE(FetchZEVStreamInterface(find, &bytes));
  ZEVContainer *small = NewGrayImage(5, 3), *large = NewGrayImage(40, 20);
  const OLMRect bounds = {0, 0, 9, 9};
  const float dashes[] = {2, 1};
  // A fixed seed makes each run damage the same bytes, so a failure can be repeated.
  std::mt19937 random(1);
  int failures = 0;
  for (int round = 0; round < 400; ++round) {
    ZEVContainer* list = NewList(true);
    const auto& p = OLMPortInterface;
    p.StartTransparencyGroup(list, &bounds, nullptr, 0, 0);
    p.Image(list, small, nullptr, 0), p.Image(list, large, nullptr, 0);
    p.SetLineDash(list, 0, 2, dashes), p.MoveTo(list, 1, 1), p.CurveTo(list, 9, 1, 1, 9, 9, 9);
    p.SetColorServer(list, NewGray(0), nullptr, 0), p.Stroke(list), p.EndTransparencyGroup(list);
    lists.PlayDisplayList(list, Keep(OLMMultiPlexPortInterface.NullPort()), nullptr);
    // After a complete play the stream's position serves as the length of the records, and the
    // seeks below stay under it.
    const int32_t length = bytes.Mark(stream);
    for (int i = 0; i < 4; ++i) {
      // Half of the bytes are drawn from 0 to 41, where the opcodes of the test above lie. An even
      // spread over 256 values would land there only about one time in six.
      const auto byte = static_cast<uint8_t>(random() % 2 ? random() : random() % 42);
      bytes.Seek(stream, static_cast<int32_t>(random() % length));
      bytes.Write(stream, &byte, 1);
    }
    // Plays into a port with real pixels, so that damaged coordinates, dashes and images get as
    // far as drawing.
    lists.PlayDisplayList(list, NewPort(NewGrayImage(12, 12)), nullptr);
    failures += OLMPortInterface.GetError(list);
  }
  // Some changes only alter a number and leave the list valid, so not every round has to fail. The
  // lower bound makes sure that the damage does reach the checks.
  EXPECT_GT(failures, 40);
}

TEST_F(Recording, SnapshotsKeepImagesAsTheyWere) {
  for (const int width : {5, 301}) {
    for (const bool snapshots : {false, true}) {
      ZEVContainer* source = NewGrayImage(width, 9);
      auto* pixels = static_cast<uint8_t*>(OLMImageInterface.PeekBaseAddr(source));
      // The values wrap at 256 and differ from one byte to the next, so a shifted or truncated
      // snapshot shows.
      for (size_t i = 0; i < OLMImageInterface.GetBufferSize(source); ++i) pixels[i] = i * 7;
      const int sample = At(source, width - 2, 6);

      // A list that is played into another hands over its snapshots, and may end before that one.
      ZEVContainer *copy = NewList(snapshots), *list = NewList(snapshots);
      EXPECT_FALSE(OLMPortInterface.Image(list, source, nullptr, 0));
      // Overwrites the source after it was recorded but before anything is played. A list with
      // snapshots must still show the old sample, and one without them must show 3.
      OLMImageInterface.InitBuffer(source, 3);
      lists.PlayDisplayList(list, copy, nullptr);
      ZEVContainer* page = NewGrayImage(width, 9);
      ZEVContainer* port = NewPort(page);
      // The clip covers x from width - 3 to width - 1 and y from 5 to 7, just around the sampled
      // pixel at width - 2, 6. Only a small part of the image is thus drawn.
      OLMPortInterface.Rect(port, width - 3.f, 5, width - 1.f, 7);
      OLMPortInterface.Clip(port);
      lists.PlayDisplayList(copy, port, nullptr);
      EXPECT_FALSE(OLMPortInterface.GetError(copy));
      EXPECT_EQ(At(page, width - 2, 6), snapshots ? sample : 3) << width;
    }
  }
}

// Each pattern is played once, however many others are painted with it.
TEST_F(Recording, ResourcePortsPlayNestedPatternsOnce) {
  const OLMRect bounds = {0, 0, 9, 9};
  ZEVContainer* paint = nullptr;
  // Each level fills six times with the level before it. Playing a pattern at each use would take
  // 6^29 plays of the innermost one, so the test ends only if results are remembered.
  for (int depth = 0; depth < 30; ++depth) {
    ZEVContainer* list = NewList();
    for (int i = 0; i < 6; ++i) {
      // The innermost list has no paint yet and fills with the default colour. It is what the
      // process plates at the end are traced back to.
      if (paint && i % 2) OLMPortInterface.SetAlphaServer(list, paint, nullptr, 0);
      if (paint) OLMPortInterface.SetColorServer(list, paint, nullptr, 0);
      EXPECT_FALSE(OLMPortInterface.Fill(list));
    }
    paint = Keep(OLMNewPaintInterface.NewPatternServer(
        list, nullptr, &bounds, nullptr, nullptr, nullptr, 0, depth % 2 ? OLMPatternSoftMask : 0));
  }
  ZEVContainer* port = Keep(OLMResourcePortInterface.NewPort());
  OLMPortInterface.SetColorServer(port, paint, nullptr, 0);
  EXPECT_FALSE(OLMPortInterface.Fill(port));
  EXPECT_TRUE(OLMResourcePortInterface.MarksProcessPlates(port));
  EXPECT_TRUE(OLMResourcePortInterface.HasTransparency(port));
}

// The mask isn't played for each object, but again once more was drawn into it.
TEST_F(Recording, ResourcePortsNoteWhatIsAddedToASoftMask) {
  const OLMRect bounds = {0, 0, 9, 9};
  ZEVContainer* list = NewList();
  EXPECT_FALSE(OLMPortInterface.Fill(list));
  ZEVContainer* port = Keep(OLMResourcePortInterface.NewPort());
  OLMPortInterface.SetAlphaServer(
      port,
      OLMNewPaintInterface.NewPatternServer(list, nullptr, &bounds, nullptr, nullptr, nullptr, 0,
                                            OLMPatternSoftMask),
      nullptr, 0);
  for (const bool overprints : {false, true}) {
    // Draws into the list after the port has already played it as a mask. A result remembered from
    // the first three fills would hide this overprint.
    if (overprints) OLMPortInterface.SetOverPrint(list, 1), OLMPortInterface.Fill(list);
    for (int object = 0; object < 3; ++object) EXPECT_FALSE(OLMPortInterface.Fill(port));
    EXPECT_EQ(OLMResourcePortInterface.HasOverPrint(port) != 0, overprints);
  }
}

TEST_F(Recording, ResourcePortsNoteWhatAPageUses) {
  const auto& p = OLMPortInterface;
  const auto& r = OLMResourcePortInterface;
  const OLMRect bounds = {0, 0, 9, 9};
  const float full[] = {1, 1, 1, 1};
  const auto spot = [&](const char* name) {
    return Keep(OLMNewPaintInterface.NewConstantServer(
        Keep(OLMNewColorSpaceInterface.NewSeparationColorSpace(name, NewSpace(2), full, 1, 0, 0)),
        full));
  };
  const auto cell = [&](uint32_t flags) {  // leaves a state open, and ends one too many
    ZEVContainer* list = NewList();
    p.GRestore(list), p.GRestore(list), p.GSave(list);
    p.SetColorServer(list, spot("Gold"), nullptr, 0), p.Fill(list);
    return Keep(OLMNewPaintInterface.NewPatternServer(list, nullptr, &bounds, nullptr, nullptr,
                                                      nullptr, 0, flags));
  };
  // The plain Fill takes the colour given with the pattern, so the page is expected to use
  // "Orange" and no process ink.
  const auto hatching = [&] {  // without colours of its own
    ZEVContainer* list = NewList();
    p.Fill(list);
    const float color[] = {0.5f, 1};
    return Keep(OLMNewPaintInterface.NewPatternServer(
        list, nullptr, &bounds, nullptr,
        Keep(OLMNewColorSpaceInterface.NewSeparationColorSpace("Orange", NewSpace(2), full, 1, 1,
                                                               0)),
        color, 0, 0));
  };
  const AxialShadingCoords axis = {0, 0, 1, 0, 0, 1, 1, 1};
  ZEVContainer* shading = Keep(OLMNewPaintInterface.NewAxialShadingServer(
      NewSpace(0), &axis, NewFunctionList({NewBlend({0}, {1})}), nullptr, nullptr, nullptr, 0));

  // A process ink beside a spot ink.
  const char* const names[] = {"Cyan", "Gold"};
  const auto ink = [&](const char* name) {
    return Keep(
        OLMNewColorSpaceInterface.NewSeparationColorSpace(name, NewSpace(2), full, 1, 0, 0));
  };
  ZEVContainer* inks = Keep(OLMNewColorSpaceListInterface.NewColorSpaceList(ink(names[0])));
  OLMColorSpaceListInterface.AddColorSpace(inks, ink(names[1]));
  // Two samples along each of two inputs, with four outputs of 8 bits, need 2 * 2 * 4 = 16 bytes,
  // the size of the buffer below.
  const uint32_t sides[] = {2, 2};
  const OLMSampledFunctionParams corners = {1, nullptr, nullptr, sides};
  const float units[] = {0, 1, 0, 1, 0, 1, 0, 1};
  ZEVContainer* tint = Keep(OLMNewFunctionInterface.NewSampledFunction(
      2, units, 4, units, &corners,
      Keep(OLMNewDataSourceInterface.NewSampleFunctionDataSource(
          NewBuffer(std::vector<uint8_t>(16)), 8))));
  ZEVContainer* duotone = Keep(OLMNewPaintInterface.NewConstantServer(
      Keep(OLMNewColorSpaceInterface.NewDeviceNColorSpace(names, NewSpace(2), tint, inks, 0)),
      full));
  // The port procedures are handed over as the client's own data, and the callback draws through
  // them. Its alpha of 0.5 is what makes a page with this artwork transparent.
  ZEVContainer* artwork = Keep(OLMNewEPSClientInterface.NewEPSClient(
      const_cast<_t_OLMPortInterface*>(&p), nullptr,
      [](void* draw, ZEVContainer* port) {
        const auto& procs = *static_cast<const _t_OLMPortInterface*>(draw);
        procs.SetAlpha(port, 0.5f, 0);
        EXPECT_FALSE(procs.Fill(port));
        return 1;
      },
      nullptr));
  const OLMIntRect pixels = {0, 0, 9, 9};
  ZEVContainer* mask = NewGrayImage(9, 9);
  ZEVContainer* stencil = Keep(OLMNewImageInterface.NewAlloc(NewSpace(0), &pixels, 1, 0, 0, nullptr,
                                                             nullptr, nullptr, nullptr));

  using Page = std::function<void(ZEVContainer*)>;
  // Each entry sets up a state and lists what the port should have noted after one more Fill,
  // which the loop below adds. The words stand in the order of the note calls, followed by the
  // spot colours.
  const std::pair<Page, const char*> kPages[] = {
      {[&](auto) {}, "process"},
      {[&](auto port) { p.SetAlpha(port, 0, 0); }, "transparency process"},
      {[&](auto port) { p.SetBlendingMode(port, OLMBlendOverprint); }, "process"},
      {[&](auto port) { p.SetBlendingMode(port, OLMBlendHue); },
       "transparency blend open inks process"},
      {[&](auto port) { p.SetOverPrint(port, 1); }, "open overprint process"},
      {[&](auto port) {
         // The same overprint as in the entry before, but inside a group, which keeps "open" off
         // the page.
         p.StartTransparencyGroup(port, &bounds, nullptr, 1, 0), p.SetOverPrint(port, 1);
       },
       "overprint process"},
      {[&](auto port) { p.SetColorServer(port, spot("All"), nullptr, 0); }, ""},
      {[&](auto port) { p.SetColorServer(port, shading, nullptr, 0); }, "gradient process"},
      {[&](auto port) { p.SetColorServer(port, cell(0), nullptr, 0); }, "Gold"},
      {[&](auto port) { p.SetColorServer(port, hatching(), nullptr, 0); }, "transparency Orange"},
      {[&](auto port) { p.SetAlphaServer(port, cell(OLMPatternSoftMask), nullptr, 0); },
       "transparency process"},
      {[&](auto port) { p.SetColorServer(port, duotone, nullptr, 0); }, "process Gold"},
      {[&](auto port) {
         p.SetColorServer(port, OLMNewPaintInterface.NewEPSServer(artwork, &pixels, nullptr),
                          nullptr, 0);
       },
       "transparency process"},
      {[&](auto port) {
         p.SetColorServer(port, spot("Gold"), nullptr, 0);
         p.SetAlphaServer(port, OLMNewPaintInterface.NewImageServer(mask, nullptr, 0), nullptr, 0);
         EXPECT_FALSE(p.Image(port, stencil, nullptr, OLMImageStencil));
         // The last Fill is thereby opaque, so the transparency must have been noted at the
         // stencil image. The gray mask doesn't count as process ink either.
         p.RemoveAlphaServer(port);
       },
       "transparency Gold"},
      {[&](auto port) {
         // Moves the shading far away: it is noted wherever it falls.
         p.Translate(port, 100000, 0);
         EXPECT_FALSE(p.ShadingFill(port, shading));
         // A fill in "All" adds nothing, as its own entry above shows, so the gradient and the
         // process plates come from the shading alone.
         p.SetColorServer(port, spot("All"), nullptr, 0);
       },
       "gradient process"},
  };
  for (const auto& [page, expected] : kPages) {
    ZEVContainer* port = Keep(r.NewPort());
    p.GSave(port);
    page(port);
    // Taken after the page's setup and compared after the Fill, because the cells leave their
    // states unbalanced and playing them must not change the level of the port.
    const int level = OLMRasterPortInterface.CurrentGStateLevel(port);
    EXPECT_FALSE(p.Fill(port));
    EXPECT_EQ(OLMRasterPortInterface.CurrentGStateLevel(port), level);
    std::string used;
    const auto note = [&](bool is, const char* word) {
      if (is) used += (used.empty() ? "" : " ") + std::string(word);
    };
    // The order of these calls fixes the order of the words in kPages. No page expects "text" or
    // "mesh", so these two also check that nothing is noted without cause.
    note(r.HasTransparency(port), "transparency"), note(r.HasNonNormalBlendModes(port), "blend");
    note(r.HasNonIsolatedBlends(port), "open"), note(r.HasNonInkPreservingBlendModes(port), "inks");
    note(r.HasOverPrint(port), "overprint"), note(r.HasText(port), "text");
    note(r.HasGradient(port), "gradient"), note(r.HasGradientMesh(port), "mesh");
    note(r.MarksProcessPlates(port), "process");
    // The spot colours are numbered from 0, and a null pointer ends them.
    for (uint32_t i = 0; ZEVContainer* shown = r.GetNthSpotColor(port, i); ++i)
      note(true, OLMColorSpaceInterface.GetSeparationColorant(shown));
    EXPECT_EQ(used, expected);
  }
}

}  // namespace
