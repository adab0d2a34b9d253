// Changes of a project's settings: those that its runtime has to learn restart it, and are
// undone when it doesn't come up with them.
#include <utility>

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/failures.h"
#include "common/record.h"
#include "core/projects/manager.h"
#include "core/records/rules.h"

namespace kivo::projects {
namespace {

// Secrets from the request are merged into the map first, then names are removed, so a name in
// both lists ends up removed. The map belongs to the caller's working copy: a throw halfway leaves
// what is stored as it was.
void apply_function_secrets(const UpdateProject& request, std::map<std::string, std::string>& secrets) {
  for (const auto& [name, value] : request.function_secrets.value_or(std::map<std::string, std::string>())) {
    records::validate_new_function_secret(name, value);
    secrets[name] = value;
  }
  for (const auto& name : request.function_secrets_remove.value_or(std::vector<std::string>())) {
    records::validate_function_secret(name, "remove");
    secrets.erase(name);
  }
  // Only the result is measured, so a project with 64 secrets can swap one for another in a single
  // request: 64 + 1 - 1 passes. The second limit counts the whole map as text, names and
  // punctuation included.
  if (secrets.size() > 64 || record::to_text(secrets).size() > 32'768)
    throw Error("Function secrets exceed limit");
}

// Keeps a page loaded earlier from overwriting newer settings: if it was loaded at revision 7 and
// somebody saved revision 8 since, its request is refused. A request without an expected revision
// is compared with the current one and so passes this check.
void refuse_outdated(const UpdateProject& request, const Project& project) {
  if (request.expected_revision.value_or(project.configuration_revision) != project.configuration_revision)
    throw named_error("settings_changed", ". Refresh this page before saving again.");
  if (project.state == State::deleting)
    throw Error("Project deletion is pending; retry deleting the project");
}

}  // namespace

// The turn lives in this coroutine until the other overload has finished, so it is held throughout
// the whole update.
Task<ProjectView> Manager::update(std::string project, UpdateProject request) {
  const auto turn = co_await this->turn(std::move(project));
  co_return co_await update(turn, std::move(request));
}

Task<ProjectView> Manager::update(const Turn& turn, UpdateProject request) {
  const std::string& id = turn.project();
  refuse_outdated(request, settled(id));
  // The exchange takes the password out of the request. Left in, it would count as a password
  // change further down and cause a restart just for that.
  if (request.replace_lost_secrets.value_or(false))
    co_await replace_lost_secrets(turn, std::exchange(request.database_password, {}).value_or(""));
  if (registry_.pending(id)) throw Error("Start the project to finish its interrupted settings update first");
  // Read only now, because replacing lost secrets has saved a record with another credential
  // reference.
  const Project project = settled(id);
  Project next = project;
  // A counter that wrapped to 0 would repeat old revisions, and an outdated page could match
  // again.
  if (++next.configuration_revision == 0) throw Error("Settings revision exhausted");
  if (request.public_api_url) next.public_api_url = records::validate_public_api(*request.public_api_url);
  claims_->public_url(next);
  if (request.name) next.name = records::validate_name(*request.name);
  if (request.site_url) next.site_url = records::validate_site_url(*request.site_url);
  if (request.allowed_origins) next.allowed_origins = records::validate_origins(*request.allowed_origins);
  next.auto_start = request.auto_start.value_or(next.auto_start);
  if (request.database_password)
    request.database_password = records::validate_password(*request.database_password);
  if (request.storage) records::validate_storage_settings(*request.storage);

  const auto secrets = co_await blocking([&] { return installation_->secrets->get(project.credential_ref); });
  secrets::Secrets next_secrets = secrets;
  apply_function_secrets(request, next_secrets.functions);
  if (request.auth) records::apply(*request.auth, next.auth, next_secrets);
  next_secrets.password = request.database_password.value_or(next_secrets.password);

  // A password in the request counts as new even if it equals the old one, and so does a changed
  // site URL when no secret differs.
  const bool new_secrets =
      request.database_password || next_secrets != secrets || next.site_url != project.site_url;
  const bool new_storage = request.storage && project.state == State::running;
  // What is left here is the name, allowed origins, automatic start, and storage settings of a
  // project that isn't running. None of these needs a restart; the origins are changed in the live
  // route.
  if (!new_secrets && !new_storage && next.auth == project.auth &&
      next.public_api_url == project.public_api_url) {
    if (request.storage) co_await write_storage_settings(id, *request.storage);
    co_await registry_.save_settings(next);
    routes_->change(next.hostname,
                    [&](gateway::Route& route) { route.allowed_origins = next.allowed_origins; });
    co_return get(id);
  }
  if (new_secrets) {
    // New secrets get a reference of their own instead of overwriting the old entry. The previous
    // record still leads to the old secrets, which is what makes undoing possible. The registry
    // hears of the reference before anything is stored under it.
    next.credential_ref = records::new_id();
    co_await registry_.retire({next.credential_ref, id});
    co_await blocking([&] { installation_->secrets->put(next.credential_ref, next_secrets); });
  }
  co_await apply_through_runtime(turn, project, std::move(next), request.storage);
  co_return get(id);
}

// The next start tells the database its new password. What only the lost secrets knew is switched off.
Task<> Manager::replace_lost_secrets(const Turn& turn, std::string password) {
  const std::string& id = turn.project();
  secrets::SecretStore& store = *installation_->secrets;
  // Made before anything is changed, so a password that is refused costs nothing.
  const secrets::Secrets secrets = secrets::make_secrets(records::validate_password(password));
  // The record is set to `stopped` below, which would be untrue beside a live runtime.
  if (runtimes_.find(id)) throw Error("Stop the project first");
  co_await take_pending_settings(id);
  const Project project = settled(id);
  // Reading the old secrets is a probe: success means there is nothing to replace, and a failure
  // other than their loss is passed on. Working keys are thus not given up over a passing read
  // error.
  const auto trouble = co_await outcome(blocking([&] { store.get(project.credential_ref); }));
  if (!trouble) throw Error("This project still has its password and keys");
  if (!secrets::SecretStore::are_lost(*trouble)) throw *trouble;

  Project next = project;
  next.credential_ref = records::new_id();
  next.state = State::stopped;
  next.last_error.reset();
  // Mail stays on only for a server that needed no password. This has to be worked out before the
  // flag is cleared on the next line.
  next.auth.smtp.enabled = next.auth.smtp.enabled && !next.auth.smtp.has_password;
  next.auth.smtp.has_password = false;
  // An enabled provider without a secret wouldn't pass validation, so each is switched off. Client
  // IDs and addresses stay for when new secrets are entered.
  for (auto& [name, provider] : next.auth.providers) provider.enabled = provider.has_secret = false;
  co_await registry_.retire({next.credential_ref, id});
  co_await blocking([&] {
    store.renew_key();
    store.put(next.credential_ref, secrets);
  });
  // An older pending update is closed first, then the save is framed by a journal entry of its
  // own, so that an interruption in between leaves the change pending.
  co_await registry_.complete_update(id);
  co_await registry_.journal({project, next});
  co_await registry_.save(next);
  co_await registry_.complete_update(id);
}

// The lambda holds copies, as the task is handed back before the write need have happened and the
// references may be gone by then.
Task<> Manager::write_storage_settings(const std::string& project, const StorageSettings& settings) {
  return blocking(
      [=, this] { records::write_storage_settings(registry_.project_directory(project), settings); });
}

// Journals the old and new records, restarts with the new one, and on failure goes back to the old
// one. Storage settings live outside the record, so they are read beforehand and written back
// separately.
Task<> Manager::apply_through_runtime(const Turn& turn, Project previous, Project next,
                                      std::optional<StorageSettings> storage) {
  const bool was_running = previous.state == State::running;
  StorageSettings before;  // as they are in a new project, where these can't be read
  if (storage) {
    co_await outcome(blocking([&] { before = storage_settings(next.id); }));
    co_await write_storage_settings(next.id, *storage);  // if the disk is full, nothing has begun yet
  }
  next.state = State::updating;
  co_await registry_.journal({previous, next});
  const auto failure = co_await outcome(restart_with(turn, next, was_running));
  if (!failure) co_return;

  // When the start has finished the update, it holds. When the application closes, its next run goes on.
  if (!registry_.pending(next.id) || closing()) throw *failure;
  // The old record may say `running`, but by now its runtime has been told to stop. The storage
  // settings go back before the restoring start, which is to run with them.
  previous.state = State::stopped;
  if (storage) co_await write_storage_settings(next.id, before);
  co_await restore_settings(turn, std::move(previous), std::move(next), was_running);
  within(sentence_of("settings_taken_back") + " or queued for recovery: " + failure->message(),
         [&] { throw *failure; });
}

// `start` is given no settings, so the new record has to be saved before it. A project that was
// stopped is started once as a trial, to see whether the settings work, and then stopped again.
Task<> Manager::restart_with(const Turn& turn, Project next, bool stays) {
  co_await registry_.set_state(next.id, State::updating);
  co_await stop(turn);
  co_await registry_.save(next);
  co_await start(turn, stays ? Purpose::service : Purpose::trial);
  if (!stays) co_await stop(turn);
}

// Goes back by the same road, with the journal pair reversed: the failed record first, the one to
// reach second. A failed start becomes the state `error` instead of an exception, because the
// caller throws the failure that led here.
Task<> Manager::restore_settings(const Turn& turn, Project previous, Project failed, bool was_running) {
  const std::string& id = turn.project();
  co_await outcome(stop(turn));  // it has ended, if not in order
  co_await registry_.save(previous);
  co_await registry_.journal({failed, previous});
  if (co_await outcome(start(turn, was_running ? Purpose::service : Purpose::trial)))
    co_await registry_.set_state(id, State::error,
                                 "Settings update failed; start the project to finish recovery");
  else if (!was_running)
    co_await outcome(stop(turn));  // the project tells how it went
}

}  // namespace kivo::projects
