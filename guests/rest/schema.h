// What the service knows of the database beside the names in a request: how tables hang together, and which
// functions there are.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "guests/lib/database.h"

namespace kivo::guests {

using Names = std::vector<std::string>;

struct Table {
  std::string schema, name;
  bool operator==(const Table&) const = default;
};

struct ForeignKey {
  std::string name;
  Table from, to;
  Names columns, others;  // of both, in pairs
  bool unique;            // at most one row of `from` for each of `to`
};

struct Argument {
  std::string name, type;  // as SQL has it
  bool optional, variadic;
};

struct Function {
  std::string id, schema, name;
  std::vector<Argument> arguments;
  enum Result { nothing, value, row } result;
  bool many;    // of these
  Table table;  // whose rows they are, if any's
};

struct PrimaryKey {
  Table table;
  Names columns;
};

struct Schema {
  Names exposed;  // schemas; the first is meant where none is named
  std::vector<ForeignKey> foreign_keys;
  std::vector<Function> functions;
  std::vector<PrimaryKey> primary_keys;
};

// Keeps it up to date: it is read again when the database tells of a change, and when a request needs what
// isn't there.
class Knowledge {
 public:
  explicit Knowledge(Database& database, std::string otherwise)
      : database_(database), otherwise_(std::move(otherwise)) {}

  // `missed`: that of an earlier answer lacked something. None while the database can't be asked: then
  // `failure` tells.
  Task<std::shared_ptr<const Schema>> get(Rows& failure, const Schema* missed = nullptr);
  void forget() { outdated_ = true; }

 private:
  Task<Rows> read();
  Task<> renew();

  Database& database_;
  const std::string otherwise_;  // the exposed schemas, where the database has no setting
  std::shared_ptr<const Schema> known_;
  Time since_ = 0;
  bool outdated_ = true, reading_ = false;
  Rows failure_;  // of the last reading
  Signal done_;
};

Names names_in(Json list);
std::string array_value(const Names& items);  // as a value that PostgreSQL reads: {"a","b"}

}  // namespace kivo::guests
