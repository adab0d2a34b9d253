// A connection: bytes both ways, plain or encrypted.
//
//   Stream mail = co_await connect("mail.example", 587);
//   if (!mail) co_return mail.failure();
//   while (mail.received().find('\n') == npos && co_await mail.receive()) {}
//
// Whatever waits has a limit, so that nobody who says nothing, or takes nothing, is kept for ever.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "guests/lib/loop.h"

namespace kivo::guests {

// What an encrypted stream puts between the bytes and its descriptor (tls.h).
class Encryption {
 public:
  enum { wants_to_read = -1, wants_to_write = -2, failed = -3 };
  virtual ~Encryption() = default;
  virtual int read(char* bytes, int size) = 0;  // 0 at the end; else as above
  virtual int write(const char* bytes, int size) = 0;
};

class Stream {
 public:
  Stream() = default;
  explicit Stream(int descriptor) : descriptor_(descriptor) {}
  Stream(Stream&& other) noexcept { *this = std::move(other); }
  Stream& operator=(Stream&& other) noexcept;
  ~Stream();

  explicit operator bool() const { return descriptor_ >= 0; }
  const std::string& failure() const { return failure_; }  // why there is no connection, or no more

  // What has come and isn't used up yet. It moves when more is received.
  std::string_view received() const { return std::string_view(buffer_).substr(used_); }
  void use_up(size_t size) { used_ += size; }

  // Makes room for so many bytes in all, when much is known to come; and gives away what they lie in once
  // they are here, without a copy: they are its end.
  void expect(size_t size) { buffer_.reserve(used_ + size); }
  std::string take(size_t size);

  // Waits for more bytes and adds them to received(). False at the end, after a failure and after `limit`.
  Task<bool> receive(Time limit = minute);

  // Since when the other side has been waited for to say something; never if it isn't.
  Time silent_since() const { return silent_since_; }

  // False after a failure, or when the other side has taken nothing for `limit`.
  Task<bool> write(std::string_view bytes, Time limit = minute);

  // Tells the other side that nothing more comes, and lets it go: for a stream that others wait for. Its
  // descriptor stays open until the stream is destroyed.
  void hang_up();

  // Goes on encrypted.
  void encrypt(std::unique_ptr<Encryption> encryption) { encryption_ = std::move(encryption); }
  int descriptor() const { return descriptor_; }

  static Stream failed(std::string why);

 private:
  bool fail(const char* why);

  int descriptor_ = -1;
  std::unique_ptr<Encryption> encryption_;
  std::string buffer_, failure_;
  size_t used_ = 0;
  size_t written_ = 0;  // since others had a turn
  bool much_ = false;   // has come the last time
  Time silent_since_ = never;
};

// Connects to a machine, by name or address.
Task<Stream> connect(std::string host, int port, Time limit = 10 * second);

}  // namespace kivo::guests
