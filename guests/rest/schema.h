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
  auto operator<=>(const Table&) const = default;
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
  enum Kind { other, json, list, number, boolean, text } kind;  // of its type; lists of JSON are others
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

// One that is worked out by a function of the table's rows, or made for text search.
struct Column {
  Table table;
  std::string name;
  bool computed, vector;
};

struct Schema {
  Names exposed;  // schemas; the first is meant where none is named
  std::vector<ForeignKey> foreign_keys;
  std::vector<Function> functions;
  std::vector<PrimaryKey> primary_keys;
  std::vector<Column> columns;

  const Column* find_column(const Table& table, const std::string& name) const;  // null: one like others
};

// A part of SQL's "from": which columns of other tables a view shows, whose rule stands before it as `r`.
// Only what the server keeps of the view tells that: 3 :resname director :ressortgroupref 0 :resorigtbl 16400
// :resorigcol 4
inline constexpr char shown_columns[] =
    "string_to_table(r.ev_action::text, ':resno ') entry, lateral ("
    "select word[1]::int2 as place, word[3] as name, word[7]::oid as relation, word[9]::int2 as number"
    " from string_to_array(left(entry, 300), ' ') word"
    " where word[4] = ':ressortgroupref' and word[7] <> '0') shown";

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
