// Threads with a name and a stack of chosen size.
#pragma once

#include <pthread.h>

#include <cstddef>
#include <functional>
#include <string>

namespace kivo {

class Thread {
 public:
  static constexpr size_t default_stack = 2 << 20;

  Thread() = default;

  // Runs `body`, which must not throw. Throws an Error if the machine has no room
  // for another thread. The system keeps the first 15 bytes of the name.
  Thread(const std::string& name, std::function<void()> body, size_t stack = default_stack);

  Thread(Thread&& other) noexcept;
  Thread& operator=(Thread&& other) noexcept;
  ~Thread() { join(); }

  // Both do nothing for a thread that was joined or detached before.
  void join();
  void detach();

 private:
  pthread_t thread_ = {};
  bool running_ = false;
};

}  // namespace kivo
