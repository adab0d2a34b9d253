// Sends the contents of objects.
#pragma once

#include "guests/storage/objects.h"

namespace kivo::guests::storage {

// Answers with the file, or the part of it that the request wants, in constant memory. False if there is no
// file. For a range that it doesn't have, only the status (416) and a header are set.
Task<bool> send_object(Call& call, const Found& found);

}  // namespace kivo::guests::storage
