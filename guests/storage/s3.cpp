// The S3 protocol, for the clients that speak it. Its one key stands for the service role.
#include "guests/storage/s3.h"

#include <algorithm>

namespace kivo::guests::storage {
namespace {

using namespace s3;

enum Place { everything, bucket, object };

// A call is known by its method and one parameter or header that only it has; the first that fits is taken.
struct Operation {
  Place place;
  std::string_view method, mark, parameters;
  Task<> (*answer)(Call&, SignedBody&);
};
constexpr Operation operations[] = {
    {everything, "GET", "", "prefix max-buckets continuation-token bucket-region", list_all},
    {bucket, "PUT", "acl", "", set_access},
    {bucket, "PUT", "", "", make_bucket},
    {bucket, "HEAD", "", "", show_bucket_there},
    {bucket, "DELETE", "", "", remove_bucket},
    {bucket, "GET", "acl", "", tell_access},
    {bucket, "GET", "location", "", tell_location},
    {bucket, "GET", "versioning", "", tell_versioning},
    {bucket, "GET", "uploads", "prefix delimiter key-marker upload-id-marker max-uploads encoding-type",
     list_uploads},
    {bucket, "POST", "delete", "", remove_objects},
    {bucket, "GET", "",
     "list-type prefix delimiter max-keys marker continuation-token start-after encoding-type fetch-owner",
     list_objects},
    {object, "POST", "uploads", "", begin_parts},
    {object, "POST", "uploadId", "", complete_parts},
    {object, "PUT", "uploadId x-amz-copy-source", "partNumber", copy_part},
    {object, "PUT", "uploadId", "partNumber", put_part},
    {object, "PUT", "acl", "", set_access},
    {object, "PUT", "x-amz-copy-source", "", put_copy},
    {object, "PUT", "", "response-content-type", put_object},
    {object, "DELETE", "uploadId", "", abort_parts},
    {object, "DELETE", "", "", remove_object},
    {object, "GET", "acl", "", tell_access},
    {object, "GET", "uploadId", "part-number-marker max-parts", list_parts},
    {object, "GET", "",
     "response-content-type response-cache-control response-content-disposition response-content-encoding"
     " response-content-language response-expires partNumber",
     get_object},
    {object, "HEAD", "", "partNumber", get_object},
};

// These obey the conditions of a request, as do those that only read.
constexpr Task<> (*conditional[])(Call&, SignedBody&) = {begin_parts, complete_parts, put_copy, put_object,
                                                         remove_object};

bool fits(const Call& call, const Operation& operation) {
  for (std::string_view marks = operation.mark; !marks.empty();) {
    const std::string_view mark = cut(marks, ' ');
    if (!find(call.parameters, mark) && !call.request.headers.find(mark)) return false;
  }
  return true;
}

}  // namespace

Task<> answer_s3(Call& call) {
  if (call.service.s3_key.empty()) co_return refuse(call, "AccessDenied", "S3 is switched off");
  const auto path = decoded_text(std::string_view(call.request.path).substr(3));
  if (!path) co_return refuse(call, "InvalidArgument");
  std::string_view rest = *path;
  if (rest.starts_with('/')) rest.remove_prefix(1);
  call.bucket = cut(rest, '/');
  call.name = rest;
  const auto conditions = read_conditions(call.request.headers);
  if (!conditions) co_return refuse(call, "InvalidArgument", "The conditions aren't well formed");
  call.conditions = *conditions;
  if (!is_signed(call)) co_return co_await get_openly(call);
  Signature signature = check_signature(call);
  if (!signature.error.empty()) co_return refuse(call, signature.error);
  const Place place = call.bucket.empty() ? everything : call.name.empty() ? bucket : object;

  for (const Operation& operation : operations) {
    if (operation.place != place || operation.method != call.request.method || !fits(call, operation))
      continue;
    for (const auto& [name, value] : call.parameters)
      if (!is_among(name, operation.mark) && !is_among(name, operation.parameters) && name != "x-id" &&
          name != "Version" && !name.starts_with("X-Amz-") && !name.starts_with("x-amz-"))
        co_return refuse(call, "NotImplemented", "This parameter isn't supported: " + name);
    const bool obeys = call.request.method == "GET" || call.request.method == "HEAD" ||
                       std::ranges::find(conditional, operation.answer) != std::end(conditional);
    for (const auto& [header, value] : call.request.headers)
      if (const std::string name = lower_ascii(header);
          (name.starts_with("if-") && !obeys) || name.starts_with("x-amz-if-"))
        co_return refuse(call, "NotImplemented", "This header isn't supported here: " + header);
    SignedBody body(call.request, std::move(signature), operation.answer == complete_parts);
    if (!body.trouble().empty()) co_return refuse(call, body.trouble());
    co_return co_await operation.answer(call, body);
  }
  refuse(call, "NotImplemented");
}

}  // namespace kivo::guests::storage
