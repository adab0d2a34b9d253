#include "guests/storage/send.h"

#include <algorithm>

#include "guests/storage/files.h"

namespace kivo::guests::storage {
namespace {

// "bytes=10-20", "bytes=10-" or "bytes=-10" of a file. False for others, and for several at a time: the whole
// file is a right answer to them. `first` is behind the end if the file has no such part.
bool read_range(std::string_view text, std::int64_t size, std::int64_t& first, std::int64_t& end) {
  if (!text.starts_with("bytes=") || text.find(',') != text.npos) return false;
  text.remove_prefix(6);
  const size_t dash = text.find('-');
  if (dash == text.npos) return false;
  const auto from = whole_number(text.substr(0, dash)), to = whole_number(text.substr(dash + 1));
  if ((!from && dash) || (!to && dash + 1 < text.size()) || (!from && !to)) return false;
  if (from && to && *to < *from) return false;
  if (!from) {
    first = *to ? std::max<std::int64_t>(size - *to, 0) : size;
  } else {
    first = *from;
    if (to && *to < size) end = *to + 1;
  }
  return true;
}

// People upload pages, too. They run, but not with the rights of this address, under which browsers keep what
// others have signed in with. Pictures, films and PDF files are shown without such a policy, as nothing in
// them runs; SVG is no such picture.
bool may_run(std::string_view type) {
  const std::string plain = without_parameters(type);
  return plain != "application/pdf" &&
         (plain.ends_with("xml") ||
          !(plain.starts_with("image/") || plain.starts_with("audio/") || plain.starts_with("video/")));
}
constexpr char without_rights[] =
    "sandbox allow-scripts allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-downloads"
    " allow-pointer-lock allow-presentation allow-top-navigation-by-user-activation";

}  // namespace

Task<Refusal> send_object(Call& call, Caller caller, std::function<void(Found&)> change) {
  Response& response = call.response;
  auto [found, file] = co_await open_object(call.service, caller, call.bucket, call.name);
  if (found.refusal) co_return found.refusal;
  const int outcome = call.conditions.judge(found.etag, found.date);
  if (outcome == 412) co_return unfit;
  auto tell = [&](std::string_view name, const std::string& value) {
    if (!value.empty()) response.headers.set(std::string(name), value);
  };
  if (const auto metadata = Json::read(found.metadata))
    for (const std::string_view header : file_headers) tell(header, (*metadata)[header].text().value_or(""));
  if (change) change(found);
  tell("Cache-Control", found.cache_control);
  tell("ETag", found.etag);
  tell("Last-Modified", found.date);
  tell("Accept-Ranges", "bytes");
  tell("X-Content-Type-Options", "nosniff");
  if (may_run(found.type)) tell("Content-Security-Policy", without_rights);
  if (outcome == 304) {
    response.status = 304;
    co_return Refusal{};
  }
  std::int64_t first = 0, end = file->size;
  const std::string wanted = call.header("range"), condition = call.header("if-range");
  // Players want to hear that it is a part, even if that is all of it.
  const bool part = !wanted.empty() &&
                    (condition.empty() || condition == found.etag || condition == found.date) &&
                    read_range(wanted, file->size, first, end);
  if (first >= file->size && file->size + first > 0) {
    response.status = 416;
    response.headers.set("Content-Range", "bytes */" + std::to_string(file->size));
    co_return Refusal{};
  }
  if (part && file->size > 0) {
    response.status = 206;
    response.headers.set("Content-Range", "bytes " + std::to_string(first) + "-" + std::to_string(end - 1) +
                                              "/" + std::to_string(file->size));
  }
  tell("Content-Type", found.type);
  response.size = end - first;
  if (!co_await response.write("")) co_return Refusal{};
  std::string space(size_t(std::min<std::int64_t>(end - first, 128 << 10)), '\0');
  while (first < end) {
    const std::string_view piece = file->read(first, end, space);
    if (piece.empty() || !co_await response.write(piece))
      co_return Refusal{};  // the client sees that it was cut off
    first += std::int64_t(piece.size());
  }
  co_return Refusal{};
}

}  // namespace kivo::guests::storage
