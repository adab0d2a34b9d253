// Two hundred clients of eight kinds at two projects: none of the friendly ones may see an error, and 99 of
// 100 simple reads are to be back within 100 ms, on a quiet machine with eight cores.
//
//   build/crowd_benchmark [seconds]
#include <algorithm>
#include <iostream>
#include <map>

#include "common/error.h"
#include "common/http/client.h"
#include "common/mutex.h"
#include "tests/studio.h"

namespace kivo {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Sends 8 times 25 clients at two projects for some seconds and reports what the friendly ones
// saw. A kind of client is a Step, a coroutine that does one thing, and keep_on repeats it until
// the benchmark aborts it. Friendly steps report to the shared Notes, mostly through Visitor::ask,
// while dawdle and attack just make trouble and leave no notes. The clients run on two loops, so
// Notes is guarded by a mutex. An error among the friendly ones makes the exit status 1; slow
// reads are merely printed.
constexpr int clients_of_a_kind = 25;
// The steps rely on this: read asks for ids from 1 to 100000, listen needs visits in the
// publication, and the grants and the policy let clients with the anonymous key write rows and
// upload files.
constexpr const char* schema = R"(
    create table films(id int primary key, title text, year int);
    insert into films select i, 'Film ' || i, 1900 + i % 120 from generate_series(1, 100000) i;
    create table visits(id bigint generated always as identity primary key, at timestamptz default now());
    alter publication voveraze_realtime add table visits;
    grant all on films, visits to anon;
    insert into storage.buckets(id, name, public) values ('files', 'files', true);
    create policy everybody on storage.objects to anon using (true) with check (true);)";

// What the friendly clients have seen.
struct Notes {
  Mutex mutex;
  std::vector<double> reads GUARDED_BY(mutex);  // milliseconds
  std::map<std::string, int> done GUARDED_BY(mutex), errors GUARDED_BY(mutex);
  bool over GUARDED_BY(mutex) = false;  // what ends now ends with the benchmark

  // Errors are counted by kind and the first 200 characters of their text, so equal ones add up
  // and a long response doesn't flood the report. Nothing is counted once over is set.
  void add(const std::string& kind, bool well, const std::string& what = "") {
    Lock lock(mutex);
    if (over) return;
    if (well)
      ++done[kind];
    else
      ++errors[kind + ": " + what.substr(0, 200)];
  }
};

struct Project {
  http::Address gateway;
  std::string host, key;
};

// One client, at an address of its own.
struct Visitor {
  // The project and the notes are references, so both must outlive the client's coroutine. run
  // declares them before the loops for that reason.
  const Project& project;
  int number;
  Notes& notes;
  http::Client client = http::Client();

  http::Request request(std::string method, std::string target, std::string body = "",
                        http::Headers headers = {}) const {
    http::Request request = {
        .method = std::move(method), .target = std::move(target), .body = std::move(body)};
    request.headers = std::move(headers);
    request.headers.set("host", project.host);
    request.headers.set("apikey", project.key);
    request.headers.set("x-forwarded-for",
                        "203.0." + std::to_string(number / 250) + "." + std::to_string(1 + number % 250));
    // Set only where the caller gave none, so that an upload keeps its text/plain.
    if (!request.headers.find("content-type")) request.headers.set("content-type", "application/json");
    return request;
  }

  // The response's text; "" with a note where it isn't as it should be.
  Task<std::string> ask(std::string kind, http::Request request) const {
    std::string text, trouble;
    try {
      http::Response response = co_await client.send(project.gateway, std::move(request));
      text = co_await response.body.text();
      // Any status from 200 to 299 is well, such as 201 for a new row. Others are noted with their
      // text, and exceptions with their message, so ask doesn't throw for a failed request.
      if (response.status / 100 != 2) trouble = std::to_string(response.status) + " " + text;
    } catch (const std::exception& error) {
      trouble = error.what();
    }
    notes.add(kind, trouble.empty(), trouble);
    co_return trouble.empty() ? text : "";
  }
};

using Step = std::function<Task<>(const Visitor&, int)>;  // what a client does, again and again

Task<> read(const Visitor& visitor, int round) {
  const auto begin = Clock::now();
  // Clients start 997 rows apart and move on by one a round, so they seldom ask for the same row
  // at once. Number 3 in round 5 gets 2991 + 5 + 1 = 2997.
  const std::string id = std::to_string(1 + (visitor.number * 997 + round) % 100000);
  co_await visitor.ask("reads", visitor.request("GET", "/rest/v1/films?id=eq." + id));
  const double took = std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
  {
    // The lock has a block of its own, so it's released before the sleep. Held across it, it would
    // keep the other clients from their notes. Failed reads are timed as well.
    Lock lock(visitor.notes.mutex);
    visitor.notes.reads.push_back(took);
  }
  co_await sleep_for(50ms);
}

Task<> write(const Visitor& visitor, int) {
  // An empty object is a complete row here, since both columns fill themselves. Each row is also a
  // change that the listeners can hear.
  co_await visitor.ask("writes", visitor.request("POST", "/rest/v1/visits", "{}"));
  co_await sleep_for(100ms);
}

// Types quickly: each letter breaks off the search before it, and the last one's result is looked at.
Task<> search(const Visitor& visitor, int round) {
  // Rounds 0 to 3 type F, Fi, Fil and Film, then it starts over. The first three are given up
  // after 80 ms, and outcome keeps that from ending the step. Their notes go under "ignored",
  // which run leaves out of the report and the exit status.
  const std::string typed = std::string("Film").substr(0, 1 + round % 4);
  const bool last = round % 4 == 3;
  std::optional<std::string> result;
  const http::Request request =
      visitor.request("GET", "/rest/v1/films?title=ilike.*" + typed + "*&order=title&limit=20");
  if (last)
    co_await visitor.ask("searches", request);
  else
    co_await outcome(at_most(80ms, store(visitor.ask("ignored", request), result)));
  if (last) co_await sleep_for(1s);
}

Task<> listen(const Visitor& visitor, int) {
  const http::Headers upgrade = {{"connection", "upgrade"},
                                 {"upgrade", "websocket"},
                                 {"sec-websocket-version", "13"},
                                 {"sec-websocket-key", "dGhlIHNhbXBsZSBub25jZQ=="}};
  auto [response, stream] = co_await visitor.client.upgrade(
      visitor.project.gateway,
      visitor.request("GET", "/realtime/v1/websocket?vsn=2.0.0&apikey=" + visitor.project.key, "", upgrade));
  visitor.notes.add("listeners", bool(stream), std::to_string(response.status));
  // A refused upgrade has been noted with its status by now. The step ends here, and keep_on tries
  // again with a new connection.
  if (!stream) co_return;
  const std::string join =
      R"(["1","1","realtime:v","phx_join",{"config":{"postgres_changes":[{"event":"*","schema":"public","table":"visits"}]}}])";
  std::string frame = {'\x81', char(128 | 126), char(join.size() >> 8), char(join.size()), 0, 0, 0, 0};
  // Nothing is heard before the join is sent. From then on each read that isn't empty counts as
  // one change heard, whatever it holds.
  co_await stream.write(frame + join);
  while (!(co_await stream.read()).empty()) visitor.notes.add("changes heard", true);
  // An empty read is the end of the stream. A listener should stay connected as long as the
  // benchmark runs, so an earlier end is an error.
  visitor.notes.add("listeners", false, "the connection ended");
}

Task<> upload(const Visitor& visitor, int round) {
  // The number and the round make a name that no other upload in this run uses, such as 100-0, so
  // none meets an existing object.
  const std::string name = std::to_string(visitor.number) + "-" + std::to_string(round);
  co_await visitor.ask("uploads",
                       visitor.request("POST", "/storage/v1/object/files/" + name, std::string(200'000, 'f'),
                                       {{"content-type", "text/plain"}}));
  co_await sleep_for(500ms);
}

Task<> sign_in(const Visitor& visitor, int round) {
  const std::string account =
      json::to_text({{"email", "visitor" + std::to_string(visitor.number) + "@kitchen.test"},
                     {"password", "a long password"}});
  // Round 0 creates the account and the later rounds sign in to it, so the signup has to succeed
  // for them to do so.
  co_await visitor.ask(
      "sign-ins",
      visitor.request("POST", round ? "/auth/v1/token?grant_type=password" : "/auth/v1/signup", account));
  co_await sleep_for(3s);
}

// Sends a letter of its body now and then.
Task<> dawdle(const Visitor& visitor, int) {
  struct Slow : http::Body::Source {
    // Never returns an empty piece, so the body has no end and the request stays open until the
    // other side or the abort ends it. The view points to a literal, which outlives the call.
    Task<std::string_view> read() override {
      co_await sleep_for(1s);
      co_return "[";
    }
  };
  http::Request request = visitor.request("POST", "/rest/v1/visits");
  request.body = http::Body(std::make_shared<Slow>());
  co_await visitor.client.send(visitor.project.gateway, std::move(request));
}

Task<> attack(const Visitor& visitor, int round) {
  std::string embeds;
  for (int i = 0; i < 49; ++i) embeds += ",a" + std::to_string(i) + ":films!inner(id)";
  // One of the four a round, in turn: 49 embeds of the same table, a wrong password for an account
  // that a sign_in client uses, a sort with a far offset, and a million opening brackets as JSON.
  const http::Request attacks[] = {
      visitor.request("GET", "/rest/v1/films?select=id" + embeds),
      visitor.request("POST", "/auth/v1/token?grant_type=password",
                      R"({"email":"visitor125@kitchen.test","password":"wrong"})"),
      visitor.request("GET", "/rest/v1/films?order=title.desc&offset=90000"),
      visitor.request("POST", "/rest/v1/visits", std::string(1'000'000, '['))};
  http::Response response = co_await visitor.client.send(visitor.project.gateway, attacks[round % 4]);
  co_await response.body.text();
}

// Whoever isn't friendly gets over every refusal.
Task<> keep_on(Visitor visitor, Step step) {
  // The visitor and the step are taken by value and so live in this coroutine's frame, after run's
  // temporaries are gone. A failed step becomes a value instead of an exception, and the 10 ms
  // keep a client that fails at once from spinning.
  for (int round = 0;; ++round)
    if (co_await outcome(step(visitor, round))) co_await sleep_for(10ms);
}

Project prepare(studio::Application& app, const std::string& id) {
  const auto details = app.loop.run(app.manager->internal_connections(id));
  app.write(id, schema);
  return {{"127.0.0.1", app.manager->api_port()}, details.api_url.substr(7), details.anon_key};
}

int run(int seconds) {
  studio::Application app;
  const std::string other =
      app.loop.run(app.manager->create({.name = "Other", .database_password = "another long one"})).id;
  const Project projects[] = {prepare(app, app.id), prepare(app, other)};
  const Step steps[] = {read, write, search, listen, upload, sign_in, dawdle, attack};
  Notes notes;
  {
    Loops crowd(2);
    Tasks clients;
    // The number runs on across the kinds, so no two clients share one. Even numbers go to the
    // first project and odd ones to the second, 13 and 12 of the first kind.
    int number = 0;
    for (const Step& step : steps)
      for (int i = 0; i < clients_of_a_kind; ++i, ++number)
        clients.start(crowd.next(), "client", keep_on({projects[number % 2], number, notes}, step));
    crowd.run(sleep_for(std::chrono::seconds(seconds)));
    // Clients that are broken off would note errors, so over is set before the abort. The lock is
    // declared last and thus released before clients and crowd are destroyed, so a client on its
    // way out can still get the mutex.
    Lock lock(notes.mutex);
    notes.over = true;
    clients.abort();
  }
  Lock lock(notes.mutex);
  std::erase_if(notes.errors, [](const auto& error) { return error.first.starts_with("ignored"); });
  for (const auto& [kind, count] : notes.done)
    if (kind != "ignored") std::cout << count << " " << kind << "\n";
  for (const auto& [what, count] : notes.errors) std::cout << count << " times " << what << "\n";
  std::sort(notes.reads.begin(), notes.reads.end());
  // Expects sorted reads. Of 2000, a part of 0.99 picks index 1980. Without any reads at() throws,
  // and main reports that as a failure.
  const auto share = [&](double part) REQUIRES(notes.mutex) {
    return notes.reads.at(std::size_t(notes.reads.size() * part));
  };
  std::cout << "of the reads, half are back within " << share(0.5) << " ms and 99 of 100 within "
            << share(0.99) << " ms (100 is asked)" << std::endl;
  return notes.errors.empty() ? 0 : 1;
}

}  // namespace
}  // namespace kivo

int main(int count, char** arguments) try {
  return kivo::run(count > 1 ? std::stoi(arguments[1]) : 20);
} catch (const std::exception& error) {
  std::cerr << error.what() << std::endl;
  return 1;
}
