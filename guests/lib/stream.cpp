#include "guests/lib/stream.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "guests/lib/system.h"

namespace kivo::guests {
namespace {

constexpr size_t piece = 64 << 10;
char scratch[piece];  // of whoever reads just now

}  // namespace

Stream& Stream::operator=(Stream&& other) noexcept {
  std::swap(descriptor_, other.descriptor_);
  std::swap(encryption_, other.encryption_);
  std::swap(buffer_, other.buffer_);
  std::swap(failure_, other.failure_);
  std::swap(used_, other.used_);
  return *this;
}

Stream::~Stream() {
  encryption_.reset();
  if (descriptor_ >= 0) close(descriptor_);
}

Stream Stream::failed(std::string why) {
  Stream none;
  none.failure_ = std::move(why);
  return none;
}

bool Stream::fail(const char* why) {
  if (failure_.empty()) failure_ = why;
  return false;
}

std::string Stream::take(size_t size) {
  std::string rest = buffer_.substr(used_ + size);
  buffer_.resize(std::exchange(used_, 0) + size);
  return std::exchange(buffer_, std::move(rest));
}

Task<bool> Stream::receive(Time limit) {
  if (descriptor_ < 0) co_return false;
  if (used_ == buffer_.size()) {
    // Who is silent keeps no room for what was said before.
    if (buffer_.capacity() > 4096) buffer_ = std::string();
    buffer_.clear();
    used_ = 0;
  } else if (used_ > buffer_.size() / 2) {
    buffer_.erase(0, used_);
    used_ = 0;
  }
  struct Silence {
    Time& since;
    ~Silence() { since = never; }
  } silence{silent_since_};
  silent_since_ = now();
  for (const Time until = limit == never ? never : now() + limit;;) {
    int size = Encryption::wants_to_read;
    if (encryption_) size = encryption_->read(scratch, piece);  // it may hold what came before
    if (size == Encryption::wants_to_read && !co_await readable(descriptor_, until))
      co_return fail("nothing came for too long");
    if (size == Encryption::wants_to_write && !co_await writable(descriptor_, until))
      co_return fail("the other side takes nothing");
    if (!encryption_) {
      if (std::exchange(much_, false)) co_await SpareTime();
      size = int(read(descriptor_, scratch, piece));
      if (size < 0 && (errno == EAGAIN || errno == EINTR)) continue;
      if (size < 0) co_return fail(strerror(errno));
    } else if (size == Encryption::failed) {
      co_return fail("the encryption failed");
    }
    if (size == 0) co_return fail("the other side hung up");
    if (size < 0) continue;
    much_ = size >= int(piece / 4);
    buffer_.append(scratch, size);
    co_return true;
  }
}

Task<bool> Stream::write(std::string_view bytes, Time limit) {
  if (descriptor_ < 0) co_return false;
  while (!bytes.empty()) {
    const int most = int(std::min<size_t>(bytes.size(), 1 << 20));
    int size;
    if (encryption_) {
      size = encryption_->write(bytes.data(), most);
      if (size == Encryption::failed) co_return fail("the encryption failed");
    } else {
      size = int(::write(descriptor_, bytes.data(), most));
      if (size < 0 && errno == EINTR) continue;
      if (size < 0 && errno != EAGAIN) co_return fail(strerror(errno));
      if (size < 0) size = Encryption::wants_to_write;
    }
    if (size == Encryption::wants_to_read && !co_await readable(descriptor_, now() + limit))
      co_return fail("nothing came for too long");
    if (size == Encryption::wants_to_write && !co_await writable(descriptor_, now() + limit))
      co_return fail("the other side takes nothing");
    if (size < 0) continue;
    bytes.remove_prefix(size);
    written_ += size;
    if (written_ < 512 << 10) continue;
    written_ = 0;  // one who takes all at once doesn't keep the others waiting
    co_await SpareTime();
  }
  co_return true;
}

void Stream::hang_up() {
  if (descriptor_ >= 0) shutdown(descriptor_, SHUT_RDWR);
}

Task<Stream> connect(std::string host, int port, Time limit) {
  const int descriptor = sys::connect(host, port, int(limit));
  if (descriptor < 0) co_return Stream::failed(strerror(-descriptor));
  Stream stream(descriptor);
  const bool in_time = co_await writable(descriptor, now() + limit);
  const int failure = in_time ? sys::connected(descriptor) : ETIMEDOUT;
  if (failure) co_return Stream::failed(strerror(failure));
  co_return std::move(stream);
}

}  // namespace kivo::guests
