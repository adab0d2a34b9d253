/*
 * Accepts connections on a thread of its own and holds them in a bounded queue until somebody pops
 * them. AcceptLoop's thread polls the listener and pushes; the queue keeps one byte in its pipe
 * while connections wait, so the read end can be polled for work. push, pop and close all change
 * the queue and the pipe under one lock, which keeps the two in step.
 */
#include "runtime/host/accept_queue.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>

#include <chrono>
#include <thread>
#include <tuple>

#include "common/error.h"

namespace kivo::host {
namespace {

std::pair<Fd, Fd> make_channel() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC | O_NONBLOCK)) throw Error::system("cannot make a pipe");
  return {Fd(ends[0]), Fd(ends[1])};
}

void accept_all(const Fd& listener, AcceptQueue& queue, const Fd& stop) {
  pollfd entries[] = {{listener.get(), POLLIN, 0}, {stop.get(), POLLIN, 0}};
  for (;;) {
    if (poll(entries, 2, -1) < 0 && errno != EINTR) return;
    // The loop's destructor closes the other end of this pipe, which poll reports as a hang-up.
    if (entries[1].revents) return;
    Address peer;
    socklen_t size = sizeof peer.v6;
    Fd connection(accept4(listener.get(), &peer.any, &size, SOCK_CLOEXEC | SOCK_NONBLOCK));
    const int failure = connection ? 0 : errno;
    if (connection) try {
        queue.push({std::move(connection), peer, false});
      } catch (const Error&) {  // it is full, or closed
      }
    else if (failure != EAGAIN && failure != EINTR && failure != ECONNABORTED)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));  // as without free descriptors
  }
}

}  // namespace

AcceptQueue::AcceptQueue(uint16_t port, size_t capacity) : port_(port), capacity_(capacity) {
  if (!capacity) throw Error("a queue of no connections");
  std::tie(wake_read_, wake_write_) = make_channel();
}

void AcceptQueue::push(QueuedConnection connection) {
  Lock lock(lock_);
  if (closed_) throw Error("the cluster has ended");
  if (waiting_.size() >= capacity_) throw Error("the accept queue is full");
  // Written only when the queue stops being empty: three pushes in a row leave one byte, and the
  // pop that takes the last connection reads it.
  if (waiting_.empty()) (void)!write(wake_write_.get(), "", 1);
  waiting_.push_back(std::move(connection));
}

std::optional<QueuedConnection> AcceptQueue::pop() {
  Lock lock(lock_);
  if (waiting_.empty()) return {};
  std::optional<QueuedConnection> first = std::move(waiting_.front());
  waiting_.pop_front();
  char byte;
  if (waiting_.empty()) (void)!read(wake_read_.get(), &byte, 1);
  return first;
}

void AcceptQueue::close() {
  // Declared before the lock, so it is destroyed after it: the refused connections go without
  // holding up other threads.
  std::deque<QueuedConnection> refused;
  Lock lock(lock_);
  closed_ = true;
  waiting_.swap(refused);
  char byte;
  if (!refused.empty()) (void)!read(wake_read_.get(), &byte, 1);
}

AcceptLoop::AcceptLoop(Fd listener, std::shared_ptr<AcceptQueue> queue) {
  // A connection may vanish between poll and accept; a blocking accept would then hang and miss
  // the stop.
  if (fcntl(listener.get(), F_SETFL, fcntl(listener.get(), F_GETFL) | O_NONBLOCK) < 0)
    throw Error::system("cannot make a socket non-blocking");
  auto [stop, end] = make_channel();
  stop_ = std::move(end);
  // Shared with the thread's function, so both descriptors last as long as it needs them.
  auto given = std::make_shared<std::pair<Fd, Fd>>(std::move(listener), std::move(stop));
  thread_ = Thread("accept-" + std::to_string(queue->port()),
                   [given, queue] { accept_all(given->first, *queue, given->second); });
}

AcceptLoop::~AcceptLoop() {
  // Has to come before the join, or the thread would stay in poll and the join would never return.
  stop_.reset();
  thread_.join();
}

}  // namespace kivo::host
