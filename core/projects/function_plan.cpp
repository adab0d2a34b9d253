// What of its functions a project's start brings along.
#include <utility>

#include "common/async/blocking.h"
#include "common/failures.h"
#include "core/functions/preparation.h"
#include "core/projects/function_change.h"

namespace kivo::projects {

using functions::Tree;

static constexpr const char* resting =
    "functions_capacity: this function rests, as others have its place; start its project anew when they are "
    "gone";

Tree Manager::functions(const std::string& project) const {
  return Tree(registry_.project_directory(registry_.get(project).id));
}

bool Manager::can_run_functions() const { return functions::can_run(installation_->runtime.capabilities); }

bool Manager::runs_functions(const std::string& project) const {
  const functions::Settings settings = functions(project).settings();
  return settings.enabled && settings.artifact_id == addon_->artifact() && can_run_functions() &&
         addon_->ready();
}

// As what functions print, so that it stands among that.
void Manager::log_function(const std::string& project, const std::string& function,
                           const std::string& message) {
  installation_->telemetry->logs().record(
      project, "functions", "compute[" + function + "]: " + message,
      {{"source", "application"}, {"untrusted", false}, {"function", function}, {"version", nullptr}});
}

Task<> Manager::recover_functions(const Turn& turn) {
  const std::string& project = turn.project();
  if (runtimes_.find(project)) co_return;
  if (const auto trouble = co_await outcome(blocking([&] { functions(project).recover(); })))
    log_function(project, "all", "An interrupted change can't be undone: " + trouble->message());
}

// Whatever is wrong with functions, and where more would run than may, the rest of the project runs.
Manager::FunctionPlan Manager::plan_functions(const Project& project, Purpose purpose) {
  FunctionPlan plan;
  try {
    if (!runs_functions(project.id)) return plan;
    plan.served = functions(project.id).served();
    plan.launch.environment = functions::chosen_registries().environment;
    plan.launch.lease = addon_->lease();
  } catch (const std::exception& error) {
    log_function(project.id, "all", "Edge functions are off: " + std::string(error.what()));
    return {};
  }
  for (const auto& [name, trouble] : plan.served.troubles) log_function(project.id, name, trouble);
  const bool wanted = purpose != Purpose::without_functions;
  const bool fit = claims_->functions(project.id, wanted ? plan.served.functions.size() : 0);
  if (!fit)
    plan.missing = sentence_of("functions_left_out") + " without its functions, as others have their places";
  if (!fit || !wanted)
    for (const auto& function : std::exchange(plan.served.functions, {}))
      plan.served.troubles[function.name] = resting;
  plan.launch.functions = plan.served.functions;
  plan.launch.versions = plan.served.versions;
  plan.launch.addon = addon_->folder();
  plan.ready = true;
  return plan;
}

}  // namespace kivo::projects
