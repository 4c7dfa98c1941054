// libpng reports errors by a jump. The functions between setjmp and the calls that may jump hold
// nothing that needs destroying: all of that lives in their callers.

#include "png_file.h"

#include <png.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <memory>
#include <span>
#include <stdexcept>

#include "file_replacement.h"

namespace {

using File = std::unique_ptr<FILE, int (*)(FILE*)>;

File Open(const std::string& path, const char* mode) {
  File file(std::fopen(path.c_str(), mode), std::fclose);
  if (!file) throw std::runtime_error(path + ": " + std::strerror(errno));
  return file;
}

// libpng's error handler must not return. The jump lands at the setjmp of ReadHeader, ReadPixels
// or WriteAll, which then returns false, and the text waits in the string given to Reader or
// Writer.
void KeepMessage(png_structp png, png_const_charp message) {
  *static_cast<std::string*>(png_get_error_ptr(png)) = message;
  png_longjmp(png, 1);
}

void IgnoreWarning(png_structp, png_const_charp) {}

// The chunks of Picture::appearance, each name with its closing zero. libpng hands them over unread.
constexpr png_byte kAppearance[] = "iCCP\0sRGB\0gAMA\0cHRM\0cICP\0pHYs";
void KeepAppearance(png_structp png) {
  png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_ALWAYS, kAppearance, sizeof kAppearance / 5);
}

// Decides which of the unread chunks libpng keeps. Three kinds are dropped: chunks that aren't in
// kAppearance; the profile of a grey picture, since results are coloured; and damaged chunks, since
// writing them again would give them a valid checksum.
int ChooseChunk(png_structp png, png_unknown_chunkp chunk) {
  // To libpng, 0 means that the chunk wasn't handled here, so libpng stores it under the rule set
  // by KeepAppearance; 1 means that it was handled, and libpng forgets it.
  constexpr int kKeep = 0, kDrop = 1;
  if (png_handle_as_unknown(png, chunk->name) != PNG_HANDLE_CHUNK_ALWAYS) return kDrop;
  const auto* const info = static_cast<png_infop>(png_get_user_chunk_ptr(png));
  const bool isColored = png_get_color_type(png, info) & PNG_COLOR_MASK_COLOR;
  if (!isColored && std::memcmp(chunk->name, "iCCP", 4) == 0) return kDrop;
  // libpng has just read the checksum that follows the chunk.
  FILE* const file = static_cast<FILE*>(png_get_io_ptr(png));
  png_byte stored[4];
  // Going back four bytes and reading them again leaves the file where libpng expects it. If the
  // file can't seek, the chunk is kept unchecked.
  if (std::fseek(file, -long{sizeof stored}, SEEK_CUR) != 0) return kKeep;
  if (std::fread(stored, 1, sizeof stored, file) != sizeof stored) return kDrop;
  // The checksum covers the name and the data but not the length. An empty chunk stops at the
  // name, since crc32_z starts over from 0 when given a null pointer.
  const uLong name = crc32(0, chunk->name, 4);
  const uLong sum = chunk->size ? crc32_z(name, chunk->data, chunk->size) : name;
  return sum == png_get_uint_32(stored) ? kKeep : kDrop;
}

// Owns libpng's reading state. The message string must outlive it, as KeepMessage writes there, so
// callers declare the string first.
struct Reader {
  explicit Reader(std::string& message)
      : png(png_create_read_struct(PNG_LIBPNG_VER_STRING, &message, KeepMessage, IgnoreWarning)),
        info(png ? png_create_info_struct(png) : nullptr) {
    if (!info) throw std::bad_alloc();
  }
  ~Reader() { png_destroy_read_struct(&png, &info, nullptr); }
  png_structp png;
  png_infop info;
};

struct Writer {
  explicit Writer(std::string& message)
      : png(png_create_write_struct(PNG_LIBPNG_VER_STRING, &message, KeepMessage, IgnoreWarning)),
        info(png ? png_create_info_struct(png) : nullptr) {
    if (!info) throw std::bad_alloc();
  }
  ~Writer() { png_destroy_write_struct(&png, &info); }
  png_structp png;
  png_infop info;
};

// Fills in the layout that the rows will have after conversion, not the one in the file: a 2-bit
// palette picture with transparency is reported with 4 channels of 8 bits. All conversions must
// therefore be requested before png_read_update_info.
bool ReadHeader(const Reader& reader, FILE* file, Picture& picture) {
  if (setjmp(png_jmpbuf(reader.png))) return false;
  png_init_io(reader.png, file);
  KeepAppearance(reader.png);
  png_set_read_user_chunk_fn(reader.png, reader.info, ChooseChunk);
  png_read_info(reader.png, reader.info);
  png_set_expand(reader.png);  // palettes, few bits, and transparency kept apart
  // PNG stores 16-bit components with the high byte first, and this turns them round for a
  // little-endian machine. libpng must know the depth by now, so the call follows png_read_info.
  png_set_swap(reader.png);
  // png_set_expand turns the transparency of a grey picture into an alpha channel. Grey with alpha
  // would be two channels, which Picture doesn't have, so such pictures become colour with alpha.
  if (png_get_color_type(reader.png, reader.info) == PNG_COLOR_TYPE_GRAY_ALPHA ||
      (png_get_color_type(reader.png, reader.info) == PNG_COLOR_TYPE_GRAY &&
       png_get_valid(reader.png, reader.info, PNG_INFO_tRNS))) {
    png_set_gray_to_rgb(reader.png);
  }
  png_set_interlace_handling(reader.png);
  png_read_update_info(reader.png, reader.info);
  picture.width = static_cast<int>(png_get_image_width(reader.png, reader.info));
  picture.height = static_cast<int>(png_get_image_height(reader.png, reader.info));
  picture.channels = png_get_channels(reader.png, reader.info);
  picture.depth = png_get_bit_depth(reader.png, reader.info);
  return true;
}

bool ReadPixels(const Reader& reader, uint8_t** rows) {
  if (setjmp(png_jmpbuf(reader.png))) return false;
  png_read_image(reader.png, rows);
  // Reading on to the end chunk makes a file fail that was cut off after its pixels.
  png_read_end(reader.png, nullptr);
  return true;
}

void TakeAppearance(const Reader& reader, Picture& picture) {
  png_unknown_chunkp chunks = nullptr;
  const int count = png_get_unknown_chunks(reader.png, reader.info, &chunks);
  for (const png_unknown_chunk& chunk : std::span(chunks, std::max(count, 0))) {
    picture.appearance.push_back({reinterpret_cast<const char*>(chunk.name),
                                  std::vector(chunk.data, chunk.data + chunk.size)});
  }
}

// The result points into the picture's chunk data, so the picture must stay unchanged until the
// file is written.
std::vector<png_unknown_chunk> StoredAppearance(const Picture& picture) {
  std::vector<png_unknown_chunk> chunks;
  for (const auto& [name, data] : picture.appearance) {
    png_unknown_chunk& chunk = chunks.emplace_back();
    name.copy(reinterpret_cast<char*>(chunk.name), sizeof chunk.name - 1);
    chunk.data = const_cast<png_bytep>(data.data());
    chunk.size = data.size();
    // Places the chunk straight after IHDR, since colour chunks must come before the palette and
    // the pixels.
    chunk.location = PNG_HAVE_IHDR;
  }
  return chunks;
}

bool WriteAll(const Writer& writer, FILE* file, const Picture& picture,
              const std::vector<png_unknown_chunk>& appearance, uint8_t** rows) {
  if (setjmp(png_jmpbuf(writer.png))) return false;
  png_init_io(writer.png, file);
  const int color = picture.channels == 1   ? PNG_COLOR_TYPE_GRAY
                    : picture.channels == 3 ? PNG_COLOR_TYPE_RGB
                                            : PNG_COLOR_TYPE_RGB_ALPHA;
  png_set_IHDR(writer.png, writer.info, picture.width, picture.height, picture.depth, color,
               PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_set_compression_level(writer.png, 3);
  png_set_filter(writer.png, PNG_FILTER_TYPE_BASE, PNG_FILTER_SUB | PNG_FILTER_UP);
  // Needed for writing too: libpng leaves out unknown chunks that are marked as unsafe to copy,
  // such as iCCP, unless it is told to keep them always.
  KeepAppearance(writer.png);
  png_set_unknown_chunks(writer.png, writer.info, appearance.data(),
                         static_cast<int>(appearance.size()));
  png_write_info(writer.png, writer.info);
  // Has to follow png_write_info: the request does nothing until libpng has taken over the depth,
  // which happens as IHDR is written.
  png_set_swap(writer.png);
  png_write_image(writer.png, rows);
  png_write_end(writer.png, nullptr);
  return true;
}

File OpenPng(const std::string& path) {
  File file = Open(path, "rb");
  uint8_t signature[8] = {};
  const size_t count = std::fread(signature, 1, sizeof signature, file.get());
  // On Linux a folder can be opened for reading and fails only at the first read, so the system's
  // reason is reported before the signature is judged.
  if (std::ferror(file.get())) throw std::runtime_error(path + ": " + std::strerror(errno));
  if (count != sizeof signature || png_sig_cmp(signature, 0, sizeof signature) != 0)
    throw std::runtime_error(path + ": not a PNG picture");
  // libpng checks the signature itself and so must start at the first byte.
  std::rewind(file.get());
  return file;
}

[[noreturn]] void ThrowDamaged(const std::string& path, const std::string& message) {
  throw std::runtime_error(path + ": the file is damaged or cut off (" + message + ")");
}

// The pointers hold only until pixels is resized. libpng wants them writable; reading fills the
// rows, writing leaves them as they are.
std::vector<uint8_t*> Rows(const Picture& picture) {
  std::vector<uint8_t*> rows(picture.height);
  for (int y = 0; y < picture.height; ++y) {
    rows[y] = const_cast<uint8_t*>(picture.pixels.data()) + y * picture.RowBytes();
  }
  return rows;
}

}  // namespace

Picture ReadPngHeader(const std::string& path) {
  const File file = OpenPng(path);
  std::string message;
  const Reader reader(message);
  Picture picture;
  if (!ReadHeader(reader, file.get(), picture)) ThrowDamaged(path, message);
  return picture;
}

Picture ReadPng(const std::string& path) {
  const File file = OpenPng(path);
  std::string message;
  const Reader reader(message);
  Picture picture;
  if (!ReadHeader(reader, file.get(), picture)) ThrowDamaged(path, message);
  try {
    picture.pixels.resize(picture.RowBytes() * picture.height);
  } catch (const std::exception&) {
    throw std::runtime_error(path + ": the picture is too large for the memory");
  }
  std::vector<uint8_t*> rows = Rows(picture);
  if (!ReadPixels(reader, rows.data())) ThrowDamaged(path, message);
  TakeAppearance(reader, picture);
  return picture;
}

void WritePng(const std::string& path, const Picture& picture) {
  using platform::FileReplacement;
  FileReplacement replacement(path, FileReplacement::Devices::AreWritten);
  std::string message;
  const Writer writer(message);
  std::vector<uint8_t*> rows = Rows(picture);
  const std::vector<png_unknown_chunk> appearance = StoredAppearance(picture);
  // Cleared so that a value found after writing comes from this attempt; it then replaces libpng's
  // own message.
  errno = 0;
  // The stream gets a duplicate, so that fclose closes only the copy and not the descriptor of the
  // replacement.
  if (File file(fdopen(dup(replacement.Descriptor()), "wb"), std::fclose); file) {
    bool written = WriteAll(writer, file.get(), picture, appearance, rows.data());
    // fclose stands first so that it runs even after a failed write. It also flushes the buffer,
    // so a full disk may show only here.
    written = std::fclose(file.release()) == 0 && written;
    if (errno != 0) message = std::strerror(errno);
    if (!written) throw std::runtime_error(path + ": " + message);
  }
  if (const std::error_code error = replacement.Finish()) {
    throw std::runtime_error(path + ": " + error.message());
  }
}

Picture WithDepth(Picture picture, int depth) {
  if (picture.depth == depth) return picture;
  const std::vector<uint8_t> source = std::move(picture.pixels);
  picture.depth = depth;
  picture.pixels = std::vector<uint8_t>(picture.RowBytes() * picture.height);
  const size_t count = size_t(picture.width) * picture.height * picture.channels;
  if (depth == 16) {
    auto* to = reinterpret_cast<uint16_t*>(picture.pixels.data());
    // The factor spreads 0 to 255 evenly over 0 to 65535: 0x12 gives 0x1212, and 255 gives 65535.
    for (size_t i = 0; i < count; ++i) to[i] = static_cast<uint16_t>(source[i] * 257);
  } else {
    const auto* from = reinterpret_cast<const uint16_t*>(source.data());
    for (size_t i = 0; i < count; ++i) {
      // Rounds to the nearest step and so undoes the factor: 128 gives 0, 129 gives 1 and 65535
      // gives 255.
      picture.pixels[i] = static_cast<uint8_t>((from[i] + 128) / 257);
    }
  }
  return picture;
}

Picture InColor(Picture picture) {
  if (picture.channels != 1) return picture;
  const size_t bytes = picture.depth / 8;
  std::vector<uint8_t> pixels;
  pixels.reserve(picture.pixels.size() * 3);
  for (size_t i = 0; i < picture.pixels.size(); i += bytes) {
    const auto grey = picture.pixels.begin() + i;
    for (int channel = 0; channel < 3; ++channel) pixels.insert(pixels.end(), grey, grey + bytes);
  }
  picture.channels = 3;
  picture.pixels = std::move(pixels);
  return picture;
}

bool IsOpaque(const Picture& picture) {
  if (picture.channels != 4) return true;
  const int full = (1 << picture.depth) - 1;
  const size_t count = size_t(picture.width) * picture.height;
  for (size_t i = 0; i < count; ++i)
    if (picture.At(4 * i + 3) != full) return false;
  return true;
}

// The component must be below the number of channels. With 4 channels of 16 bits, component 3 of
// pixel 2 begins at byte (2 * 4 + 3) * 2 = 22. The appearance chunks aren't passed on.
Picture Component(const Picture& picture, size_t component) {
  Picture grey{.width = picture.width,
               .height = picture.height,
               .channels = 1,
               .depth = picture.depth,
               .pixels = {}};
  const size_t count = size_t(picture.width) * picture.height;
  const size_t bytes = picture.depth / 8;
  grey.pixels.reserve(count * bytes);
  for (size_t i = 0; i < count; ++i) {
    const auto value = picture.pixels.begin() + (i * picture.channels + component) * bytes;
    grey.pixels.insert(grey.pixels.end(), value, value + bytes);
  }
  return grey;
}

Picture AsMatte(const Picture& picture) {
  const size_t count = size_t(picture.width) * picture.height;
  size_t component = 0;
  // Alpha varies once a pixel differs from the first one, which also ends the loop. A constant
  // alpha of any value, or a picture without pixels, leaves component 0.
  for (size_t i = 0; picture.channels == 4 && i < count && component == 0; ++i)
    if (picture.At(4 * i + 3) != picture.At(3)) component = 3;
  return Component(picture, component);
}
