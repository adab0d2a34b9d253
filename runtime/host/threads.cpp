/*
 * Starts further threads for a guest and runs guest code in instances. thread_spawn takes a
 * number, starts a detached host thread and answers without waiting for it; run_thread then builds
 * a GuestInstance on that thread and calls the program's entry with the number and the argument.
 * While an instance lives, its store stands in the guest's list under stores_lock, which is how it
 * can be stopped from another thread. outcome_of turns whatever a body throws into an Outcome, so
 * no exception leaves the thread's body that way.
 */
#include "runtime/host/threads.h"

#include <unistd.h>

#include "common/thread.h"

namespace kivo::host {
namespace {

constexpr uint32_t first_id_beyond = 0x20000000;

// 0 when there is none left.
uint32_t take_id(std::atomic<uint32_t>& next) {
  uint32_t id = next;
  // A failed exchange loads the current value into id, so the limit is tested again before the
  // next try. The counter stops at the limit and can't wrap round to numbers in use: 0x1fffffff is
  // still handed out, after that the answer is 0.
  while (id < first_id_beyond && !next.compare_exchange_weak(id, id + 1)) {
  }
  return id < first_id_beyond ? id : 0;
}

void run_thread(Guest& guest, uint32_t id, uint32_t argument) {
  if (guest.finished->done()) return;
  (void)!nice(guest.threads->nice);  // of this thread alone
  // The outcome can't tell this: an exit with status 0 looks like a plain return.
  bool returned = false;
  Outcome outcome = outcome_of([&] {
    GuestInstance instance(guest, guest.threads->program, guest.threads->linker);
    instance.run("wasi_thread_start", {id, argument});
    returned = true;
  });
  // What ends a thread otherwise ends the guest.
  if (!returned) guest.finish(std::move(outcome));
}

int32_t thread_spawn(Call& call, uint32_t argument) {
  // Negative, so the guest can tell it from a number, which is at least 1.
  constexpr int32_t refused = -int32_t(Errno::again);
  auto& threads = call.guest.threads;
  if (call.guest.finished->done() || !threads) return refused;
  uint32_t id = take_id(threads->next_id);
  if (!id) return refused;
  try {
    std::string name = threads->guest_name + "-" + std::to_string(id);
    // The detached thread shares ownership, so the guest outlives it.
    auto guest = call.guest.shared_from_this();
    Thread(
        name, [=] { run_thread(*guest, id, argument); }, 2 * threads->program.settings().guest_stack)
        .detach();
  } catch (const Error&) {
    return refused;
  }
  return int32_t(id);
}

constexpr Import functions[] = {{"wasi", "thread-spawn", plain<thread_spawn>}};

}  // namespace

const Imports thread_functions = functions;

// The store is registered before the program is instantiated, so a stop reaches code that runs
// this early. Members go in reverse order: the instance first, then the registration, then the
// store, which is therefore off the list before it is destroyed.
GuestInstance::GuestInstance(Guest& guest, const engine::Module& program, const engine::Linker& linker)
    : program_(program), call_{guest, {}}, store_(program.settings(), &call_), running_(*this) {
  instance_ = store_.instantiate(program, linker);
  if (guest.shared_memory) {
    call_.memory = Memory(store_.memory(*guest.shared_memory));
  } else if (auto exported = instance_->find("memory")) {
    auto* memory = std::get_if<engine::Memory>(&*exported);
    if (memory && !memory->shared()) call_.memory = Memory(*memory);
  }
  instance_->start();
}

GuestInstance::Running::Running(GuestInstance& instance) : instance(instance) {
  Guest& guest = instance.call_.guest;
  Lock lock(guest.stores_lock);
  guest.stores.push_back(&instance.store_);
  if (guest.finished->done()) instance.store_.stop();  // finish() came before
}

GuestInstance::Running::~Running() {
  Guest& guest = instance.call_.guest;
  Lock lock(guest.stores_lock);
  std::erase(guest.stores, &instance.store_);
  instance.call_.memory = {};
}

void GuestInstance::run(std::string_view name, std::initializer_list<uint32_t> parameters) {
  std::vector<engine::Type> types(parameters.size(), engine::Type::i32);
  std::vector<engine::Word> words(parameters.begin(), parameters.end());
  instance_->function(name, {types, {}}).call(words);
}

std::optional<engine::Memory> GuestInstance::first_memory() const {
  for (const auto& [name, type] : program_.exports())
    if (std::holds_alternative<engine::MemoryType>(type))
      return std::get<engine::Memory>(*instance_->find(name));
  return {};
}

Outcome outcome_of(const std::function<void()>& body) {
  try {
    body();
    return {};
  } catch (const Exit& exit) {
    return {.status = exit.status};
  } catch (const Error& error) {
    return {.error = error};
  } catch (const std::exception& error) {
    return {.error = Error(error.what())};
  } catch (...) {
    return {.error = Error("unknown error")};
  }
}

}  // namespace kivo::host
