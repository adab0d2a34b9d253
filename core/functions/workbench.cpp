#include "core/functions/workbench.h"

#include "common/error.h"
#include "common/http/client.h"
#include "core/records/rules.h"

namespace kivo::functions {
namespace {

using namespace std::chrono_literals;

supervision::Launch plan(const Workbench& bench, const std::string& token) {
  records::Project project;
  project.id = bench.project;
  project.name = "Edge functions";
  project.site_url = records::default_site();
  return {.runtime_program = bench.runtime_program,
          .project = project,
          .secrets = secrets::make_secrets(secrets::random_secret()),
          .project_directory = bench.folder,
          .cache_directory = bench.cache_directory,
          .public_url = bench.function_api_url,
          .function_api_url = bench.function_api_url,
          .function_client = bench.function_client,
          .gateway_token = token,
          .telemetry = bench.telemetry,
          .functions = bench.functions,
          .has_database = false};
}

// What the function says of its refusal, if that is fit to be told.
Task<std::string> reason(http::Response response) {
  response.body.limit(2000);
  try {
    const Json said = json::parse(co_await response.body.text());
    if (said.is_object() && !said.value("error", "").empty()) co_return said["error"];
  } catch (const std::exception&) {
  }
  co_return "";
}

Task<std::string> ask(http::Client client, http::Address runtime, std::string target, std::string token,
                      size_t limit, Error refused) {
  http::Request request = {.target = std::move(target)};
  request.headers.set("x-kivo-desktop-token", token);
  http::Response response = co_await client.send(runtime, std::move(request));
  if (response.status == 422) {
    const std::string said = co_await reason(std::move(response));
    throw said.empty() ? refused : Error(said);
  }
  if (response.status / 100 != 2) throw refused;
  response.body.limit(limit);
  try {
    co_return co_await response.body.text();
  } catch (const Error& error) {
    if (error.code() == "body_too_large") throw Error("Dependency response exceeds limit");
    throw;
  }
}

}  // namespace

Task<> use(Workbench bench, Checkpoint check, std::function<Task<>(Ask)> work) {
  const std::string token = secrets::random_secret();
  std::optional<supervision::Runtime> runtime;
  co_await watched(check, store(supervision::launch(plan(bench, token)), runtime));
  const http::Client client({.head_time = 5min});
  const std::string root = "/compute/v1/" + bench.functions.functions.front().name;
  const Ask asking = [=, address = runtime->address()](std::string path, size_t limit, Error refused) {
    return ask(client, address, root + path, token, limit, refused);
  };
  auto failure = co_await outcome(watched(check, work(asking)));
  const auto trouble = co_await outcome(runtime->stop());
  if (!failure) failure = trouble;
  if (failure) throw *failure;
}

}  // namespace kivo::functions
