// Every stored value begins with 22 bytes:
//
//    0  2  ID of a small value in its page
//    2  4  block count of the image that the compressed stream made
//    6  8  size of the image
//   14  8  uncompressed size
//
// A page of small values has their number in its first 2 bytes, then one value after the other. A
// large value, whose ID is -1, has pages of its own:
//
//   first page   0 22  as above
//               22  4  page where the list of pages begins
//               26  2  offset in the data of that page
//               28  4  number of pages in the list
//               32     image, to the end of the page
//   next pages   0     image
//   list               the numbers of these pages, 4 bytes each, the first one included. It begins
//                      behind the image, or in a new page where that ends with its page, and goes
//                      on in linked pages

#include "disk_blob_manager.h"

#include <algorithm>
#include <bitset>
#include <cstring>
#include <optional>

#include "krv_exception.h"
#include "little_endian.h"
#include "native_errors.h"

namespace krv {
namespace {

constexpr size_t kValueHeader = 22;
constexpr size_t kListPointer = kValueHeader;
constexpr size_t kFirstImage = 32;
constexpr int16_t kLargeID = -1;
constexpr int64_t kMuch = 1 << 20;  // bytes; larger values are compared with the file's size

// An ID of small values, which some old versions use for large ones too.
constexpr int16_t kAmbiguousID = 255;

struct ValueHeader {
  int16_t id;
  int32_t blockCount;
  int64_t imageSize, uncompressedSize;

  static ValueHeader Read(const std::byte* bytes) {
    return {Load<int16_t>(bytes), Load<int32_t>(bytes + 2), Load<int64_t>(bytes + 6),
            Load<int64_t>(bytes + 14)};
  }
  void Write(std::byte* bytes) const {
    Store(bytes, id);
    Store(bytes + 2, blockCount);
    Store(bytes + 6, imageSize);
    Store(bytes + 14, uncompressedSize);
  }
  void Describe(TKRVBlobImage& image) const {
    image.BlockCount = blockCount;
    image.UncompressedSize = uncompressedSize;
  }
};

[[noreturn]] void FailDamaged() {
  throw EKRVException(errors::BlobUnreadable, "Cannot read BLOB field value");
}

// A held page, seen as its small values.
class SmallBlobPage {
 public:
  SmallBlobPage(HeldPage page, size_t size) : page_(std::move(page)), size_(size) {}

  size_t Count() const { return Load<uint16_t>(page_.Data()); }
  std::byte* At(size_t offset) const { return page_.Data() + offset; }
  int32_t PageNo() const { return page_.PageNo(); }

  // Calls `visit`(header, offset) for every value until it is false. Returns where it ended.
  template <class Visit>
  size_t ForEach(Visit visit) const {
    size_t offset = 2;
    for (size_t i = 0, count = Count(); i < count; ++i) {
      const ValueHeader header = HeaderAt(offset);
      if (!visit(header, offset)) break;
      offset += kValueHeader + static_cast<size_t>(header.imageSize);
    }
    return offset;
  }
  // The offset of a value. Values are mostly read one after the other, so the one behind the last
  // is tried first.
  std::optional<size_t> Find(int16_t id) const {
    TKRVPageNotes place = page_.Notes();
    if (place.Number == 0 || place.Number >= Count() || !HasImageAt(place.Offset, id)) {
      place.Number = 0;
      place.Offset = static_cast<uint32_t>(ForEach([&](const ValueHeader& header, size_t) {
        const bool isOther = header.id != id;
        place.Number += isOther;
        return isOther;
      }));
      if (place.Number == Count()) return {};
    }
    const size_t found = place.Offset;
    const size_t end = found + kValueHeader + static_cast<size_t>(HeaderAt(found).imageSize);
    ++place.Number;
    place.Offset = static_cast<uint32_t>(end);
    page_.Notes() = place;
    return found;
  }

  size_t End() const {
    if (page_.Notes().End == 0) FindEnd();
    return page_.Notes().End;
  }

  // Adds a value, whose image the caller writes behind its header, and gives it an ID.
  std::byte* Add(ValueHeader header) const {
    const size_t offset = End(), size = kValueHeader + static_cast<size_t>(header.imageSize);
    if (offset + size > size_)
      throw EKRVException(errors::BlobPageFull, "Cannot add blob. Page is full");
    TKRVPageNotes notes = page_.Notes();
    if (notes.FreeID == kAmbiguousID) ++notes.FreeID;
    header.id = notes.FreeID <= INT16_MAX ? static_cast<int16_t>(notes.FreeID) : FindFreeID();
    page_.SetModified(offset, size);
    header.Write(At(offset));
    SetCount(Count() + 1);
    notes.End += static_cast<uint32_t>(size);
    notes.FreeID = std::max<uint32_t>(notes.FreeID, header.id + 1);
    page_.Notes() = notes;
    return At(offset);
  }

  // Removes the value at `offset`; those behind it move up. Returns its size.
  size_t Remove(size_t offset) const {
    const size_t end = End(), size = kValueHeader + static_cast<size_t>(HeaderAt(offset).imageSize);
    TKRVPageNotes notes = page_.Notes();
    page_.SetModified(offset, end - offset);
    std::memmove(At(offset), At(offset + size), end - offset - size);
    SetCount(Count() - 1);
    // The caller has just found this value, so the page's notes describe the one behind it.
    --notes.Number;
    notes.Offset = static_cast<uint32_t>(offset);
    notes.End -= static_cast<uint32_t>(size);
    page_.Notes() = notes;
    return size;
  }

 private:
  void SetCount(size_t count) const {
    page_.SetModified(0, 2);
    Store(page_.Data(), static_cast<uint16_t>(count));
  }

  void FindEnd() const {
    uint32_t free = 0;
    const size_t end = ForEach([&](const ValueHeader& header, size_t) {
      free = std::max(free, static_cast<uint16_t>(header.id) + 1u);
      return true;
    });
    page_.Notes().End = static_cast<uint32_t>(end);
    page_.Notes().FreeID = free;
  }

  // Needed after very many values came and went: among twice as many IDs as there are values, one
  // is free.
  int16_t FindFreeID() const {
    const size_t count = Count();
    std::bitset<UINT16_MAX / kValueHeader + 1> taken;
    ForEach([&](const ValueHeader& header, size_t) {
      const size_t id = static_cast<uint16_t>(header.id);
      if (id >= count && id - count < taken.size()) taken[id - count] = true;
      return true;
    });
    size_t id = 0;
    while (taken[id]) ++id;
    return static_cast<int16_t>(count + id);
  }

  // Whether a whole value lies in the page there. Each search asks this for many.
  bool HasValueAt(size_t offset) const {
    if (offset + kValueHeader > size_) return false;
    const int64_t imageSize = ValueHeader::Read(At(offset)).imageSize;
    return imageSize >= 0 && imageSize <= static_cast<int64_t>(size_ - offset - kValueHeader);
  }
  ValueHeader HeaderAt(size_t offset) const {
    if (!HasValueAt(offset)) FailDamaged();
    return ValueHeader::Read(At(offset));
  }
  // In a damaged page that counts too many values, the zeros behind the last one look like an empty value with ID 0.
  bool HasImageAt(size_t offset, int16_t id) const {
    if (!HasValueAt(offset)) return false;
    const ValueHeader header = ValueHeader::Read(At(offset));
    return header.id == id && header.imageSize > 0;
  }

  HeldPage page_;
  size_t size_;
};

// Takes the data of a large value's pages, one after the other, and writes the image to its stream.
class LargeImageWriter {
 public:
  LargeImageWriter(const ValueHeader& header, TKRVBlobImage& image)
      : stream_(*image.Stream), rest_(header.imageSize) {
    header.Describe(image);
    stream_.Reserve(rest_);
  }

  void operator()(std::span<const std::byte> page) {
    const std::span rest = page.subspan(std::exchange(at_, 0));
    const auto count = static_cast<size_t>(std::min<int64_t>(rest_, std::ssize(rest)));
    SaveDataToStream(rest.first(count), stream_, errors::BlobUnreadable);
    rest_ -= static_cast<int64_t>(count);
  }

 private:
  TKRVStream& stream_;
  int64_t rest_;
  size_t at_ = kFirstImage;
};

class LentLargeValue final : public TKRVLentBlob {
 public:
  LentLargeValue(const ValueHeader& header, std::shared_ptr<TKRVLentPages::Loan> pages)
      : header_(header), pages_(std::move(pages)) {}

  void Read(TKRVBlobImage& image) override { pages_->Read(LargeImageWriter(header_, image)); }

 private:
  const ValueHeader header_;
  const std::shared_ptr<TKRVLentPages::Loan> pages_;
};

}  // namespace

struct TKRVDiskBlobManager::LargeValue {
  ValueHeader header;
  std::vector<int32_t> pages;      // of the image
  std::vector<int32_t> listPages;  // of the list alone
};

template <class Small, class Large>
void TKRVDiskBlobManager::Dispatch(TKRVSessionID session, TKRVBlobReference reference, Small small,
                                   Large large) {
  if (reference.BlobID == kAmbiguousID) {
    std::optional<LargeValue> value;
    try {
      value = FindLarge(session, reference);
    } catch (const EKRVException&) {
    }
    if (value) return large();
  }
  if (reference.BlobID == kLargeID) return large();
  small();
}

TKRVBlobReference TKRVDiskBlobManager::WriteBlob(TKRVSessionID session,
                                                 const TKRVBlobImage& image) {
  const int64_t size = image.Stream->GetSize();
  image.Stream->SetPosition(0);
  if (size + 24 < static_cast<int64_t>(pages_.PageDataSize()))
    return WriteSmall(session, image, static_cast<size_t>(size));
  return WriteLarge(session, image, size);
}

void TKRVDiskBlobManager::ReadBlob(TKRVSessionID session, TKRVBlobReference reference,
                                   TKRVBlobImage& image) {
  Dispatch(
      session, reference,
      [&] {
        const TKRVBlobView value = ViewSmall(session, reference);
        image.BlockCount = value.BlockCount;
        image.UncompressedSize = value.UncompressedSize;
        SaveDataToStream(value.Image, *image.Stream, errors::BlobUnreadable);
      },
      [&] { ReadLarge(session, reference, image); });
}

std::optional<TKRVBlobView> TKRVDiskBlobManager::ViewBlob(TKRVSessionID session,
                                                          TKRVBlobReference reference) {
  std::optional<TKRVBlobView> view;
  Dispatch(
      session, reference, [&] { view = ViewSmall(session, reference); }, [] {});
  return view;
}

// Lends large values only: small ones are copied faster than lent.
std::shared_ptr<TKRVLentBlob> TKRVDiskBlobManager::LendBlob(
    TKRVSessionID session, TKRVBlobReference reference,
    const std::shared_ptr<TKRVValueFile>& file) {
  TKRVLentPages* const lender = pages_.Lender(session, reference.Page);
  std::shared_ptr<TKRVLentBlob> lent;
  const auto lend = [&] {
    const LargeValue value = FindLarge(session, reference);
    if (auto pages = lender->Lend(value.pages, value.listPages, file))
      lent = std::make_shared<LentLargeValue>(value.header, std::move(pages));
  };
  if (lender)
    Dispatch(
        session, reference, [] {}, lend);
  return lent;
}

void TKRVDiskBlobManager::DeleteBlob(TKRVSessionID session, TKRVBlobReference reference) {
  Dispatch(
      session, reference, [&] { DeleteSmall(session, reference); },
      [&] { DeleteLarge(session, reference); });
}

bool TKRVDiskBlobManager::DeleteIfLarge(TKRVSessionID session, TKRVBlobReference reference) {
  bool isLarge = false;
  Dispatch(
      session, reference, [] {},
      [&] {
        DeleteLarge(session, reference);
        isLarge = true;
      });
  return isLarge;
}

void TKRVDiskBlobManager::DeleteAllSmall(TKRVSessionID session, std::vector<int32_t> pages) {
  std::ranges::sort(pages);
  for (const int32_t page : index_.ListPages(session))
    if (std::ranges::binary_search(pages, page)) pages_.RemovePage(session, page);
  index_.EmptyTree(session);
}

// Small values

TKRVBlobReference TKRVDiskBlobManager::WriteSmall(TKRVSessionID session, const TKRVBlobImage& image,
                                                  size_t size) {
  const size_t needed = kValueHeader + size;
  const auto known = index_.TakeRoom(session, needed);
  const SmallBlobPage page(known ? pages_.GetPage(session, *known, PageType::Blobs)
                                 : pages_.AddPage(session, PageType::Blobs),
                           pages_.PageDataSize());
  if (!known) index_.AddUsage(session, needed, page.PageNo());
  std::byte* const value =
      page.Add({0, image.BlockCount, static_cast<int64_t>(size), image.UncompressedSize});
  LoadDataFromStream({value + kValueHeader, size}, *image.Stream, errors::BlobUnreadable);
  return {page.PageNo(), ValueHeader::Read(value).id};
}

TKRVBlobView TKRVDiskBlobManager::ViewSmall(TKRVSessionID session, TKRVBlobReference reference) {
  const SmallBlobPage page(pages_.GetPage(session, reference.Page, PageType::Blobs),
                           pages_.PageDataSize());
  const auto offset = page.Find(reference.BlobID);
  if (!offset) FailDamaged();
  const ValueHeader header = ValueHeader::Read(page.At(*offset));
  return {{page.At(*offset + kValueHeader), static_cast<size_t>(header.imageSize)},
          header.blockCount,
          header.uncompressedSize};
}

void TKRVDiskBlobManager::DeleteSmall(TKRVSessionID session, TKRVBlobReference reference) {
  const SmallBlobPage page(pages_.GetPage(session, reference.Page, PageType::Blobs),
                           pages_.PageDataSize());
  const auto offset = page.Find(reference.BlobID);
  if (!offset) throw EKRVException(errors::BlobNotFound, "Cannot find blob field");
  index_.RemoveUsage(session, page.Remove(*offset), reference.Page);
  if (page.Count() == 0) pages_.RemovePage(session, reference.Page);
}

// Large values

TKRVBlobReference TKRVDiskBlobManager::WriteLarge(TKRVSessionID session, const TKRVBlobImage& image,
                                                  int64_t size) {
  const size_t pageSize = pages_.PageDataSize();
  std::vector<int32_t> list;
  HeldPage first, page;
  size_t at = kFirstImage;
  for (int64_t rest = size; rest > 0;) {
    HeldPage next = pages_.AddPage(session, PageType::Blobs);
    list.push_back(next.PageNo());
    if (!first) {
      first = std::move(next);
      ValueHeader{kLargeID, image.BlockCount, size, image.UncompressedSize}.Write(first.Data());
    } else {
      page = std::move(next);
      at = 0;
    }
    const size_t count = static_cast<size_t>(std::min<int64_t>(rest, pageSize - at));
    LoadDataFromStream({(page ? page : first).Data() + at, count}, *image.Stream,
                       errors::BlobUnreadable);
    rest -= static_cast<int64_t>(count);
    at += count;
  }

  if (at == pageSize) {
    page = pages_.AddPage(session, PageType::Blobs);
    at = 0;
  }
  const HeldPage& listStart = page ? page : first;
  Store(first.Data() + kListPointer, listStart.PageNo());
  Store(first.Data() + kListPointer + 4, static_cast<uint16_t>(at));
  Store(first.Data() + kListPointer + 6, static_cast<int32_t>(list.size()));
  std::byte* data = listStart.Data();
  for (const int32_t number : list) {
    if (at + 4 > pageSize) {
      HeldPage next = pages_.AddPage(session, PageType::Blobs);
      PageHeader::WriteNextPage((page ? page : first).Header(), next.PageNo());
      page = std::move(next);
      data = page.Data();
      at = 0;
    }
    Store(data + at, number);
    at += 4;
  }
  return {first.PageNo(), kLargeID};
}

TKRVDiskBlobManager::LargeValue TKRVDiskBlobManager::FindLarge(TKRVSessionID session,
                                                               TKRVBlobReference reference) {
  const size_t pageSize = pages_.PageDataSize();
  LargeValue value;
  HeldPage page = pages_.GetPage(session, reference.Page, PageType::Blobs);
  value.header = ValueHeader::Read(page.Data());
  const auto listPage = Load<int32_t>(page.Data() + kListPointer);
  size_t at = Load<uint16_t>(page.Data() + kListPointer + 4);
  const auto count = Load<int32_t>(page.Data() + kListPointer + 6);

  // The sizes must match each other, and there can't be more pages than the file has.
  const int64_t bytes = count * static_cast<int64_t>(pageSize);
  const int64_t unused = bytes - static_cast<int64_t>(kFirstImage) - value.header.imageSize;
  if ((bytes > kMuch && bytes > pages_.File().GetSize()) || value.header.imageSize <= 0 ||
      unused < 0 || unused >= static_cast<int64_t>(pageSize) || at > pageSize)
    FailDamaged();

  if (listPage != reference.Page) page = pages_.GetPage(session, listPage, PageType::Blobs);
  if (at == 0) value.listPages.push_back(listPage);
  while (value.pages.size() < static_cast<size_t>(count)) {
    if (at + 4 > pageSize) {
      const int32_t next = PageHeader::ReadNextPage(page.Header());
      page = pages_.GetPage(session, next, PageType::Blobs);
      value.listPages.push_back(next);
      at = 0;
    }
    value.pages.push_back(Load<int32_t>(page.Data() + at));
    at += 4;
  }
  if (value.pages.front() != reference.Page) FailDamaged();
  return value;
}

void TKRVDiskBlobManager::ReadLarge(TKRVSessionID session, TKRVBlobReference reference,
                                    TKRVBlobImage& image) {
  const LargeValue value = FindLarge(session, reference);
  ForEachPage(session, value.pages, LargeImageWriter(value.header, image));
}

// Calls `take` with the data of each page, without adding the pages to the cache.
void TKRVDiskBlobManager::ForEachPage(TKRVSessionID session, std::span<const int32_t> pages,
                                      auto take) {
  constexpr size_t kTogether = 64;
  images_.resize(std::max(images_.size(), std::min(kTogether, pages.size()) * pages_.PageSize()));
  for (; !pages.empty(); pages = pages.subspan(std::min(kTogether, pages.size()))) {
    const std::span part = pages.first(std::min(kTogether, pages.size()));
    pages_.ReadPages(session, part, images_);
    const std::byte* data = images_.data() + pages_.PageHeaderSize();
    for (size_t i = 0; i < part.size(); ++i, data += pages_.PageSize())
      take(std::span(data, pages_.PageDataSize()));
  }
}

void TKRVDiskBlobManager::DeleteLarge(TKRVSessionID session, TKRVBlobReference reference) {
  LargeValue value = FindLarge(session, reference);
  std::vector<int32_t>& pages = value.pages;
  pages.insert(pages.end(), value.listPages.begin(), value.listPages.end());

  // Check all pages before any is removed: a damaged list may name pages twice, or those of others.
  std::ranges::sort(pages);
  if (std::ranges::adjacent_find(pages) != pages.end()) FailDamaged();
  ForEachPage(session, pages, [](std::span<const std::byte>) {});
  for (const int32_t page : pages) pages_.RemovePage(session, page);
}

}  // namespace krv
