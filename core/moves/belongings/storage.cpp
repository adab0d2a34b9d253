/*
 * Copies files between two file storages, and creates and publishes the buckets they lie in.
 * `copy_file` downloads a file into an unlinked temporary one while hashing it, announces the
 * resulting receipt, uploads the file at once or in pieces depending on its size, and reads it
 * back to compare. Requests pass through `send`, which adds the credentials and turns lost
 * connections into "unanswered"; `check` judges the status of an answer afterwards. An upload in
 * pieces leaves a checkpoint in the copying folder, so that a later attempt can go on from the
 * offset the service confirms.
 */
#include "core/moves/belongings/storage.h"

#include <unistd.h>

#include <boost/url.hpp>

#include "common/async/blocking.h"
#include "common/clock.h"
#include "common/crypto.h"
#include "common/failures.h"
#include "common/file_metadata.h"
#include "common/files.h"
#include "common/http/url.h"
#include "common/https/client.h"
#include "common/ids.h"
#include "common/text.h"
#include "common/utf8.h"
#include "core/moves/run/steps.h"

namespace kivo::moves {
namespace fs = std::filesystem;
namespace {

using namespace std::chrono_literals;
using hosted::text_of;

// Also the limit up to which a file is sent at once, so a file of exactly 6,291,456 bytes isn't
// split.
constexpr std::uint64_t piece = 6 << 20;  // what the platform takes in one request
constexpr std::string_view uploads = "/storage/v1/upload/resumable";

// ------------------------------------------------------------------------------------------ Requests

std::string encode(std::string_view path, std::string_view kept = "-._~") {
  if (!is_plain_path(path)) throw Error("The file storage takes no such name");
  return percent_encode(path, kept);
}

// Slashes stay as they are in a file's name but not in a bucket's. The one at the end is taken off
// for the check of the path and put back after it: `docs/my file/` in bucket `a` ends as
// `/a/docs/my%20file/`.
std::string url_of(const Storage& storage, const Object& object) {
  std::string_view name = object.name;
  const bool is_folder = name.ends_with('/');  // which a file manager made
  if (is_folder) name.remove_suffix(1);
  return storage.address + "/storage/v1/object/" + encode(object.bucket) + "/" + encode(name, "/-._~") +
         (is_folder ? "/" : "");
}

// For a quarter of an hour, the service takes whoever has it for the file's owner.
std::string token_for(const Storage& storage, const std::string& owner) {
  // Without an owner the service key itself is the token, and no signing secret is needed.
  if (owner.empty()) return storage.key;
  if (!is_uuid(lower_case(owner))) throw Error("File owner is not a valid Auth user ID");
  if (storage.owner_secret.empty())
    throw Error("Destination cannot preserve file ownership: signing credential unavailable");
  const std::uint64_t now = unix_seconds();
  const Json claims = {
      {"exp", now + 900}, {"iat", now}, {"iss", "voveraze"}, {"role", "service_role"}, {"sub", owner}};
  return crypto::web_token(storage.owner_secret, json::to_text(claims));
}

// A file may take its time, as long as it moves. Where no answer comes, `interrupted` says what to do.
Task<https::Answer> send(const Storage& storage, https::Request request, std::string token,
                         const char* interrupted) {
  request.limits = {.connect_time = 15s, .total_time = 0s, .stall_time = 60s, .answer = 1 << 20};
  request.headers.set("authorization", "Bearer " + token);
  request.headers.set("apikey", storage.key);
  if (!storage.host.empty()) request.headers.set("host", storage.host);
  request.line = storage.line;
  try {
    co_return co_await https::send(std::move(request));
  } catch (const Error& error) {
    // With these codes the request may or may not have arrived, so they become the one code that
    // stands for an unknown outcome. Other errors pass unchanged.
    for (const char* code : {"unreachable", "timed_out", "interrupted"})
      if (error.code() == code) throw Error(interrupted, "unanswered");
    throw;
  }
}

void check(const Storage& storage, const https::Answer& answer) {
  const std::string refusal = storage.host.empty() ? sentence_of("hosted_storage_refused")
                                                   : "This project's own file storage refused a request";
  // A 503, 429 or 423 leaves the outcome open, while a 403, say, is an error without a code.
  // Redirects count as failures too.
  if (answer.status < 200 || answer.status > 299)
    throw Error(refusal + " (" + std::to_string(answer.status) + ")",
                answer.status >= 500 || answer.status == 429 || answer.status == 423 ? "unanswered" : "");
}

std::uint64_t number(const https::Answer& answer, const char* header) {
  const std::string text(answer.headers.get(header));
  // 18 digits always fit into 64 bits, so the conversion can't overflow. Signs and spaces, which
  // `stoull` would accept, are refused here.
  if (text.empty() || text.size() > 18 || text.find_first_not_of("0123456789") != text.npos)
    throw Error("Invalid resumable upload header");
  return std::stoull(text);
}

Task<> send_bucket(const Storage& storage, std::string method, std::string path, Json body,
                   const char* interrupted) {
  https::Request request = {
      .method = method, .url = storage.address + "/storage/v1/bucket" + path, .body = json::to_text(body)};
  request.headers.set("content-type", "application/json");
  check(storage, co_await send(storage, std::move(request), storage.key, interrupted));
}

// Gets a file piece by piece. Nothing where it doesn't exist.
Task<std::optional<Receipt>> read(const Storage& storage, const Object& object,
                                  std::function<void(std::string_view)> receive, const char* too_long,
                                  const char* interrupted) {
  crypto::Sha256 digest;
  std::uint64_t bytes = 0;
  https::Request request = {.url = url_of(storage, object)};
  // An oversized file is given up at the first piece that goes beyond the expected size, before
  // that piece is passed on. A file that is too short isn't refused here; callers see it in the
  // receipt's byte count.
  request.receive = [&](std::string_view piece) {
    bytes += piece.size();
    if (bytes > object.size) throw Error(too_long);
    digest.add(piece);
    receive(piece);
  };
  const https::Answer answer = co_await send(storage, std::move(request), storage.key, interrupted);
  if (answer.status == 404) co_return std::nullopt;
  check(storage, answer);
  co_return Receipt{object.bucket, object.name, bytes, crypto::to_hex(digest.finish())};
}

// ------------------------------------------------------------------------------------------- Uploads

std::string read_piece(const Fd& file, std::uint64_t offset, std::uint64_t size) {
  std::string bytes(size, '\0');
  for (std::size_t done = 0; done < size;) {
    // `pread` may give less than was asked for, hence the loop. Reaching the end early counts as a
    // failure, or the rest would go out as zeros. It also ignores the descriptor's position, which
    // is at the end after the download.
    const ssize_t count = ::pread(file.get(), &bytes[done], size - done, off_t(offset + done));
    if (count <= 0) throw Error::system("cannot read a file that is being moved");
    done += std::size_t(count);
  }
  return bytes;
}

// What is in the way may be the same request, which was given up or lost its connection and still arrived.
Task<https::Answer> send_content(const Storage& storage, https::Request request, std::string token,
                                 const char* interrupted) {
  https::Answer answer = co_await send(storage, std::move(request), std::move(token), interrupted);
  // Has to come before `check`, which would report a 409 without the code for an unknown outcome.
  if (answer.status == 409) throw Error(interrupted, "unanswered");
  check(storage, answer);
  co_return answer;
}

Task<> upload_at_once(const Storage& storage, const Object& object, const Fd& file) {
  https::Request request = {.method = "POST", .url = url_of(storage, object)};
  request.body = co_await blocking([&] { return read_piece(file, 0, object.size); });
  if (object.user_metadata != "{}")
    request.headers.set("x-metadata", crypto::to_base64(object.user_metadata));
  // Has the service refuse a name that is already taken instead of replacing that file.
  request.headers.set("x-upsert", "false");
  request.headers.set("content-type", object.content_type);
  request.headers.set("cache-control", object.cache_control);
  co_await send_content(storage, std::move(request), token_for(storage, object.owner_id.value_or("")),
                        "File upload interrupted; reconcile its outcome before retrying");
}

// The tus protocol wants its version with each of these requests, whatever the method.
https::Request upload_request(std::string method, std::string url) {
  https::Request request = {.method = std::move(method), .url = std::move(url)};
  request.headers.set("tus-resumable", "1.0.0");
  request.headers.set("x-upsert", "false");
  return request;
}

std::string upload_metadata(const Object& object) {
  // A number stands for its seconds. Anything else is kept as it is.
  std::string cache = object.cache_control;
  // Position 8 is just behind `max-age=`. So `max-age=3600` becomes `3600`, while `no-cache` and
  // `max-age=60, public` stay whole.
  if (cache.starts_with("max-age=") && cache.find_first_not_of("0123456789", 8) == cache.npos)
    cache.erase(0, 8);
  const std::pair<const char*, std::string> values[] = {{"bucketName", object.bucket},
                                                        {"objectName", object.name},
                                                        {"contentType", object.content_type},
                                                        {"cacheControl", cache},
                                                        {"metadata", object.user_metadata}};
  std::string text;
  // The header is a list of names, each with a space and its value in Base64, separated by commas.
  // The encoding keeps commas and spaces in a file's name from breaking up the list.
  for (const auto& [name, value] : values)
    text += (text.empty() ? "" : ",") + std::string(name) + " " + crypto::to_base64(value);
  return text;
}

// The service names the address of an upload, in whatever form, which has to be its own. Gives its path.
std::string checked_location(const Storage& storage, const std::string& location) {
  const std::string own = storage.host.empty() ? storage.upload_address : "http://" + storage.host;
  const boost::urls::url service(boost::urls::parse_uri(own + std::string(uploads)).value());
  const auto named = boost::urls::parse_uri_reference(location);
  boost::urls::url url;
  // A relative reference is completed from the address of the uploads, so a bare path and a full
  // address are both understood.
  if (location.empty() || named.has_error() || boost::urls::resolve(service, *named, url).has_error())
    throw Error("Invalid resumable upload location");
  const auto origin = [](const boost::urls::url& url) {
    const std::string scheme = lower_case(url.scheme());
    const std::string port =
        url.port().empty() ? (scheme == "https" ? "443" : "80") : std::string(url.port());
    return scheme + "://" + lower_case(std::string(url.encoded_host())) + ":" + port;
  };
  // The path must have something behind the uploads' own. Callers append it to `upload_address`,
  // so further requests and their token go there and not to whatever host the answer named.
  const std::string path(url.encoded_path());
  if (origin(url) != origin(service) || url.has_userinfo() || url.has_query() || url.has_fragment() ||
      !path.starts_with(std::string(uploads) + "/") || path.size() == uploads.size() + 1 ||
      http::has_dot_segment(path))
    throw Error("Untrusted resumable upload location");
  return path;
}

// Where an earlier attempt ended, or nothing where the service has forgotten it.
Task<std::optional<std::uint64_t>> find_offset(const Storage& storage, const Object& object, std::string url,
                                               std::string token) {
  const https::Answer answer = co_await send(storage, upload_request("HEAD", url), token,
                                             "Cannot inspect resumable upload; retry later");
  if (answer.status == 404 || answer.status == 410) co_return std::nullopt;
  check(storage, answer);
  // A different length means that this upload was begun for other content, and going on would mix
  // the two.
  if (number(answer, "upload-length") != object.size)
    throw Error("Resumable upload length differs from source");
  co_return number(answer, "upload-offset");
}

Task<std::string> begin_upload(const Storage& storage, const Object& object, std::string token) {
  https::Request request = upload_request("POST", storage.upload_address + std::string(uploads));
  request.headers.set("upload-length", std::to_string(object.size));
  request.headers.set("upload-metadata", upload_metadata(object));
  const https::Answer answer =
      co_await send(storage, std::move(request), token,
                    "Resumable upload allocation interrupted; resume to reconcile the destination");
  check(storage, answer);
  co_return checked_location(storage, std::string(answer.headers.get("location")));
}

Task<> upload_in_pieces(const Storage& storage, const Object& object, const Receipt& receipt, const Fd& file,
                        const Copying& copying) {
  const auto token = [&] { return token_for(storage, object.owner_id.value_or("")); };  // none lives for long
  // The receipt contains the content's hash, so a checkpoint is found again only for the same
  // content, description and destination. A file that changed in between gets a new name here and
  // starts from zero.
  const std::string fingerprint = crypto::to_hex(
      crypto::sha256(storage.upload_address + record::to_text(object) + record::to_text(receipt)));
  const fs::path checkpoint = copying.folder / ("tus-" + fingerprint + ".json");
  std::string location;
  std::optional<std::uint64_t> offset;
  copying.check_stop();
  if (const auto known = co_await blocking([&] { return files::read_if_present(checkpoint, 8192); })) {
    // Read from disk, the location passes the same checks as when the service gave it.
    location = checked_location(storage, record::from_text<std::string>(*known));
    offset = co_await find_offset(storage, object, storage.upload_address + location, token());
  }
  if (!offset) {
    location = co_await begin_upload(storage, object, token());
    // Written before the first piece goes out, so that an interruption during any piece can be
    // picked up.
    co_await blocking([&] { files::atomic_write(checkpoint, record::to_text(location)); });
    offset = 0;
  }
  // An offset equal to the size is fine: an earlier attempt sent everything but wasn't verified.
  // The loop is then skipped.
  if (*offset > object.size) throw Error("Invalid resumable upload offset");
  while (*offset < object.size) {
    copying.check_stop();
    // A file of 15 MiB goes out as 6, 6 and 3 MiB, from the offsets 0, 6,291,456 and 12,582,912.
    const std::uint64_t size = std::min(piece, object.size - *offset);
    https::Request request = upload_request("PATCH", storage.upload_address + location);
    request.headers.set("upload-offset", std::to_string(*offset));
    request.headers.set("content-type", "application/offset+octet-stream");
    request.body = co_await blocking([&] { return read_piece(file, *offset, size); });
    const https::Answer answer =
        co_await send_content(storage, std::move(request), token(),
                              "Resumable file upload interrupted; resume from its confirmed offset");
    *offset += size;
    // The service has to confirm just what was sent. After a partial write the next piece would
    // leave a gap.
    if (number(answer, "upload-offset") != *offset) throw Error("Unexpected resumable upload offset");
  }
  co_await verify_file(storage, object, receipt);
  // Comes after the verification, so a failure there keeps the checkpoint for the next attempt.
  co_await blocking([&] { fs::remove(checkpoint); });
}

std::string service_key(const Json& keys) {
  if (!keys.is_array()) throw Error("Hosted keys unavailable");
  // Entries of that name without a readable key are passed over, and the first usable one is
  // taken.
  for (const Json& key : keys)
    if (text_of(key, "name") == "service_role")
      if (const auto text = text_of(key, "api_key")) return *text;
  throw Error("Hosted service key unavailable");
}

}  // namespace

Storage local_storage(const records::ConnectionDetails& details) {
  const std::string host = details.api_url.substr(details.api_url.find("://") + 3),
                    address = "http://127.0.0.1" + host.substr(host.rfind(':'));
  return {.address = address, .upload_address = address, .host = host, .key = details.service_role_key};
}

Task<Storage> open_storage(const Destination& destination, bool for_owners) {
  const std::string project = "/projects/" + destination.connection.project_ref;
  Storage storage = destination.storage;
  storage.key = service_key(co_await destination.client.get(project + "/api-keys"));
  if (!for_owners) co_return storage;
  Json api;
  try {
    api = co_await destination.client.get(project + "/postgrest");
  } catch (const Error&) {  // told below
  }
  // After a failed request `api` is still null and the secret empty, so the length check below
  // reports that case as well.
  storage.owner_secret = text_of(api, "jwt_secret").value_or("");
  if (storage.owner_secret.size() < 32 || storage.owner_secret.size() > 8192)
    throw Error(
        "This account or token can’t read the hosted project’s secrets, which keeping them takes. Use "
        "another one, or leave the files here");
  co_return storage;
}

void check_object(const Object& object) {
  // The address is built and dropped again, just to have a name refused that `encode` doesn't
  // take. No request is made.
  url_of({}, object);
  http::Headers headers;
  headers.set("content-type", object.content_type);
  headers.set("cache-control", object.cache_control);
  if (!object.user_metadata.starts_with('{')) throw Error("Its metadata must be a JSON object");
  if (object.user_metadata.size() > largest_file_metadata)
    throw Error("It has more than 2 KB of metadata of its own");
}

// Lists the buckets with a token signed for the owner. This changes nothing, and shows whether the
// service accepts such a token before files depend on it.
Task<> check_owner(const Storage& storage, std::string owner) {
  check(storage,
        co_await send(storage, {.url = storage.address + "/storage/v1/bucket"}, token_for(storage, owner),
                      "Cannot verify destination file-ownership support"));
}

Task<> create_bucket(const Storage& storage, const Json& bucket) {
  const std::string id = bucket.at("id");
  const Json name = json::member(bucket, "name");
  // Its limits may be younger than its files, and follow when it's published.
  const Json body = {{"id", id}, {"name", name.is_string() ? name : Json(id)}, {"public", false}};
  const std::string url = storage.address + "/storage/v1/bucket/" + encode(id);
  co_await take_step(
      [&] {
        return send_bucket(storage, "POST", "", body,
                           "Bucket creation interrupted; inspect destination before retrying");
      },
      [&]() -> Task<bool> {
        // A bucket that can be read counts as created, which settles a request whose answer was
        // lost.
        co_return (co_await send(storage, {.url = url}, storage.key, "Cannot look for the bucket")).status ==
            200;
      });
}

Task<> publish_bucket(const Storage& storage, const Json& bucket) {
  const Json body = {{"public", json::member(bucket, "public")},
                     {"file_size_limit", json::member(bucket, "file_size_limit")},
                     {"allowed_mime_types", json::member(bucket, "allowed_mime_types")}};
  const std::string path = "/" + encode(bucket.at("id").get<std::string>());
  co_await take_step(
      [&] { return send_bucket(storage, "PUT", path, body, "Bucket settings update interrupted"); },
      []() -> Task<bool> { co_return false; });  // it may as well be done again
}

// The content is dropped as it arrives; what counts is its size and hash.
Task<std::optional<Receipt>> read_back(const Storage& storage, const Object& object) {
  co_return co_await read(
      storage, object, [](std::string_view) {}, "Destination object does not match source size",
      "Storage verification interrupted");
}

Task<> verify_file(const Storage& storage, const Object& object, const Receipt& receipt) {
  // Compares what is known locally first, which spares a download where the receipt belongs to
  // another file.
  if (receipt.bucket != object.bucket || receipt.name != object.name || receipt.bytes != object.size)
    throw Error("Storage checkpoint does not match source manifest");
  // A missing file gives no receipt, which differs from any receipt and so fails as well.
  if (co_await read_back(storage, object) != receipt)
    throw Error("Uploaded file changed since its checkpoint; do not overwrite it");
}

Task<Receipt> copy_file(const Storage& source, const Storage& destination, const Object& object,
                        const Copying& copying) {
  token_for(destination, object.owner_id.value_or(""));  // refused before anything is read
  check_object(object);
  copying.check_stop();
  const fs::path path = copying.stage / new_uuid();
  const Fd file = co_await blocking([&] {
    Fd file = files::private_file(path);
    fs::remove(path);  // goes with its descriptor
    return file;
  });
  // Looks for a stop at each piece, so that even a large download can be ended midway.
  const auto keep = [&](std::string_view piece) {
    copying.check_stop();
    files::write(file, piece);
  };
  const auto receipt = co_await read(source, object, keep, "Source file no longer matches captured metadata",
                                     "Source file download interrupted");
  // Too long was refused during the download, so this catches a missing file and one that ended
  // early.
  if (!receipt || receipt->bytes != object.size) throw Error("Source file is incomplete");
  // Announced before the upload begins, so the caller knows the size and hash of what may exist at
  // the destination if the upload is cut off.
  co_await blocking([&] { copying.announce(*receipt); });
  if (object.size <= piece) {
    co_await upload_at_once(destination, object, file);
    // `upload_in_pieces` does this itself, because its checkpoint may go only after the
    // verification.
    co_await verify_file(destination, object, *receipt);
  } else {
    co_await upload_in_pieces(destination, object, *receipt, file, copying);
  }
  co_return *receipt;
}

}  // namespace kivo::moves
