#include "common/clerk_protocol.h"

#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <cstring>

#include "common/error.h"
#include "common/files.h"
#include "common/text.h"

namespace kivo::clerk {
namespace {

constexpr std::size_t longest_line = 16 << 10;

// With room for one descriptor, as the system wants it.
union Enclosed {
  cmsghdr head;
  char bytes[CMSG_SPACE(sizeof(int))];
};

Fd in_memory(std::string_view text) {
  Fd file(::memfd_create("kivo-clerk", MFD_CLOEXEC));
  if (!file) throw Error::system("cannot make a file in memory");
  files::write(file, text);
  ::lseek(file.get(), 0, SEEK_SET);
  return file;
}

}  // namespace

void send(const Fd& socket, std::string_view name, std::string_view record, std::string_view text) {
  const std::string line = std::string(name) + ' ' + std::string(record) + '\n';
  if (line.size() > longest_line) throw Error("A question or an answer is too long");
  const Fd file = text.size() > long_text ? in_memory(text) : Fd();
  iovec parts[] = {{const_cast<char*>(line.data()), line.size()},
                   {const_cast<char*>(text.data()), file ? 0 : text.size()}};
  msghdr message = {};
  message.msg_iov = parts;
  message.msg_iovlen = 2;
  Enclosed enclosed = {};
  if (file) {
    message.msg_control = enclosed.bytes;
    message.msg_controllen = sizeof enclosed;
    enclosed.head = {CMSG_LEN(sizeof(int)), SOL_SOCKET, SCM_RIGHTS};
    const int number = file.get();
    std::memcpy(CMSG_DATA(&enclosed.head), &number, sizeof number);
  }
  while (::sendmsg(socket.get(), &message, MSG_NOSIGNAL) < 0)
    if (errno != EINTR) throw Error("The other side has gone", "closed");
}

std::optional<Message> receive(const Fd& socket, bool waits) {
  std::string content(longest_line + long_text, '\0');
  iovec part = {content.data(), content.size()};
  msghdr message = {};
  message.msg_iov = &part;
  message.msg_iovlen = 1;
  Enclosed enclosed = {};
  message.msg_control = enclosed.bytes;
  message.msg_controllen = CMSG_LEN(sizeof(int));  // no room for a second one, which nobody would close
  ssize_t size;
  while ((size = ::recvmsg(socket.get(), &message, MSG_CMSG_CLOEXEC | (waits ? 0 : MSG_DONTWAIT))) < 0) {
    if (errno == EAGAIN) return std::nullopt;
    if (errno != EINTR) throw Error::system("cannot receive a message");
  }
  Message received;
  if (const cmsghdr* head = CMSG_FIRSTHDR(&message); head && head->cmsg_type == SCM_RIGHTS) {
    int number;
    std::memcpy(&number, CMSG_DATA(head), sizeof number);
    received.file = Fd(number);
  }
  if (size == 0) throw Error("The other side has gone", "closed");
  content.resize(std::size_t(size));
  std::string_view rest = content, line = cut(rest, '\n');
  received.name = cut(line, ' ');
  received.record = line;
  received.text = rest;
  return received;
}

}  // namespace kivo::clerk
