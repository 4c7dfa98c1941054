// A PostScript job in memory, and the print-device controller through which the font engine writes
// it. Pages measure 612 by 792 points, and y grows downward.
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "kerjet_print.h"

// A stream that gathers what is written to it.
struct StringStream : KJStream {
  StringStream();

  std::string bytes;
  size_t room = SIZE_MAX;  // writes that would pass it are refused
};

// One at a time, and it must end before the engine does. Failures are std::runtime_error.
class PrintJob {
 public:
  static constexpr int kPageWidth = 612, kPageHeight = 792;

  // Begins the job and its first page.
  PrintJob(ZEVGetProcAddress* binder, const KJPSDeviceSettings& settings);
  PrintJob(const PrintJob&) = delete;
  ~PrintJob();

  // Takes a text, from the run's origin, for the next ShowAdded or Finish. What one of these shows
  // gets its glyphs and encodings together, so jobs are smallest with one call a page.
  void Add(const OLMTextRun& run);
  void ShowAdded();
  void Show(const OLMTextRun& run);  // at once
  void NextPage();
  std::string Finish();  // the whole job

  ZEVContainer* Controller() const { return controller_; }
  void PurgeResources(int32_t kind);

  StringStream output;
  std::set<std::string> residentFonts;   // those that the printer is said to have
  std::vector<std::string> fontQueries;  // the names that QueryPrinterRes was asked for
  std::vector<int32_t> fontStatuses;     // as FontResStatusChng was told them
  bool aborted = false;
  bool isShortOfMemory = false;  // whoever asks for room gets that of all records not in use
  size_t memoryAskedFor = 0;     // in bytes

 private:
  PrintJob() = default;
  void MakeController(ZEVGetProcAddress* binder);
  void BeginPage();
  void EndPage();

  static const _t_OLMPrintDeviceControllerInterface kMethods;

  _t_ZEV binder_{};
  _t_ZEVContainerInterface containers_{};
  ZEVContainer* controller_ = nullptr;
  const OLMFontServer* server_ = nullptr;
  KJPSDeviceSettings settings_{};
  std::map<const void*, KJPSResource*> resources_;
  OLMDownloadRunsProc* download_ = nullptr;
  std::vector<OLMTextRun*> added_;
  int pageCount_ = 0;
};
