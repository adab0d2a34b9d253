#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>

#include <ctime>
#include <fstream>
#include <thread>

#include "common/async/loops.h"
#include "common/async/signal.h"
#include "common/desktop_protocol.h"
#include "common/error.h"
#include "common/files.h"
#include "common/log_store.h"
#include "common/process.h"
#include "common/temporary.h"
#include "core/installation/runtime_program.h"
#include "core/supervision/failures.h"
#include "core/supervision/processes.h"
#include "core/supervision/redaction.h"
#include "core/supervision/runtime.h"

namespace kivo::supervision {
namespace {

using namespace std::chrono_literals;

const std::string ready_line = R"({"protocol":2,"upstream":")" + std::string(desktop::build) +
                               R"(","patch":"desktop-v2","event":"ready","http":"127.0.0.1:8000",)"
                               R"("postgres":"127.0.0.1:5432","services":{"auth":true,"postgres":true,)"
                               R"("postgrest":true,"storage":true,"realtime":true},"extra":1})";

std::string replaced(std::string text, const std::string& from, const std::string& to) {
  return text.replace(text.find(from), from.size(), to);
}

// The runtime is a shell script here, so that it can misbehave in any way.
class Supervision : public testing::Test {
 protected:
  Supervision() { ::signal(SIGPIPE, SIG_IGN); }  // as the application does

  std::filesystem::path script(const std::string& body) {
    const auto path = temporary / "runtime";
    std::ofstream(path) << "#!/bin/sh\n" << body << "\n";
    ::chmod(path.c_str(), 0700);
    return path;
  }

  Launch request(const std::string& body) {
    Launch launch;
    launch.runtime_program = script(body);
    launch.project.id = std::string(32, 'a');
    launch.secrets = secrets::make_secrets("the database password");
    launch.project_directory = temporary / "project";
    launch.cache_directory = temporary / "cache";
    launch.gateway_token = secrets::random_secret();
    launch.telemetry = telemetry;
    launch.shutdown_time = 30s;
    return launch;
  }

  // What the launch, or else the stop, failed with.
  std::string outcome(Launch launch) { return failure(std::move(launch)).what(); }
  Error failure(Launch launch) {
    try {
      loop.run([](Launch launch) -> Task<> {
        Runtime runtime = co_await supervision::launch(std::move(launch));
        co_await runtime.stop();
      }(std::move(launch)));
      return Error("stopped");
    } catch (const Error& error) {
      return error;
    }
  }

  std::string file(const std::string& name) { return files::read(temporary / "project" / name, 99999); }

  Temporary temporary;
  std::shared_ptr<installation::Telemetry> telemetry = std::make_shared<installation::Telemetry>();
  Loops loop{2};
};

const std::string answer = "read -r line; echo '" + ready_line + "' >&3; ";

TEST_F(Supervision, HandsOverTheConfigurationAndStopsInOrder) {
  ::setenv("KIVO_TEST_SECRET", "x", 1);
  std::filesystem::create_directories(temporary / "project/compute-cache/old");
  Launch launch = request(
      "env > env; echo \"$@\" > arguments; ls /proc/$$/fd > descriptors; read -r line; echo \"$line\" > "
      "line; echo '" +
      ready_line + "' >&3; exec 3>&-; read -r more; echo end > end");
  const std::string password = launch.secrets.password, token = launch.gateway_token;
  EXPECT_EQ(outcome(launch), "stopped");
  EXPECT_EQ(file("end"), "end\n");
  EXPECT_EQ(file("env").find("KIVO"), std::string::npos);
  EXPECT_EQ(file("arguments").rfind("--desktop --listen 127.0.0.1:0 --db-listen 127.0.0.1:0 --data-dir", 0),
            0u);
  EXPECT_EQ(file("arguments").find(password), std::string::npos);
  const auto configuration = record::from_text<desktop::Configuration>(file("line"));
  EXPECT_EQ(configuration.db_password, password);
  EXPECT_EQ(configuration.gateway_token, token);
  EXPECT_EQ(json::parse(file("line"))["storage_limit"], 52428800);
  EXPECT_EQ(file("line").rfind(R"({"auth_env":{)", 0), 0u);
  EXPECT_FALSE(std::filesystem::exists(temporary / "project/compute-cache"));
}

TEST_F(Supervision, TellsWhyARuntimeFailed) {
  const std::string unclean = "Runtime did not shut down cleanly (";
  const std::pair<std::string, std::string> cases[] = {
      {"read -r line; exit 1", "Runtime exited before it was ready ("},
      {"exit 1", "Runtime exited before it was ready ("},
      {"read -r line; echo 'kivo-wasm: bind: Address already in use' >&2; exit 1",
       "A configured local port is already in use: Runtime exited before it was ready ("},
      {"read -r line; echo 'kivo-wasm: No space left on device' >&2; "
       "echo 'kivo-wasm: postgres exited with code 1 during shutdown' >&2; exit 1",
       "The project volume has run out of disk space: Runtime exited before it was ready ("},
      {"read -r line; echo 'postgres: 1 FATAL:  could not open file \"x\": Permission denied' >&2; exit 1",
       "The runtime cannot access a required file or directory: Runtime exited before it was ready ("},
      {"read -r line; echo 'compute[hello]: Permission denied' >&2; echo 'no mail to Permission denied' >&2; "
       "echo 'postgres: 1 LOG:  no file x: Permission denied' >&2; "
       "echo 'postgres: 1 FATAL:  no role \"x: Permission denied\"' >&2; "
       "echo 'postgres: 1 FATAL:  no file x: No space left on device' >&2; "
       "echo 'postgres: 1 FATAL:  no file x: Address already in use' >&2; exit 1",
       "Runtime exited before it was ready ("},
      {"read -r line; echo nonsense >&3; sleep 9", "Invalid runtime readiness response: "},
      {"read -r line; head -c 20000 /dev/zero | tr '\\0' x >&3; sleep 9",
       "Runtime readiness message exceeded its size limit"},
      {replaced(answer, "desktop-v2", "desktop-v1") + "read -r more", "Unsupported runtime handshake"},
      {replaced(answer, "127.0.0.1:8000", "0.0.0.0:8000") + "read -r more",
       "Runtime exposed a non-loopback listener"},
      {replaced(answer, "127.0.0.1:8000", "[::ffff:127.0.0.1]:8000") + "read -r more",
       "Runtime exposed a non-loopback listener"},
      {replaced(answer, "\"auth\":true", "\"auth\":false") + "read -r more",
       "Runtime is missing a required service"},
      {answer + "read -r more; exit 3", unclean + "exit status: 3); recovery will run at next start"},
      {answer + "read -r more; echo 'kivo-wasm: auth exited with code 1 during shutdown' >&2; exit 1",
       "The auth service exited with code 1 during shutdown: " + unclean + "exit status: 1)"},
      {answer + "sleep 99",
       "Runtime exceeded its shutdown deadline of 300 ms; it was force-stopped and needs recovery"}};
  for (const auto& [body, message] : cases) {
    Launch launch = request(body);
    if (body.find("sleep") != body.npos) launch.shutdown_time = 300ms;
    const std::string told = outcome(launch);
    EXPECT_EQ(told.rfind(message, 0), 0u) << body << "\n  " << told;
  }
  const std::string own_words =
      outcome(request("read -r line; echo 'kivo-wasm: roles failed, see eyJh.eyJh.x' >&2; echo 'kivo-wasm: "
                      "shutting down' >&2; exit 1"));
  EXPECT_NE(own_words.find(": kivo-wasm: roles failed, see [redacted token]"), own_words.npos) << own_words;
  const std::string of_database = outcome(request(
      "read -r line; echo 'postgres: 1 LOG:  error in line 7' >&2; echo 'postgres: 1 FATAL:  a.conf contains "
      "errors' >&2; echo 'kivo-wasm: postgres did not start: exit(1)' >&2; echo 'kivo-wasm: postgres exited "
      "with code 1 during shutdown' >&2; exit 1"));
  EXPECT_TRUE(of_database.starts_with("Runtime exited") &&
              of_database.ends_with("did not start: exit(1): error in line 7; a.conf contains errors"))
      << of_database;
  Launch frozen = request("sleep 99");
  frozen.secrets.functions["LARGE"] = std::string(200'000, 'x');  // more than the pipe holds
  frozen.ready_time = frozen.shutdown_time = 300ms;
  EXPECT_EQ(outcome(frozen), "Runtime did not become ready within five minutes");
  frozen.runtime_program = temporary / "none";
  EXPECT_EQ(outcome(frozen).rfind("Cannot start the Voveraze runtime", 0), 0u);
}

TEST_F(Supervision, TellsWhetherTheDatabaseIsToBlame) {
  const std::pair<const char*, std::string> cases[] = {
      {"kivo-wasm: postgres did not start: exit(1)", database_failed},
      {"kivo-wasm: postgres exited with code 1 before it was up", database_failed},
      {"kivo-wasm: restarting postgres failed: postgres did not start: exit(1)", database_failed},
      {"kivo-wasm: postgres keeps crashing (3 times in 60s)", "database_crashes"},
      {"kivo-wasm: postgres exited with code 1 during shutdown", database_failed},
      {"kivo-wasm: postgres did not start: No space left on device", "disk_full"},
      {"kivo-wasm: auth failed: x", ""}};
  for (const auto& [line, code] : cases)
    EXPECT_EQ(failure(request("read -r line; echo '" + std::string(line) + "' >&2; exit 1")).code(), code)
        << line;
}

TEST_F(Supervision, LeavesNoProcessBehind) {
  const std::string child = "sleep 99 & echo $! > child; ";
  auto child_runs = [&] {  // one that only waits for its parent's notice has ended
    std::ifstream status("/proc/" + std::to_string(std::stoi(file("child"))) + "/stat");
    std::string id, name, state = "Z";
    status >> id >> name >> state;
    return state != "Z";
  };
  auto gone = [&] {
    for (int i = 0; i < 1000 && child_runs(); ++i) std::this_thread::sleep_for(20ms);
    return !child_runs();
  };
  EXPECT_EQ(outcome(request(child + answer + "read -r more; exit 0")), "stopped");
  EXPECT_TRUE(gone());
  outcome(request(child + "exit 1"));
  EXPECT_TRUE(gone());
  loop.run([](Launch launch) -> Task<> {
    co_await supervision::launch(std::move(launch));
  }(request(child + answer + "sleep 99")));  // dropped while it runs
  EXPECT_TRUE(gone());
}

TEST_F(Supervision, EndsARuntimeThatStandsStill) {
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_EQ(
      outcome(request(answer + "kill -STOP $$")).rfind("Runtime exceeded its shutdown deadline of 5 s", 0),
      0u);
  EXPECT_LT(std::chrono::steady_clock::now() - begun,
            15s);  // of the 30 that it could have to write what it has
}

TEST_F(Supervision, WaitsForTheRuntimeBefore) {
  std::filesystem::create_directories(temporary / "project");
  Fd lock = files::private_file(temporary / "project/postgres.lock");
  ASSERT_TRUE(files::try_lock(lock));
  Launch launch = request(answer + "read -r more; exit 0");
  launch.shutdown_time = 200ms;
  EXPECT_EQ(outcome(launch).rfind("The previous database process still owns this project's data", 0), 0u);
  launch.shutdown_time = 30s;
  std::thread release([&] {
    std::this_thread::sleep_for(200ms);
    lock.reset();
  });
  EXPECT_EQ(outcome(launch), "stopped");
  release.join();
}

TEST_F(Supervision, LogsFailuresAndFunctionOutputWithoutSecrets) {
  telemetry->logs().open(temporary / "logs");
  Launch launch = request(
      answer +
      "echo 'compute[hello] key=the database password  a eyJa.b.c' >&2; echo 'other output' >&2; "
      "echo 'compute[hello]:   of a private key' >&2; "
      "head -c 5000 /dev/zero | tr '\\0' x >&2; echo >&2; printf 'kivo-wasm: No space left on device' >&2; "
      "read -r more; exit 0");
  launch.secrets.functions = {{"KEY", "the lines\r\n of a private key\n"}, {"DEBUG", "a"}, {"NAME", "hello"}};
  EXPECT_EQ(outcome(launch), "stopped");
  auto entries = log_store::read(telemetry->logs().settled(), launch.project.id, 0, INT64_MAX);
  ASSERT_EQ(entries.size(), 3u);
  EXPECT_EQ(json::parse(entries[0])["event_message"], "The project volume has run out of disk space");
  EXPECT_EQ(json::parse(entries[1])["event_message"], "compute[hello]:   [redacted]");
  EXPECT_EQ(json::parse(entries[2])["event_message"], "compute[hello] key=[redacted]  a [redacted token]");
  EXPECT_EQ(json::parse(entries[2])["metadata"]["function"], "hello");
}

TEST_F(Supervision, ChecksWhichProgramItIsGiven) {
  const std::string identity =
      replaced(ready_line, "\"extra\":1", "\"smtp\":true,\"capabilities\":{\"compute\":true}");
  const std::pair<std::string, std::string> cases[] = {
      {"[ \"$1\" = desktop-info ] && echo '" + identity + "'", "{\"compute\":true}"},
      {"echo '" + identity + "'; exit 1", "Runtime is missing the required desktop adapter"},
      {"true", "Invalid runtime identity"},
      {"echo '[]'", "Runtime build/protocol does not match this application"},
      {"echo '" + replaced(identity, "\"protocol\":2", "\"protocol\":2.0") + "'",
       "Runtime build/protocol does not"},
      {"echo '" + replaced(identity, "\"smtp\":true", "\"smtp\":1") + "'",
       "Runtime lacks SMTP configuration support"},
      {"echo '" + replaced(identity, "\"auth\":true,", "") + "'", "Runtime is missing a required service"}};
  auto told = [&](const std::filesystem::path& program) -> std::string {
    try {
      return json::to_text(loop.run(installation::check_runtime(program)).capabilities);
    } catch (const Error& error) {
      return error.what();
    }
  };
  for (const auto& [body, expected] : cases) EXPECT_EQ(told(script(body)).rfind(expected, 0), 0u) << body;
  EXPECT_EQ(told(temporary / "none").rfind("Runtime binary not found", 0), 0u);
  EXPECT_EQ(told(temporary.path()).rfind("Kivo-wasm runtime missing", 0), 0u);
}

TEST(Failures, AreRecognisedInOutput) {
  const std::pair<const char*, const char*> cases[] = {
      {"x Permission denied, Address already in use", "A configured local port is already in use"},
      {"kivo-wasm: --db-listen [::1]:7: Cannot listen on [::1]:7: Address already in use",
       "A configured local port is already in use (port 7)"},
      {"kivo-wasm: auth failed during shutdown: Permission denied",
       "The runtime cannot access a required file or directory"},
      {"kivo-wasm: postgres keeps crashing (3 times in 60s)",
       "The database has crashed three times within a minute"},
      {"kivo-wasm: realtime failed during shutdown: x", "The realtime service failed during shutdown"},
      {"kivo-wasm: realtime failed during shutdown", ""},
      {"kivo-wasm: postgrest exited with code +007 during shutdown",
       "The postgrest service exited with code 7 during shutdown"},
      {"kivo-wasm: postgres exited with code -2147483648 during shutdown",
       "The postgres service exited with code -2147483648 during shutdown"},
      {"kivo-wasm: postgres exited with code 2147483648 during shutdown", ""},
      {"kivo-wasm: postgres exited with code + during shutdown", ""},
      {"kivo-wasm: postgres exited with code  during shutdown", ""},
      {" kivo-wasm: auth exited with code 1 during shutdown", ""},
      {"kivo-wasm: compute exited with code 1 during shutdown", ""}};
  for (auto [line, message] : cases)
    EXPECT_EQ(failure_category(line).value_or(Error("")).message(), message) << line;
}

TEST(Redaction, MasksWordsThatLookLikeTokens) {
  const std::pair<const char*, const char*> cases[] = {{"  a  b\tc\u00a0d ", "  a  b\tc\u00a0d "},
                                                       {"eyJa.b x", "eyJa.b x"},
                                                       {"1.2.3", "1.2.3"},
                                                       {"Bearer token=eyJa.b.c,", "Bearer [redacted token]"},
                                                       {"EYJa.b.c", "EYJa.b.c"}};
  for (auto [line, redacted] : cases) EXPECT_EQ(redact_token(line), redacted) << line;
}

TEST(Redaction, KnowsSecretsInEveryForm) {
  const Redaction redaction(
      {"pass\"word\\with'quotes", "a b/c\xc3\xa9", "plain-secret", "one\ntwo", "secret"});
  const std::pair<const char*, const char*> cases[] = {
      {"plain-secret, plain", "[redacted], plain"},
      {R"(a: pass"word\with'quotes)", "a: [redacted]"},
      {R"({"key":"pass\"word\\with'quotes"})", R"({"key":"[redacted]"})"},
      {R"("{\"key\":\"pass\\\"word\\\\with'quotes\"}")", R"("{\"key\":\"[redacted]\"}")"},
      {R"('pass"word\\with\'quotes')", "'[redacted]'"},
      {"postgres://u:a%20b%2Fc%c3%A9@host", "postgres://u:[redacted]@host"},
      {"?to=%2F%2Fu%3Aa%2520b%252Fc%25C3%25A9%40host", "?to=%2F%2Fu%3A[redacted]%40host"},
      {"key=a+b%2Fc%C3%A9&more", "key=[redacted]&more"},
      {R"(a b\/c\u00e9)", "[redacted]"},
      {R"("one\ntwo")", R"("[redacted]")"},
      {"Basic dTpwbGFpbi1zZWNyZXQ=", "Basic dTp[redacted]Q="},  // of "u:plain-secret"
      {"50% of a b", "50% of a b"}};
  for (const auto& [line, expected] : cases) EXPECT_EQ(redaction.apply(line, 0, {}), expected) << line;
  EXPECT_EQ(redaction.apply("long text, plain-sec", 0, {.behind = true}), "long text, [redacted]");
  EXPECT_EQ(redaction.apply("ret and more", 0, {.from_before = true}), "[redacted] and more");
}

TEST(ProcessSampler, CountsDescendantsForTheNearestTrackedAncestor) {
  ProcessSampler sampler;
  auto sample = sampler.sample({{::getpid(), "manager"}, {1, "other"}});
  EXPECT_GE(sample["manager"].processes, 1u);
  EXPECT_GT(sample["manager"].memory, 1u << 20);
  for (const auto began = std::clock(); std::clock() - began < CLOCKS_PER_SEC / 20;) {
  }
  EXPECT_GT(sampler.sample({{::getpid(), "manager"}})["manager"].cpu, 0);
  EXPECT_TRUE(sampler.sample({}).empty());
}

}  // namespace
}  // namespace kivo::supervision
