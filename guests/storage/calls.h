// What the service answers, call by call; main.cpp has their addresses.
#pragma once

#include "guests/storage/call.h"

namespace kivo::guests::storage {

// buckets.cpp
Task<> list_buckets(Call& call);
Task<> create_bucket(Call& call);
Task<> show_bucket(Call& call);
Task<> change_bucket(Call& call);
Task<> delete_bucket(Call& call);
Task<> empty_bucket(Call& call);

// listing.cpp
Task<> list_folder(Call& call);
Task<> list_names(Call& call);
Task<> show_object(Call& call);
Task<> move_named(Call& call);
Task<> copy_named(Call& call);
Task<> delete_one(Call& call);
Task<> delete_many(Call& call);

// upload.cpp
Task<> upload(Call& call);

// resumable.cpp
Task<> begin_upload(Call& call);
Task<> tell_upload(Call& call);
Task<> continue_upload(Call& call);
Task<> abort_upload(Call& call);
Task<> tell_abilities(Call& call);
Task<> tidy_uploads(Service& service);  // for ever

// download.cpp
Task<> download(Call& call);
Task<> download_public(Call& call);
Task<> download_signed(Call& call);
Task<> sign_one(Call& call);
Task<> sign_many(Call& call);

// s3.cpp
Task<> answer_s3(Call& call);

}  // namespace kivo::guests::storage
