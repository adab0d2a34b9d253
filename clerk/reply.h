// What a clerk answers with: the record that belongs to the question (common/clerk_protocol.h), and a text.
#pragma once

#include <string>

#include "common/clerk_protocol.h"

namespace kivo::clerk {

template <class Question>
struct Reply {
  typename Question::Answer record = {};
  std::string text = {};
};

}  // namespace kivo::clerk
