#include <algorithm>
#include <ctime>

#include "guests/storage/s3.h"

namespace kivo::guests::storage::s3 {

namespace {

struct Error {
  std::string_view code;
  int status;
  std::string_view message;
};
constexpr Error errors[] = {
    {"AccessControlListNotSupported", 400, "The bucket has other rules"},
    {"AccessDenied", 403, "The request isn't signed, or not any more"},
    {"AuthorizationHeaderMalformed", 400, "The signature's date or scope makes no sense"},
    {"BadDigest", 400, "The checksum doesn't fit what has arrived"},
    {"BucketAlreadyOwnedByYou", 409, "The bucket exists already"},
    {"BucketNotEmpty", 409, "The bucket isn't empty"},
    {"EntityTooLarge", 400, "The object exceeded the maximum allowed size"},
    {"IncompleteBody", 400, "The body didn't arrive whole"},
    {"InternalError", 500, "The file can't be kept or read"},
    {"InvalidAccessKeyId", 403, "There is no such key"},
    {"InvalidArgument", 400, "An argument makes no sense"},
    {"InvalidBucketName", 400, "A bucket can't have this name"},
    {"InvalidPart", 400, "A part wasn't uploaded, or has another tag"},
    {"InvalidPartOrder", 400, "The parts aren't in their order"},
    {"InvalidPartNumber", 416, "An object has one part here"},
    {"InvalidRange", 416, "The object doesn't have this range"},
    {"InvalidRequest", 400, "The request makes no sense"},
    {"MalformedXML", 400, "The body isn't what this call takes"},
    {"NoSuchBucket", 404, "There is no such bucket"},
    {"NoSuchKey", 404, "There is no such object"},
    {"NoSuchUpload", 404, "There is no such upload, or not any more"},
    {"NotImplemented", 501, "This isn't supported here"},
    {"PreconditionFailed", 412, "The object isn't the one that the request's conditions mean"},
    {"RequestTimeTooSkewed", 403, "The clocks differ by more than 15 minutes"},
    {"SignatureDoesNotMatch", 403, "The signature doesn't fit the request"},
    {"SlowDown", 503, "The database can't be reached"},
    {"XAmzContentSHA256Mismatch", 400, "The body isn't the one that was signed"},
};

}  // namespace

void refuse(Call& call, std::string_view code, std::string_view message) {
  const Error* error = std::ranges::find(errors, code, &Error::code);
  if (error == std::end(errors)) error = std::ranges::find(errors, "InternalError", &Error::code);
  call.response.status = error->status;
  call.response.headers.set("Content-Type", "application/xml");
  call.response.body =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" +
      xml::with("Error", xml::element("Code", error->code) +
                             xml::element("Message", message.empty() ? error->message : message) +
                             xml::element("Resource", call.request.path));
}

std::string_view code_of(const Refusal& why) {
  if (std::ranges::find(errors, why.error, &Error::code) != std::end(errors)) return why.error;
  return why.status == 404 && why.error.starts_with("Bucket") ? "NoSuchBucket"
         : why.status == 404                                  ? "NoSuchKey"
         : why.status == 403                                  ? "AccessDenied"
         : why.status == 409                                  ? "PreconditionFailed"
         : why.status == 413                                  ? "EntityTooLarge"
                                                              : "InvalidArgument";
}

void refuse(Call& call, const Refusal& why) { refuse(call, code_of(why), why.message); }

bool is_there(Call& call, const Rows& found, std::string_view missing) {
  if (found.failed())
    refuse(call, refusal_of(found));
  else if (!found.count())
    refuse(call, missing);
  return found.count() && !found.failed();
}

void answer(Call& call, std::string_view name, const std::string& elements) {
  call.response.headers.set("Content-Type", "application/xml");
  call.response.body = xml::document(name, elements);
}

std::string iso_date(std::int64_t seconds) {
  const time_t when = time_t(seconds);
  char text[40];
  strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S.000Z", gmtime(&when));
  return text;
}

}  // namespace kivo::guests::storage::s3
