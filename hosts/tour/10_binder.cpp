// A host starts the binder with its own memory and publishes an object, a counter of words. Another
// component, which knows the object only by its handle, finds the method by name and has it read a
// file through the binder's streams.

#include <malloc.h>

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "counting_memory.h"
#include "zev.h"

// The interface that the two components share.
typedef int32_t WordCounterCountProc(ZEVContainer* counter, ZEVContainer* stream);
// The names "Count" and "WordCounterCountProc" are spelled out again as text in PublishCounter and
// CountThrough, so a change of name has to be made in all three places.
#define WordCounterInterface_PROCS(PROC) PROC(Count, WordCounterCountProc)
ZEV_INTERFACE(WordCounterInterface)

namespace {

struct Binder {
  _t_ZEV base;
  _t_ZEVStringInterface strings;
  _t_ZEVErrorInterface errors;
  _t_ZEVContainerInterface containers;
  _t_ZEVStreamFactoryInterface streams;
  _t_ZEVSimpleStreamInterface stream;
  _t_ZEVRewindableStreamInterface rewindable;

  // Stops at the first interface that is not found. The tables may then be partly filled, and main
  // ends without using them.
  bool Find(ZEVGetProcAddress* find) {
    return FetchZEV(find, &base) && FetchZEVStringInterface(find, &strings) &&
           FetchZEVErrorInterface(find, &errors) && FetchZEVContainerInterface(find, &containers) &&
           FetchZEVStreamFactoryInterface(find, &streams) &&
           FetchZEVSimpleStreamInterface(find, &stream) &&
           FetchZEVRewindableStreamInterface(find, &rewindable);
  }
};
Binder binder;

// Ends the program after an error. The binder has already reported it to ReportError.
void Check(ZEVError* error) {
  if (error) std::exit(1);
}
void ReportError(const char* text) { std::fprintf(stderr, "The binder reports: %s\n", text); }

// ---- The first component: its object and how it counts ----

struct WordCounter {
  int32_t words = 0;
  std::string longest;
};

int32_t Count(ZEVContainer* container, ZEVContainer* stream) {
  // The instance is the pointer that PublishCounter gave to NewFullContainer, so this method must
  // only be called with a container made there.
  auto* counter =
      static_cast<WordCounter*>(reinterpret_cast<const ZEVPrimaryInstance*>(container)->instance);
  std::string word;
  char text[64];
  // The 1 only lets the loop start; a read of no bytes ends it.
  for (uint32_t length = 1; length;) {
    Check(binder.stream.Read(stream, &length, text, sizeof text));
    // The space added at the end of the file closes a word that no other character follows. The
    // word itself lives outside the loop, so one that is split between two blocks stays whole:
    // here 64 bytes end after the "a" of "ask".
    for (char c : std::string(text, length) + (length ? "" : " ")) {
      if (std::isalpha(static_cast<unsigned char>(c))) {
        word += c;
      } else if (!word.empty()) {
        ++counter->words;
        // Among words of equal length the first one stays, so "Libraries" is not replaced by
        // "interface".
        if (word.size() > counter->longest.size()) counter->longest = word;
        word.clear();
      }
    }
  }
  return counter->words;
}

// Hands the counter over to the container, whose last release deletes it. The procedure has to be
// registered before CountThrough looks it up.
ZEVContainer* PublishCounter(WordCounter* counter) {
  binder.base.ZEVRegisterProcAddress(_t_WordCounterInterface::kInterface, "Count",
                                     "WordCounterCountProc", reinterpret_cast<ZEVProc>(Count));
  ZEVStringAtom* implementation = binder.strings.NewStringAtom("WordCounterImpl");
  ZEVStringAtom* interfaceName = binder.strings.NewStringAtom(_t_WordCounterInterface::kInterface);
  ZEVContainer* container = nullptr;
  Check(binder.containers.NewFullContainer(
      &container, counter, implementation,
      [](void* object) { delete static_cast<WordCounter*>(object); }, interfaceName));
  // This is the reference that main gives back with Release.
  binder.containers.AddRef(container);
  binder.strings.DeleteStringAtom(implementation);
  binder.strings.DeleteStringAtom(interfaceName);
  return container;
}

// ---- The second: a handle and a name are all it has ----

int32_t CountThrough(ZEVContainer* counter, ZEVContainer* stream) {
  ZEVStringAtom* method = binder.strings.NewStringAtom("Count");
  ZEVStringAtom* proc = binder.strings.NewStringAtom("WordCounterCountProc");
  ZEVProc found = nullptr;
  Check(binder.containers.GetMethod(&found, counter, method, proc, 1));
  binder.strings.DeleteStringAtom(method);
  binder.strings.DeleteStringAtom(proc);
  // The cast has to match the type name given in the lookup, since the compiler can't check the
  // call against the procedure found.
  return reinterpret_cast<WordCounterCountProc*>(found)(counter, stream);
}

}  // namespace

int main(int, char** words) {
  ZEVGetProcAddress* find =
      ZEVInitialize2(nullptr, nullptr, Allocate, Reallocate, Free, malloc_usable_size, ReportError);
  if (!find || !binder.Find(find)) return 1;

  const std::string name = std::string(words[1]) + "/binder.txt";
  ZEVContainer* file = nullptr;
  // Opened for both writing and reading, because the same stream is filled here and counted later.
  Check(binder.streams.NewPositionableFileStream(&file, name.c_str(), "w+"));
  binder.containers.AddRef(file);
  const std::string text =
      "Libraries that share a process need not know one another.\n"
      "They ask the binder for an interface by name, and call what they find.\n";
  Check(binder.stream.Write(file, text.data(), text.size()));
  // Without this the count would start behind the text just written and find no words.
  Check(binder.rewindable.Rewind(file));

  auto* counter = new WordCounter;
  ZEVContainer* handle = PublishCounter(counter);
  const int32_t count = CountThrough(handle, file);
  // The container owns the counter, so the longest word must be read before the release below.
  std::printf("%s has %d words, \"%s\" is the longest: counted through %s.\n", name.c_str(), count,
              counter->longest.c_str(), binder.containers.GetSignature(handle));

  binder.containers.Release(handle);
  binder.containers.Release(file);
  // The binder has to shut down before its blocks are looked at. Any that are still in use make
  // the program's exit status 1.
  ZEVTerminate();
  std::printf("The host gave the binder %ld blocks of memory and has %s back.\n", blocksTaken,
              blocksInUse ? "not all" : "all");
  return blocksInUse != 0;
}
