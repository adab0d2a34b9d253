// How projects come and go, start and stop.
#include <algorithm>
#include <boost/asio/this_coro.hpp>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/beneath.h"
#include "common/clock.h"
#include "common/desktop_protocol.h"
#include "common/failures.h"
#include "common/files.h"
#include "core/projects/manager.h"
#include "core/projects/password_check.h"
#include "core/projects/replacement.h"
#include "core/records/rules.h"

namespace kivo::projects {
namespace fs = std::filesystem;
namespace {

Error shutting_down() { return named_error("shutting_down"); }

// What the request says of the new project, as far as it can be judged alone.
Project described_by(const CreateProject& request) {
  Project project;
  project.name = records::validate_name(request.name);
  records::validate_password(request.database_password);
  project.site_url = records::validate_site_url(request.site_url);
  project.allowed_origins = records::validate_origins(request.allowed_origins);
  project.auto_start = request.auto_start;
  return project;
}

// Where a runtime finds no database, it makes a new one. A project that ran before has one: its folder was
// moved, or its disk isn't there.
void require_database(const Project& project, const fs::path& directory) {
  if (project.ran_before() && !beneath::has_file(directory / "postgres", "PG_VERSION"))
    throw Error("The project's database isn't in " + directory.string() +
                "; connect its disk or put its folder back, then start the project again");
}

void remove_project_directory(const fs::path& directory, const std::function<bool()>& is_wanted) {
  Fd lock;
  if (fs::is_directory(fs::symlink_status(directory))) {
    lock = files::private_file(directory / "postgres.lock");
    if (!files::try_lock(lock)) throw named_error("delete_too_early");
  }
  beneath::remove(directory, is_wanted);
  files::flush_directory(directory.parent_path());
}

}  // namespace

// -------------------------------------------------------------------------------------------- Turns

Manager::Turn Manager::turn(std::string project, ReadWriteLock::Guard everything, ReadWriteLock::Guard own) {
  Turn turn;
  turn.everything_ = std::move(everything);
  turn.own_ = std::move(own);
  turn.claims_ = claims_->begin(project);
  turn.project_ = std::move(project);
  return turn;
}

Task<Manager::Turn> Manager::turn(std::string project) {
  auto everything = co_await everything_.read();
  auto own = co_await projects_.write(project);
  if (closing()) throw shutting_down();
  co_return turn(std::move(project), std::move(everything), std::move(own));
}

Task<Manager::Turn> Manager::turn_to_stop(std::string project) {
  const auto request = stop_requests_.make(project);
  co_return co_await turn(std::move(project));
}

Task<std::pair<Manager::Turn, Manager::Turn>> Manager::turns(std::string one, std::string other) {
  const auto everything = co_await everything_.read();
  // Always in the same order, so that two who want the same two don't wait for each other.
  auto first = co_await projects_.write(std::min(one, other));
  auto second = co_await projects_.write(std::max(one, other));
  if (closing()) throw shutting_down();
  if (other < one) std::swap(first, second);
  Turn turn = this->turn(std::move(one), everything, std::move(first));
  co_return std::pair(std::move(turn), this->turn(std::move(other), everything, std::move(second)));
}

Task<Manager::Reading> Manager::read(std::string project) {
  auto everything = co_await everything_.read();
  auto own = co_await projects_.read(project);
  if (closing()) throw shutting_down();
  co_return Reading{std::move(everything), std::move(own), get(project)};
}

// ----------------------------------------------------------------------------------------- Creating

Task<ProjectView> Manager::create(CreateProject request) {
  const Turn turn = co_await add(request, false);
  if (request.start) co_await start(turn);
  co_return get(turn.project());
}

Task<std::string> Manager::create_temporary(CreateProject request) {
  const Turn turn = co_await add(request, true);
  if (const auto failure = co_await outcome(start(turn))) {
    co_await outcome(remove(turn));
    throw *failure;
  }
  co_return turn.project();
}

Task<> Manager::keep_temporary(std::string id) {
  const auto turn = co_await this->turn(id);
  Project project = registry_.get(id);
  project.temporary = false;
  co_await registry_.save(project);
}

// A new project comes with its turn.
Task<Manager::Turn> Manager::add(const CreateProject& request, bool temporary) {
  Project project = described_by(request);
  project.temporary = temporary;
  const std::int64_t organization =
      registry_.organization(request.organization_id.value_or(Organization::default_id)).id;
  secrets::Secrets secrets = secrets::make_secrets(records::validate_password(request.database_password));
  records::apply(request.auth, project.auth, secrets);
  project.public_api_url = records::validate_public_api(request.public_api_url.value_or(""));
  project.id = records::new_id();
  Turn turn = co_await this->turn(project.id);
  claims_->public_url(project);
  project.hostname = records::hostname_of(project.id);
  project.credential_ref = records::new_id();
  project.created_at = unix_seconds();
  project.runtime_build = desktop::runtime_build_tag;
  project.state = State::creating;

  co_await registry_.retire({project.credential_ref, project.id});
  auto failure = co_await outcome(blocking([&] {
    files::private_dir(registry_.project_directory(project.id));
    installation_->secrets->put(project.credential_ref, secrets);
  }));
  if (!failure) failure = co_await outcome(registry_.add(project, organization));
  if (failure) {
    co_await collect_retired(project.id);
    throw *failure;
  }
  put_route(project);
  co_await registry_.set_state(project.id, State::stopped);
  co_return turn;
}

void Manager::put_route(const Project& project) {
  routes_->put(project.hostname,
               {.allowed_origins = project.allowed_origins, .public_api_url = project.public_api_url});
}

// ----------------------------------------------------------------------------------------- Starting

Task<ProjectView> Manager::start(std::string project) {
  const auto turn = co_await this->turn(project);
  if (settled(project).state != State::deleting) co_await take_pending_settings(project);
  co_await recover_functions(turn);
  co_await start(turn);
  co_return get(project);
}

Task<> Manager::start(const Turn& turn, Purpose purpose) {
  const std::string& id = turn.project();
  const Project project = registry_.get(id);
  if (project.state == State::deleting)
    throw Error("Project deletion is pending; retry deleting the project");
  if (runtimes_.find(id)) co_return;
  if (project.runtime_build != desktop::runtime_build_tag)
    throw named_error("other_version", ". Back up and migrate it explicitly.");

  power_->forget(id);
  const auto unwanted = stop_requests_.watch(id);
  co_await registry_.set_state(id, State::starting);
  const auto failure = co_await outcome(until(closing_, until(*unwanted, launch(project, purpose))));
  installation_->telemetry->lifecycle("start", !failure);
  if (!failure) co_return;
  if (closing() || unwanted->raised()) {
    co_await installation_->note_state(id, State::stopped);
    throw closing() ? shutting_down() : named_error("stopped_early");
  }
  co_await installation_->note_state(id, State::error, failure->message());
  throw *failure;
}

// Either the project runs, known to the gateway and with a settled state, or nothing of it does.
Task<> Manager::launch(Project project, Purpose purpose) {
  const fs::path directory = registry_.project_directory(project.id);
  if (fs::exists(directory / "postgres.lock")) co_await supervision::wait_for_earlier_runtime(directory);
  if (purpose != Purpose::database_trial) co_await blocking([&] { recover_database(directory); });
  require_database(project, directory);
  claims_->ports(project);
  const auto secrets = co_await blocking([&] { return installation_->secrets->get(project.credential_ref); });
  FunctionPlan functions;
  if (purpose != Purpose::trial)
    functions = co_await blocking([&] { return plan_functions(project, purpose); });
  const std::string token = secrets::random_secret();
  supervision::Runtime runtime = co_await supervision::launch({
      .runtime_program = installation_->runtime.path,
      .project = project,
      .secrets = secrets,
      .project_directory = directory,
      .cache_directory = installation_->cache(),
      .public_url = project.public_api_url.value_or(local_url(project)),
      .function_api_url = local_url(project),
      .function_client = gateway::function_address(project.sql_port),
      .gateway_token = token,
      .telemetry = installation_->telemetry,
      .functions = functions.launch,
  });
  if (const auto failure = co_await outcome(admit(runtime, project, secrets, token, functions))) {
    const auto cause = runtime.last_failure();
    co_await outcome(runtime.stop());  // the first failure tells more
    if (cause) within(*cause, [&] { throw *failure; });
    throw *failure;
  }
  runtimes_.watch(co_await boost::asio::this_coro::executor, project, secrets.password, std::move(runtime));
  co_await collect_retired(project.id);
}

// Proves that the database takes the project's password, then lets everybody know that it runs.
Task<> Manager::admit(const supervision::Runtime& runtime, Project& project, const secrets::Secrets& secrets,
                      const std::string& token, const FunctionPlan& functions) {
  co_await verify_database_password(*installation_, project.id, project.sql_port, secrets.password);
  const auto storage = storage_settings(project.id).features;
  std::map<std::string, std::string> troubles = functions.served.troubles;
  for (const auto& [name, trouble] : runtime.function_troubles())
    troubles[name] = "This function did not start: " + trouble + "; redeploy it";
  project.state = State::running;
  project.last_error = functions.missing;
  co_await registry_.save(project);
  co_await registry_.complete_update(project.id);
  routes_->put(project.hostname, {.allowed_origins = project.allowed_origins,
                                  .public_api_url = project.public_api_url,
                                  .runtime = {{.http = runtime.address(),
                                               .desktop_token = token,
                                               .jwt_secret = secrets.jwt_secret,
                                               .anon_key = secrets.anon_key,
                                               .service_key = secrets.service_key}},
                                  .image_enabled = storage.image_transformation.enabled,
                                  .s3_enabled = storage.s3_protocol.enabled,
                                  .functions = functions.served.wants_token,
                                  .function_troubles = std::move(troubles),
                                  .functions_ready = functions.ready,
                                  .probes = functions.served.probes,
                                  .function_client = gateway::function_address(project.sql_port)});
}

// ----------------------------------------------------------------------------------------- Stopping

Task<ProjectView> Manager::stop(std::string project) {
  settled(project);
  const auto turn = co_await turn_to_stop(project);
  co_await stop(turn);
  co_return get(project);
}

Task<> Manager::stop(const Turn& turn) {
  const std::string& id = turn.project();
  const State before = registry_.get(id).state;
  const bool kept = before == State::updating || before == State::deleting;
  power_->forget(id);
  if (!kept && before != State::stopped) co_await installation_->note_state(id, State::stopping);
  const auto failure = co_await outcome(runtimes_.stop(id));
  if (before == State::running) installation_->telemetry->lifecycle("stop", !failure);
  if (failure) {
    if (!kept) co_await installation_->note_state(id, State::error, failure->message());
    throw *failure;
  }
  if (!kept && before != State::stopped) co_await registry_.set_state(id, State::stopped);
  co_await blocking([&] { fs::remove_all(registry_.project_directory(id) / "compute-cache"); });
}

// ----------------------------------------------------------------------------------------- Removing

Task<> Manager::remove(std::string project) {
  const auto turn = co_await turn_to_stop(std::move(project));
  co_await remove(turn);
}

Task<> Manager::remove(const Turn& turn) {
  const std::string& id = turn.project();
  Project project = registry_.get(id);
  project.state = State::deleting;
  project.last_error.reset();  // from here on, it says why the project is still there
  co_await registry_.save(project);
  co_await outcome(stop(turn));  // it has ended, and what it left behind goes now
  const fs::path directory = registry_.project_directory(id);
  const auto is_wanted = [this] { return !closing(); };
  if (const auto failure =
          co_await outcome(blocking([&] { remove_project_directory(directory, is_wanted); }))) {
    if (closing()) throw shutting_down();  // the rest goes after the next start
    co_await registry_.set_state(id, State::deleting, failure->message());
    throw *failure;
  }
  co_await registry_.remove(id);
  routes_->remove(project.hostname);
  co_await collect_retired(id);
}

}  // namespace kivo::projects
