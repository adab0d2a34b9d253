// For tests: a hosted platform on this machine, which says what it's told to.
#pragma once

#include <deque>
#include <map>

#include "common/files.h"
#include "common/http/server.h"
#include "common/mutex.h"
#include "core/hosted/platform.h"

namespace kivo::hosted {

class StandInPlatform {
 public:
  struct Answer {
    int status = 200;
    Json body;
  };

  explicit StandInPlatform(Loops& loop)
      : server_(loop, [this](http::Request& request) { return serve(request); }) {
    http::Listener listener({"127.0.0.1", 0});
    address_ = "http://" + listener.address().text();
    server_.serve(std::move(listener));
  }

  // To "GET /projects" and the like, one after another; the last one stays.
  void answer(const std::string& call, std::deque<Answer> answers) {
    const Lock lock(mutex_);
    answers_[call] = std::move(answers);
  }

  // What has been asked since the last time: "GET /projects TOKEN BODY".
  std::vector<std::string> asked() {
    const Lock lock(mutex_);
    return std::exchange(asked_, {});
  }

  Platform platform() const {
    return {address_ + "/v1", address_ + "/connect", "hosted.example", "example.com"};
  }

  void make_known_to(Installation& installation) const {
    files::private_dir(folder(installation));
    files::atomic_write(folder(installation) / "platform.json", record::to_text(platform()));
  }

 private:
  Task<http::Response> serve(http::Request& request) {
    const std::string body = co_await request.body.text();
    std::string call = request.method + " " + request.target;
    if (const std::size_t prefix = call.find(" /v1/"); prefix != call.npos) call.erase(prefix + 1, 3);
    const Lock lock(mutex_);
    std::string token(request.headers.get("authorization"));
    if (token.starts_with("Bearer ")) token = " " + token.substr(7);
    asked_.push_back(call + token + (body.empty() ? "" : " " + body));
    std::deque<Answer>& answers = answers_[call];
    if (answers.empty()) co_return http::reply(404, "unknown");
    const Answer answer = answers.front();
    if (answers.size() > 1) answers.pop_front();
    remember(request.method, call, body, answer);
    // A text stands for itself, so that it needn't be JSON.
    co_return http::reply(
        answer.status, answer.body.is_string() ? answer.body.get<std::string>() : json::to_text(answer.body));
  }

  // What is changed stays so, and what is added is there.
  void remember(const std::string& method, const std::string& call, const std::string& body,
                const Answer& answer) REQUIRES(mutex_) {
    const std::string added = "/functions/deploy?";
    const std::size_t path = call.find('/');
    std::deque<Answer>& known = answers_["GET " + call.substr(path, call.find(added) - path) +
                                         (call.find(added) != call.npos ? "/functions" : "")];
    if (known.empty() || answer.status > 299) return;
    if (method == "PATCH") known.back().body.update(json::parse(body));
    if (method != "POST") return;
    if (call.ends_with("/secrets"))
      for (const Json& secret : json::parse(body)) known.back().body.push_back({{"name", secret.at("name")}});
    if (call.find(added) != call.npos) known.back().body.push_back(answer.body);
  }

  std::string address_;
  Mutex mutex_;
  std::map<std::string, std::deque<Answer>> answers_ GUARDED_BY(mutex_);
  std::vector<std::string> asked_ GUARDED_BY(mutex_);
  http::Server server_;
};

}  // namespace kivo::hosted
