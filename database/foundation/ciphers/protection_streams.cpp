// Coding of whole streams and files, piece by piece.

#include <algorithm>
#include <filesystem>
#include <optional>
#include <vector>

#include "processing.h"
#include "protection.h"
#include "stream.h"

namespace krv {

TCodingProgress CodingProgress = nullptr;

void TProtection::ProcessStream(TKRVStream& source, TKRVStream* dest, int64_t size,
                                TCodingAction action) {
  // A multiple of the digest sizes 16 and 32: the hashes take a new digest for each ProcessBlock
  // call, so full pieces give the same bytes as one large buffer.
  constexpr int64_t kPiece = 4096;
  if (size < 0) {
    source.SetPosition(0);
    size = source.GetSize();
  }
  TKRVStream& target = dest != nullptr ? *dest : source;
  // Both positions are kept here because source and target may be one stream, where reading moves
  // the place to write to. Each read and write therefore sets its own position first.
  int64_t from = source.GetPosition(), to = target.GetPosition();
  const auto report = [this](int64_t done, int64_t all) {
    if (CodingProgress != nullptr) CodingProgress(*this, done, all);
  };

  const Processing processing(*this, action);
  report(0, size);
  std::vector<std::byte> buffer(std::min(size, kPiece));
  for (int64_t done = 0; done < size;) {
    source.SetPosition(from);
    const auto wanted = std::span(buffer).first(std::min(size - done, kPiece));
    // A read may give less than wanted; only what came is coded and counted. A read of nothing
    // ends the loop, even before `size` is reached.
    const auto piece = wanted.first(source.Read(wanted));
    if (piece.empty()) break;
    ProcessBlock(piece, action);
    if (action != TCodingAction::actDigest) {
      target.SetPosition(to);
      if (target.Write(piece) != piece.size()) {
        throw EProtection("Cannot write the coded data.");
      }
    }
    from += piece.size();
    to += piece.size();
    done += piece.size();
    report(done, size);
  }
  source.SetPosition(from);
  if (action != TCodingAction::actDigest) target.SetPosition(to);
  // Reported while `processing` still lives: EndProcess runs after this, so a digest isn't final
  // yet.
  report(0, 0);
}

void TProtection::ProcessFile(const std::string& source, const std::string& dest,
                              TCodingAction action) {
  using Mode = TKRVFileStream::Mode;
  const bool digests = action == TCodingAction::actDigest;
  std::error_code missing;
  // With an error code, equivalent() returns false for a destination that doesn't exist yet
  // instead of throwing. A name of blanks only counts as none.
  const bool inPlace = !digests && (dest.find_first_not_of(' ') == dest.npos ||
                                    std::filesystem::equivalent(source, dest, missing));
  TKRVFileStream from(source, inPlace ? Mode::ReadWrite : Mode::Read);
  std::optional<TKRVFileStream> to;
  if (!inPlace && !digests) to.emplace(dest, Mode::Create);
  ProcessStream(from, to ? &*to : nullptr, -1, action);
}

}  // namespace krv
