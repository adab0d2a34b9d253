// Name lookups that guests start.
#include <sys/socket.h>

#include "runtime/host/background.h"
#include "runtime/host/channel.h"
#include "runtime/host/imports.h"
#include "runtime/host/lookup.h"

namespace kivo::host {
namespace {

// Serves both the lookups here and the descriptors that notify_channel wraps for other callers.
class NotifyChannel final : public Channel {
 public:
  explicit NotifyChannel(Fd host) : Channel(std::move(host), true, false, Mode::always_nonblocking) {}
};

// One of the lookups that may run at the same time, in all guests together.
class Turn {
 public:
  static std::shared_ptr<Turn> take() {
    // fetch_add returns the count before this caller: 15 grants the sixteenth turn, 16 refuses and
    // takes the addition back. Adding first means that two threads can't both get the last turn.
    if (running_.fetch_add(1) < most) return std::make_shared<Turn>();
    --running_;
    return nullptr;
  }
  ~Turn() { --running_; }

 private:
  static constexpr int most = 16;
  static inline std::atomic<int> running_ = 0;
};

std::string encode(const Lookup& lookup) {
  constexpr size_t address_size = 16;
  // One byte for the result, then 17 for each address: 4 or 6, and 16 bytes of address. An IPv4
  // address fills the first four and leaves zeros behind it, so one of each kind makes 1 + 2 * 17
  // = 35 bytes.
  std::string answer(1, lookup.result);
  for (const Address& address : lookup.addresses) {
    std::string bytes(address_size, '\0');
    if (address.is_v4())
      std::memcpy(bytes.data(), &address.v4.sin_addr, sizeof address.v4.sin_addr);
    else
      std::memcpy(bytes.data(), &address.v6.sin6_addr, sizeof address.v6.sin6_addr);
    answer += (address.is_v4() ? '\4' : '\6') + bytes;
  }
  return answer;
}

void resolve(Call& call, uint32_t text, uint32_t size, uint32_t family, uint32_t out) {
  std::string name = read_text(call.memory, text, size, out);
  // Family 0 asks for both kinds.
  if ((family && family != 4 && family != 6) || name.empty() || name.find('\0') != name.npos)
    throw Errno::inval;
  int host_family = family == 4 ? AF_INET : family == 6 ? AF_INET6 : AF_UNSPEC;

  Pair pair;
  auto channel = std::make_shared<NotifyChannel>(std::move(pair.guest));
  // The guest gets its descriptor at once and reads the answer there later. With no turn left it
  // gets a try_again answer the same way, so it needs no second path for a busy host.
  if (auto turn = Turn::take()) {
    auto end = std::make_shared<Fd>(std::move(pair.host));
    start_background("kivo-resolve", [name, host_family, end, turn = std::move(turn)]() mutable {
      std::string answer = encode(look_up(name, host_family));
      // Given back before the answer goes out, so a guest that reads it and asks again at once
      // doesn't find its own old lookup in the way.
      turn.reset();
      send_all(end->get(), answer);
    });
  } else {
    send_all(pair.host.get(), encode({Lookup::try_again, {}}));
  }
  call.memory.write(out, call.guest.descriptors.insert(std::move(channel)));
}

constexpr Import functions[] = {
    {"kivo_net", "resolve", answers<resolve>},
    {"revid_net", "resolve", answers<resolve>},
};

}  // namespace

const Imports resolve_functions = functions;

std::shared_ptr<Descriptor> notify_channel(Fd channel) {
  return std::make_shared<NotifyChannel>(std::move(channel));
}

}  // namespace kivo::host
