#include <algorithm>

#include "guests/storage/s3.h"
#include "guests/storage/send.h"

namespace kivo::guests::storage::s3 {

namespace {

// How a file is encoded, apart from the way in which it was sent.
std::string without_chunks(std::string_view list) {
  std::string encodings;
  while (!list.empty())
    if (const std::string_view one = trim_blanks(cut(list, ',')); lower_ascii(one) != "aws-chunked")
      encodings += (encodings.empty() ? "" : ", ") + std::string(one);
  return encodings;
}

}  // namespace

std::optional<Draft> read_draft(Call& call) {
  const auto open = read_access(call);
  if (!open) return {};
  Draft draft{.bucket = call.bucket,
              .name = call.name,
              .open = *open,
              .replaces = true,
              .conditions = call.conditions};
  std::string metadata;
  auto keep = [&](std::string_view name, std::string_view value) {
    metadata += (metadata.empty() ? "" : ",") + json::quoted(name) + ":" + json::quoted(value);
  };
  for (const auto& [header, value] : call.request.headers) {
    const std::string name = lower_ascii(header);
    if (name == "content-type")
      draft.type = value;
    else if (name == "cache-control")
      draft.cache_control = value;
    else if (name.starts_with("x-amz-meta-"))
      keep(name.substr(11), value);
    else if ((name == "x-amz-storage-class" && value != "STANDARD") || name == "x-amz-tagging" ||
             name.starts_with("x-amz-server-side") || name.starts_with("x-amz-object-lock") ||
             name == "x-amz-website-redirect-location") {
      refuse(call, "NotImplemented", "This header isn't supported: " + header + ": " + value);
      return {};
    }
  }
  for (const std::string_view header : file_headers) {
    std::string value = call.header(header);
    if (header == "Content-Encoding") value = without_chunks(value);
    if (!value.empty()) keep(header, value);
  }
  // A date by which caches let go of it counts only where nothing else is said to them.
  if (call.request.headers.find("expires") && !call.request.headers.find("cache-control"))
    draft.cache_control.clear();
  if (!metadata.empty()) draft.metadata = "{" + metadata + "}";
  if (is_name(call.name)) return draft;
  refuse(call, "InvalidArgument", "An object can't have this name");
  return {};
}

Task<bool> take_file(Call& call, SignedBody& body, NewFile& file) {
  while (true) {
    const std::string_view part = co_await body.read();
    if (part.empty()) break;
    if (file.size() + std::int64_t(part.size()) > call.service.largest) {
      refuse(call, "EntityTooLarge");
      co_return false;
    }
    if (!file.write(part)) {
      refuse(call, "InternalError");
      co_return false;
    }
  }
  if (!body.trouble().empty())
    refuse(call, body.trouble());
  else if (!file.keep())
    refuse(call, "InternalError");
  else
    co_return true;
  co_return false;
}

Task<> put_object(Call& call, SignedBody& body) {
  auto draft = read_draft(call);
  if (!draft) co_return;
  if (const std::string type = call.parameter("response-content-type");  // some links say it so
      !type.empty() && !call.request.headers.find("content-type"))
    draft->type = type;
  draft->size = body.size().value_or(0);
  if (const Refusal why = co_await try_object(call.service, service_role, *draft))
    co_return refuse(call, why);
  NewFile file;
  if (!co_await take_file(call, body, file)) co_return;
  draft->size = file.size();
  draft->version = file.version;
  draft->etag = file.md5();
  const Stored stored = co_await store_object(call.service, service_role, *draft);
  if (stored.refusal) co_return refuse(call, stored.refusal);
  call.response.headers.set("ETag", "\"" + draft->etag + "\"");
}

namespace {

// Other calls store metadata with any names.
bool can_be_header(std::string_view name, std::string_view value) {
  constexpr std::string_view marks = "!#$%&'*+-.^_`|~";
  return std::ranges::all_of(
             name, [&](unsigned char c) { return std::isalnum(c) || marks.find(c) != marks.npos; }) &&
         std::ranges::none_of(value, [](unsigned char c) { return c < ' ' || c == 0x7f; });
}

}  // namespace

Task<> get_object(Call& call, SignedBody&) {
  if (const std::string part = call.parameter("partNumber"); !part.empty() && part != "1")
    co_return refuse(call, "InvalidPartNumber");
  call.response.headers.set("Vary", "Authorization");  // some caches would give it to everybody else
  const std::string wanted = call.parameter("response-content-type");
  const auto type = read_media_type(wanted);
  if (!type && !wanted.empty())
    co_return refuse(call, "InvalidArgument", "This is no type of a file: " + wanted);
  auto change = [&](Found& shown) {
    if (type) shown.type = *type;
    if (const std::string wish = call.parameter("response-cache-control"); !wish.empty())
      shown.cache_control = wish;
    for (const std::string_view header : file_headers)
      if (const std::string wish = call.parameter("response-" + lower_ascii(header)); !wish.empty())
        call.response.headers.set(std::string(header), wish);
    int missing = 0;
    const auto metadata = Json::read(shown.metadata);
    for (const auto& [name, value] : (metadata ? *metadata : Json()).members()) {
      if (std::ranges::find(file_headers, name) != std::end(file_headers)) continue;
      const auto text = value.text();
      const bool fits = text && can_be_header(name, *text);
      if (fits) call.response.headers.set("x-amz-meta-" + name, *text);
      missing += !fits;
    }
    if (missing) call.response.headers.set("x-amz-missing-meta", std::to_string(missing));
  };
  if (const Refusal why = co_await send_object(call, service_role, change)) co_return refuse(call, why);
  if (call.response.status == 416) refuse(call, "InvalidRange");
}

Task<> remove_object(Call& call, SignedBody&) {
  const Refusal why =
      co_await delete_object(call.service, service_role, call.bucket, call.name, call.conditions);
  if (why && why.status != 404) co_return refuse(call, why);
  call.response.status = 204;  // also if there was none
}

std::optional<Source> read_source(Call& call) {
  const std::string header = call.header("x-amz-copy-source");
  const auto path = decoded_text(header);
  const auto conditions = read_conditions(call.request.headers, "x-amz-copy-source-");
  std::string_view rest = path ? std::string_view(*path) : "";
  if (rest.starts_with('/')) rest.remove_prefix(1);
  const std::string bucket(cut(rest, '/'));
  if (rest.empty() || header.find("?versionId=") != header.npos)
    refuse(call, "InvalidArgument", "x-amz-copy-source is BUCKET/NAME");
  else if (!conditions)
    refuse(call, "InvalidArgument", "The conditions for the source aren't well formed");
  else
    return Source{bucket, std::string(rest), *conditions};
  return {};
}

Task<> put_copy(Call& call, SignedBody&) {
  auto draft = read_draft(call);
  const auto source = draft ? read_source(call) : std::nullopt;
  if (!source) co_return;
  if (call.header("x-amz-metadata-directive") != "REPLACE")
    draft->type.clear();
  else if (const Refusal why = co_await try_object(call.service, service_role, *draft))
    co_return refuse(call, why);
  const Stored stored = co_await copy_object(call.service, service_role, *source, *draft);
  if (stored.refusal) co_return refuse(call, stored.refusal);
  const Found found = co_await find_object(call.service, service_role, call.bucket, call.name);
  answer(call, "CopyObjectResult",
         xml::element("ETag", found.etag) + xml::element("LastModified", iso_date(time(nullptr))));
}

}  // namespace kivo::guests::storage::s3
