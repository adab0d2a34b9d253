/*
 * Asks getaddrinfo for a name and turns its answer into a Lookup: a result that guests understand,
 * and the addresses without repeats.
 */
#include "runtime/host/lookup.h"

#include <netdb.h>

#include <algorithm>
#include <memory>

namespace kivo::host {
namespace {

Lookup::Result result_of(int failure) {
  switch (failure) {
    case 0:
      return Lookup::found;
    case EAI_NODATA:
    case EAI_NONAME:
    case EAI_ADDRFAMILY:
      return Lookup::no_such_name;  // the name has no address of this family
    case EAI_AGAIN:
      return Lookup::try_again;
    default:
      return Lookup::failed;
  }
}

}  // namespace

Lookup look_up(const std::string& name, int family) {
  // c_str() would end at the NUL and a shorter name would be looked up. The empty Lookup says
  // `failed`.
  if (name.find('\0') != name.npos) return {};
  addrinfo wanted = {};
  wanted.ai_family = family;
  // With no socket type given, the resolver may list an address once for each type.
  wanted.ai_socktype = SOCK_STREAM;
  addrinfo* list = nullptr;
  Lookup answer;
  answer.result = result_of(getaddrinfo(name.c_str(), nullptr, &wanted, &list));
  if (answer.result != Lookup::found) return answer;

  // Keeps the head of the list, which freeaddrinfo needs, while `list` walks on.
  std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(list, freeaddrinfo);
  for (; list; list = list->ai_next) {
    Address address;
    if (list->ai_family == AF_INET)
      address.v4 = *reinterpret_cast<sockaddr_in*>(list->ai_addr);
    else if (list->ai_family == AF_INET6)
      address.v6 = *reinterpret_cast<sockaddr_in6*>(list->ai_addr);
    else
      continue;
    auto& known = answer.addresses;
    if (std::find(known.begin(), known.end(), address) == known.end()) known.push_back(address);
  }
  return answer;
}

}  // namespace kivo::host
