// Notebooks that assistants keep in a project: lists of texts and queries, in `studio/mcp-notebooks.json` of
// its folder.
#pragma once

#include "clerk/reply.h"

namespace kivo::clerk {

// What throws changed nothing.
Reply<Notebooks> serve_notebooks(const Notebooks& question, const std::string& text);

}  // namespace kivo::clerk
