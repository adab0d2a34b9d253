#include "core/projects/manager.h"

#include <sys/stat.h>

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/beneath.h"
#include "common/clock.h"
#include "common/failures.h"
#include "common/files.h"
#include "common/http/lent_port.h"
#include "common/numbers.h"
#include "common/print.h"
#include "common/record.h"
#include "common/text.h"
#include "core/clerks/clerks.h"
#include "core/gateway/handler.h"
#include "core/projects/connection.h"
#include "core/records/rules.h"

namespace kivo::projects {
namespace asio = boost::asio;
namespace fs = std::filesystem;
using namespace std::chrono_literals;
namespace {

constexpr std::uint16_t usual_api_port = 54321;

// The port of the last time, as far as the setting makes sense.
std::uint16_t remembered_port(const std::optional<std::string>& setting) {
  return read_signed_number<std::uint16_t>(setting.value_or("")).value_or(usual_api_port);
}

// Each version of the runtime leaves some 100 MB there. What is needed all the same is made again.
void drop_unread_for_a_month(const fs::path& cache) try {
  for (const auto& file : fs::directory_iterator(cache)) {
    struct stat status;
    if (::lstat(file.path().c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
        std::uint64_t(status.st_atime) + 30 * 86'400 < unix_seconds())
      fs::remove(file);
  }
} catch (const fs::filesystem_error&) {  // there is none yet, or the next opening does it
}

}  // namespace

// ------------------------------------------------------------------------------ Opening and closing

Manager::Manager(std::shared_ptr<Installation> installation)
    : installation_(std::move(installation)),
      registry_(installation_->registry),
      runtimes_({installation_, routes_, power_}) {}

Task<std::shared_ptr<Manager>> Manager::open(Loops& loops, ManagerOptions options) {
  const auto installation =
      co_await Installation::open(options.data_directory, options.runtime, options.secrets);
  std::shared_ptr<Manager> manager(new Manager(installation));
  co_await manager->open_gateway(loops, options.api_port);

  const fs::path data = installation->registry.data_directory();
  manager->addon_ = co_await blocking([&] {
    return std::make_unique<functions::Addon>(functions::Addon::Options{
        data, options.function_runtime, installation->runtime.path, installation->telemetry});
  });
  for (const Project& project : manager->registry_.list())
    if (project.state == State::deleting || project.temporary)
      manager->background_.start(loops.next(), "removal of project " + project.id,
                                 finish_removal(manager, co_await manager->turn(project.id)));
    else
      co_await manager->recover(project);
  co_await manager->collect_retired();
  std::vector<fs::path> leftovers = {data / "cache" / "compute-files"};  // where secrets lay once
  co_await blocking([&] {
    drop_unread_for_a_month(data / "cache");
    for (const fs::path& folder : {data / "cache" / "backup-transfers", data / "function-preparations"}) try {
        files::private_dir(folder);
        for (const auto& left : fs::directory_iterator(folder)) leftovers.push_back(left.path());
      } catch (const std::exception& error) {
        print_line("Could not look into " + folder.string() + ": " + error.what());
      }
  });
  manager->background_.start(loops.next(), "removal of leftovers",
                             remove_leftovers(manager, std::move(leftovers)));
  co_return manager;
}

Task<> Manager::open_gateway(Loops& loops, std::optional<std::uint16_t> wanted) {
  const auto setting = registry_.setting("api_port");
  const std::uint16_t port = wanted.value_or(remembered_port(setting));
  const std::string refusal = sentence_of("api_port_in_use");
  std::optional<http::Listener> ipv4;
  try {
    ipv4 = co_await http::listen({"127.0.0.1", port});
  } catch (const Error&) {
    throw Error::because(refusal);
  }
  api_port_ = ipv4->address().port;
  gateway_.emplace(loops, gateway::handler(routes_, installation_->telemetry, api_port_),
                   gateway::server_options(routes_, api_port_));
  gateway_->serve(std::move(*ipv4));
  try {
    gateway_->serve(co_await http::listen({"::1", api_port_}));
  } catch (const Error& error) {
    // Clients that try IPv6 first would give their keys to whoever has it there.
    if (port != 0 && error.number() == EADDRINUSE) throw Error::because(refusal);
  }  // else a machine without IPv6
  if (setting != std::to_string(api_port_))
    co_await registry_.set_setting("api_port", std::to_string(api_port_));
}

// A project that can't be brought in order keeps its trouble to itself.
Task<> Manager::recover(Project project) {
  const auto turn = co_await this->turn(project.id);
  if (const auto trouble = co_await outcome(settle(project)))
    co_await installation_->note_state(project.id, State::error, trouble->message());
}

// Takes a while where there are very many files. What isn't gone when the application ends goes after its
// next start.
Task<> Manager::finish_removal(std::shared_ptr<Manager> manager, Turn turn) {
  const std::string& id = turn.project();
  // Its runtime may still be there. It ends at once, as nobody wants what it would write.
  co_await outcome(supervision::wait_for_earlier_runtime(manager->registry_.project_directory(id), 0s));
  const auto trouble = co_await outcome(manager->remove(turn));
  if (trouble && !manager->closing())
    co_await manager->installation_->note_state(id, State::deleting, trouble->message());
}

// The same goes for what was left when the application ended, such as by a restore.
Task<> Manager::remove_leftovers(std::shared_ptr<Manager> manager, std::vector<fs::path> leftovers) {
  for (const fs::path& path : leftovers) {
    const auto is_wanted = [&] { return !manager->closing(); };
    const auto trouble = co_await outcome(blocking([&] { beneath::remove(path, is_wanted); }));
    if (trouble && is_wanted())
      print_line(trouble->message());  // a runtime of the last run may still end there
  }
}

Task<> Manager::settle(Project project) {
  put_route(project);
  std::error_code next_start;
  fs::remove_all(registry_.project_directory(project.id) / "compute-cache", next_start);
  if (co_await take_pending_settings(project.id)) co_return;
  if (project.state != State::stopped && project.state != State::error)
    project.last_error = "The previous session ended unexpectedly; PostgreSQL will recover on start";
  project.state = State::stopped;
  co_await registry_.save(project);
}

// The next start finishes what was interrupted.
Task<bool> Manager::take_pending_settings(std::string project) {
  auto update = registry_.pending(project);
  if (!update) co_return false;
  update->next.state = State::stopped;
  update->next.last_error = "An interrupted settings update will finish on the next start";
  co_await registry_.save(update->next);
  put_route(update->next);
  co_return true;
}

// Comes to its end also when whoever waits for it is aborted, and with him the manager would go.
Task<> Manager::shutdown(Duration limit) {
  co_await asio::co_spawn(co_await asio::this_coro::executor, close(limit),
                          asio::bind_cancellation_slot(asio::cancellation_slot(), asio::use_awaitable));
}

Task<> Manager::close(Duration limit) {
  using namespace asio::experimental::awaitable_operators;
  closing_.raise();
  power_->cancel();
  Tasks patience;
  patience.start(co_await asio::this_coro::executor, "patience",
                 [](Runtimes& runtimes, Duration limit) -> Task<> {
                   co_await sleep_for(limit);
                   runtimes.kill_all();
                 }(runtimes_, limit));
  const auto failures =
      co_await (outcome(stop_all()) && outcome(gateway_->stop(10s)) && outcome(addon_->shutdown()));
  const auto everything = co_await everything_.write();
  co_await runtimes_.close();
  co_await installation_->clerks->stop();
  co_await patience.stop();
  co_await background_.stop();
  if (const auto& failure = std::get<0>(failures)) throw *failure;
}

// All at the same time, each as soon as nobody works on it any more.
Task<> Manager::stop_all() {
  const auto projects = registry_.list();
  std::vector<std::optional<Error>> failures(projects.size());
  const auto end = [](Manager& manager, std::string project, std::optional<Error>& failure) -> Task<> {
    auto own = co_await manager.projects_.write(project);
    const Turn turn = manager.turn(std::move(project), {}, std::move(own));
    const auto is_it = [&](const Project& one) { return one.id == turn.project(); };
    if (std::ranges::any_of(manager.registry_.list(), is_it))  // nobody has deleted it meanwhile
      failure = co_await outcome(manager.stop(turn));
  };
  Tasks stops;
  for (size_t i = 0; i < projects.size(); i++)
    stops.start(co_await asio::this_coro::executor, "stopping project " + projects[i].id,
                end(*this, projects[i].id, failures[i]));
  co_await stops.join();

  std::string message;
  for (const auto& failure : failures)
    if (failure) message += (message.empty() ? "" : "; ") + failure->message();
  if (!message.empty()) throw Error(message);
}

// Secrets that nobody uses go, with the folder of a project whose creation never came to its end. What can't
// be removed now is tried again another time.
Task<> Manager::collect_retired(std::optional<std::string> project) {
  for (const installation::Retired& secrets : registry_.retired(project)) {
    const auto trouble = co_await outcome(blocking([&] {
      if (!registry_.has(secrets.project)) beneath::remove(registry_.project_directory(secrets.project));
      installation_->secrets->remove(secrets.reference);
    }));
    if (!trouble) co_await outcome(registry_.forget_retired(secrets.reference));  // else the next ones may go
  }
}

// ------------------------------------------------------------------------------------------ Looking

std::string Manager::local_url(const Project& project) const {
  return "http://" + project.hostname + ":" + std::to_string(api_port_);
}

ProjectView Manager::view(Project project, std::int64_t organization) const {
  ProjectView view;
  view.organization_id = organization;
  view.local_api_url = local_url(project);
  view.api_url = project.public_api_url.value_or(view.local_api_url);
  view.data_directory = registry_.project_directory(project.id);
  if (const auto route = routes_->find(project.hostname)) view.s3_enabled = route->s3_enabled;
  static_cast<Project&>(view) = std::move(project);
  view.credential_ref.clear();
  return view;
}

std::vector<ProjectView> Manager::list_all() const {
  std::vector<ProjectView> views;
  for (auto& [project, organization] : registry_.list_with_organizations())
    views.push_back(view(std::move(project), organization));
  for (const auto& [id, organization, reason] : registry_.damaged()) {
    Project unreadable;
    unreadable.id = id;
    unreadable.name = "Unreadable project";
    unreadable.hostname = records::hostname_of(id);
    unreadable.state = State::error;
    unreadable.last_error = reason;
    views.push_back(view(std::move(unreadable), organization));
  }
  return views;
}

std::vector<ProjectView> Manager::list() const {
  auto views = list_all();
  std::erase_if(views, [](const ProjectView& view) { return view.temporary; });
  return views;
}

Project Manager::settled(const std::string& project) const {
  Project found = registry_.get(project);
  if (found.temporary) throw Error("Project restore verification is in progress");
  return found;
}

ProjectView Manager::get(const std::string& project) const {
  return view(settled(project), registry_.organization_of(project));
}

std::vector<std::string> Manager::project_states() const {
  std::vector<std::string> states;
  for (const Project& project : registry_.list())
    states.push_back(project.temporary ? "restoring" : record::to_json(project.state).get<std::string>());
  return states;
}

StorageSettings Manager::storage_settings(const std::string& project) const {
  return records::read_storage_settings(registry_.project_directory(registry_.get(project).id));
}

Task<ConnectionDetails> Manager::connections(std::string project) const {
  const Project found = settled(project);
  co_return co_await connection(found, found.public_api_url.value_or(local_url(found)));
}

Task<ConnectionDetails> Manager::internal_connections(std::string project) const {
  const Project found = registry_.get(project);
  co_return co_await connection(found, local_url(found));
}

Task<ConnectionDetails> Manager::connection(Project project, std::string api_url) const {
  const auto secrets = co_await blocking([&] { return installation_->secrets->get(project.credential_ref); });
  co_return connection_details(project, api_url, secrets);
}

// ------------------------------------------------------------------------------------ Organizations

Task<ReadWriteLock::Guard> Manager::change_organizations() {
  auto guard = co_await organizations_lock_.write();
  if (closing()) throw named_error("shutting_down");
  co_return guard;
}

Task<Organization> Manager::create_organization(std::string name) {
  const auto organizations = co_await change_organizations();
  co_return co_await registry_.create_organization(name);
}

Task<Organization> Manager::rename_organization(std::string slug, std::string name) {
  const auto organizations = co_await change_organizations();
  co_return co_await registry_.rename_organization(slug, name);
}

Task<> Manager::delete_organization(std::string slug) {
  const auto organizations = co_await change_organizations();
  co_await registry_.delete_organization(slug);
}

Task<ProjectView> Manager::transfer_project(std::string project, std::string slug) {
  const auto organizations = co_await change_organizations();
  settled(project);
  co_await registry_.transfer_project(project, slug);
  co_return get(project);
}

}  // namespace kivo::projects
