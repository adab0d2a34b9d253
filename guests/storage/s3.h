// What the calls of the S3 protocol share: see s3.cpp.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "guests/storage/calls.h"
#include "guests/storage/files.h"
#include "guests/storage/objects.h"
#include "guests/storage/signature.h"
#include "guests/storage/xml.h"

namespace kivo::guests::storage::s3 {

inline const Caller service_role{"service_role", R"({"role":"service_role"})"};
inline constexpr size_t largest_text = 2 << 20;

// Answers with one of S3's errors, in its own words or others.
void refuse(Call& call, std::string_view code, std::string_view message = "");

// What went wrong elsewhere in the service, in S3's words.
std::string_view code_of(const Refusal& why);
void refuse(Call& call, const Refusal& why);

bool is_there(Call& call, const Rows& found, std::string_view missing);  // or refuses

void answer(Call& call, std::string_view name, const std::string& elements);
std::string iso_date(std::int64_t seconds);

// Of rights
std::optional<bool> read_access(Call& call);  // whether the headers open it to everybody; or refuses
Task<> tell_access(Call& call, SignedBody& body);
Task<> set_access(Call& call, SignedBody& body);
Task<> get_openly(Call& call);  // for who hasn't signed his request

// Of buckets
Task<> list_all(Call& call, SignedBody& body);
Task<> make_bucket(Call& call, SignedBody& body);
Task<bool> has_bucket(Call& call);  // or refuses
Task<> show_bucket_there(Call& call, SignedBody& body);
Task<> remove_bucket(Call& call, SignedBody& body);
Task<> tell_location(Call& call, SignedBody& body);
Task<> tell_versioning(Call& call, SignedBody& body);
Task<> list_objects(Call& call, SignedBody& body);
Task<> remove_objects(Call& call, SignedBody& body);

// Of objects
std::optional<Draft> read_draft(
    Call& call);  // what the headers say of a new one; or refuses what would be lost
Task<bool> take_file(Call& call, SignedBody& body, NewFile& file);  // the whole body; or refuses
std::optional<Source> read_source(
    Call& call);  // what "x-amz-copy-source" names, and is wanted of it; or refuses
Task<> put_object(Call& call, SignedBody& body);
Task<> get_object(Call& call, SignedBody& body);
Task<> remove_object(Call& call, SignedBody& body);
Task<> put_copy(Call& call, SignedBody& body);

// Of uploads in parts
Task<> begin_parts(Call& call, SignedBody& body);
Task<> put_part(Call& call, SignedBody& body);
Task<> copy_part(Call& call, SignedBody& body);
Task<> complete_parts(Call& call, SignedBody& body);
Task<> abort_parts(Call& call, SignedBody& body);
Task<> list_parts(Call& call, SignedBody& body);
Task<> list_uploads(Call& call, SignedBody& body);

}  // namespace kivo::guests::storage::s3
