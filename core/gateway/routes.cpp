/*
 * Keeps the table of routes by host name and hands out shared pointers to routes that no longer
 * change. An update builds a new route and swaps the pointer under the write lock, so a holder of
 * the old one reads on undisturbed.
 */
#include "core/gateway/routes.h"

namespace kivo::gateway {

namespace {
constexpr std::string_view function_clients = "127.64.";
}

// The two bytes of the port become the last two parts: 5432 is 21 * 256 + 56, which gives
// 127.64.21.56.
std::string function_address(std::uint16_t sql_port) {
  return std::string(function_clients) + std::to_string(sql_port >> 8) + "." + std::to_string(sql_port & 255);
}

bool Route::is_open_to(const http::Address& client) const {
  return !client.host.starts_with(function_clients) || client.host == function_client;
}

std::shared_ptr<const Route> Routes::find(std::string_view hostname) const {
  ReadLock lock(mutex_);
  auto route = routes_.find(hostname);
  return route == routes_.end() ? nullptr : route->second;
}

std::vector<std::shared_ptr<const Route>> Routes::all() const {
  ReadLock lock(mutex_);
  std::vector<std::shared_ptr<const Route>> all;
  for (const auto& [hostname, route] : routes_) all.push_back(route);
  return all;
}

void Routes::put(const std::string& hostname, Route route) {
  WriteLock lock(mutex_);
  routes_[hostname] = std::make_shared<const Route>(std::move(route));
}

void Routes::change(const std::string& hostname, const std::function<void(Route&)>& action) {
  WriteLock lock(mutex_);
  auto route = routes_.find(hostname);
  if (route == routes_.end()) return;
  auto changed = std::make_shared<Route>(*route->second);
  // Works on a copy, as the route in the table may be in use elsewhere.
  action(*changed);
  route->second = std::move(changed);
}

void Routes::remove(const std::string& hostname) {
  WriteLock lock(mutex_);
  routes_.erase(hostname);
}

}  // namespace kivo::gateway
