// SQL over the Studio's API: a small query against libpq with a connection of its own, and many rows against
// psql. Needs Debian's postgresql-client.
#include <libpq-fe.h>

#include <chrono>
#include <functional>
#include <iostream>
#include <vector>

#include "benchmarks/median.h"
#include "common/process.h"
#include "tests/studio.h"

namespace kivo::studio {
namespace {

// The steady clock never goes back, so setting the system's time during a run can't distort a
// result. If the work throws, the exception passes through and no time is recorded.
double milliseconds(const std::function<void()>& work) {
  const auto begin = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

// Medians of both, which take turns, and of what ours takes more each time.
struct Times {
  // The last is the median of the differences, not the difference of the medians: with 5, 1, 9 for
  // ours and 4, 2, 3 for theirs the medians are 5 and 3, yet the differences 1, -1, 6 give 1.
  double ours, theirs, more;
};
Times compare(int rounds, const std::function<void()>& ours, const std::function<void()>& theirs) {
  std::vector<double> first, second, more;
  for (int i = 0; i < rounds; i++) {
    first.push_back(milliseconds(ours));
    second.push_back(milliseconds(theirs));
    // Both times come from neighbouring runs, so what slows the machine for a while largely
    // cancels out.
    more.push_back(first.back() - second.back());
  }
  return {median(first), median(second), median(more)};
}

void check(bool good, const std::string& what) {
  if (!good) throw Error(what);
}

void run() {
  Application app;
  const std::string url = app.loop.run(app.manager->connections(app.id)).database_url;
  // Throws on any status but 200, with the reply as the message, so that a quick refusal can't
  // pass for a quick answer.
  auto ask = [&](const std::string& query) {
    const auto [status, text] =
        app.ask("POST", "/api/platform/pg-meta/" + app.id + "/query", json::to_text({{"query", query}}));
    check(status == 200, text);
    return text.size();
  };

  const Times small = compare(
      300, [&] { ask("select 1 as one"); },
      [&] {
        // Connecting is part of the time measured. If it fails, PQexec returns null, for which
        // PQntuples gives 0, and so the check reports the connection's error.
        PGconn* connection = PQconnectdb(url.c_str());
        PGresult* result = PQexec(connection, "select 1 as one");
        check(PQntuples(result) == 1, PQerrorMessage(connection));
        PQclear(result);
        PQfinish(connection);
      });
  std::cout << "a small query: " << small.ours << " ms, by libpq " << small.theirs << " ms, " << small.more
            << " ms more (at most 1 is asked)\n";

  const std::string many =
      "select i as a, i + 1 as b, i * 2 as c, 'word' as d, i % 7 as e, 'x' || i as f, true as g, i::text as "
      "h, null as i, 1.5 as j from generate_series(1, 100000) i";
  std::size_t size = 0;
  // -X keeps a user's psqlrc out of the run, and -At leaves out alignment, headers and the row
  // count.
  const Command command = {.program = "/usr/bin/psql", .arguments = {"-XAt", "-c", many, url}};
  // The size is set anew in each round, so the last reply's is printed, in whole megabytes:
  // 12,900,000 bytes show as 12.
  const Times large = compare(
      9, [&] { size = ask(many); }, [&] { check(start(command).wait().success(), "psql failed"); });
  std::cout << "100,000 rows (" << size / 1'000'000 << " MB of JSON): " << large.ours << " ms, psql "
            << large.theirs << " ms, ratio " << large.ours / large.theirs << " (at most 1.2 is asked)"
            << std::endl;
}

}  // namespace
}  // namespace kivo::studio

int main() {
  try {
    kivo::studio::run();
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}
