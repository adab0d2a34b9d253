/*
 * Spells a function type as text with both lists in parentheses, so that no results gives "(i32)
 * -> ()"; with_type in store.cpp keys its compiled modules by this text, so different types must
 * give different texts.
 */
#include "runtime/engine/types.h"

namespace kivo::engine {
namespace {

std::string text(const std::vector<Type>& types) {
  std::string list;
  for (Type type : types) {
    if (!list.empty()) list += ", ";
    switch (type) {
      case Type::i32:
        list += "i32";
        break;
      case Type::i64:
        list += "i64";
        break;
      case Type::f32:
        list += "f32";
        break;
      case Type::f64:
        list += "f64";
        break;
      case Type::v128:
        list += "v128";
        break;
      case Type::funcref:
        list += "funcref";
        break;
      case Type::externref:
        list += "externref";
        break;
    }
  }
  return "(" + list + ")";
}

}  // namespace

std::string text(const FunctionType& type) { return text(type.parameters) + " -> " + text(type.results); }

}  // namespace kivo::engine
