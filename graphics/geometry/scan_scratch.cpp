#include "scan_scratch.h"

namespace olm {

ScanScratch::ScanScratch() = default;
ScanScratch::~ScanScratch() = default;

ScanScratch::Room& ScanScratch::Get() {
  if (!room_) room_ = std::make_shared<Room>();
  return *room_;
}

void ScanScratch::Begin(size_t points) {
  Room& room = Get();
  if (!room.kept.IsFarTooLarge(points)) return;
  room.lines = {};
  room.tiles = {};
}

void ScanScratch::ShareWith(ScanScratch& other) {
  other.Get();
  room_ = other.room_;
}

}  // namespace olm
