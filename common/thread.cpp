#include "common/thread.h"

#include <memory>
#include <utility>

#include "common/error.h"

namespace kivo {
namespace {

struct Start {
  std::string name;
  std::function<void()> body;
};

void* run(void* given) {
  std::unique_ptr<Start> start(static_cast<Start*>(given));
  pthread_setname_np(pthread_self(), start->name.substr(0, 15).c_str());
  start->body();
  return nullptr;
}

}  // namespace

Thread::Thread(const std::string& name, std::function<void()> body, size_t stack) {
  auto start = std::make_unique<Start>(name, std::move(body));
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  int failure = pthread_attr_setstacksize(&attributes, stack);
  if (!failure) failure = pthread_create(&thread_, &attributes, run, start.get());
  pthread_attr_destroy(&attributes);
  if (failure) throw Error::system("cannot start the thread " + name, failure);
  start.release();
  running_ = true;
}

Thread::Thread(Thread&& other) noexcept
    : thread_(other.thread_), running_(std::exchange(other.running_, false)) {}

Thread& Thread::operator=(Thread&& other) noexcept {
  join();
  thread_ = other.thread_;
  running_ = std::exchange(other.running_, false);
  return *this;
}

void Thread::join() {
  if (std::exchange(running_, false)) pthread_join(thread_, nullptr);
}

void Thread::detach() {
  if (std::exchange(running_, false)) pthread_detach(thread_);
}

}  // namespace kivo
