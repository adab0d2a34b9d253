// What the page in the window may ask for.

#include <map>

#include "common/async/blocking.h"
#include "common/failures.h"
#include "core/projects/connection.h"
#include "shell/app.h"

namespace kivo::shell {
namespace {

using projects::Manager;
using records::CreateProject, records::UpdateProject;

struct Call {
  std::string command;
  Json arguments;

  template <class T>
  T argument(const char* name) const {
    return within("Command " + command + " got no valid " + name,
                  [&] { return record::from_json<T>(json::member(arguments, name)); });
  }
  std::string id() const { return argument<std::string>("id"); }
};

// Commands ask for the manager last: a call that makes no sense is refused at any time.
using GetManager = std::function<std::shared_ptr<Manager>()>;

Task<std::string> list_projects(GetManager manager, Call) {
  const auto open = manager();
  co_return json::to_text(co_await blocking([&] {
    Json listed = Json::array();
    for (const records::ProjectView& project : open->list()) listed.push_back(projects::listed(project));
    return listed;
  }));
}
Task<std::string> start_project(GetManager manager, Call call) {
  const std::string id = call.id();
  co_return record::to_text(co_await manager()->start(id));
}
Task<std::string> stop_project(GetManager manager, Call call) {
  const std::string id = call.id();
  co_return record::to_text(co_await manager()->stop(id));
}
Task<std::string> create_project(GetManager manager, Call call) {
  const auto input = call.argument<CreateProject>("input");
  co_return record::to_text(co_await manager()->create(input));
}
Task<std::string> update_project(GetManager manager, Call call) {
  const std::string id = call.id();
  const auto input = call.argument<UpdateProject>("input");
  co_return record::to_text(co_await manager()->update(id, input));
}
Task<std::string> delete_project(GetManager manager, Call call) {
  const std::string id = call.id();
  co_await manager()->remove(id);
  co_return "null";
}
Task<std::string> project_connections(GetManager manager, Call call) {
  const std::string id = call.id();
  co_return record::to_text(co_await manager()->connections(id));
}

using Command = Task<std::string> (*)(GetManager, Call);

const std::map<std::string, Command> commands = {{"list_projects", list_projects},
                                                 {"start_project", start_project},
                                                 {"stop_project", stop_project},
                                                 {"create_project", create_project},
                                                 {"update_project", update_project},
                                                 {"delete_project", delete_project},
                                                 {"project_connections", project_connections}};

}  // namespace

void App::call(const std::string& text, platform::Reply reply) {
  try {
    const Json given = json::parse(text);
    const Call call = {given.at("command"), given.value("arguments", Json())};
    if (call.command == "quit_app") return request_shutdown(), reply({"null"});
    if (call.command == "open_administration")
      return open_administration(call.argument<std::string>("selection")), reply({"null"});
    if (call.command == "get_launch_at_login") return reply({platform::starts_at_login() ? "true" : "false"});
    if (call.command == "set_launch_at_login") {
      platform::start_at_login(call.argument<bool>("enabled"));
      return reply({"null"});
    }
    const auto found = commands.find(call.command);
    if (found == commands.end()) throw Error("Command " + call.command + " not found");
    if (quitting_.raised()) throw named_error("shutting_down");
    run(call.command, answer(found->second([this] { return current_manager(); }, call), std::move(reply)));
  } catch (const std::exception& error) {
    reply({error.what(), true});
  }
}

Task<> App::answer(Task<std::string> command, platform::Reply reply) {
  platform::Answer answer;
  try {
    answer.text = co_await std::move(command);
  } catch (const std::exception& error) {
    answer = {error.what(), true};
  }
  reply(answer);
}

}  // namespace kivo::shell
