#include "core/projects/functions.h"

#include "common/async/blocking.h"
#include "common/failures.h"
#include "core/projects/function_change.h"

namespace kivo::projects {

using functions::Settings, functions::Tree;
using namespace std::chrono_literals;

using Answer = clerks::Answer<clerk::FunctionSource>;

static Task<Answer> read(const Manager& manager, std::string project, Tree::Stored function,
                         clerk::FunctionSource question) {
  question.file = function.sources;
  co_return co_await manager.installation()->clerks->ask(std::move(project), std::move(question),
                                                         json::to_text(function.record), 30s);
}

Task<Answer> read_function(const Manager& manager, std::string project, std::string name,
                           clerk::FunctionSource question) {
  auto function = co_await blocking([&] { return manager.functions(project).find(name); });
  if (!function) throw named_error("function_not_found");
  co_return co_await read(manager, std::move(project), std::move(*function), std::move(question));
}

Task<Json> unpack_function(const Manager& manager, std::string project, std::string name) {
  auto function = co_await read_function(manager, std::move(project), std::move(name));
  const std::string text = co_await function.text.text();
  co_return co_await blocking([&] { return json::parse(text); });
}

Task<std::string> function_hash(const Manager& manager, std::string project, std::string name) {
  auto function = co_await blocking([&] { return manager.functions(project).find(name); });
  if (!function) co_return no_function;
  co_return (co_await read(manager, std::move(project), std::move(*function), {})).record.hash;
}

Task<> delete_function(std::shared_ptr<Manager> manager, std::string project, std::string name,
                       std::string expected, Requester requester) {
  const Checkpoint check = while_open(manager, requester.check);
  const auto turn = co_await manager->turn(project);
  co_await check();
  co_await manager->recover_functions(turn);
  const Tree tree = manager->functions(project);
  const std::string current = co_await function_hash(*manager, project, name);
  if (current == no_function) throw named_error("function_not_found");
  if (current != expected) throw named_error("function_changed", "; reload before deleting");
  Json next = co_await blocking([&] {
    Json manifest = tree.manifest();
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
  co_await manager->recover_functions(turn);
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
