#pragma once

#include <memory>

#include "core/backups/streams.h"

namespace kivo::backups {

std::unique_ptr<Sink> gzip(Sink& next);
std::unique_ptr<Source> gunzip(Source& packed);  // takes several parts, one behind the other

}  // namespace kivo::backups
