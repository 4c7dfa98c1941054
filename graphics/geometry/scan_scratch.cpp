/*
 * Keeps the working memory of scans in a room that is made on first use and can be shared by
 * several scratches.
 */
#include "scan_scratch.h"

#include <utility>

namespace olm {

ScanScratch::ScanScratch() = default;
ScanScratch::~ScanScratch() = default;

ScanScratch::Room& ScanScratch::Get() {
  if (!room_) room_ = std::make_shared<Room>();
  return *room_;
}

bool ScanScratch::GiveBack() {
  // The count starts again at 0 even if the buffers stay, so that the next call judges by later
  // scans alone.
  if (!room_ || !room_->kept.IsFarTooLarge(std::exchange(room_->points, 0))) return false;
  room_->lines = {};
  room_->stretches = {};
  room_->tiles = {};
  return true;
}

void ScanScratch::ShareWith(ScanScratch& other) {
  // The room must exist before it is shared; from a null pointer each side would later make its
  // own.
  other.Get();
  room_ = other.room_;
}

}  // namespace olm
