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

// Only one job may exist at a time, and it must be destroyed before the engine ends. Failures are
// std::runtime_error.
class PrintJob {
 public:
  static constexpr int kPageWidth = 612, kPageHeight = 792;

  // Begins the job and its first page.
  PrintJob(ZEVGetProcAddress* binder, const KJPSDeviceSettings& settings);
  PrintJob(const PrintJob&) = delete;
  ~PrintJob();

  // Adds a text at the run's origin, for the next ShowAdded or Finish to show. All texts that are
  // shown together share their downloaded glyphs and encodings, so jobs are smallest with one call
  // for each page.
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
  bool isShortOfMemory = false;  // MakePSVMAvail purges all records not in use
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
