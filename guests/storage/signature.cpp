#include "guests/storage/signature.h"

#include <algorithm>
#include <ctime>

namespace kivo::guests::storage {
namespace {

constexpr std::string_view algorithm = "AWS4-HMAC-SHA256";
const std::string hash_of_nothing = to_hex(sha256(""));

// "20260102T030405Z" as seconds; 0 if it is something else.
std::int64_t read_date(const std::string& text) {
  tm date{};
  const char* end = text.size() == 16 ? strptime(text.c_str(), "%Y%m%dT%H%M%SZ", &date) : nullptr;
  return end && !*end ? timegm(&date) : 0;
}

std::string sorted_query(const std::vector<Parameter>& parameters) {
  std::vector<std::pair<std::string, std::string>> all;
  for (const auto& [name, value] : parameters)
    if (name != "X-Amz-Signature") all.emplace_back(percent_encode(name), percent_encode(value));
  std::ranges::sort(all);
  std::string query;
  for (const auto& [name, value] : all) query += (query.empty() ? "" : "&") + name + "=" + value;
  return query;
}

std::string one_spaced(std::string_view text) {
  std::string value;
  for (const char c : trim_blanks(text))
    if (c != ' ' || !value.ends_with(' ')) value += c;
  return value;
}

// A request as it was signed: its path, and what the client calls this place.
std::string canonical(const Call& call, const std::string& names, const std::string& content,
                      const std::string& path, const std::string& host) {
  std::string text = call.request.method + "\n" + percent_encode(path, "/-._~") + "\n" +
                     sorted_query(call.parameters) + "\n";
  for (std::string_view rest = names; !rest.empty();) {
    const std::string_view name = cut(rest, ';');
    text.append(name) += ":" + (name == "host" ? host : one_spaced(call.request.headers.get(name))) + "\n";
  }
  return text + "\n" + names + "\n" + content;
}

// "Name=value" of an Authorization header.
std::string field(std::string_view header, std::string_view name) {
  for (std::string_view rest = header; !rest.empty();) {
    std::string_view part = trim_blanks(cut(rest, ','));
    if (cut(part, '=') == name) return std::string(part);
  }
  return "";
}

std::string signing_key(const std::string& secret, std::string_view scope) {
  std::string key = "AWS4" + secret;
  while (!scope.empty()) key = hmac_sha256(key, cut(scope, '/'));
  return key;
}

}  // namespace

bool is_signed(const Call& call) {
  return find(call.parameters, "X-Amz-Algorithm") ||
         call.header("authorization").starts_with(std::string(algorithm) + " ");
}

Signature check_signature(const Call& call) {
  std::string header = call.header("authorization");
  const bool in_parameters = find(call.parameters, "X-Amz-Algorithm");
  header.erase(0, std::min(header.size(), algorithm.size() + 1));
  const std::string credential =
                        in_parameters ? call.parameter("X-Amz-Credential") : field(header, "Credential"),
                    names = in_parameters ? call.parameter("X-Amz-SignedHeaders")
                                          : field(header, "SignedHeaders"),
                    value = in_parameters ? call.parameter("X-Amz-Signature") : field(header, "Signature"),
                    date = in_parameters ? call.parameter("X-Amz-Date") : call.header("x-amz-date");
  const size_t slash = credential.find('/');
  const std::string scope = slash == credential.npos ? "" : credential.substr(slash + 1);
  if (!same_secret(credential.substr(0, slash), call.service.s3_key)) return {.error = "InvalidAccessKeyId"};
  const std::int64_t sent = read_date(date), now = time(nullptr),
                     lasting = in_parameters
                                   ? whole_number(call.parameter("X-Amz-Expires"), 604800).value_or(0)
                                   : 900;
  if (!sent || !scope.starts_with(date.substr(0, 8)) || !scope.ends_with("/s3/aws4_request"))
    return {.error = "AuthorizationHeaderMalformed"};
  if (sent > now + 900) return {.error = "RequestTimeTooSkewed"};
  if (now > sent + lasting) return {.error = in_parameters ? "AccessDenied" : "RequestTimeTooSkewed"};
  auto is_signed = [&](const std::string& name) {
    return (";" + names + ";").find(";" + name + ";") != std::string::npos;
  };
  if (!is_signed("host")) return {.error = "AccessDenied"};
  // Whoever got a link for one thing mustn't make it do another: these headers are orders. Two of them are in
  // what is signed anyway.
  for (const auto& [header, text] : call.request.headers)
    if (const std::string name = lower_ascii(header); name.starts_with("x-amz-") && name != "x-amz-date" &&
                                                      name != "x-amz-content-sha256" && !is_signed(name))
      return {.error = "AccessDenied"};
  // What says how the body is to be taken has to be signed too.
  std::string content = call.header("x-amz-content-sha256");
  if (in_parameters) content = "UNSIGNED-PAYLOAD";
  if (content.empty()) return {.error = "InvalidRequest"};

  const std::string key = signing_key(call.service.s3_secret, scope),
                    forwarded = call.header("x-forwarded-host"), port = call.header("x-forwarded-port");
  const std::string path = decoded_text(call.request.path).value_or(""),
                    above = call.service.s3_prefix + path.substr(0, 3);
  for (const std::string& host : {forwarded, forwarded + ":" + port, call.header("host")}) {
    // Some take the path to this place for a part of its name, and some leave it out.
    const std::string below = path.substr(3);
    std::vector<std::pair<std::string, std::string>> forms = {{call.service.s3_prefix + path, host},
                                                              {below, host + above}};
    if (!below.starts_with(above)) forms.emplace_back(below, host);  // else it was signed for another object
    for (const auto& [signed_path, signed_host] : forms) {
      const std::string text = std::string(algorithm) + "\n" + date + "\n" + scope + "\n" +
                               to_hex(sha256(canonical(call, names, content, signed_path, signed_host)));
      if (same_secret(to_hex(hmac_sha256(key, text)), value)) return {"", key, date, scope, value, content};
    }
  }
  return {.error = "SignatureDoesNotMatch"};
}

// Bodies ------------------------------------------------------------------------------------

SignedBody::SignedBody(Request& request, Signature signature, bool completes)
    : request_(request),
      signature_(std::move(signature)),
      chunked_(signature_.content.starts_with("STREAMING-")),
      signed_chunks_(signature_.content.starts_with("STREAMING-AWS4-HMAC-SHA256")),
      size_(chunked_ ? whole_number(request.headers.get("x-amz-decoded-content-length")) : request.size()) {
  auto expect = [&](std::string_view name, std::string value) {
    if (Checksum::is_known(name))
      expected_.push_back({std::string(name), std::move(value), Checksum(name)});
    else
      fail("InvalidRequest");
  };
  constexpr std::string_view start = "x-amz-checksum-";
  for (const auto& [name, value] : request.headers) {
    const std::string lower = lower_ascii(name);
    if (!completes && lower.starts_with(start) && lower != "x-amz-checksum-algorithm" &&
        lower != "x-amz-checksum-type" && lower != "x-amz-checksum-mode")
      expect(std::string_view(lower).substr(start.size()), value);
  }
  const std::string behind = lower_ascii(request.headers.get("x-amz-trailer"));
  for (std::string_view rest = behind; !rest.empty();) {
    const std::string_view name = trim_blanks(cut(rest, ','));
    if (name.starts_with(start)) expect(name.substr(start.size()), "");
  }
  if (const std::string* md5 = request.headers.find("content-md5")) expect("md5", *md5);
  if (!chunked_ && signature_.content != "UNSIGNED-PAYLOAD") {
    if (signature_.content.size() != 64) fail("InvalidRequest");
    expect("sha256", "");
    expected_.back().name = "content";
  }
}

bool SignedBody::fail(const char* code) {
  trouble_ = code;
  return false;
}

std::string SignedBody::sign(std::string_view what, std::string_view hashes) const {
  return to_hex(hmac_sha256(signature_.key, std::string(algorithm) + "-" + std::string(what) + "\n" +
                                                signature_.date + "\n" + signature_.scope + "\n" +
                                                signature_.value + "\n" + std::string(hashes)));
}

Task<bool> SignedBody::fill() {
  if (piece_.empty()) piece_ = co_await request_.read();
  if (!piece_.empty()) co_return true;
  co_return fail("IncompleteBody");
}

Task<std::optional<std::string>> SignedBody::line() {
  std::string text;
  while (!text.ends_with("\r\n")) {
    if (text.size() > 8192 || !co_await fill()) {
      fail("IncompleteBody");
      co_return std::nullopt;
    }
    text += piece_.front();
    piece_.remove_prefix(1);
  }
  text.resize(text.size() - 2);
  co_return text;
}

Task<bool> SignedBody::begin_chunk() {
  const auto head = co_await line();
  if (!head) co_return false;
  const size_t end = head->find(';');
  const std::string size = head->substr(0, end);
  if (size.empty() || size.size() > 12 || size.find_first_not_of("0123456789abcdefABCDEF") != size.npos)
    co_return fail("IncompleteBody");
  left_ = std::strtoll(size.c_str(), nullptr, 16);
  constexpr std::string_view sign = ";chunk-signature=";
  chunk_signature_ =
      end != head->npos && head->compare(end, sign.size(), sign) == 0 ? head->substr(end + sign.size()) : "";
  chunk_.emplace(HashKind::sha256);
  in_chunk_ = true;
  co_return true;
}

Task<bool> SignedBody::end_chunk() {
  in_chunk_ = false;
  if (!signed_chunks_) co_return true;
  const std::string value = sign("PAYLOAD", hash_of_nothing + "\n" + to_hex(chunk_->end()));
  if (!same_secret(value, chunk_signature_)) co_return fail("SignatureDoesNotMatch");
  signature_.value = value;
  co_return true;
}

Task<bool> SignedBody::read_trailers() {
  std::string all, value;
  while (true) {
    const auto one = co_await line();
    if (!one) co_return false;
    if (one->empty()) break;
    const size_t colon = one->find(':');
    const std::string name = lower_ascii(one->substr(0, colon));
    const std::string text(colon == one->npos ? "" : trim_blanks(std::string_view(*one).substr(colon + 1)));
    if (name == "x-amz-trailer-signature") {
      value = text;
      continue;
    }
    all += name + ":" + text + "\n";
    for (Expected& expected : expected_)
      if ("x-amz-checksum-" + expected.name == name) expected.value = text;
  }
  if (signed_chunks_ && !all.empty() && !same_secret(sign("TRAILER", to_hex(sha256(all))), value))
    co_return fail("SignatureDoesNotMatch");
  co_return true;
}

// Compares the sums, once the body has ended.
bool SignedBody::verify() {
  ended_ = true;
  for (Expected& expected : expected_) {
    const std::string sum = expected.sum.end();
    if (expected.name == "content") {
      if (to_hex(from_base64(sum).value_or("")) != signature_.content)
        return fail("XAmzContentSHA256Mismatch");
    } else if (sum != expected.value) {
      return fail("BadDigest");
    }
  }
  return true;
}

std::string_view SignedBody::take(std::string_view part) {
  for (Expected& expected : expected_) expected.sum.add(part);
  return part;
}

Task<std::string_view> SignedBody::read() {
  if (ended_ || !trouble_.empty()) co_return "";
  if (!chunked_) {
    const std::string_view part = co_await request_.read();
    if (!part.empty()) co_return take(part);
    request_.trouble() ? fail("IncompleteBody") : verify();
    co_return "";
  }
  while (left_ == 0) {
    if (in_chunk_) {
      const auto end = co_await line();
      if (!end || !end->empty() || !co_await end_chunk()) co_return "";
    }
    if (!co_await begin_chunk()) co_return "";
    if (left_ > 0) break;
    if (co_await end_chunk() && co_await read_trailers()) verify();
    co_return "";
  }
  if (!co_await fill()) co_return "";
  const std::string_view part =
      piece_.substr(0, size_t(std::min<std::int64_t>(left_, std::int64_t(piece_.size()))));
  piece_.remove_prefix(part.size());
  left_ -= std::int64_t(part.size());
  if (signed_chunks_) chunk_->add(part);
  co_return take(part);
}

Task<std::optional<std::string>> SignedBody::text(size_t most) {
  std::string all;
  while (true) {
    const std::string_view part = co_await read();
    if (part.empty()) break;
    if (all.size() + part.size() > most) {
      fail("EntityTooLarge");
      break;
    }
    all += part;
  }
  if (!trouble_.empty()) co_return std::nullopt;
  co_return all;
}

}  // namespace kivo::guests::storage
