// What the page in the window may ask for.

#include <map>

#include "common/async/blocking.h"
#include "common/error.h"
#include "shell/app.h"

namespace kivo::shell {
namespace {

using projects::Manager;

std::string id_of(const Json& arguments) { return arguments.at("id").get<std::string>(); }

Task<std::string> list_projects(std::shared_ptr<Manager> manager, Json) {
  co_return record::to_text(co_await blocking([&] { return manager->list(); }));
}
Task<std::string> start_project(std::shared_ptr<Manager> manager, Json arguments) {
  co_return record::to_text(co_await manager->start(id_of(arguments)));
}
Task<std::string> stop_project(std::shared_ptr<Manager> manager, Json arguments) {
  co_return record::to_text(co_await manager->stop(id_of(arguments)));
}
Task<std::string> create_project(std::shared_ptr<Manager> manager, Json arguments) {
  co_return record::to_text(
      co_await manager->create(record::from_json<records::CreateProject>(arguments.at("input"))));
}
Task<std::string> update_project(std::shared_ptr<Manager> manager, Json arguments) {
  co_return record::to_text(co_await manager->update(
      id_of(arguments), record::from_json<records::UpdateProject>(arguments.at("input"))));
}
Task<std::string> delete_project(std::shared_ptr<Manager> manager, Json arguments) {
  co_await manager->remove(id_of(arguments));
  co_return "null";
}
Task<std::string> project_connections(std::shared_ptr<Manager> manager, Json arguments) {
  co_return record::to_text(co_await manager->connections(id_of(arguments)));
}

using Command = Task<std::string> (*)(std::shared_ptr<Manager>, Json arguments);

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
    const Json call = json::parse(text);
    const std::string name = call.at("command").get<std::string>();
    const Json arguments = call.value("arguments", Json::object());
    if (name == "quit_app") return request_shutdown(), reply({"null"});
    if (name == "get_launch_at_login") return reply({platform::starts_at_login() ? "true" : "false"});
    if (name == "set_launch_at_login") {
      platform::start_at_login(arguments.at("enabled").get<bool>());
      return reply({"null"});
    }
    if (!commands.contains(name)) throw Error("Command " + name + " not found");
    run(name, run_command(name, arguments, reply));
  } catch (const std::exception& error) {
    reply({error.what(), true});
  }
}

Task<> App::run_command(std::string name, Json arguments, platform::Reply reply) {
  platform::Answer answer;
  try {
    answer.text = co_await commands.at(name)(current_manager(), std::move(arguments));
  } catch (const std::exception& error) {
    answer = {error.what(), true};
  }
  reply(answer);
}

}  // namespace kivo::shell
