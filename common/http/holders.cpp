#include "common/http/holders.h"

#include <algorithm>

namespace kivo::http {

void Holders::add(const Holder& holder) {
  Lock lock(mutex_);
  Target& target = targets_[holder.target];
  ++target.count;
  ++target.clients[holder.client];
}

void Holders::remove(const Holder& holder) {
  Lock lock(mutex_);
  const auto target = targets_.find(holder.target);
  const auto client = target->second.clients.find(holder.client);
  if (--client->second == 0) target->second.clients.erase(client);
  if (--target->second.count == 0) targets_.erase(target);
}

std::optional<Holder> Holders::greatest() const {
  Lock lock(mutex_);
  if (targets_.empty()) return std::nullopt;
  const auto& [name, target] =
      *std::ranges::max_element(targets_, {}, [](const auto& each) { return each.second.count; });
  const auto& client =
      *std::ranges::max_element(target.clients, {}, [](const auto& each) { return each.second; });
  return Holder{name, client.first};
}

}  // namespace kivo::http
