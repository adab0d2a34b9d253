// A project's buckets and files on their way to the hosted platform.
#pragma once

#include "core/moves/belongings/storage.h"
#include "core/moves/run/move.h"

namespace kivo::moves {

// `buckets` are as the captured project's database describes them. They are private over there until
// everything has arrived.
Task<> create_buckets(Move& move, Storage target, std::vector<Json> buckets);
Task<> publish_buckets(Move& move, std::vector<Json> buckets);

// Those that were selected, from the captured project. Whatever ends this, the next attempt goes on there.
Task<> copy_files(Move& move, Database captured, Storage source);

}  // namespace kivo::moves
