/*
 * Hands a blob that the guest asks for from a folder of the host to the emulator. provide_blob
 * reads the file whole and prefers to put its unpacked bytes straight into a buffer in the
 * emulator's memory. If the unpacked size can't be told or is above 32 MiB, or if unpacking fails,
 * the stored bytes go through another export as they are. A bad name or an unreadable file is
 * answered with blob_failed. Reading and providing are timed apart.
 */
#include "runtime/compute/machine/files.h"

#include <zstd.h>

#include <cstring>

#include "common/error.h"
#include "common/files.h"
#include "runtime/compute/app/blob.h"

namespace kivo::compute {
namespace {

constexpr std::uint64_t most_at_once = 32 << 20, largest_block = 128 << 10,
                        largest_blob = std::uint64_t(3) << 30;

// The magic number of a zstd frame, least significant byte first. A plain file that happens to
// begin with it is treated as a frame too.
bool is_packed(std::string_view stored) { return stored.starts_with("\x28\xb5\x2f\xfd"); }

// For a frame that doesn't tell: block by block.
std::optional<std::uint64_t> count_blocks(std::string_view frame) {
  if (frame.size() < 6) return std::nullopt;
  static constexpr size_t dictionary[] = {0, 1, 2, 4};
  // Magic number (4 bytes), frame descriptor (1) and window descriptor (1) precede the dictionary
  // id, whose length the descriptor's two lowest bits choose. A frame that omits its content size
  // does have a window descriptor, so the 6 holds here.
  size_t at = 6 + dictionary[frame[4] & 3];
  std::uint64_t total = 0;
  while (at + 3 <= frame.size()) {
    auto byte = [&](size_t i) { return std::uint32_t(static_cast<unsigned char>(frame[at + i])); };
    // Bit 0 marks the last block, bits 1 and 2 are the type, the rest is the size. Bytes 45 00 00
    // (hex) give a last block of type 2 with 8 bytes.
    const std::uint32_t head = byte(0) | byte(1) << 8 | byte(2) << 16, type = head >> 1 & 3, size = head >> 3;
    if (type == 3) return std::nullopt;
    // A compressed block only tells its packed size, so it counts as the largest that a block may
    // be. The total is therefore an upper bound.
    total += type == 2 ? largest_block : size;
    // A block of type 1 stores a single byte that is repeated size times.
    at += 3 + (type == 1 ? 1 : size);
    if (at > frame.size()) return std::nullopt;
    if (head & 1) return total;
  }
  return std::nullopt;
}

// Unpacked straight into the emulator's memory. False when that isn't possible.
bool provide_raw(const Emulator& emulator, const std::string& name, std::string_view stored) {
  const auto size = unpacked_size(stored);
  if (!size || *size > most_at_once) return false;
  const auto address = std::uint32_t(emulator.integer(Export::blob_buf, std::uint32_t(*size)));
  std::uint8_t* const room = emulator.memory().at(address, *size);
  size_t length = stored.size();
  if (is_packed(stored)) {
    // The real length can be below *size, which may be just a bound; blob_raw gets both.
    length = ZSTD_decompress(room, *size, stored.data(), stored.size());
    if (ZSTD_isError(length)) {
      // The buffer goes back before the caller falls back to provide_stored.
      emulator.take_back(address, *size);
      return false;
    }
  } else {
    std::memcpy(room, stored.data(), stored.size());
  }
  const std::int32_t status = emulator.with(name, [&](std::uint32_t name_address) {
    return emulator.integer(Export::blob_raw, name_address, std::uint32_t(name.size()), address,
                            std::uint32_t(length), std::uint32_t(*size));
  });
  if (status != 0) emulator.fail(Export::blob_raw, " " + name);
  return true;
}

void provide_stored(const Emulator& emulator, const std::string& name, std::string_view stored) {
  const std::int32_t status = emulator.with(name, [&](std::uint32_t name_address) {
    return emulator.with(stored, [&](std::uint32_t address) {
      return emulator.integer(Export::blob, name_address, std::uint32_t(name.size()), address,
                              std::uint32_t(stored.size()));
    });
  });
  if (status != 0) emulator.fail(Export::blob, " " + name);
}

}  // namespace

std::optional<std::uint64_t> unpacked_size(std::string_view stored) {
  if (!is_packed(stored)) return stored.size();
  const unsigned long long told = ZSTD_getFrameContentSize(stored.data(), stored.size());
  if (told == ZSTD_CONTENTSIZE_ERROR) return std::nullopt;
  return told == ZSTD_CONTENTSIZE_UNKNOWN ? count_blocks(stored) : std::optional<std::uint64_t>(told);
}

void provide_blob(const Emulator& emulator, const std::filesystem::path& blobs, const std::string& name,
                  HostTimes& times) {
  const auto begin = Clock::now();
  std::string stored;
  try {
    if (!is_blob_name(name)) throw Error("not a flat file name");
    stored = files::read(blobs / name, largest_blob);
  } catch (const Error&) {
    times.reading_blobs += Clock::now() - begin;
    return emulator.with(name, [&](std::uint32_t address) {
      emulator.call(Export::blob_failed, address, std::uint32_t(name.size()));
    });
  }
  const auto read = Clock::now();
  times.reading_blobs += read - begin;
  if (!provide_raw(emulator, name, stored)) provide_stored(emulator, name, stored);
  times.providing_blobs += Clock::now() - read;
}

}  // namespace kivo::compute
