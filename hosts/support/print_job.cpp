/*
 * Builds a PostScript document in `output`, with the font engine writing the procedure sets,
 * setups and fonts between structure comments that the job writes itself. The engine calls back
 * through a table of procedures registered with the binder. These reach the job through one
 * pointer shared by the whole file, so one job can live at a time. Text runs are first prepared
 * and collected as blocks, then downloaded and shown together, at the latest when their page ends.
 * The constructor opens the first page and Finish closes the last, so Finish is called once, after
 * all drawing.
 */
#include "print_job.h"

#include <stdexcept>
#include <utility>

namespace {

constexpr char kInterfaceName[] = "PrintJobControllerInterface";

PrintJob* job = nullptr;  // the one that the controller's methods serve

}  // namespace

StringStream::StringStream() {
  proc = [](KJStream* stream, int32_t operation, void* buffer, size_t* count) {
    auto& self = *static_cast<StringStream*>(stream);
    // A write is taken whole or not at all. With a room of 100 and 90 bytes held, 10 more are
    // appended, while 11 set the count to 0, which tells the engine so and makes the append add
    // nothing.
    if (operation != KJStreamWrite || self.bytes.size() + *count > self.room) *count = 0;
    self.bytes.append(static_cast<const char*>(buffer), *count);
  };
}

const _t_OLMPrintDeviceControllerInterface PrintJob::kMethods = {
    .MakePSVMAvail =
        [](ZEVContainer* controller, int32_t bytes) {
          // The request is counted even if the job isn't short of memory and nothing is purged.
          job->memoryAskedFor += bytes;
          if (!job->isShortOfMemory) return;
          for (const auto& [key, record] : job->resources_) {
            // Records in use are left alone. Purged ones stay in the map, so they can still be
            // found and the destructor still frees them.
            if (record->useCount == 0) record->Purge(record, controller, KJPurgeUndefine);
          }
        },
    .FindPSResource = [](ZEVContainer*, const void* key) -> KJPSResource* {
      const auto found = job->resources_.find(key);
      return found == job->resources_.end() ? nullptr : found->second;
    },
    .RegisterPSResource = [](ZEVContainer*, KJPSResource* record) -> KJBool {
      // A second record with the same key doesn't replace the first: the result is then false, and
      // the job won't free the refused record.
      return job->resources_.emplace(record->key, record).second;
    },
    .GetASCIIStream = [](ZEVContainer*) -> KJStream* { return &job->output; },
    .GetBinaryStream = [](ZEVContainer*) -> KJStream* { return &job->output; },
    .GetCanDoBinary = [](ZEVContainer*) { return job->settings_.canDoBinary; },
    .SetCanDoBinary = [](ZEVContainer*, KJBool can) { job->settings_.canDoBinary = can; },
    .GetTTFontDownload = [](ZEVContainer*) { return job->settings_.ttFontDownload; },
    .GetPSFontDownload = [](ZEVContainer*) { return job->settings_.psFontDownload; },
    .GetPSSupportLevel = [](ZEVContainer*) { return job->settings_.languageLevel; },
    .SetPSSupportLevel = [](ZEVContainer*, int32_t level) { job->settings_.languageLevel = level; },
    .GetPSVersion = [](ZEVContainer*) { return -1; },
    .QueryPrinterRes = [](ZEVContainer*, const char*, const char* name, uint8_t* mustDownload,
                          uint8_t* keep) -> KJBool {
      // Each question is logged, repeated ones too. A font listed in residentFonts needn't be
      // downloaded; any other must be.
      job->fontQueries.emplace_back(name);
      *mustDownload = !job->residentFonts.contains(name);
      *keep = false;
      return true;
    },
    .FontResStatusChng = [](ZEVContainer*, const char*, int32_t, int32_t, const char*, const char*,
                            const char*, int32_t status) -> KJBool {
      job->fontStatuses.push_back(status);
      return true;
    },
    .GetProgress = [](ZEVContainer*) -> ZEVProgress* { return nullptr; },
    .AbortJob = [](ZEVContainer*) -> int32_t { return job->aborted = true; },
    .GetFontSubstitutionPolicy = [](ZEVContainer*) -> int32_t { return KJSubstituteOblique; },
};

// The default constructor has finished when this body starts, so a throw below still runs the
// destructor, which cleans up whatever was made by then.
PrintJob::PrintJob(ZEVGetProcAddress* binder, const KJPSDeviceSettings& settings) : PrintJob() {
  // Comes before any call to the engine, because the callbacks dereference this pointer.
  job = this;
  server_ = KJGetOLMFontServer();
  settings_ = settings;
  MakeController(binder);

  // The number of pages isn't known yet, so it is put off to the trailer, where Finish writes it.
  output.bytes = "%!PS\r\n%%BoundingBox: 0 0 612 792\r\n%%Pages: (atend)\r\n%%EndComments\r\n";
  output.bytes += "%%BeginProlog\r\n";
  KJProcSetList sets{};
  server_->DownloadProcSets(server_, controller_, &sets);
  if (sets.count == 0) throw std::runtime_error("the font engine sent no procedure sets");
  output.bytes += "%%EndProlog\r\n%%BeginSetup\r\n";
  server_->DocSetup(server_, controller_);
  output.bytes += "%%EndSetup\r\n";
  BeginPage();
}

void PrintJob::BeginPage() {
  // Label and ordinal are the same number, counted from 1, so the first page gets "%%Page: 1 1".
  const std::string number = std::to_string(++pageCount_);
  output.bytes += "%%Page: " + number + ' ' + number + "\r\n";
  server_->PageSetup(server_, controller_);
  // Turns the page upside down, so that y runs downwards from the upper edge: y = 72 lands at 792
  // - 72 = 720 in PostScript's own coordinates.
  output.bytes += "[1 0 0 -1 0 792] concat\r\n";
}

void PrintJob::EndPage() {
  // Collected text must be written before showpage, or it would land on the next page.
  ShowAdded();
  server_->PageTrailer(server_, controller_);
  output.bytes += "showpage\r\n";
}

void PrintJob::NextPage() {
  EndPage();
  BeginPage();
}

void PrintJob::MakeController(ZEVGetProcAddress* binder) {
  _t_ZEVStringInterface strings;
  if (!FetchZEV(binder, &binder_) || !FetchZEVContainerInterface(binder, &containers_) ||
      !FetchZEVStringInterface(binder, &strings)) {
    throw std::runtime_error("the binder lacks an interface");
  }
// Registers each entry of kMethods under its own name, together with the text of its type. The
// cast only stores it as a general procedure pointer.
#define REGISTER(method, proc)                                   \
  binder_.ZEVRegisterProcAddress(kInterfaceName, #method, #proc, \
                                 reinterpret_cast<ZEVProc>(kMethods.method));
  OLMPrintDeviceControllerInterface_PROCS(REGISTER);
#undef REGISTER
  ZEVStringAtom* name = strings.NewStringAtom(kInterfaceName);
  const bool made = !containers_.NewFullContainer(
      &controller_, this, name, [](void*) {}, name);
  // The atom is deleted before the result is looked at, so that a failure doesn't leak it.
  strings.DeleteStringAtom(name);
  if (!made) throw std::runtime_error("can't make a print-device controller");
  // This is the reference that the destructor releases.
  containers_.AddRef(controller_);
}

PrintJob::~PrintJob() {
  // The engine frees the blocks also when it can't show them.
  if (!added_.empty()) download_(added_.data(), static_cast<int32_t>(added_.size()), nullptr);
  // The records are freed while the controller still exists. The tests below cover a constructor
  // that threw before it had a controller or a binder.
  for (const auto& [key, record] : resources_) record->Free(record);
  if (controller_) containers_.Release(controller_);
  if (binder_.ZEVUnregisterInterface) binder_.ZEVUnregisterInterface(kInterfaceName);
  job = nullptr;
}

void PrintJob::Show(const OLMTextRun& run) {
  Add(run);
  ShowAdded();
}

void PrintJob::Add(const OLMTextRun& run) {
  constexpr OLMMatrix kIdentity = {1, 0, 0, 1, 0, 0};
  OLMFixedPoint origin = {run.originX, run.originY};
  OLMDownloadRunsProc* download = nullptr;
  OLMTextRun* block = nullptr;
  server_->PrepareDownload(server_, &run, &kIdentity, &origin, &download, &block);
  if (!block) throw std::runtime_error("the text can't be prepared for the printer");
  // Set before the block is added, so whenever added_ isn't empty there is a procedure to call.
  // The latest one serves the whole batch.
  download_ = download;
  added_.push_back(block);
}

void PrintJob::ShowAdded() {
  if (added_.empty()) return;
  // Empties added_ before the call. If the download fails and this throws, the destructor then
  // doesn't pass on blocks that the engine has already freed.
  std::vector<OLMTextRun*> blocks = std::exchange(added_, {});
  if (!download_(blocks.data(), static_cast<int32_t>(blocks.size()), controller_))
    throw std::runtime_error("a font can't be downloaded with these settings");
}

void PrintJob::PurgeResources(int32_t kind) {
  // Unlike MakePSVMAvail, this also purges records that are in use.
  for (const auto& [key, record] : resources_) record->Purge(record, controller_, kind);
}

std::string PrintJob::Finish() {
  EndPage();
  output.bytes += "%%Trailer\r\n%%Pages: " + std::to_string(pageCount_) + "\r\n";
  server_->DocTrailer(server_, controller_);
  // The end mark goes only into the returned copy; `output` stays without it.
  return output.bytes + "%%EOF\r\n";
}
