// Connections between this machine and the emulated one. For this room.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "common/fd.h"
#include "runtime/compute/app/outbound.h"
#include "runtime/compute/machine/emulator.h"

namespace kivo::compute {

// What connections the emulator tells of.
enum class Event : std::uint8_t {
  console = 1,
  blob = 3,
  connect = 4,  // the app asks for a way out
  established = 5,
  data = 6,
  finished = 7,  // the app sends no more
  closed = 8,    // or refused
};

class MachineNetwork {
 public:
  // The app listens on `port` in there.
  MachineNetwork(Fd listener, std::vector<Outbound> ways, std::uint16_t port);

  // Moves what can be moved without waiting. New clients come in only once the app is ready.
  void pass(const Emulator& emulator, bool ready);

  // Tries whether the app accepts connections.
  void probe(const Emulator& emulator);
  bool app_answers() const { return app_answers_; }

  void connect_out(const Emulator& emulator, std::uint32_t id, const std::string& name, std::uint16_t port);
  void handle(const Emulator& emulator, Event event, std::uint32_t id, std::string_view data);

  // Something is on its way that a machine which sleeps would lose.
  bool sends() const { return !leaving_.empty(); }
  bool connects() const { return !outgoing_.empty(); }

  // Tells the app that nobody answers where it is still connecting to.
  void give_up_connecting(const Emulator& emulator);

  struct Counts {
    std::uint64_t inbound = 0, outbound = 0, refused = 0;
  };
  const Counts& counts() const { return counts_; }

 private:
  struct Connection {
    Fd socket;
    std::string to_host;  // what the socket hasn't taken yet, from `sent` on
    size_t sent = 0;
    Clock::time_point last_taken = Clock::now();
    bool app_finished = false, write_shut = false, host_finished = false;
  };
  struct Attempt;  // to connect, on a thread of its own

  void accept(const Emulator& emulator);
  void forward(const Emulator& emulator, std::uint32_t id, Connection& connection);
  void answer_attempts(const Emulator& emulator);
  void see_off();
  void handle_probe(const Emulator& emulator, Event event);
  static void flush(Connection& connection);

  const Fd listener_;
  const std::vector<Outbound> ways_;
  const std::uint16_t port_;
  std::map<std::uint32_t, Fd> pending_;  // clients that the app hasn't accepted yet
  std::map<std::uint32_t, Connection> established_;
  std::vector<Connection> leaving_;  // the app has hung up, and the client still reads
  std::map<std::uint32_t, std::shared_ptr<Attempt>> outgoing_;
  std::uint32_t probe_ = 0;  // its connection, while one is open
  Clock::time_point next_probe_{};
  bool app_answers_ = false;
  Counts counts_;
};

}  // namespace kivo::compute
