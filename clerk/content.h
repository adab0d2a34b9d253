// A project's saved SQL: snippets in folders, all in one file of the project's own folder.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

// Either a change is on the disk when this returns, or the file is as it was.
Reply<Content> serve_content(const Content& question, const std::string& body);

Reply<AllContent> export_content(const AllContent& question, const std::string& companion);

}  // namespace kivo::clerk
