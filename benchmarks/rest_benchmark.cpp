// The REST service, by itself and behind a project's one port, against pgbench with as many connections,
// which sends the same transactions as one pipeline each. Needs Debian's wrk and postgresql-contrib (for
// pgbench).
//
//   build/rest_benchmark [seconds]
#include <boost/asio/io_context.hpp>
#include <iostream>

#include "benchmarks/median.h"
#include "benchmarks/pgbench.h"
#include "benchmarks/wrk.h"
#include "common/crypto.h"
#include "common/error.h"
#include "common/http/server.h"
#include "common/password.h"
#include "common/temporary.h"
#include "runtime/services/artifacts.h"
#include "runtime/services/guest_thread.h"
#include "runtime/services/spread.h"

namespace kivo {
namespace {

// A JWT with the role anon: header and claims, each in base64url and joined by a dot, then the
// HMAC over exactly that text. The service gets the same secret, so it accepts the signature.
std::string anonymous_key() {
  const std::string text =
      crypto::to_base64url(R"({"alg":"HS256"})") + "." + crypto::to_base64url(R"({"role":"anon"})");
  return text + "." + crypto::to_base64url(crypto::hmac_sha256(secret, text));
}

// `query` is what the REST service is asked, and `rows` the SQL that fetches the same rows for
// pgbench. `least` is the lowest ratio of REST to pgbench that is asked.
struct Case {
  const char *name, *query, *rows;
  double least;
};
// The 4711 in the queries has to stay the same as the id that compare() sets in pgbench's script,
// or the two sides would read different rows.
constexpr Case cases[] = {
    {"one row by its key", "?id=eq.4711", "select t1.* from films t1 where t1.id = :id", 0.3},
    {"a page of 100 rows", "?id=gt.4711&order=id&limit=100",
     "select t1.* from films t1 where t1.id > :id order by t1.id limit 100", 0.5},
};

// Every byte of the password is escaped, "a" as %61, so that characters such as @ or / can't end
// that part of the address early.
std::string url_of_database(std::uint16_t port) {
  std::string encoded;
  // Unsigned, since a negative char would be widened and printed with more than two digits, which
  // `text` has no room for.
  for (unsigned char byte : prepared_password(password)) {
    char text[4];
    snprintf(text, sizeof text, "%%%02X", byte);
    encoded += text;
  }
  return "postgres://authenticator:" + encoded + "@127.0.0.1:" + std::to_string(port) + "/postgres";
}

// The service without the run around it.
std::unique_ptr<services::GuestRun> start_service(boost::asio::io_context& loop, const Fd& listener,
                                                  std::uint16_t database) {
  // The service gets the number of the descriptor while the caller's Fd still owns it, so the Fd
  // and the loop have to outlive the run that is returned.
  return services::spread(services::on_thread(
      loop.get_executor(),
      {.name = "rest",
       .program = services::load_module(*services::find_artifact("postgrest.wasm"), engine::with_all, {}),
       .arguments = {"rest"},
       .environment = {{"PGRST_DB_URI", url_of_database(database)},
                       {"PGRST_JWT_SECRET", secret},
                       {"PGRST_DB_ANON_ROLE", "anon"}},
       .listeners = {listener.get()}}))([](services::End) {});
}

void compare(const Case& one, const std::string& service, const std::string& port, std::uint16_t database,
             const Temporary& folder, int seconds) {
  // The same number goes to wrk and to pgbench, so both put as many sessions to work.
  constexpr int connections = 8;
  const std::string script = folder / "script.sql";
  // Does by hand what a request costs the database: a transaction, the role and claims set for it
  // alone (the `true`), and the rows gathered as JSON with their count. Between \startpipeline and
  // \endpipeline the statements are sent without waiting for each answer.
  files::atomic_write(script, std::string("\\set id 4711\n\\startpipeline\nbegin;\n"
                                          "select set_config('role', 'anon', true), "
                                          "set_config('request.jwt.claims', '{\"role\":\"anon\"}', true);\n"
                                          "select coalesce(json_agg(r.*), '[]'), count(*) from (") +
                                  one.rows + ") r;\ncommit;\n\\endpipeline\n");
  const std::vector<std::string> key = {"Authorization: Bearer " + anonymous_key()};
  std::vector<double> ratios;
  for (int round = 0; round < 5; ++round) {
    // Pipelines need the extended protocol, so pgbench's default "simple" mode wouldn't do;
    // "prepared" also saves parsing again each time.
    const double they =
        transactions_a_second(database, {"-n", "-M", "prepared", "-f", script, "-j", "4", "-c",
                                         std::to_string(connections), "-T", std::to_string(seconds)});
    // The same query twice: straight to the service, then through the project's port. Only the
    // first enters the ratio, and the second is just printed.
    const double we = load(service + one.query, connections, seconds, key).requests_a_second,
                 behind = load(port + one.query, connections, seconds, key).requests_a_second;
    std::cout << one.name << ": REST " << long(we) << "/s (" << long(behind)
              << "/s through the project's port), "
              << "pgbench " << long(they) << "/s, ratio " << we / they << std::endl;
    // 6000 requests against 12000 transactions a second give 0.5.
    ratios.push_back(we / they);
  }
  std::cout << "median ratio " << median(ratios) << " (at least " << one.least << " is asked)" << std::endl;
}

void run(int seconds) {
  const Temporary folder;
  Program program({"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                   folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                   "--db-password", password});
  // The initializers run in the order written, so the program is waited for in three steps, and it
  // is ready once the last is done.
  const std::uint16_t clients = port_in(program.wait_for("postgres listening on ")),
                      database = port_in(program.wait_for("postgres serves the services and that port on ")),
                      port = port_in(program.wait_for("listening on http://"));
  // A hundred thousand rows hold both cases: id 4711 itself, and 4712 to 4811 for the page.
  // "analyze" gives the planner its statistics before anything is measured.
  const std::string made = sql(clients, R"(
    create table films (id int primary key, title text not null, price numeric, made timestamptz default now(), note text);
    insert into films select i, 'title ' || i, i * 1.5, now(), 'a note that is a little longer ' || i
      from generate_series(1, 100000) i;
    analyze films)");
  // None of these statements returns rows, so any text is an error.
  if (!made.empty()) throw Error(made);
  http::Listener listener(http::Address{});
  // Asked for while the listener still has the socket, which the next line takes from it.
  const std::string address = listener.address().text();
  const Fd socket = listener.release();
  boost::asio::io_context loop;
  // Declared after the socket and the loop that it uses, so it is destroyed before them.
  const auto service = start_service(loop, socket, database);
  // The service by itself knows the table as /films; only the project's port has /rest/v1 before
  // it.
  for (const Case& one : cases)
    compare(one, "http://" + address + "/films",
            "http://127.0.0.1:" + std::to_string(port) + "/rest/v1/films", database, folder, seconds);
  program.end();
}

}  // namespace
}  // namespace kivo

// Takes the seconds of each single load, 5 by default. There are three loads a round, five rounds
// and two cases, so about 150 seconds are spent measuring.
int main(int count, char** arguments) try {
  kivo::run(count > 1 ? std::stoi(arguments[1]) : 5);
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
