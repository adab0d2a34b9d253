#include "common/http/router.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "common/error.h"
#include "common/http/url.h"
#include "common/text.h"

namespace kivo::http {

namespace {

struct Route {
  std::string method;
  Handler handler;
  std::uint64_t body_limit;
};

// A tree with one node for each segment of the patterns.
struct Node {
  std::map<std::string, Node, std::less<>> literals;
  std::unique_ptr<Node> one;  // {name}
  std::unique_ptr<Node> all;  // {*name}
  std::vector<Route> routes;
  std::vector<std::string> names;  // of the parameters on the way here
};

// Finds the node for `path`, which begins after a "/", and the segments that stand for its parameters.
const Node* find(const Node& node, std::string_view path, std::vector<std::string_view>& values) {
  std::string_view segment = path.substr(0, path.find('/'));
  auto go = [&](const Node& next) -> const Node* {
    if (segment.size() == path.size()) return next.routes.empty() ? nullptr : &next;
    return find(next, path.substr(segment.size() + 1), values);
  };
  if (auto next = node.literals.find(segment); next != node.literals.end()) {
    if (const Node* found = go(next->second)) return found;
  }
  if (node.one && !segment.empty()) {
    values.push_back(segment);
    if (const Node* found = go(*node.one)) return found;
    values.pop_back();
  }
  if (node.all) values.push_back(path);
  return node.all.get();
}

}  // namespace

struct Router::Routes {
  Node root;
  std::optional<Route> otherwise;
};

Router::Router() : routes_(std::make_shared<Routes>()) {}

Router& Router::on(std::string_view method, std::string_view pattern, Handler handler,
                   std::uint64_t body_limit) {
  Node* node = &routes_->root;
  std::vector<std::string> names;
  for (std::string_view rest = pattern; !rest.empty();) {
    rest.remove_prefix(1);
    std::string_view segment = rest.substr(0, rest.find('/'));
    rest.remove_prefix(segment.size());
    if (!segment.starts_with('{')) {
      node = &node->literals[std::string(segment)];
      continue;
    }
    bool all = segment.starts_with("{*");
    names.emplace_back(segment.substr(all ? 2 : 1, segment.size() - (all ? 3 : 2)));
    auto& next = all ? node->all : node->one;
    if (!next) next = std::make_unique<Node>();
    node = next.get();
  }
  node->names = names;
  node->routes.push_back({std::string(method), std::move(handler), body_limit});
  return *this;
}

Router& Router::otherwise(Handler handler, std::uint64_t body_limit) {
  routes_->otherwise = Route{"*", std::move(handler), body_limit};
  return *this;
}

Task<Response> Router::operator()(Request& request) const {
  auto run = [&](const Route& route) {
    request.body.limit(route.body_limit);
    return route.handler(request);
  };

  std::string_view path = request.path();
  std::vector<std::string_view> values;
  const Node* node = path.starts_with('/') ? find(routes_->root, path.substr(1), values) : nullptr;
  if (!node) co_return routes_->otherwise ? co_await run(*routes_->otherwise) : reply(404);

  request.parameters.clear();
  for (std::size_t i = 0; i < values.size(); ++i) {
    auto value = percent_decode(values[i]);
    if (!value || !is_utf8(*value))
      co_return reply(400, "Invalid URL: Invalid UTF-8 in `" + node->names[i] + "`");
    request.parameters.emplace_back(node->names[i], std::move(*value));
  }

  auto serves = [&](std::string_view method) {
    return std::find_if(node->routes.begin(), node->routes.end(),
                        [&](const Route& route) { return route.method == method || route.method == "*"; });
  };
  auto route = serves(request.method);
  if (route == node->routes.end() && request.method == "HEAD") route = serves("GET");
  if (route != node->routes.end()) co_return co_await run(*route);

  std::string allowed;
  for (const Route& each : node->routes) {
    allowed += (allowed.empty() ? "" : ",") + each.method + (each.method == "GET" ? ",HEAD" : "");
  }
  Response response = reply(405);
  response.headers.add("allow", allowed);
  co_return response;
}

}  // namespace kivo::http
