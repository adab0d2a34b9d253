#include <algorithm>

#include "guests/storage/calls.h"
#include "guests/storage/files.h"
#include "guests/storage/objects.h"

namespace kivo::guests::storage {
namespace {

// What browsers send for a form with a file in it (multipart/form-data), taken apart as it comes.
class FormReader {
 public:
  FormReader(Request& request, std::string_view boundary)
      : request_(request), end_("\r\n--" + std::string(boundary)) {}

  Task<Refusal> read(NewFile& file, Draft& draft, std::int64_t most) {
    auto refused = [](const std::string& why) { return Refusal{400, "InvalidRequest", why}; };
    rest_ = "\r\n";  // the first boundary may stand at the beginning
    std::string before;
    bool found = false;
    if (!co_await pass(end_, &before, nullptr)) co_return trouble_;
    while (true) {
      while (rest_.size() < 2)
        if (!co_await more()) co_return trouble_;
      if (rest_.starts_with("--")) break;
      std::string headers, value;
      if (!co_await pass("\r\n\r\n", &headers, nullptr)) co_return trouble_;
      const std::string name = quoted(headers, " name"), type = header(headers, "content-type:");
      if (headers.find("filename=") != headers.npos) {
        if (found) co_return refused("The form has more than one file");
        found = true;
        most_ = most;
        if (!co_await pass(end_, nullptr, &file)) co_return trouble_;
        if (!type.empty()) draft.type = type;
        continue;
      }
      if (!co_await pass(end_, &value, nullptr)) co_return trouble_;
      if (name == "cacheControl")
        draft.cache_control = whole_number(value) ? "max-age=" + value : value;
      else if (name == "metadata")
        draft.metadata = value;
      else
        co_return refused("The form has an unknown field: " + name);
    }
    co_return found ? Refusal{} : refused("The form has no file");
  }

 private:
  Task<bool> more() {
    const std::string_view piece = co_await request_.read();
    rest_ += piece;
    co_return !piece.empty();
  }

  // Passes on all that comes before the next `end`, to a short text or to the file.
  Task<bool> pass(std::string end, std::string* text, NewFile* file) {
    while (true) {
      const size_t found = rest_.find(end);
      const size_t sure = found != rest_.npos ? found : rest_.size() - std::min(rest_.size(), end.size() - 1);
      const std::string_view part = std::string_view(rest_).substr(0, sure);
      if (file ? !keep(part, *file) : text->append(part).size() > 64 << 10) co_return false;
      rest_.erase(0, found == rest_.npos ? sure : found + end.size());
      if (found != rest_.npos) co_return true;
      if (!co_await more()) co_return false;
    }
  }

  bool keep(std::string_view part, NewFile& file) {
    const bool fits = file.size() + std::int64_t(part.size()) <= most_;
    if (fits && file.write(part)) return true;
    trouble_ = fits ? disk_refuses : too_large;
    return false;
  }

  static std::string quoted(std::string_view headers, std::string_view name) {
    const size_t at = headers.find(std::string(name) + "=\"");
    if (at == headers.npos) return "";
    const std::string_view value = headers.substr(at + name.size() + 2);
    return std::string(value.substr(0, value.find('"')));
  }
  static std::string header(std::string_view headers, std::string_view name) {
    const size_t at = lower_ascii(headers).find(name);
    if (at == std::string::npos) return "";
    const std::string_view value = headers.substr(at + name.size());
    return std::string(trim_blanks(value.substr(0, value.find('\r'))));
  }

  Request& request_;
  const std::string end_;
  std::string rest_;
  std::int64_t most_ = 0;
  Refusal trouble_{400, "InvalidRequest", "The form isn't well formed"};  // for what can't be read on
};

// A file that comes as the body is.
Task<Refusal> take_body(Call& call, NewFile& file) {
  while (true) {
    const std::string_view piece = co_await call.request.read();
    if (piece.empty()) break;
    if (file.size() + std::int64_t(piece.size()) > call.service.largest) co_return too_large;
    if (!file.write(piece)) co_return disk_refuses;
  }
  if (call.request.trouble())
    co_return Refusal{call.request.trouble(), "InvalidRequest", "The file didn't arrive"};
  co_return Refusal{};
}

}  // namespace

Task<> upload(Call& call) {
  if (!is_name(call.name)) co_return call.refuse(400, "InvalidKey", "An object can't have this name");
  Draft draft{.bucket = call.bucket, .name = call.name, .conditions = call.conditions};
  draft.replaces = call.request.method == "PUT" || lower_ascii(call.header("x-upsert")) == "true";
  const std::string type = call.header("content-type");
  const bool form = lower_ascii(type).starts_with("multipart/form-data");
  if (!type.empty() && !form) draft.type = type;
  if (!call.header("cache-control").empty()) draft.cache_control = call.header("cache-control");
  if (const std::string sent = call.header("x-metadata"); !sent.empty()) {
    const auto metadata = from_base64(sent);
    if (!metadata) co_return call.refuse(400, "InvalidRequest", "x-metadata has to be base64");
    draft.metadata = *metadata;
  }
  if (!form) draft.size = call.request.size().value_or(0);
  if (const Refusal why = co_await try_object(call.service, call.caller, draft);
      why && !(form && why.status == 415))
    co_return call.refuse(why);

  // A sum takes longer than all else about a large file.
  const bool summed = form || draft.size <= 8 << 20;
  NewFile file(summed);
  if (form) {
    const size_t at = type.find("boundary=");
    std::string boundary = at == type.npos ? "" : type.substr(at + 9);
    boundary = boundary.starts_with('"') ? boundary.substr(1, boundary.find('"', 1) - 1)
                                         : boundary.substr(0, boundary.find(';'));
    if (boundary.empty() || boundary.size() > 200)
      co_return call.refuse(400, "InvalidRequest", "The form has no boundary");
    FormReader reader(call.request, boundary);
    if (const Refusal why = co_await reader.read(file, draft, call.service.largest))
      co_return call.refuse(why);
    if (!draft.metadata.empty())
      if (const Refusal refusal = co_await try_object(call.service, call.caller, draft))
        co_return call.refuse(refusal);
  } else if (const Refusal why = co_await take_body(call, file)) {
    co_return call.refuse(why);
  }
  if (!file.keep()) co_return call.refuse(disk_refuses);
  draft.size = file.size();
  draft.version = file.version;
  draft.etag = summed ? file.md5() : tag_without_sum(file.version);
  const Stored stored = co_await store_object(call.service, call.caller, draft);
  if (stored.refusal) co_return call.refuse(stored.refusal);
  call.answer(json::object({{"Id", stored.id}, {"Key", call.bucket + "/" + call.name}}));
}

}  // namespace kivo::guests::storage
