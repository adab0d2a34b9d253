// How the functions that guests import are declared.
//
//   void fd_close(Call& call, uint32_t fd) { call.guest.descriptors.close(fd); }
//   uint32_t dup(Call& call, uint32_t fd) { return call.guest.descriptors.duplicate(fd); }
//
//   constexpr Import functions[] = {
//       {"wasi_snapshot_preview1", "fd_close", answers<fd_close>},
//       {"vidizud_os", "dup", values<dup>},
//   };
//
// Parameters are (u)int32_t and (u)int64_t, pointers uint32_t. The guest-side type
// follows from the C++ type. A failure is thrown as Errno, at any depth. Any other
// exception ends the guest: Exit, or an Error that becomes its outcome.
#pragma once

#include <type_traits>

#include "runtime/host/guest.h"

namespace kivo::host {

struct Import {
  const char* module;
  const char* name;
  const engine::HostFunction* function;
};

// Ends a guest with this status, from any depth of its calls.
struct Exit : Error {
  explicit Exit(int32_t status) : Error("exit with code " + std::to_string(status)), status(status) {}
  int32_t status;
};

// Ends a thread of a guest whose outcome is known.
struct Finished : Error {
  Finished() : Error("the guest has already finished") {}
};

namespace detail {

using engine::Type, engine::Word;

template <class T>
constexpr Type type_of = sizeof(T) == 8 ? Type::i64 : Type::i32;

template <class... T>
struct Types {
  static constexpr std::array<Type, sizeof...(T)> list = {type_of<T>...};
};

enum class Frame { answers, values, silent, plain };

template <Frame frame, auto body, class Result, class... T, size_t... at>
Word run(Call& call, const Word* words, std::index_sequence<at...>) {
  auto invoke = [&]() -> Word {
    if constexpr (std::is_void_v<Result>) {
      body(call, T(words[at])...);
      return 0;
    } else {
      return Word(uint32_t(body(call, T(words[at])...)));
    }
  };
  if constexpr (frame == Frame::plain) return invoke();

  if (call.guest.finished->done()) throw Finished();
  Word result;
  try {
    if (!call.memory) throw Errno::fault;
    result = invoke();
  } catch (Errno error) {
    result = frame == Frame::values ? -Word(error) : Word(error);
  }
  if (call.guest.finished->done()) throw Finished();
  return result;
}

template <Frame frame, auto body, class Result, class... T>
constexpr engine::HostFunction describe(Result (*)(Call&, T...)) {
  constexpr bool silent = frame == Frame::silent || (frame == Frame::plain && std::is_void_v<Result>);
  using Results = std::conditional_t<silent, Types<>, Types<int32_t>>;
  return {Types<T...>::list, Results::list, [](void* data, const Word* words) {
            return run<frame, body, Result, T...>(*static_cast<Call*>(data), words,
                                                  std::index_sequence_for<T...>());
          }};
}

template <Frame frame, auto body>
constexpr engine::HostFunction description = describe<frame, body>(body);

}  // namespace detail

// The guest receives the error number, 0 for success. `body` returns void or Errno.
template <auto body>
constexpr const engine::HostFunction* answers = &detail::description<detail::Frame::answers, body>;

// The guest receives the value that `body` returns, or the negated error number.
template <auto body>
constexpr const engine::HostFunction* values = &detail::description<detail::Frame::values, body>;

// The guest receives nothing, whether `body` fails or not.
template <auto body>
constexpr const engine::HostFunction* silent = &detail::description<detail::Frame::silent, body>;

// As it is: no look at the guest's stop flag, no errors by number.
template <auto body>
constexpr const engine::HostFunction* plain = &detail::description<detail::Frame::plain, body>;

// Each table lies in the file that has its functions. link.cpp offers them all to guests.
using Imports = std::span<const Import>;
extern const Imports guest_functions;   // arguments, environment, clocks, exit
extern const Imports thread_functions;  // for threaded guests only
extern const Imports file_functions;    // fd_...
extern const Imports path_functions;    // path_...
extern const Imports poll_functions;    // poll_oneoff
extern const Imports socket_functions, socket_option_functions, transfer_functions;  // vidizud_os, sock_...
extern const Imports resolve_functions, connect_functions;                           // kivo_net, revid_net
extern const Imports process_functions;  // the rest of vidizud_os, random numbers, discarded memory

}  // namespace kivo::host
