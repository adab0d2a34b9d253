#include "core/projects/functions.h"

#include "common/async/blocking.h"
#include "common/failures.h"
#include "core/projects/function_change.h"

namespace kivo::projects {

using functions::Settings, functions::Tree;

Task<> delete_function(std::shared_ptr<Manager> manager, std::string project, std::string name,
                       std::string expected, Requester requester) {
  const Checkpoint check = while_open(manager, requester.check);
  const auto turn = co_await manager->turn(project);
  co_await check();
  const Tree tree = manager->functions(project);
  Json next = co_await blocking([&] {
    Json manifest = tree.manifest();
    if (!manifest.contains(name)) throw named_error("function_not_found");
    expect_version(tree, name, expected, "; reload before deleting");
    manifest.erase(name);
    return manifest;
  });
  co_await apply(*manager, turn, {tree, Tree::Part::functions, std::move(next)}, requester, check);
}

Task<Settings> save_function_settings(std::shared_ptr<Manager> manager, std::string project, bool enabled,
                                      std::uint64_t revision, Requester requester) {
  const Checkpoint check = while_open(manager, requester.check);
  const auto turn = co_await manager->turn(project);
  co_await check();
  const Tree tree = manager->functions(project);
  if (tree.settings().revision != revision)
    throw named_error("function_settings_changed", "; reload before saving");
  if (enabled && !(manager->can_run_functions() && manager->addon().ready()))
    throw named_error("addon_required", ": install the Edge Functions runtime first");
  const Settings next = {enabled, revision + 1, manager->addon().artifact()};
  co_await apply(*manager, turn, {tree, Tree::Part::settings, record::to_json(next)}, requester, check);
  co_return next;
}

Task<> save_function_secret(std::shared_ptr<Manager> manager, std::string project, std::string name,
                            std::optional<std::string> value, std::uint64_t revision, Requester requester) {
  const Checkpoint check = while_open(manager, requester.check);
  records::validate_function_secret(name, value.value_or("delete"));
  const auto turn = co_await manager->turn(project);
  co_await check();
  const auto known = co_await blocking([&] {
    return manager->installation()
        ->secrets->get(manager->installation()->registry.get(project).credential_ref)
        .functions.contains(name);
  });
  if (!value && !known) throw Error("There is no secret with the name " + name);
  UpdateProject update;
  update.expected_revision = revision;
  if (value)
    update.function_secrets.emplace()[name] = *value;
  else
    update.function_secrets_remove = {name};
  co_await manager->update(turn, std::move(update));
}

}  // namespace kivo::projects
