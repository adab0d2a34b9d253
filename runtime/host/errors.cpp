/*
 * Translates the machine's errno values into the numbers that guests see, and those into text for
 * people. Both directions search one table from the top, so the first match decides. from_errno
 * has an answer for any number, as one without an entry becomes Errno::io. text goes back through
 * the same table to borrow the system's message, and falls back to the bare number.
 */
#include "runtime/host/errors.h"

#include <cerrno>
#include <system_error>

namespace kivo::host {
namespace {

// Two host numbers may share a guest number: ENOTSUP and EOPNOTSUPP both become notsup, and text
// then takes the message of the one listed first. A host number left out here reaches guests as
// io.
constexpr struct {
  int number;
  Errno told;
} table[] = {
    {0, Errno::success},
    {EPERM, Errno::perm},
    {ENOENT, Errno::noent},
    {EINTR, Errno::intr},
    {ENXIO, Errno::nxio},
    {E2BIG, Errno::toobig},
    {EBADF, Errno::badf},
    {ENOMEM, Errno::nomem},
    {EACCES, Errno::acces},
    {EFAULT, Errno::fault},
    {EBUSY, Errno::busy},
    {EEXIST, Errno::exist},
    {EXDEV, Errno::xdev},
    {ENOTDIR, Errno::notdir},
    {EISDIR, Errno::isdir},
    {EINVAL, Errno::inval},
    {ENFILE, Errno::nfile},
    {EMFILE, Errno::mfile},
    {ENOTTY, Errno::notty},
    {ETXTBSY, Errno::txtbsy},
    {EFBIG, Errno::fbig},
    {ENOSPC, Errno::nospc},
    {ESPIPE, Errno::spipe},
    {EROFS, Errno::rofs},
    {EMLINK, Errno::mlink},
    {EPIPE, Errno::pipe},
    {ERANGE, Errno::range},
    {EAGAIN, Errno::again},
    {EINPROGRESS, Errno::inprogress},
    {EALREADY, Errno::already},
    {ENOTSOCK, Errno::notsock},
    {EDESTADDRREQ, Errno::destaddrreq},
    {EMSGSIZE, Errno::msgsize},
    {EPROTOTYPE, Errno::prototype},
    {ENOPROTOOPT, Errno::noprotoopt},
    {EPROTONOSUPPORT, Errno::protonosupport},
    {ENOTSUP, Errno::notsup},
    {EOPNOTSUPP, Errno::notsup},
    {EAFNOSUPPORT, Errno::afnosupport},
    {EADDRINUSE, Errno::addrinuse},
    {EADDRNOTAVAIL, Errno::addrnotavail},
    {ENETDOWN, Errno::netdown},
    {ENETUNREACH, Errno::netunreach},
    {ENETRESET, Errno::netreset},
    {ECONNABORTED, Errno::connaborted},
    {ECONNRESET, Errno::connreset},
    {ENOBUFS, Errno::nobufs},
    {EISCONN, Errno::isconn},
    {ENOTCONN, Errno::notconn},
    {ETIMEDOUT, Errno::timedout},
    {ECONNREFUSED, Errno::connrefused},
    {ELOOP, Errno::loop},
    {ENAMETOOLONG, Errno::nametoolong},
    {EHOSTUNREACH, Errno::hostunreach},
    {ENOTEMPTY, Errno::notempty},
    {EDQUOT, Errno::dquot},
    {ESTALE, Errno::stale},
    {ENOSYS, Errno::nosys},
    {EOVERFLOW, Errno::overflow},
    {ECANCELED, Errno::canceled},
    {EILSEQ, Errno::ilseq},
};

}  // namespace

Errno from_errno(int number) {
  for (const auto& entry : table)
    if (entry.number == number) return entry.told;
  return Errno::io;
}

std::string text(Errno error) {
  for (const auto& entry : table)
    if (entry.told == error) return std::generic_category().message(entry.number);
  // Reached for io, for example, which has no entry of its own: it reads "error 29".
  return "error " + std::to_string(int(error));
}

}  // namespace kivo::host
