#include "common/json.h"

#include <algorithm>
#include <vector>

#include "common/error.h"
#include "common/foreign_json.h"

namespace kivo::json {
namespace {

Error invalid(const std::string& message) { return Error("Invalid JSON: " + message, "invalid_json"); }

// Puts the value together while the text is read.
class Builder : public nlohmann::json_sax<Json> {
 public:
  explicit Builder(size_t most_values) : most_values_(most_values) {}
  Json take() { return std::move(root_); }

  bool null() override { return add(nullptr); }
  bool boolean(bool value) override { return add(value); }
  bool number_integer(int64_t value) override { return add(value); }
  bool number_unsigned(uint64_t value) override { return add(value); }
  bool number_float(double value, const std::string&) override { return add(value); }
  bool string(std::string& value) override { return add(std::move(value)); }
  bool binary(Json::binary_t&) override { return false; }  // not in texts

  bool start_object(size_t) override { return open(Json::object()); }
  bool start_array(size_t) override { return open(Json::array()); }
  bool end_object() override { return close(); }
  bool end_array() override { return close(); }

  bool key(std::string& name) override {
    auto [member, fresh] = open_.back()->get_ref<Json::object_t&>().try_emplace(name);
    if (!fresh) throw invalid("duplicate field `" + name + "`");
    member_ = &member->second;
    return true;
  }

  // The library's own text would quote what was read, which may be a secret.
  bool parse_error(size_t position, const std::string&, const nlohmann::detail::exception&) override {
    throw invalid("syntax error at byte " + std::to_string(position));
  }

 private:
  Json* place(Json value) {
    if (++values_ > most_values_) throw invalid("too many values");
    if (open_.empty()) return &(root_ = std::move(value));
    if (open_.back()->is_array()) return &open_.back()->emplace_back(std::move(value));
    return &(*member_ = std::move(value));
  }

  bool add(Json value) {
    place(std::move(value));
    return true;
  }

  bool open(Json container) {
    if (open_.size() == max_depth) throw invalid("nested too deeply");
    open_.push_back(place(std::move(container)));
    return true;
  }

  bool close() {
    open_.pop_back();
    return true;
  }

  // A value can take 80 bytes where the text has three.
  const size_t most_values_;
  size_t values_ = 0;

  Json root_;
  std::vector<Json*> open_;  // lists and objects that have not ended, outermost first
  Json* member_ = nullptr;   // of the innermost object, waiting for its value
};

}  // namespace

Json parse(std::string_view text) { return parse(text, std::max<size_t>(1'000'000, text.size() / 8)); }

Json parse(std::string_view text, size_t most_values) {
  Builder builder(most_values);
  Json::sax_parse(text, &builder);
  return builder.take();
}

std::string to_text(const Json& value) { return value.dump(-1, ' ', false, Json::error_handler_t::replace); }

std::string to_pretty_text(const Json& value) {
  return value.dump(2, ' ', false, Json::error_handler_t::replace);
}

Json member(const Json& value, const std::string& name) {
  return value.is_object() ? value.value(name, Json()) : Json();
}

bool identical(const Json& left, const Json& right) { return to_text(left) == to_text(right); }

}  // namespace kivo::json
