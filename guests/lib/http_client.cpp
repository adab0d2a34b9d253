/*
 * Sends one HTTP request over a connection of its own and collects the whole answer in memory.
 * Heads are read until a final one comes, then BodyReader cuts the body out of the stream's
 * buffer. One deadline covers connecting, encrypting, writing and reading, and a step that fails
 * ends in a Fetched with status 0 and the reason.
 */
#include "guests/lib/http_client.h"

#include <algorithm>

#include "guests/lib/text.h"
#include "guests/lib/tls.h"

namespace kivo::guests {
namespace {

Fetched failed(std::string why) { return {.failure = std::move(why)}; }

std::string write(const Outgoing& request, const Url& url) {
  // A host with a colon in it is taken for an IPv6 address, which needs brackets to keep it apart
  // from the port.
  const bool ipv6 = url.host.find(':') != url.host.npos;
  std::string text = request.method + ' ' + url.target + " HTTP/1.1\r\n";
  add_header(text, "Host",
             (ipv6 ? '[' + url.host + ']' : url.host) + (url.port ? ':' + std::to_string(url.port) : ""));
  for (const auto& [name, value] : request.headers) add_header(text, name, value);
  if (!request.headers.find("user-agent")) add_header(text, "User-Agent", "Kivo");
  if (!request.headers.find("accept")) add_header(text, "Accept", "application/json");
  if (!request.body.empty() || request.method != "GET")
    add_header(text, "Content-Length", std::to_string(request.body.size()));
  return text + "Connection: close\r\n\r\n" + request.body;
}

}  // namespace

Task<Fetched> fetch(Outgoing request) {
  const auto url = read_url(request.url);
  if (!url || (url->scheme != "http" && url->scheme != "https"))
    co_return failed("not an address: " + request.url);
  const bool secure = url->scheme == "https";
  const Time until = now() + request.limit;
  // Each step gets what the earlier ones left of the limit, and 0 rather than a negative time
  // after the deadline.
  auto left = [&] { return std::max<Time>(until - now(), 0); };

  Stream stream = co_await connect(url->host, url->port ? url->port : secure ? 443 : 80, request.limit);
  if (!stream) co_return failed(url->host + ": " + stream.failure());
  if (secure) {
    const std::string why = co_await encrypt(stream, url->host, left());
    if (!why.empty()) co_return failed(url->host + ": " + why);
  }
  const std::string text = write(request, *url);
  if (!co_await stream.write(text, left())) co_return failed(url->host + ": " + stream.failure());

  ResponseHead head;
  while (head.status < 200) {  // those before only say that there will be one
    size_t size;
    while (!(size = head_size(stream.received()))) {
      if (stream.received().size() > 64 << 10) co_return failed(url->host + ": its answer makes no sense");
      if (!co_await stream.receive(left())) co_return failed(url->host + ": " + stream.failure());
    }
    // Drops the headers of an interim answer such as 100, which would otherwise mix with the final
    // ones.
    head = {};
    if (!read_head(stream.received().substr(0, size), head))
      co_return failed(url->host + ": its answer makes no sense");
    stream.use_up(size);
  }

  Fetched answer{.status = head.status, .headers = std::move(head.headers)};
  // These answers have no body, whatever their headers say. A reader that was never begun counts
  // as complete, so the loop is skipped.
  const bool empty = request.method == "HEAD" || answer.status == 204 || answer.status == 304;
  BodyReader body;
  if (!empty && body.begin(answer.headers, true)) co_return failed(url->host + ": its answer makes no sense");
  while (!body.complete()) {
    std::string_view part;
    const long used = body.next(stream.received(), part);
    if (used < 0) co_return failed(url->host + ": its answer makes no sense");
    answer.body += part;
    stream.use_up(size_t(used));
    if (answer.body.size() > request.largest) co_return failed(url->host + ": its answer is too long");
    if (!used && !co_await stream.receive(left())) {
      // With neither length nor chunks, a failed receive before the deadline marks the end of the
      // body; after it, the answer counts as cut off.
      if (body.until_close() && now() < until) break;
      co_return failed(url->host + ": " + stream.failure());
    }
  }
  co_return std::move(answer);
}

}  // namespace kivo::guests
