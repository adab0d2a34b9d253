#include "runtime/host/accept_queue.h"

#include <fcntl.h>

#include "common/error.h"

namespace kivo::host {

AcceptQueue::AcceptQueue(uint16_t port, size_t capacity) : port_(port), capacity_(capacity) {
  if (!capacity) throw Error("a queue of no connections");
  int ends[2];
  if (pipe2(ends, O_CLOEXEC | O_NONBLOCK)) throw Error::system("cannot make a pipe");
  wake_read_ = Fd(ends[0]);
  wake_write_ = Fd(ends[1]);
}

void AcceptQueue::push(QueuedConnection connection) {
  std::lock_guard lock(lock_);
  if (closed_) throw Error("the cluster has ended");
  if (waiting_.size() >= capacity_) throw Error("the accept queue is full");
  if (waiting_.empty()) (void)!write(wake_write_.get(), "", 1);
  waiting_.push_back(std::move(connection));
}

std::optional<QueuedConnection> AcceptQueue::pop() {
  std::lock_guard lock(lock_);
  if (waiting_.empty()) return {};
  std::optional<QueuedConnection> first = std::move(waiting_.front());
  waiting_.pop_front();
  char byte;
  if (waiting_.empty()) (void)!read(wake_read_.get(), &byte, 1);
  return first;
}

void AcceptQueue::close() {
  std::deque<QueuedConnection> refused;
  std::lock_guard lock(lock_);
  closed_ = true;
  waiting_.swap(refused);
  char byte;
  if (!refused.empty()) (void)!read(wake_read_.get(), &byte, 1);
}

}  // namespace kivo::host
