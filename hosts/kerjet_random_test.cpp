// Every export and every operation of the server objects, called at random: with null and senseless
// arguments, with objects whose fonts are gone, while memory is refused, and with the engine down.
// KERJET_SEEDS=FIRST,COUNT tries other sequences; KERJET_TRACE prints the calls.
#include <cstdio>
#include <functional>
#include <string_view>

#include "surfaces.h"
#include "test_font_engine.h"
#include "test_kerjet_calls.h"
#include "test_random_font_host.h"

namespace {

using Words = RandomFontHost::Words;

// The constructor loads these before the texts it appends, so an entry's place here is also its
// number in files_ and in the name FileNumber gives it: "collection.ttc" is entry 8 and is written
// out as "font8".
constexpr const char* kFiles[] = {"truetype.ttf",
                                  "opentype.otf",
                                  "cid.otf",
                                  "bare.cff",
                                  "type1.pfb",
                                  "masters.pfb",
                                  "sans_masters.pfb",
                                  "cid_type1.ps",
                                  "collection.ttc",
                                  "../layout_font/Layout.ttf",
                                  "../coded_fonts/Unicode-JP.ttf"};
constexpr char kCMap[] = R"(%!PS
/CIDInit /ProcSet findresource begin 12 dict begin begincmap
/CIDSystemInfo 3 dict dup begin /Registry (Quennel) def /Ordering (Japan1) def end def
/CMapName /Streamed-H def
1 begincodespacerange <0000> <ffff> endcodespacerange
1 begincidrange <0041> <0056> 34 endcidrange
endcmap)";
constexpr char kRearranged[] = R"(%!PS
/Mixed [/TestCID-83pv-RKSJ-H /TestOpenType] beginrearrangedfont
1 beginusematrix [0.5 0 0.25 0.5 0 0.1] endusematrix
1 usefont 1 beginbfrange <61> <7a> <41> endbfrange endrearrangedfont)";
constexpr char kBitmapFace[] =
    "STARTFONT 2.1\nFONT -x-Dots-Medium-R-Normal--4-80-72-72-C-80-ISO10646-1\nSIZE 4 72 72\n"
    "FONTBOUNDINGBOX 4 4 0 0\nSTARTPROPERTIES 4\nFAMILY_NAME \"Dots\"\nPIXEL_SIZE 4\n"
    "CHARSET_REGISTRY \"ISO10646\"\nCHARSET_ENCODING \"1\"\nENDPROPERTIES\nCHARS 1\nSTARTCHAR A\n"
    "ENCODING 65\nSWIDTH 1000 0\nDWIDTH 4 0\nBBX 2 1 0 0\nBITMAP\nC0\nENDCHAR\nENDFONT\n";

// This list and kCMaps must stay above kVocabularies, which copies them: objects in one file are
// initialized in the order of their definitions.
const Words kKeys = {"fontname",
                     "familyname",
                     "numglyphs",
                     "fontbbox",
                     "italicangle",
                     "embox",
                     "PANOSE",
                     "winlogfont",
                     "charstringnames",
                     "availableCMaps",
                     "fullpath",
                     "designaxeslimits",
                     "defaultdesignvector",
                     "installedmminstances",
                     "defaulttype1encoding",
                     "ordering",
                     "OKZComponentDicts",
                     "own key"};
const Words kCMaps = {"83pv-RKSJ-H", "90ms-RKSJ-V", "Identity-H", "Streamed-H", "None-H"};

// The texts that mean something to a function, by a part of its name.
const std::pair<std::string_view, Words> kVocabularies[] = {
    {"RasterDev", {"gamma", "colorFilter", "none"}},
    {"Val", kKeys},
    {"Key", kKeys},
    {"CMap", kCMaps},
    {"CID", kCMaps},
    {"Group", {"familyname", "familynameNative", "Test CID"}},
    {"OT", {"liga", "kern", "aalt", "none"}},
    {"ProcSet", {"makecomposite", "t42Header", "none"}},
    {"Type1Encoding", {"A", "V", "space", ".notdef"}},
    {"AndConfig", {".", "none"}},
};

// Calls that can't be repeated to the same effect, and the search, whose steps may fail singly.
constexpr std::string_view kUnrepeatable[] = {"Delete", "Release",  "Purge",      "NextOutline",
                                              "Incr",   "Seed",     "SetPanose",  "file",
                                              "run",    "AddFonts", "FindOrFaux", "DevSet"};

// Deduces the parameter types from the function itself, so the host can make up a fitting argument
// for each and a new export needs no code here.
template <typename Result, typename... Parameters>
std::string Call(RandomFontHost& host, Result (*function)(Parameters...)) {
  return host.Call<Parameters...>(function);
}

// The same for an operation of a server object. Binding a picked object first leaves the
// parameters that the host has to fill; without an object nothing is called and the answer is
// empty.
template <typename Object, typename Result, typename... Parameters>
std::string Call(RandomFontHost& host, Result (Object::*operation)(Parameters...)) {
  Object* object = host.OneOf(host.Pool<Object>());
  return object ? host.Call<Parameters...>(std::bind_front(operation, object)) : "";
}

// A sequence is Begin, Run and End. Begin rebuilds the font folders and starts the engine, Run
// picks steps and records their answers, and End deletes what the host owns and stops the engine.
// Arguments and picks are drawn from the generator in `host`, and objects wait in its pools for
// later calls, so a seed repeats a sequence only while the steps, their order and the draws they
// make stay the same.
class RandomCalls : public FontEngine {
 protected:
  struct Step {
    // Must view a string literal, because the trace prints data() as a C string.
    std::string_view name;
    std::function<std::string()> run;

    bool Is(std::string_view part) const { return name.find(part) != name.npos; }
  };

  // The steps can be made before there is a host: they capture `this` and look up `host` when they
  // run, so they stay valid each time Begin replaces it.
  RandomCalls() {
    UseOwnInstalledFonts();
    create_directories(Added());
    current_path(Added());  // for the temporary fonts, and for "."
    for (const char* file : kFiles) files_.push_back(MemoryStream::OfTestFont(file).bytes);
    files_.insert(files_.end(), {kCMap, kRearranged, kRearranged, "no font"});

// The spelled name is more than a label. Run looks in it for parts that choose the vocabulary, and
// RunWithRefusals for parts that forbid a second try.
#define EXPORT(name) steps_.push_back({#name, [this] { return Call(*host, name); }});
#define OPERATION(name) steps_.push_back({#name, [this] { return Call(*host, &KJServer::name); }});
#define UI_OPERATION(name) \
  steps_.push_back({#name, [this] { return Call(*host, &KJUIServer::name); }});
    KERJET_PLAIN_EXPORTS(EXPORT)
    KERJET_SERVER_OPERATIONS(OPERATION)
    KERJET_UI_SERVER_OPERATIONS(UI_OPERATION)
    AddOwnSteps();
  }
  ~RandomCalls() override {
    Stop();
    current_path(firstFolder_);
  }

  Path Added() const { return machine.Folder() / "added"; }

  void Begin(uint32_t seed) {
    // A sequence removes and rewrites files, so both folders are emptied first; otherwise the
    // answers for a seed would depend on the sequence before it.
    for (const Path& folder : {Fonts(), Added()}) {
      create_directories(folder);
      for (const auto& file : std::filesystem::directory_iterator(folder)) remove(file);
    }
    machine.Write(Fonts() / "dots.bdf", kBitmapFace);
    for (const char* file : {"truetype.ttf", "type1.pfb"}) Install(file);
    for (size_t i = 0; i < files_.size(); ++i) machine.Write(FileNumber(i), files_[i]);
    host.emplace(seed, files_);
    ASSERT_TRUE(Start(KJFlagSharedFolder));
    // Random calls may have changed these two settings, so each sequence sets them back to the
    // same value.
    for (const char* name : {"gamma", "colorFilter"}) KJRasterDevSetVal(name, &kZero);
    ASSERT_TRUE(AddFolder(Added()));
    // The one context is entered three times, so three separate takes can each still find an entry
    // for it.
    host->Pool<KJFontContext>() = {context, context, context};
    FindFonts();
  }

  // The objects that are the host's to delete.
  void End() {
    // Servers have to go first, while the contexts and handles they may refer to still exist, and
    // all of it has to happen before the engine stops.
    ForgetOwnedObjects();
    DeleteAll(KJDeleteTempFontsHandle, KJDeleteEncoding, KJDeleteTranslator, KJDeleteUniTranslator,
              KJDeleteFontInstance, KJDeleteOutlineIter, KJDeletePSFontStream,
              KJReleaseGlyphMapLocks);
    Stop();
  }

  // With `refuse`, a call is first tried with no memory, then with more and more.
  std::vector<std::string> Run(int count, bool refuse) {
    std::vector<std::string> answers;
    while (count--) {
      const Step& step = steps_[host->Below(steps_.size())];
      const auto known =
          std::ranges::find_if(kVocabularies, [&](auto& v) { return step.Is(v.first); });
      // The first entry whose part occurs in the name wins, so the order of kVocabularies matters:
      // KJRasterDevSetVal contains both "RasterDev" and "Val" and gets the raster settings, not
      // the keys. Names that match nothing get font names.
      host->words = known == std::end(kVocabularies) ? &RandomFontHost::kFontNames : &known->second;
      // Flushed before the call, so that if the call crashes the trace already ends with its name.
      if (trace_) std::printf("%s: ", step.name.data()), std::fflush(stdout);
      const std::vector<KJFontDict*>& fonts = host->Pool<KJFontDict>();
      const size_t fontsBefore = fonts.size();
      std::string answer = refuse ? RunWithRefusals(step) : step.run();
      // A call that adds a font to the pool also answers with that font's name, which makes
      // finding a different font show up as a difference between runs.
      if (fonts.size() > fontsBefore) answer += ' ' + NameOf(fonts.back(), "fullname");
      if (trace_) std::puts(answer.c_str());
      if (step.Is("FontSetSeed")) answer.clear();  // depends on how much time there was
      answers.push_back(std::string(step.name) + ": " + answer);
      // Groups are kept just for group calls that follow each other directly; after any other call
      // the pool is emptied, so no later call is handed a group from before it.
      if (!step.Is("Group")) host->Pool<KJFontGroup>().clear();
    }
    return answers;
  }

  // Retries a step until it ends with grants to spare or has changed the pools. A change means
  // that an object was made or used up, and another try would do that twice.
  std::string RunWithRefusals(const Step& step) {
    const bool once = std::ranges::any_of(kUnrepeatable, [&](auto part) { return step.Is(part); });
    // Such a step gets its full memory here, because a refusal could leave a different state
    // behind and spoil the comparison of later answers.
    if (once && !refusesAll) return step.run();
    const RandomFontHost::Pools known = host->pools;
    const std::mt19937 before = host->random;
    // The limit goes 0, 1, 2 and so on to 8, then 10, 12, 14, 16, 19, 22, 25, growing by about an
    // eighth so that calls with many requests don't take too many tries. A step that can't be
    // repeated gets a single limit from 0 to 39.
    for (long grants = once ? host->Below(40) : 0;; grants += 1 + grants / 8) {
      memory.grantsLeft = grants;
      const std::string answer = step.run();
      // Having none left doesn't count as enough, since it looks the same whether the last grant
      // just sufficed or another request was refused. A step that uses nine grants therefore ends
      // at the limit of 10, with one left. The -1 is put back at once, so nothing outside the step
      // is refused.
      const bool hadEnough = std::exchange(memory.grantsLeft, -1) > 0;
      if (hadEnough || once || host->pools != known) return answer;
      // The next try must draw the same arguments. It also leaves the generator where one plain
      // call would have left it, so the rest of the sequence matches a run without refusals.
      host->random = before;
    }
  }

  // Returns the first seed and the one past the last: "5,10" gives 5 to 14, and without the
  // variable it is 1 and 2. If just the first number can be read, the count stays 2.
  static std::pair<uint32_t, uint32_t> Seeds() {
    uint32_t first = 1, count = 2;
    if (const char* given = std::getenv("KERJET_SEEDS"))
      std::sscanf(given, "%u,%u", &first, &count);
    return {first, first + count};
  }

  std::optional<RandomFontHost> host;
  bool refusesAll = false;  // also to the calls that are made only once

 private:
  static constexpr int32_t kZero = 0;

  Path FileNumber(size_t number) const { return Added() / ("font" + std::to_string(number)); }

  void FindFonts() {
    for (const char* name : RandomFontHost::kFontNames) {
      // Picked anew for each name, so the fonts in the pool may come from different contexts.
      KJFontContext* where = host->OneOf(host->Pool<KJFontContext>());
      if (KJFontDict* font = KJFindFont(where, name, KJTechnologyAny))
        host->Pool<KJFontDict>().push_back(font);
    }
  }

  // For steps with nothing to compare: the answer is empty, whatever the action does.
  template <typename Action>
  void Add(std::string_view name, Action action) {
    steps_.push_back({name, [action] { return action(), std::string(); }});
  }

  template <typename... Objects>
  void DeleteAll(void (*... functions)(Objects*)) {
    (std::ranges::for_each(host->Pool<Objects>(), functions), ...);
  }

  // Through the export, or through a server.
  template <typename T>
  void AddDeletion(void (*function)(T*), void (KJServer::*operation)(T*) = nullptr) {
    // All these steps are named "Delete", which marks them as unrepeatable: Take removes the
    // object from its pool, so a second try would delete another one. With an empty pool the
    // deletion gets null.
    Add("Delete", [=, this] {
      // Drawn even when there is no operation to call through it, and before the object, so the
      // draws come in a fixed order.
      KJServer* server = host->OneOf(host->Pool<KJServer>());
      T* object = host->Take<T>();
      operation&& server ? (server->*operation)(object) : function(object);
    });
  }

  void AddOwnSteps() {
    AddDeletion(KJDeleteEncoding, &KJServer::DeleteEncoding);
    // The type of the export's parameter settles which DeleteObject is meant.
    AddDeletion(KJDeleteTranslator, &KJServer::DeleteObject);
    AddDeletion(KJDeleteUniTranslator);
    AddDeletion(KJDeleteFontInstance, &KJServer::DeleteObject);
    AddDeletion(KJDeleteOutlineIter, &KJServer::DeleteOutlineIter);
    AddDeletion(KJDeletePSFontStream, &KJServer::DeleteObject);
    AddDeletion(KJReleaseGlyphMapLocks, &KJServer::ReleaseGlyphMapLocks);
    // Adding these three steps four times makes each four times as likely as a step that is in the
    // list once.
    for (int weight = 0; weight < 4; ++weight) {
      Add("DeleteFont", [this] {
        // Drawn in a statement of its own because C++ leaves the order of evaluating arguments
        // open; with both draws inside the call, a seed could give different sequences under
        // different compilers. The owner need not be the font's own context.
        KJFontContext* owner = host->Any<KJFontContext*>();
        KJDeleteFont(owner, host->Take<KJFontDict>());
      });
      Add("run", [this] { ServeRun(); });
      steps_.push_back({"KJFindOrFauxFont", [this] { return Call(*host, KJFindOrFauxFont); }});
    }
    Add("DeleteTempFontsHandle", [this] {
      KJDeleteTempFontsHandle(host->Take<KJTempFontsHandle>());
      ForgetOwnedObjects();
    });
    Add("DeleteFontContext", [this] {
      if (!host->OneIn(3)) return;
      KJDeleteFontContext(host->Take<KJFontContext>());
      ForgetOwnedObjects();
    });
    Add("PurgeAll", PurgeAll);
    Add("file", [this] {
      const size_t number = host->Below(files_.size());
      // Switches the file between present and absent: remove() answers false if there was none,
      // and then it is written back.
      if (!remove(FileNumber(number))) machine.Write(FileNumber(number), files_[number]);
      // Changes can follow each other faster than file times can tell apart. Moving the folder's
      // time on by one more second at each change, 1, then 2, then 3, keeps it distinct.
      last_write_time(Added(), last_write_time(Added()) + std::chrono::seconds(++changes_));
      // Until the change is noticed, answers depend on which files happen to be open.
      if (refusesAll && host->OneIn(4)) return;
      for (KJFontContext* each : host->Pool<KJFontContext>()) NoticeChanges(each, 1);
    });
    Add("DefKeyVal", [this] {
      const char* key = host->OneOf<const char*>({"fontname", "familyname", "ordering", "own key"});
      KJFontDict* font = host->Any<KJFontDict*>();
      KJDefKeyVal(font, key, host->OneOf(RandomFontHost::kFontNames));
    });
  }

  // After a context or a handle went: any font may have gone with it, and a server may refer to it.
  void ForgetOwnedObjects() {
    while (KJServer* server = host->Take<KJServer>()) server->Release();
    while (KJUIServer* server = host->Take<KJUIServer>()) server->Release();
    // Pointers into a deleted context or handle must not be picked again, and which fonts those
    // were isn't known here. So all are dropped, and the ones that can still be found are looked
    // up anew.
    host->Pool<KJFontDict>().clear();
    FindFonts();
  }

  // Calls the font server as the graphics manager would for a run.
  void ServeRun() {
    const OLMFontServer& server = *KJGetOLMFontServer();
    // The members of a braced list are evaluated from left to right, so these draws keep their
    // order.
    OLMTextRun run = {nullptr,
                      host->Any<KJFontDict*>(),
                      host->Any<KJEncoding*>(),
                      &server,
                      host->Any<const uint8_t*>(),
                      host->Any<int32_t>(),
                      host->Any<KJMatrix2x3>(),
                      nullptr,
                      0,
                      uint32_t(host->Below(16)),
                      0,
                      0};
    const OLMMatrix device = {1, 0, 0, 1, 0, 0};
    const OLMDeviceRect clip = {0, 0, 50, 50};
    OLMFixedPoint origin = host->Any<KJFixedPoint>();
    OLMPlacedGlyphMap maps[32];
    int32_t count = std::size(maps);
    OLMMatrix remainder;
    // Null from the start, so that when a call fails and sets nothing, the matching release gets
    // null instead of a stray value.
    void *lock = nullptr, *iterator = nullptr, *list = nullptr;
    server.GetGlyphMaps(&lock, &run, &device, &clip, &count, maps, &origin, host->Below(256), 1, 0,
                        0, &remainder);
    server.ReleaseGlyphMaps(lock, &run);
    OLMDeviceRect bounds;
    server.GetTextBounds(&run, &device, &bounds);
    server.NewOutlineIterEx(&run, &origin, &device, host->Below(256), &iterator);
    server.DeleteOutlineIter(&run, iterator);
    server.SplitTextRun(&run, &origin, &list);
    server.FreeSplitRuns(list);

    SurfaceBitmap* bitmap = SurfaceNewBitmap(50, 50, 24, nullptr);
    SurfaceContext* page = SurfaceNewBitmapContext(bitmap, nullptr);
    server.DrawWithGDI(&run, &device, &origin, nullptr, host->OneIn(8) ? nullptr : page, 0);
    SurfaceDeleteContext(page);
    SurfaceDeleteBitmap(bitmap);
    if (host->OneIn(4)) server.FlushGDIFonts();
  }

  const Path firstFolder_ = std::filesystem::current_path();
  const bool trace_ = std::getenv("KERJET_TRACE");
  std::vector<std::string> files_;
  std::vector<Step> steps_;
  int changes_ = 0;
};

// Both runs in the comparison use this length, so their lists of answers end together.
constexpr int kCallsInASequence = 1000;

TEST_F(RandomCalls, NoSequenceDoesHarm) {
  refusesAll = true;
  for (auto [seed, end] = Seeds(); seed < end; ++seed) {
    Begin(seed);
    // Odd seeds run with refusals and even ones without, so at least two seeds in a row are needed
    // to cover both.
    Run(kCallsInASequence, /*refuse=*/seed % 2);
    End();
  }
}

TEST_F(RandomCalls, RefusedMemoryChangesNoLaterAnswer) {
  for (auto [seed, end] = Seeds(); seed < end; ++seed) {
    std::vector<std::string> answers[2];
    for (bool refuse : {false, true}) {
      Begin(seed);
      answers[refuse] = Run(kCallsInASequence, refuse);
      End();
    }
    // Just the first difference is reported, because the ones after it may merely follow from it.
    // Here refusesAll stays false, which keeps both runs drawing the same numbers.
    const auto [plain, refused] = std::ranges::mismatch(answers[false], answers[true]);
    if (plain == answers[false].end()) continue;
    EXPECT_EQ(*refused, *plain) << "seed " << seed << ", call " << plain - answers[false].begin();
  }
}

// The host frees what it can whenever the engine asks for memory, in the middle of its work.
TEST_F(RandomCalls, APurgeOnDemandDoesNoHarm) {
  for (auto [seed, end] = Seeds(); seed < end; ++seed) {
    Begin(seed);
    // Set after Begin and taken away before End, so starting and stopping run without purges.
    memory.beforeGrant = PurgeAll;
    Run(kCallsInASequence, /*refuse=*/false);
    memory.beforeGrant = nullptr;
    End();
  }
}

TEST_F(RandomCalls, StaleHandlesAreNotTouchedWhileTheEngineIsDown) {
  Begin(1);
  Run(kCallsInASequence, /*refuse=*/false);
  // Copied before End, which empties the pools of servers and fonts. Put back afterwards, the
  // pointers refer to objects that are gone, and the calls below must turn them down without
  // reading them.
  const RandomFontHost::Pools stale = host->pools;
  End();
  host->pools = stale;
#define CALL(name) Call(*host, name);
  for (int round = 0; round < 5; ++round) {
    KERJET_PLAIN_EXPORTS(CALL)
    KERJET_DELETING_EXPORTS(CALL)
    KJDefKeyVal(host->Any<KJFontDict*>(), "fontname", "Stale");
  }
  // The host adds objects that calls return to its pools, so unchanged pools mean that no call
  // made one.
  EXPECT_EQ(host->pools, stale) << "an object was made";
}

}  // namespace
