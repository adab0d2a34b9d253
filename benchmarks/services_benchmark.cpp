// What an application lives on: signing in, hearing of changes, files, and the memory that each service
// takes. Needs Debian's curl; where nginx is too, files go through that as well, to compare.
//
//   build/services_benchmark [rounds]
#include <chrono>
#include <fstream>
#include <iostream>

#include "benchmarks/median.h"
#include "benchmarks/processes.h"
#include "common/async/loops.h"
#include "common/crypto.h"
#include "common/files.h"
#include "common/http/client.h"
#include "common/http/server.h"
#include "common/temporary.h"
#include "tests/program.h"

namespace kivo {
namespace {

using Clock = std::chrono::steady_clock;

// Keeps fractions of a millisecond, which an integer duration would cut off.
double milliseconds_since(Clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

// Makes a signed JWT from claims in JSON: both parts in base64url, joined by a dot and followed by
// the HMAC of that text.
std::string key(const std::string& claims) {
  const std::string text = crypto::to_base64url(R"({"alg":"HS256"})") + "." + crypto::to_base64url(claims);
  return text + "." + crypto::to_base64url(crypto::hmac_sha256(secret, text));
}
const std::string service_key = key(R"({"role":"service_role"})");

// How the measurements reach the running program: over HTTP through its one port, and with SQL
// straight to the database. The loop is only referred to, so it has to outlive this.
struct Project {
  http::Address services;
  std::uint16_t database;
  Loops& loop;

  // The time that a request takes, which has to succeed.
  double ask(const std::string& target, const std::string& body) const {
    const auto begin = Clock::now();
    // The lambda captures nothing and takes its arguments by value: a coroutine keeps its
    // parameters, but not the closure that it was called on.
    auto send = [](http::Address to, http::Request request) -> Task<int> {
      static const http::Client client;
      http::Response response = co_await client.send(to, std::move(request));
      // The body is read to its end, so the time covers the whole answer and not just its first
      // line.
      co_await response.body.text();
      co_return response.status;
    };
    // An empty body makes it a GET, any other a POST.
    http::Request request{.method = body.empty() ? "GET" : "POST", .target = target, .body = body};
    request.headers.set("authorization", "Bearer " + service_key);
    // Blocks until the answer is complete. Redirects pass as success; from 400 on it throws, and
    // no time is returned.
    if (const int status = loop.run(send(services, std::move(request))); status >= 400)
      throw Error(target + " answers " + std::to_string(status));
    return milliseconds_since(begin);
  }

  // For statements that return nothing: any text in the answer is thrown as an error.
  void run(const std::string& statement) const {
    if (const std::string answer = sql(database, statement); !answer.empty()) throw Error(answer);
  }
};

// Passwords are hashed with 2^10 rounds. With 2^4 for another account, what is left is the rest.
void sign_in(const Project& project, int rounds) {
  const std::string rest = R"(@example.com","password":"a long password"})";
  // Both sign up with the same password, so that only the cost of their hashes will differ.
  for (const char* name : {"usual", "quick"}) project.ask("/auth/v1/signup", R"({"email":")" + (name + rest));
  // Puts a hash of cost 4 in place of the one made at signup. It has to match the same password,
  // or signing in as "quick" would fail and ask() throw.
  project.run(
      "update auth.users set encrypted_password = "
      "'$2a$04$abcdefghijklmnopqrstuunJ0u00SLiuoTA7qEltWZhxMUdJFZu5q'"
      " where email = 'quick@example.com'");
  std::vector<double> usual, quick;
  // Both accounts take turns within a round, so a slower phase of the machine hits both. The pairs
  // hold references, so push_back fills the two vectors above.
  for (int round = 0; round < 10 * rounds; ++round)
    for (auto& [name, times] :
         {std::pair<std::string, std::vector<double>&>{"usual", usual}, {"quick", quick}})
      times.push_back(project.ask("/auth/v1/token?grant_type=password", R"({"email":")" + (name + rest)));
  // Cost 10 hashes 64 times as long as cost 4, so 64 * quick - usual leaves 63 times the rest.
  // With 5 ms of rest and 1 ms for the cheap hash, quick is 6 and usual 69: (384 - 69) / 63 = 5.
  std::cout << "signing in takes " << median(usual) << " ms, of these "
            << (64 * median(quick) - median(usual)) / 63
            << " ms beyond the password's hash (at most 10 are asked)" << std::endl;
}

// Reads until that text has come.
Task<> hear(http::Stream socket, std::string text) {
  // A text can be split over several reads, so the pieces are gathered before searching. Plain
  // search in the raw bytes works because a WebSocket server doesn't mask its frames. Whatever
  // follows the text in the last piece is dropped.
  std::string heard;
  while (heard.find(text) == heard.npos) {
    const std::string_view piece = co_await socket.read();
    // An empty piece means that the other side has closed; without this check the loop would go on
    // for ever.
    if (piece.empty()) throw Error("the service hung up: " + heard);
    heard += piece;
  }
}

// Each is somebody else, and follows a table that has policies.
Task<http::Stream> subscribe(http::Address to, int number) {
  // The last group of a UUID has twelve digits, and adding to 100000000000 keeps it that long:
  // number 7 becomes 100000000007.
  const std::string user = key(R"({"role":"authenticated","sub":"00000000-0000-0000-0000-)" +
                               std::to_string(100'000'000'000 + number) + "\"}");
  http::Request request{.target = "/realtime/v1/websocket?vsn=2.0.0&apikey=" + user};
  for (const auto& [name, value] : {std::pair{"upgrade", "websocket"},
                                    {"connection", "Upgrade"},
                                    {"sec-websocket-version", "13"},
                                    {"sec-websocket-key", "dGhlIHNhbXBsZSBub25jZQ=="}})
    request.headers.set(name, value);
  const http::Client client;
  const http::Client::Upgrade upgraded = co_await client.upgrade(to, std::move(request));
  if (!upgraded.stream) throw Error("no WebSocket");
  // Version 2.0.0 of the Phoenix protocol sends arrays: reference of the join, reference of the
  // message, topic, event and payload.
  const std::string join =
      R"(["1","1","realtime:news","phx_join",{"config":{"postgres_changes":[{"event":"*","table":"news"}]}}])";
  // A WebSocket frame by hand: 0x81 is a complete text message, and the next byte has the mask
  // bit, which clients must set, and the length, followed by four mask bytes. The length fits into
  // this one byte only up to 125; the message has 99, so a longer one would need another header.
  co_await upgraded.stream.write(std::string{char(0x81), char(0x80 | join.size()), 0, 0, 0, 0} + join);
  // Returns only once the service has sent this text, so that the caller's first insert doesn't
  // come before it.
  co_await hear(upgraded.stream, "told from here on");
  co_return upgraded.stream;
}

void changes(const Project& project, int rounds) {
  // The policy lets through whoever has an id, which the "sub" in each subscriber's key provides.
  // The table has to exist and be published before anybody subscribes.
  project.run(
      "create table news (id int primary key, text text); alter table news enable row level security;"
      "create policy known on news using (auth.uid() is not null); alter publication voveraze_realtime add "
      "table news");
  std::vector<http::Stream> sockets;
  // One after another, each joined before the next begins; the time for this isn't measured.
  for (int number = 0; number < 100; ++number)
    sockets.push_back(project.loop.run(subscribe(project.services, number)));
  std::vector<double> times;
  for (int round = 0; round < 10 * rounds; ++round) {
    const std::string number = std::to_string(round);
    const auto begin = Clock::now();
    // The dot ends the number, so that waiting for "text 1." isn't satisfied by "text 10.".
    project.run("insert into news values (" + number + ", 'text " + number + ".')");
    // The sockets are read in turn, but the clock runs until the last has the text, so the time is
    // that of the slowest subscriber, with the insert included. As everyone is waited for, no
    // round runs into the next.
    for (const http::Stream& socket : sockets) project.loop.run(hear(socket, "text " + number + "."));
    times.push_back(milliseconds_since(begin));
  }
  std::cout << "a change reaches 100 subscribers after " << median(times) << " ms (at most 50 are asked)"
            << std::endl;
}

constexpr int files_at_once = 10, megabytes = 100;

// Megabytes a second of ten at once; `arguments` come before the address of each.
double transfer(const std::vector<std::string>& arguments, const std::string& address) {
  // The clock includes starting the curl processes and waiting for the last of them.
  const auto begin = Clock::now();
  std::vector<Child> clients;
  for (int number = 0; number < files_at_once; ++number) {
    std::vector<std::string> all = arguments;
    // The number at the end gives each client a file of its own. With -f curl fails on an HTTP
    // error, which success() below then notices.
    all.insert(all.end(), {"-sSf", "-o", "/dev/null", address + std::to_string(number)});
    clients.push_back(start({.program = "/usr/bin/curl", .arguments = all, .descriptors = {{2, 2}}}));
  }
  for (Child& client : clients)
    if (!client.wait().success()) throw Error("a file didn't go to or from " + address);
  // In milliseconds, hence the 1000: ten times 100 MB in 2000 ms are 500 MB/s.
  return files_at_once * megabytes * 1000 / milliseconds_since(begin);
}

void files_up_and_down(const Project& project, const Temporary& folder, int rounds) {
  const std::string file = folder / "file", authorization = "Authorization: Bearer " + service_key;
  // A megabyte is 2^20 bytes here, so the file has 104857600. All uploads read this one file.
  files::atomic_write(file, std::string(std::size_t(megabytes) << 20, 'x'));
  // The bucket has to exist before objects can be put into it.
  project.ask("/storage/v1/bucket", R"({"name":"files"})");
  const std::string ours = "http://" + project.services.text() + "/storage/v1/object/files/";
  // Stays empty where nginx isn't installed; the comparison is then left out and ours is still
  // measured.
  std::optional<Child> nginx;
  std::string theirs;
  if (std::filesystem::exists("/usr/sbin/nginx")) {
    const std::string port = std::to_string(http::Listener({"127.0.0.1", 0}).address().port);
    theirs = "http://127.0.0.1:" + port + "/";
    // The settings name this directory as root, relative to -p, and PUT stores its files there.
    std::filesystem::create_directory(folder / "nginx");
    // The worker runs as root because it writes below our folder, which nginx's usual unprivileged
    // user might not be able to. A client_max_body_size of 0 lifts the limit of 1 MB that would
    // refuse these files.
    files::atomic_write(
        folder / "nginx.conf",
        "daemon off; pid pid; error_log stderr crit; worker_processes 1; user root;"
        "events {} http { client_body_temp_path body; proxy_temp_path proxy; fastcgi_temp_path fastcgi;"
        "uwsgi_temp_path uwsgi; scgi_temp_path scgi; access_log off; client_max_body_size 0;"
        "server { listen 127.0.0.1:" +
            port + "; root nginx; dav_methods PUT; } }");
    nginx = start({.program = "/usr/sbin/nginx",
                   .arguments = {"-p", folder.path(), "-c", folder / "nginx.conf"},
                   .descriptors = {{2, 2}},
                   .session = true});
    // Time for nginx to open its port, as curl is told nothing about trying again.
    usleep(500'000);
  }
  // Up has to come first: the downloads fetch the files that the uploads left under the same
  // names.
  for (const bool up : {true, false}) {
    std::vector<double> we, they;
    for (int round = 0; round < rounds; ++round) {
      std::vector<std::string> arguments = {"-H", authorization};
      // From the second round on the names are taken, and this header lets the uploads replace
      // them.
      if (up) arguments.insert(arguments.end(), {"-H", "x-upsert: true", "-T", file});
      we.push_back(transfer(arguments, ours));
      if (nginx)
        they.push_back(
            transfer(up ? std::vector<std::string>{"-T", file} : std::vector<std::string>{}, theirs));
    }
    std::cout << "ten files of 100 MB go " << (up ? "up" : "down") << " with " << long(median(we)) << " MB/s";
    if (nginx)
      std::cout << ", through nginx with " << long(median(they)) << " MB/s, ratio "
                << median(we) / median(they) << " (at least 0.5 is asked)";
    std::cout << std::endl;
  }
  if (nginx) {
    // Ended and waited for here, while the folder with its files is still there.
    nginx->signal(SIGTERM);
    nginx->wait();
  }
}

// In megabytes, with its share of what several processes have.
double memory_of(const Child& run) {
  // Pss counts a page shared by n processes as 1/n in each, so adding up the processes counts
  // shared memory once.
  long sum = 0, size;
  for (const std::filesystem::path& process : processes_of(run)) {
    std::ifstream file(process / "smaps_rollup");
    for (std::string word; file >> word;)
      if (word == "Pss:" && file >> size) sum += size;
  }
  return double(sum) / 1024;
}

void memory(const Project& project, const Child& run) {
  // Wakes one service after another and takes the growth since the one before: totals of 60, 72
  // and 83 MB make 12 and 11. What services share therefore counts for the first that needs it, so
  // the order matters.
  double before = memory_of(run);
  for (const auto& [name, target] : {std::pair{"REST", "/rest/v1/"},
                                     {"Auth", "/auth/v1/health"},
                                     {"Storage", "/storage/v1/bucket"},
                                     {"Realtime", "/realtime/v1/api/health"}}) {
    try {
      project.ask(target, "");
    } catch (const Error&) {  // any answer wakes it
    }
    // Gives the service a second to settle, since what it allocates just after its first answer
    // belongs to it too.
    usleep(1'000'000);
    const double now = memory_of(run);
    std::cout << name << " awake takes " << now - before << " MB (less than 15 are asked)" << std::endl;
    before = now;
  }
}

void run(int rounds) {
  const Temporary folder;
  // Hides kivo::start within this function. Both runs get the same directories, so the second
  // finds what the first has made. The file size limit of 200 MB leaves room for the files of 100
  // MB.
  auto start = [&folder] {
    return Program({"--data-dir", folder / "db", "--cache-dir", folder / "cache", "--storage-dir",
                    folder / "storage", "--listen", "127.0.0.1:0", "--db-listen", "127.0.0.1:0",
                    "--db-password", password, "--auth-idle-stop", "5s"},
                   {}, "",
                   {.environment = {{"AUTHD_MAILER_AUTOCONFIRM", "true"},
                                    {"STORAGE_GUEST_FILE_SIZE_LIMIT", std::to_string(200 << 20)}}});
  };
  Program first = start();  // makes the directory, which takes memory of its own
  first.wait_for("listening on http://");
  // Has to end before the next one starts on the same directories.
  first.end();

  Program program = start();
  const std::uint16_t database = port_in(program.wait_for("postgres listening on ")),
                      port = port_in(program.wait_for("listening on http://"));
  Loops loop(1);
  const Project project{{"127.0.0.1", port}, database, loop};
  // Auth has to be asleep again before memory() takes its first value, or waking it would seem to
  // cost nothing; --auth-idle-stop makes that happen after 5 seconds.
  program.wait_for("stopping Auth");  // which had a look for mails that are left
  // Goes first, as the measurements after it wake the services themselves.
  memory(project, program.process());
  sign_in(project, rounds);
  changes(project, rounds);
  files_up_and_down(project, folder, rounds);
  program.end();
}

}  // namespace
}  // namespace kivo

// Takes the number of rounds, 3 by default; signing in and changes do ten times as many.
int main(int count, char** arguments) try {
  kivo::run(count > 1 ? std::stoi(arguments[1]) : 3);
} catch (const std::exception& error) {
  std::cerr << error.what() << "\n";
  return 1;
}
