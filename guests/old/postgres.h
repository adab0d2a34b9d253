// A PostgreSQL client: one connection, one question at a time. The program waits meanwhile, but
// never longer than the time that the server is told to allow.
#pragma once

#include "guests/old/token.h"

struct database;

// `url`: postgres://USER:PASSWORD@HOST:PORT/NAME. Connects when it is first asked something, and
// again after the connection was lost. Null if the URL has another form.
struct database *open_database(const char *url, const char *program);

struct database *open_database_at(const char *host, int port, const char *user, const char *password,
                                  const char *name, const char *program);

struct rows {
  int count, columns;
  const char **values;  // row after row; null for NULL
  // The server's words when it refused. A connection that failed has a code of class 08.
  const char *code, *message, *detail, *hint;
};

// Runs one statement with its parameters $1, $2... as a transaction of its own, with the rights of
// `caller` (null: those of the connection), whose claims are in the setting request.jwt.claims.
#define ask(database, caller, sql, ...)                                   \
  ask_database(database, caller, sql, (const char *const[]){__VA_ARGS__}, \
               sizeof((const char *const[]){__VA_ARGS__}) / sizeof(char *))
struct rows ask_database(struct database *database, const struct caller *caller, const char *sql,
                         const char *const *values, int count);

void add_name(struct text *sql, const char *name);  // quoted, as the name of a table or column
