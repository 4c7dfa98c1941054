#include "slider_banks.h"

namespace kvx {
namespace {

// The script's names of the banks, in the order of Bank.
constexpr const char* kBankNames[kBanks] = {"shad", "mmc", "pmc",  "zc",  "rc",  "mono", "fc",
                                            "cc",   "cu",  "romo", "cmc", "ccu", "cfc"};

// Spill and clean-up of grey backings have the sliders of the others.
constexpr struct {
  Bank main, classic, mono;
} kCounterparts[] = {{kMatteBank, kClassicMatteBank, kMonoMatteBank},
                     {kScreenBank, kScreenBank, kMonoScreenBank},
                     {kSpillBank, kClassicSpillBank, kBanks},
                     {kCleanupBank, kClassicCleanupBank, kBanks}};

}  // namespace

Bank CounterpartOf(int bank, const ControlTable& controls) {
  if (bank < 0 || bank >= kBanks) bank = kMatteBank;
  for (const auto& [main, classic, mono] : kCounterparts) {
    if (bank != main && bank != classic && bank != mono) continue;
    if (controls.GetMono() && mono != kBanks) return mono;
    return controls.IsClassic() ? classic : main;
  }
  return static_cast<Bank>(bank);
}

void ShowBank(int bank, const ControlTable& controls, const kvxMessenger& window) {
  window.Send("flip_down_%s", kBankNames[CounterpartOf(bank, controls)]);
}

}  // namespace kvx
