/*
 * Passes modules from a bounded queue through worker threads to a list of results, which the
 * submitter collects. A slot stays pending from its submission until its result is taken, and is
 * refused in between. One mutex guards this state, but compiling happens outside it.
 */
#include "runtime/compute/machine/translations.h"

#include <utility>

#include "common/error.h"

namespace kivo::compute {
namespace {

constexpr size_t most_waiting = 32, stack = 8 << 20;
constexpr int until_collection = 256;  // compiled modules that nobody has any more still take room

Translation compile(engine::Store& store, std::uint32_t slot, const std::vector<std::uint8_t>& bytes) {
  Translation made{.module = {}, .slot = slot, .size = bytes.size()};
  const auto begin = Clock::now();
  try {
    made.module = store.compile(bytes);
  } catch (const Error&) {  // the emulator does without it
  }
  made.took = Clock::now() - begin;
  return made;
}

}  // namespace

Translator::Translator() {
  try {
    for (size_t i = 0; i < threads_.size(); ++i)
      threads_[i] = Thread(
          "compute-jit-" + std::to_string(i), [this] { work(); }, stack);
  } catch (...) {
    // The destructor doesn't run when a constructor throws, so threads that have started are ended
    // here.
    stop();
    throw;
  }
}

Translator::~Translator() { stop(); }

void Translator::stop() {
  {
    Lock lock(mutex_);
    // Set under the lock, else a worker between its check and its wait could miss the wake-up.
    stopping_ = true;
  }
  wanted_.notify_all();
  for (Thread& thread : threads_) thread.join();
}

void Translator::submit(engine::Store& store, std::uint32_t slot, std::vector<std::uint8_t> bytes) {
  Lock lock(mutex_);
  if (!pending_.insert(slot).second) return;
  if (queue_.size() < most_waiting) {
    queue_.push_back({slot, std::move(bytes)});
    return wanted_.notify_one();
  }
  // With 32 jobs waiting, the caller compiles this one itself, unlocked so that the workers can go
  // on.
  lock.unlock();
  ++inline_;
  Translation made = compile(store, slot, bytes);
  lock.lock();
  ready_.push_back(std::move(made));
}

void Translator::work() {
  engine::Store store({.guest_stack = stack / 2, .threads = true, .exceptions = false});
  int compiled = 0;
  Lock lock(mutex_);
  while (true) {
    while (!stopping_ && queue_.empty()) wanted_.wait(lock);
    if (stopping_) return;
    const Job job = std::move(queue_.front());
    queue_.pop_front();
    // Counts a job that is in neither list, so that take_all doesn't return without it.
    ++working_;
    lock.unlock();
    Translation made = compile(store, job.slot, job.bytes);
    if (++compiled % until_collection == 0) store.collect();
    lock.lock();
    --working_;
    ready_.push_back(std::move(made));
    done_.notify_all();
  }
}

std::vector<Translation> Translator::take() {
  Lock lock(mutex_);
  return take_locked();
}

std::vector<Translation> Translator::take_all() {
  Lock lock(mutex_);
  while (!queue_.empty() || working_ > 0) done_.wait(lock);
  return take_locked();
}

std::vector<Translation> Translator::take_locked() {
  for (const Translation& made : ready_) pending_.erase(made.slot);
  return std::exchange(ready_, {});
}

}  // namespace kivo::compute
