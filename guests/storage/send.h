// Sends the contents of objects.
#pragma once

#include <functional>

#include "guests/storage/objects.h"

namespace kivo::guests::storage {

// Answers with the object that the call names, or the part of it that the request wants, in constant memory.
// `change` may alter what is told of it. For a range that it doesn't have, only the status (416) and a header
// are set.
Task<Refusal> send_object(Call& call, Caller caller, std::function<void(Found&)> change = {});

}  // namespace kivo::guests::storage
