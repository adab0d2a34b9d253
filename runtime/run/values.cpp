/*
 * Turns the texts of options into checked values, or throws an error that quotes the text. The
 * readers are independent of each other and keep no state, except that `parse_db_listen` builds on
 * `parse_address` and `parse_compute_app` on `is_app_name`.
 */
#include "runtime/run/values.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cstdint>
#include <utility>

#include "common/error.h"
#include "common/numbers.h"

namespace kivo::run {
namespace {

std::string_view trim(std::string_view text) {
  constexpr std::string_view space = " \t\r\n\v\f";
  const size_t start = text.find_first_not_of(space);
  return start == text.npos ? "" : text.substr(start, text.find_last_not_of(space) + 1 - start);
}

bool is_off(std::string_view text) {
  constexpr std::string_view off = "off";
  // Setting bit 0x20 makes an ASCII capital small, so OFF and Off match too. Texts of another
  // length never match.
  return std::equal(text.begin(), text.end(), off.begin(), off.end(),
                    [](char a, char b) { return (a | 0x20) == b; });
}

}  // namespace

IdleLimit parse_idle_limit(std::string_view text) {
  // Any clock can be moved on by so much.
  constexpr std::uint64_t longest =
      std::chrono::duration_cast<std::chrono::seconds>(Duration::max() / 2).count();
  std::string_view number = trim(text);
  if (is_off(number)) return std::nullopt;

  std::uint64_t unit = 1;
  if (number.ends_with('h')) unit = 3600;
  if (number.ends_with('m')) unit = 60;
  // Drops the one letter of the unit: 5m leaves 5 with a unit of 60, so 300 seconds. A bare 60 has
  // no letter to drop and counts seconds.
  if (unit != 1 || number.ends_with('s')) number.remove_suffix(1);
  auto count = read_number<std::uint64_t>(number);
  // Dividing the limit instead of multiplying the count keeps the check itself from overflowing.
  if (!count || *count > longest / unit)
    throw Error(std::string(text) + " is not a duration such as 60, 90s, 5m, 1h or off");
  // Zero means the same as off: no limit.
  if (*count == 0) return std::nullopt;
  return std::chrono::seconds(*count * unit);
}

Address parse_address(std::string_view text) {
  // The last colon, since an IPv6 host has colons of its own.
  const size_t colon = text.rfind(':');
  auto port = colon == text.npos ? std::nullopt : read_number<std::uint16_t>(text.substr(colon + 1));
  // Without a readable port the host becomes empty, which `inet_pton` refuses. So `port` has a
  // value wherever it is read below.
  std::string host(text.substr(0, port ? colon : 0));
  const bool v6 = host.starts_with('[') && host.ends_with(']');
  if (v6) host = host.substr(1, host.size() - 2);
  in6_addr address;
  if (inet_pton(v6 ? AF_INET6 : AF_INET, host.c_str(), &address) != 1)
    throw Error(std::string(text) + " is not an address such as 127.0.0.1:54321 or [::1]:54321");
  char written[INET6_ADDRSTRLEN];
  // Written back in the standard form, so that [0:0:0:0:0:0:0:0]:80 yields the host :: and later
  // comparisons by text work.
  return {inet_ntop(v6 ? AF_INET6 : AF_INET, &address, written, sizeof written), *port};
}

DatabaseListen parse_db_listen(std::string_view text) {
  // Only in small letters, unlike for the idle limit: OFF is tried as an address and refused.
  if (text == "off") return {};
  try {
    return {parse_address(text)};
  } catch (const Error&) {
    throw Error(std::string(text) + " is not a host:port address or off");
  }
}

bool is_app_name(std::string_view name) {
  return !name.empty() && name.size() <= 63 && name.front() != '-' && name.back() != '-' &&
         name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == name.npos;
}

ComputeApp parse_compute_app(std::string_view text) {
  // The colon is looked for after the equals sign, and only the first one splits:
  // web=node:/srv/a:b has the path /srv/a:b.
  const size_t equals = text.find('='), colon = text.find(':', equals);
  if (equals != text.npos && colon != text.npos) {
    ComputeApp app{std::string(text.substr(0, equals)),
                   std::string(text.substr(equals + 1, colon - equals - 1)),
                   std::string(text.substr(colon + 1))};
    // An unknown kind or an empty path falls through to the general error; a bad name gets one of
    // its own.
    if ((app.kind == "node" || app.kind == "deno" || app.kind == "image") && !app.path.empty()) {
      if (is_app_name(app.name)) return app;
      throw Error(app.name +
                  " is not an app name: 1-63 of a-z, 0-9 and -, starting and ending with a letter or digit");
    }
  }
  throw Error(std::string(text) + ": expected NAME=node:PATH, NAME=deno:PATH or NAME=image:FSDIR");
}

ComputeVariable parse_compute_variable(std::string_view text) {
  // The equals sign is looked for after the colon, and the value keeps any further ones:
  // web:MODE=a=b sets MODE to a=b.
  const size_t colon = text.find(':'), equals = text.find('=', colon);
  if (colon == text.npos || equals == text.npos) throw Error(std::string(text) + ": expected NAME:KEY=VALUE");
  std::string name(text.substr(colon + 1, equals - colon - 1));
  if (name == "PORT") throw Error(std::string(text) + ": apps are told their PORT, and can't choose it");
  return {std::string(text.substr(0, colon)), std::move(name), std::string(text.substr(equals + 1))};
}

}  // namespace kivo::run
