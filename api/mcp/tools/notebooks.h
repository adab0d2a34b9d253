// Notebooks that assistants keep in a project.
#pragma once

#include "common/clerk_protocol.h"
#include "core/installation/installation.h"
#include "core/records/project.h"

namespace kivo::mcp {

// What a clerk answers to the question, of which common/clerk_protocol.h says what it does.
Task<Json> ask_notebooks(const installation::Installation& installation, records::ProjectView project,
                         clerk::Notebooks question, Json text = nullptr);

}  // namespace kivo::mcp
