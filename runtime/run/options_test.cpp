/*
 * Exercises the command line parser and the parsers of single values on literal input: what they
 * accept, what they refuse, and what the help prints. The tests of whole command lines go through
 * one helper that supplies the program's name and captures both output streams. They share the
 * process environment, so a variable that one test sets must be gone before the next: the refusal
 * of an empty command line holds only while no secret is set there.
 */
#include "runtime/run/options.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace kivo::run {
namespace {

using namespace std::chrono_literals;

// The program's name goes in front because the parser takes its arguments as main gets them. Both
// captures have to be fetched even where nobody wants the text, since GoogleTest allows one
// capture per stream at a time and would abort at the next call.
Parsed parse(std::vector<const char*> arguments, std::string* shown = nullptr) {
  arguments.insert(arguments.begin(), "kivo-wasm");
  testing::internal::CaptureStderr();
  testing::internal::CaptureStdout();
  Parsed parsed = parse_options(int(arguments.size()), arguments.data());
  const std::string output = testing::internal::GetCapturedStdout();
  testing::internal::GetCapturedStderr();
  if (shown) *shown = output;
  return parsed;
}

TEST(Options, HaveDefaultsAndTakeTheEnvironmentBelowTheCommandLine) {
  const Options plain = *parse({"--desktop"}).options;
  EXPECT_EQ(plain.listen.text(), "127.0.0.1:54321");
  EXPECT_EQ(plain.auth_idle_stop, 60s);
  EXPECT_EQ(plain.compute_memory_mb, 256u);
  EXPECT_FALSE(plain.db_idle_stop);

  setenv("KIVO_LISTEN", "127.0.0.1:6000", 1);
  setenv("KIVO_JWT_SECRET", "secret", 1);
  // There is no --desktop here, so the secret from the environment is what makes this command line
  // complete.
  const Options told = *parse({"--db-idle-stop", "OFF", "--db-listen=off"}).options;
  EXPECT_EQ(told.listen.port, 6000);
  EXPECT_EQ(told.jwt_secret, "secret");
  EXPECT_EQ(getenv("KIVO_JWT_SECRET"), nullptr);  // not for our children
  // Two layers: the outer optional says that the option was given, the empty limit inside it that
  // idle stopping is off. Without the option the outer one is empty, as checked above.
  ASSERT_TRUE(told.db_idle_stop);
  EXPECT_FALSE(*told.db_idle_stop);
  EXPECT_FALSE(told.db_listen->address);
  // KIVO_LISTEN still says port 6000 here, so port 80 shows that the command line wins.
  EXPECT_EQ(parse({"--desktop", "--listen", "[::1]:80"}).options->listen.text(), "[::1]:80");
  unsetenv("KIVO_LISTEN");
}

TEST(Options, RefuseWhatTheyDoNotUnderstand) {
  // Each row has a single mistake. 4294967296 is 2^32, one more than the 32-bit field holds; \xff
  // can't occur in UTF-8; --db-listen takes "off" only in lower case, unlike the idle limits.
  const std::vector<const char*> refused[] = {
      {},  // without a secret
      {"--desktop", "--nonsense"},
      {"--desktop", "nonsense"},
      {"--desktop", "--listen", "localhost:54321"},
      {"--desktop", "--listen", "127.0.0.1:1", "--listen", "127.0.0.1:2"},
      {"--desktop", "--db-listen", "OFF"},
      {"--desktop", "--site-url", "\xff"},
      {"--desktop", "--compute-memory-mb", "4294967296"},
      {"--desktop", "--compute-app", "Api=node:/x"},
      {"--desktop", "--compute-app", "api=python:/x"},
      {"--desktop", "--compute-env", "api=KEY"},
      {"--desktop", "--compute-env", "api:PORT=9000"},
      {"compute-guest"},
  };
  for (const auto& arguments : refused) {
    const Parsed parsed = parse(arguments);
    EXPECT_FALSE(parsed.options) << testing::PrintToString(arguments);
    EXPECT_EQ(parsed.status, 2);
  }
  EXPECT_EQ(parse({"licenses"}).options->subcommand, "licenses");
  EXPECT_EQ(parse({"compute-guest", "api"}).options->guest_name, "api");
}

TEST(Options, ExplainThemselves) {
  std::string asked_for, commanded;
  EXPECT_EQ(parse({"--help"}, &asked_for).status, 0);
  EXPECT_EQ(parse({"help"}, &commanded).status, 0);
  EXPECT_EQ(asked_for, commanded);
  // Help wins wherever it stands: after a bad value, before one, and even in the place where an
  // option's value belongs.
  for (const std::vector<const char*>& mistaken : {std::vector{"--listen", "nonsense", "--help"},
                                                   {"--help", "--compute-app", "x"},
                                                   {"--listen", "x", "help"},
                                                   {"--listen", "--help"}}) {
    std::string shown;
    EXPECT_EQ(parse(mistaken, &shown).status, 0);
    EXPECT_EQ(shown, asked_for);
  }
  EXPECT_NE(asked_for.find("desktop-info"), asked_for.npos);
  // The subcommands that the program starts for itself stay out of the help text.
  EXPECT_EQ(asked_for.find("-guest"), asked_for.npos);
}

TEST(Options, ReadIdleLimits) {
  // A bare number counts seconds, spaces around the text are dropped, and zero in whatever unit
  // means the same as OFF.
  const std::pair<const char*, IdleLimit> accepted[] = {
      {"60", 60s}, {"90s", 90s}, {" 5m ", 300s}, {"1h", 3600s}, {"OFF", {}}, {"0", {}}, {"0h", {}}};
  for (auto [text, limit] : accepted) EXPECT_EQ(parse_idle_limit(text), limit) << text;
  // 18446744073709551616 is 2^64. 5124095576030431h comes to 18446744073709551600 seconds, which
  // fits unsigned 64 bits but not signed ones, so the multiplication needs its own check.
  for (const char* text :
       {"", "m", "1d", "+7", "-5", "1 h", "1M", "18446744073709551616", "9999999999999", "5124095576030431h"})
    EXPECT_ANY_THROW(parse_idle_limit(text)) << text;
}

TEST(Options, ReadComputeAppsAndTheirVariables) {
  // Only the first "=" and the first ":" after it separate; later ones belong to the path.
  const ComputeApp app = parse_compute_app("api=deno:/x:y=z");
  EXPECT_EQ(app.name + "|" + app.kind + "|" + app.path, "api|deno|/x:y=z");
  const ComputeVariable variable = parse_compute_variable("api:KEY=a=b");
  EXPECT_EQ(variable.app + "|" + variable.name + "|" + variable.value, "api|KEY|a=b");
}

}  // namespace
}  // namespace kivo::run
