#include "core/hosted/management.h"

#include "common/async/blocking.h"
#include "common/async/signal.h"
#include "common/failures.h"
#include "common/foreign_json.h"
#include "common/https/client.h"
#include "common/utf8.h"
#include "core/records/rules.h"

namespace kivo::hosted {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t most_values = 100'000;  // of an answer: a list of projects has the most

bool may_pass(int status) { return status == 429 || status >= 500; }

Json read(const https::Answer& answer) {
  switch (answer.status) {
    case 401:
      throw Error(sentence_of("hosted_access_ended"), "refused");
    case 402:
      throw Error(sentence_of("hosted_plan"), "refused");
    case 403:
      throw Error(sentence_of("hosted_access_too_little") + " for this action", "refused");
    case 429:
      throw Error(sentence_of("hosted_too_busy") + "; retry later", "refused");
  }
  if (answer.status < 200 || answer.status > 299)
    throw Error(sentence_of("hosted_request_refused") + "; inspect the selected project in Voveraze",
                answer.status >= 500 ? "unanswered" : "");
  if (answer.body.empty()) return nullptr;
  return within("Invalid hosted response", [&] { return json::parse(answer.body, most_values); });
}

}  // namespace

ManagementClient::ManagementClient(const Platform& platform, std::string access_token)
    : url_(platform.management_url), access_token_(std::move(access_token)) {
  if (trim(access_token_).empty() || access_token_.size() > 8192 ||
      records::has_control_characters(access_token_))
    throw named_error("wrong_access_token");
}

Task<Json> ManagementClient::get(std::string path) const { return send("GET", std::move(path), {}, 45s); }

Task<Json> ManagementClient::post(std::string path, Json body) const {
  return send("POST", std::move(path), {"application/json", json::to_text(body)}, 45s);
}

Task<Json> ManagementClient::patch(std::string path, Json body) const {
  return send("PATCH", std::move(path), {"application/json", json::to_text(body)}, 45s);
}

Task<Json> ManagementClient::upload(std::string path, std::string type, std::string body) const {
  return send("POST", std::move(path), {std::move(type), std::move(body)}, 180s);
}

Task<Json> ManagementClient::send(std::string method, std::string path, Body body, Duration time) const {
  https::Request request = {.method = method,
                            .url = url_ + path,
                            .body = std::move(body.bytes),
                            .limits = {.connect_time = 15s, .total_time = time, .answer = 4 << 20}};
  within("Cannot prepare hosted request", [&] {
    request.headers.set("authorization", "Bearer " + access_token_);
    if (!body.type.empty()) request.headers.set("content-type", body.type);
  });
  for (int attempt = 1;; attempt++) {
    std::optional<https::Answer> answer;
    try {
      answer = co_await https::send(request);
    } catch (const Error& error) {
      if (error.code() == "too_large") throw Error("Hosted response exceeds limit");
      if (error.code() == "interrupted") throw Error(sentence_of("hosted_interrupted"), "unanswered");
    }
    if (method == "GET" && attempt < 3 && (!answer || may_pass(answer->status))) {
      co_await sleep_for(attempt * attempt * 500ms);
      continue;
    }
    if (!answer) throw Error(sentence_of("hosted_unreachable"), "unanswered");
    co_return co_await blocking([&] { return read(*answer); });
  }
}

std::optional<std::string> text_of(const Json& answer, const char* member) {
  if (!answer.is_object()) return std::nullopt;
  const auto found = answer.find(member);
  if (found == answer.end() || !found->is_string()) return std::nullopt;
  return found->get<std::string>();
}

}  // namespace kivo::hosted
