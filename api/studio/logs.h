// What people and assistants want to know of a project's log.
#pragma once

#include <chrono>
#include <string>

#include "common/async/blocking.h"
#include "core/clerks/clerks.h"
#include "core/installation/installation.h"

namespace kivo::studio {

// Has a clerk answer the question, whose window says the times. The log has all that was recorded before.
template <class Question>
Task<clerks::Answer<Question>> ask_log(const installation::Installation& installation, std::string project,
                                       Question question, std::string text = "") {
  question.window.project = project;
  question.window.store = co_await blocking([&] { return installation.telemetry->logs().settled(); });
  co_return co_await installation.clerks->ask(std::move(project), std::move(question), std::move(text),
                                              std::chrono::seconds(15));
}

}  // namespace kivo::studio
