/*
 * Applies the reviewed sign-in settings of a captured project to the hosted one. It reads the
 * hosted settings, makes a patch against them, sends it if something differs, and then reads until
 * the patch holds. The run is saved before the change and after its confirmation.
 */
#include "core/moves/belongings/settings.h"

#include "common/async/blocking.h"
#include "common/async/outcome.h"
#include "common/async/signal.h"
#include "common/failures.h"
#include "core/moves/belongings/auth_patch.h"
#include "core/moves/run/steps.h"

namespace kivo::moves {

using namespace std::chrono_literals;

Task<> copy_settings(Move& move, std::shared_ptr<Manager> worker, std::string captured) {
  Run& run = move.run;
  if (run.settings_done) co_return;
  co_await move.begin("settings");
  const Destination destination = co_await move.reach();
  const std::string path = "/projects/" + run.plan.target.project_ref + "/config/auth";
  const Json before = co_await move.promptly(destination.client.get(path));
  const Json patch = co_await blocking([&] {
    const records::Project project = worker->installation()->registry.get(captured);
    records::AuthConfig config = project.auth;
    secrets::Secrets secrets = worker->installation()->secrets->get(project.credential_ref);
    if (run.replacement_settings_ref)
      apply(record::from_text<AuthReplacements>(
                move.manager->installation()->secrets->get_text(*run.replacement_settings_ref)),
            run.auth_review, config, secrets);
    return make_auth_patch(config, secrets, run.auth_review, before);
  });
  if (!patch.empty()) {
    Json selected = Json::object();
    for (const auto& [name, value] : patch.items()) selected[name] = before.at(name);
    // Where everything already has its value, nothing is sent. This has to come before the
    // baseline check: a patch that arrived in an interrupted attempt no longer matches the
    // baseline.
    if (!json::identical(selected, patch)) {
      if (hash_baseline(selected) != run.settings_baseline_hash)
        throw named_error("hosted_auth_changed", "; inspect the target before applying them");
      run.settings_started = true;
      co_await move.save();
      const auto change = [&]() -> Task<> { co_await destination.client.patch(path, patch); };
      const auto is_done = [&]() -> Task<bool> {
        co_return holds(co_await destination.client.get(path), patch);
      };
      if (const auto failure = co_await outcome(take_step(change, is_done))) {
        // Only a refusal proves that nothing was changed.
        run.settings_started = failure->code() != "refused";
        throw *failure;
      }
    }
    // A change may take a while to show. There are up to 15 reads with 2 seconds between them, so
    // this gives up after about 28 seconds of waiting.
    for (int attempt = 1; !holds(co_await destination.client.get(path), patch); attempt++) {
      if (attempt == 15)
        throw Error("Hosted Auth settings have not converged; inspect the destination before retrying");
      co_await sleep_for(2s);
    }
    run.note_verified(
        "Selected Auth configuration accepted; non-secret fields verified. SMTP delivery and OAuth login "
        "require separate tests.");
  }
  run.settings_done = true;
  co_await move.save();
}

}  // namespace kivo::moves
