// The samples of an image follow the record that sets its paint. Rows have no padding.
//
//   - A plain image of at most 512 bytes: its rows. Each playing makes a new image of them.
//   - Any other: a TileHeader, then the rows of each tile. The recorded paint has a virtual image,
//     whose client reads them when they are painted; it knows where each tile lies. If the original's
//     client fails to give them, that is an error where the image is painted, as it is without recording.
//
// The images of a composite are copied in memory.

#include "paint_snapshots.h"

#include "mesh_shading.h"
#include "pixel_transfer.h"
#include "virtual_image_iterator.h"

namespace olm {
namespace {

// Compared with the packed size, without the client's padding: 16 by 8 pixels at 32 bits take 64 *
// 8 = 512 bytes and go inline, 17 by 8 take 544 and become a tile.
constexpr size_t kMostInlineBytes = 512;

// Kept both in the stream and in the client, so that SkipTiles can compare the two when the list
// is played.
struct TileHeader {
  int32_t tiles = 0;
  int32_t end = 0;  // the position after the last tile
  int32_t tileWidth = 0, tileHeight = 0;

  bool operator==(const TileHeader&) const = default;
};

int Width(const Rect32& rect) { return rect.right - rect.left; }
int Height(const Rect32& rect) { return rect.bottom - rect.top; }
size_t PackedRowBytes(const Rect32& bounds, int bitsPerPixel) {
  // Bits are rounded up to whole bytes: 10 pixels at 1 bit give (10 + 7) / 8 = 2. The width is
  // widened first, as the product could overflow an int.
  return (size_t(Width(bounds)) * bitsPerPixel + 7) / 8;
}
size_t PackedRowBytes(const ImageObj& image) {
  return PackedRowBytes(image.Bounds(), image.BitsPerPixel());
}

void WriteRows(RecordStream& stream, const ImageObj& image) {
  const size_t rowBytes = PackedRowBytes(image);
  // Rows without padding go out in one write. Otherwise each is cut to its packed length: 3 pixels
  // at 24 bits use 9 bytes of a 12-byte row.
  if (rowBytes == image.RowBytes()) return stream.WriteBytes(image.Pixels(), image.PixelBytes());
  for (int y = 0; y < Height(image.Bounds()); ++y)
    stream.WriteBytes(image.Pixels() + y * image.RowBytes(), rowBytes);
}

// An image like `model` with a copy of the rows.
Ref<ImageObj> CopyOf(const ImageObj& model, const std::byte* rows, size_t rowBytes) {
  ImageLayout layout = model.Layout();
  layout.rowBytes = 0;
  const auto copy = New<ImageObj>(model.GetColorSpace(), layout);
  copy->InitBuffer(0);
  // Source and copy each advance by their own row length, and only packed bytes are copied. So
  // this serves the client's padded rows as well as the packed ones from a record.
  for (int y = 0; y < Height(model.Bounds()); ++y)
    std::memcpy(copy->Pixels() + y * copy->RowBytes(), rows + y * rowBytes, PackedRowBytes(model));
  return copy;
}

// WriteTiles fills `tiles_` while recording, and GetTile reads the rows back from those positions
// when the image is painted. The positions stay in memory, so nothing read from the stream decides
// where a tile is looked for.
class DLPortVirtualImageClient : public VirtualImageClient {
 public:
  DLPortVirtualImageClient(Ref<RecordStream> stream, int bitsPerPixel)
      : stream_(std::move(stream)), bitsPerPixel_(bitsPerPixel) {}

  void WriteTiles(const Ref<ImageObj>& original, ImageObj::TileSize size);
  void SkipTiles(RecordReader& reader) const;

  // Starts a pass: the comma expression sets `next_` back to 0 and returns 0.
  int32_t Begin(const Rect32&) override { return next_ = 0, 0; }
  Ref<VirtualImageTileObj> GetTile(const Rect32& area, bool exact) override;
  void End() override {}

 private:
  struct Tile {
    Rect32 bounds;
    int64_t position;
  };

  Ref<ImageObj> NextOf(VirtualImageIterator& tiles);
  void WriteTile(const ImageObj& tile);
  Ref<VirtualImageTileObj> ReadRows(const Tile& tile, const Rect32& area) const;
  Ref<VirtualImageTileObj> Assemble(const Rect32& area) const;
  PixelRows RowsOf(const VirtualImageTileObj& tile) const;

  Ref<RecordStream> stream_;
  int bitsPerPixel_;
  int64_t headerPosition_ = -1;
  TileHeader header_;
  Vector<Tile> tiles_;
  size_t next_ = 0;             // of a pass that takes the tiles as they come
  std::exception_ptr failure_;  // of the original's client
};

void DLPortVirtualImageClient::WriteTile(const ImageObj& tile) {
  // The rows are about to go to the end of the stream, so the position must be taken before
  // WriteRows moves it.
  tiles_.push_back({tile.Bounds(), stream_->End()});
  WriteRows(*stream_, tile);
}

// Null after the last one, and where the client fails.
Ref<ImageObj> DLPortVirtualImageClient::NextOf(VirtualImageIterator& tiles) {
  try {
    // Only OLMBadParamException is put off until GetTile; anything else leaves WriteTiles as an
    // exception.
    return tiles.Next();
  } catch (const OLMBadParamException&) {
    failure_ = std::current_exception();
    return nullptr;
  }
}

void DLPortVirtualImageClient::WriteTiles(const Ref<ImageObj>& original, ImageObj::TileSize size) {
  headerPosition_ = stream_->End();
  // Holds the place, since count and end are known only after the tiles. With the header at 100
  // and one tile of 600 bytes, the rows start at 116, and `finish` puts in 1 tile and the end 716.
  stream_->Write(header_);
  const auto finish = [&] {
    header_ = {static_cast<int32_t>(tiles_.size()), static_cast<int32_t>(stream_->End()),
               size.width, size.height};
    stream_->Overwrite(headerPosition_, &header_, sizeof header_);
  };
  try {
    if (original->IsVirtual()) {
      VirtualImageIterator tiles(original, original->Bounds());
      while (const Ref<ImageObj> tile = NextOf(tiles)) WriteTile(*tile);
    } else {
      WriteTile(*original);
    }
  } catch (...) {
    finish();  // the record is whole with the tiles that came
    throw;
  }
  finish();
}

void DLPortVirtualImageClient::SkipTiles(RecordReader& reader) const {
  // The reader must stand at this client's own header, so a record that names another snapshot's
  // paint fails here.
  if (reader.Position() != headerPosition_ || reader.Read<TileHeader>() != header_)
    throw OLMInternalException("a record of the display list is damaged");
  // The rows are passed over, not read; GetTile fetches them when the image is painted.
  reader.Seek(header_.end);
}

// The rows of a tile that `area` has, in their whole width.
Ref<VirtualImageTileObj> DLPortVirtualImageClient::ReadRows(const Tile& tile,
                                                            const Rect32& area) const {
  // Cut at top and bottom only, since each row starts at a whole byte but a column may not. For a
  // tile with rows 100 to 164, an area with rows 110 to 120 and 30 bytes a row, this skips 300
  // bytes and reads 300. Tile and area must overlap, or the height could be negative; the callers
  // test that first.
  const Rect32 bounds{tile.bounds.left, std::max(tile.bounds.top, area.top), tile.bounds.right,
                      std::min(tile.bounds.bottom, area.bottom)};
  const size_t rowBytes = PackedRowBytes(bounds, bitsPerPixel_), size = rowBytes * Height(bounds);
  zev::TZEVSharedBuffer buffer(size);
  const int64_t position = tile.position + rowBytes * (bounds.top - tile.bounds.top);
  if (stream_->ReadAt(position, {buffer.data(), size}) < size)
    throw OLMInternalException("the display list's stream is shorter than what was recorded");
  return New<VirtualImageTileObj>(std::move(buffer), bounds, static_cast<uint32_t>(rowBytes));
}

PixelRows DLPortVirtualImageClient::RowsOf(const VirtualImageTileObj& tile) const {
  // A view of the tile's buffer, not a copy: TransferImage writes into `whole` through it.
  return {{.bitsPerPixel = static_cast<uint16_t>(bitsPerPixel_)},
          ToRect16(tile.GetBounds()),
          reinterpret_cast<uint8_t*>(tile.GetBuffer().data()),
          tile.GetByteWidth()};
}

Ref<VirtualImageTileObj> DLPortVirtualImageClient::Assemble(const Rect32& area) const {
  Ref<VirtualImageTileObj> whole;
  for (const Tile& tile : tiles_) {
    Rect32 common;
    if (!IntersectRect(tile.bounds, area, common)) continue;
    const Ref<VirtualImageTileObj> part = ReadRows(tile, area);
    // A tile of the same width that covers the rows is the answer without a transfer: for columns
    // 0 to 64 and rows 10 to 20, ReadRows cuts a 64 by 32 tile at the origin to just that.
    if (part->GetBounds() == area) {
      whole = part;
      continue;
    }
    if (!whole) {
      // Rows are rounded up to 4 bytes, such as 10 to 12. The buffer is cleared because the tiles
      // may leave parts of the area uncovered.
      const size_t rowBytes = (PackedRowBytes(area, bitsPerPixel_) + 3) / 4 * 4;
      const zev::TZEVSharedBuffer buffer(rowBytes * Height(area));
      std::memset(buffer.data(), 0, rowBytes * Height(area));
      whole = New<VirtualImageTileObj>(buffer, area, static_cast<uint32_t>(rowBytes));
    }
    TransferImage(RowsOf(*whole), RowsOf(*part), ToRect16(common), common.left, common.top);
  }
  return whole;
}

Ref<VirtualImageTileObj> DLPortVirtualImageClient::GetTile(const Rect32& area, bool exact) {
  if (exact && area.IsEmpty()) throw OLMInternalException();
  // Comes before the tiles, so the client's error shows at the first request even if some tiles
  // were recorded.
  if (failure_) std::rethrow_exception(failure_);
  if (exact) return Assemble(area);
  // Without `exact`, each call gives the next whole tile that meets the area, from where the last
  // call stopped; null ends the pass.
  while (next_ < tiles_.size()) {
    const Tile& tile = tiles_[next_++];
    if (Rect32 common; IntersectRect(tile.bounds, area, common)) return ReadRows(tile, tile.bounds);
  }
  return nullptr;
}

}  // namespace

ImageSnapshot::ImageSnapshot(Ref<RecordStream> stream, const PaintServer& imagePaint)
    : stream_(std::move(stream)),
      original_(static_cast<const ImagePaintServer&>(imagePaint).Image()) {
  const ImageObj& image = *original_;
  const Rect32& bounds = image.Bounds();
  if (!image.IsVirtual() && !image.Pixels()) throw OLMBadParamException("the image has no pixels");
  if (!image.IsVirtual() && PackedRowBytes(image) * Height(bounds) <= kMostInlineBytes) {
    // Copied now, so WriteSamples writes these pixels even if the client changes its own in
    // between.
    copy_ = CopyOf(image, image.Pixels(), image.RowBytes());
  } else {
    const Ref<VirtualImageClient> client =
        New<DLPortVirtualImageClient>(stream_, image.BitsPerPixel());
    copy_ = New<ImageObj>(
        client, image.GetColorSpace(), image.Layout(),
        image.IsVirtual() ? image.Tiles() : ImageObj::TileSize{Width(bounds), Height(bounds)});
  }
  paint_ = New<ImagePaintServer>(copy_, imagePaint.Matrix(), imagePaint.Flags());
}

void ImageSnapshot::WriteSamples() {
  if (!copy_->IsVirtual()) return WriteRows(*stream_, *copy_);
  // The constructor gives a virtual copy no other client, so the cast holds. A second call would
  // add the same tiles again.
  static_cast<DLPortVirtualImageClient&>(*copy_->VirtualClient())
      .WriteTiles(original_, copy_->Tiles());
}

Ref<PaintServer> ReadImageSnapshot(RecordReader& reader, const Ref<PaintServer>& recorded) {
  // The id in a record may name another kind of paint, so the type is tested.
  const auto* paint = dynamic_cast<const ImagePaintServer*>(recorded.get());
  if (!paint) throw OLMInternalException("a record of the display list is damaged");
  const ImageObj& image = *paint->Image();
  if (image.IsVirtual()) {
    const auto* client = dynamic_cast<DLPortVirtualImageClient*>(image.VirtualClient().get());
    if (!client) throw OLMInternalException("a record of the display list is damaged");
    client->SkipTiles(reader);
    return recorded;
  }
  Vector<std::byte> rows;
  reader.ReadArray(rows, PackedRowBytes(image) * Height(image.Bounds()));
  // The pixels come from the stream; the recorded image serves only as the model for layout and
  // colour space.
  return New<ImagePaintServer>(CopyOf(image, rows.data(), PackedRowBytes(image)), paint->Matrix(),
                               paint->Flags());
}

Ref<PaintServer> SnapshotComposite(Ref<PaintServer> paint) {
  if (paint->Kind() != PaintKind::CompositeOfImages) return paint;
  // One image for each member, in the members' order.
  Vector<Ref<ImageObj>> copies;
  for (const Ref<PaintServer>& member : paint->Members()) {
    const Ref<ImageObj>& image = static_cast<const ImagePaintServer&>(*member).Image();
    Ref<ImageObj> copy = image->IsVirtual() ? ReadVirtualImage(image)
                                            : CopyOf(*image, image->Pixels(), image->RowBytes());
    copies.push_back(copy ? std::move(copy) : image);  // without any tile it stays empty
  }
  return paint->WithImages(copies);
}

void SnapshotMeshData(const PaintServer& paint) {
  // Changes the mesh's source in place instead of making a new paint, so other users of that
  // source read the copy too.
  const auto* mesh = dynamic_cast<const ShadingTrianglePaintServer*>(&paint);
  if (mesh && mesh->Source()->Stream())
    mesh->Source()->CopyStreamInto(zev::CZEVPositionableStream::NewMemoryStream());
}

}  // namespace olm
