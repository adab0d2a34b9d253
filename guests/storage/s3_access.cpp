// Who may read an object is settled by its bucket: everybody, or nobody without a key. Programs may ask for
// that in S3's words, and set it to what it is.
#include "guests/storage/s3.h"
#include "guests/storage/send.h"

namespace kivo::guests::storage::s3 {
namespace {

constexpr std::string_view everybody = "http://acs.amazonaws.com/groups/global/AllUsers";

std::string grant(std::string_view kind, const std::string& who, std::string_view right) {
  return xml::with("Grant", "<Grantee xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" xsi:type=\"" +
                                std::string(kind) + "\">" + who + "</Grantee>" +
                                xml::element("Permission", right));
}

// Whether everybody may read what the call names; or refuses.
Task<std::optional<bool>> is_open(Call& call) {
  const Rows found = co_await call.service.database.ask(
      "select public, $2 = '' or exists (select from storage.objects where bucket_id = $1 and name collate \"C\" = $2)"
      " from storage.buckets where id = $1",
      {call.bucket, call.name});
  if (!is_there(call, found, "NoSuchBucket")) co_return std::nullopt;
  if (found.text(0, 1) == "t") co_return found.text(0) == "t";
  refuse(call, "NoSuchKey");
  co_return std::nullopt;
}

}  // namespace

std::optional<bool> read_access(Call& call) {
  for (const auto& [header, value] : call.request.headers)
    if (const std::string name = lower_ascii(header);
        name.starts_with("x-amz-grant") ||
        (name == "x-amz-acl" &&
         !is_among(value, "public-read private bucket-owner-read bucket-owner-full-control"))) {
      refuse(call, "NotImplemented", "This header isn't supported: " + header + ": " + value);
      return {};
    }
  return call.header("x-amz-acl") == "public-read";
}

Task<> tell_access(Call& call, SignedBody&) {
  const auto open = co_await is_open(call);
  if (!open) co_return;
  const std::string owner = xml::element("ID", "kivo") + xml::element("DisplayName", "kivo");
  std::string grants = grant("CanonicalUser", owner, "FULL_CONTROL");
  if (*open) grants += grant("Group", xml::element("URI", everybody), "READ");
  answer(call, "AccessControlPolicy", xml::with("Owner", owner) + xml::with("AccessControlList", grants));
}

Task<> set_access(Call& call, SignedBody& body) {
  const auto text = co_await body.text(largest_text);
  if (!text) co_return refuse(call, body.trouble());
  auto wanted = read_access(call);
  const auto open = wanted ? co_await is_open(call) : std::nullopt;
  if (!open) co_return;
  bool known = true;
  for (const std::string_view one : xml::find_all(*text, "Grant")) {
    const auto group = xml::find_text(one, "URI"), right = xml::find_text(one, "Permission");
    if (group) wanted = true;
    known &= group ? group == everybody && right == "READ" : xml::find_text(one, "ID") == "kivo";
  }
  if (!known || wanted != open)
    refuse(call, "NotImplemented",
           *open ? "All that is in a public bucket can be read by everybody, and changed by nobody else"
                 : "Only what is in public buckets can be read by everybody");
}

Task<> get_openly(Call& call) {
  const bool reads = call.request.method == "GET" || call.request.method == "HEAD";
  const Rows bucket = co_await call.service.database.ask(
      "select from storage.buckets where id = $1 and public", {call.bucket});
  if (bucket.failed()) co_return refuse(call, refusal_of(bucket));
  if (!reads || call.name.empty() || !bucket.count()) co_return refuse(call, "AccessDenied");
  call.response.headers.set("Access-Control-Allow-Origin", "*");
  if (const Refusal why = co_await send_object(call, {}, nullptr)) co_return refuse(call, why);
  if (call.response.status == 416) refuse(call, "InvalidRange");
}

}  // namespace kivo::guests::storage::s3
