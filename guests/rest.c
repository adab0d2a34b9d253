// The REST service: tables over HTTP, under the rights of the request's key.
//   GET /                                  all tables
//   GET /films?id=eq.3&select=id,title&order=title.desc&limit=10&offset=20
//   POST /films                            inserts a row, or an array of them
//   PATCH /films?id=eq.3, DELETE /films?id=eq.3
#include <stdio.h>
#include <string.h>
#include <strings.h>

#include "guests/old/json.h"
#include "guests/lib/net.h"
#include "guests/old/postgres.h"

static struct database *database;
static const char *schema = "public", *anonymous, *secret;

// A statement as it grows, with the values that it speaks of.
struct statement {
  struct text sql;
  const char *values[200];
  int count;
};

static bool add_value(struct statement *statement, const char *value) {
  if (statement->count == sizeof statement->values / sizeof *statement->values) return false;
  statement->values[statement->count++] = value;
  addf(&statement->sql, "$%d", statement->count);
  return true;
}

static void refuse(struct answer *answer, int status, const struct rows *why) {
  answer->status = status;
  addf(&answer->body, "{\"code\":%s,\"details\":%s,\"hint\":%s,\"message\":%s}", json_quoted(why->code),
       json_quoted(why->detail), json_quoted(why->hint), json_quoted(why->message));
}

static void refuse_request(struct answer *answer, int status, const char *code, const char *message) {
  refuse(answer, status, &(struct rows){.code = code, .message = message});
}

static void refuse_rows(struct answer *answer, const struct rows *rows, const struct caller *caller) {
  static const struct {
    const char *code;  // the beginning of it
    int status;
  } statuses[] = {{"08", 503},    {"53", 503},    {"57", 503},    {"23503", 409},
                  {"23505", 409}, {"40", 409},    {"25006", 405}, {"42883", 404},
                  {"42P01", 404}, {"3F000", 404}, {"54", 413},    {"XX", 500}};
  int status = 400;
  for (size_t i = 0; i < sizeof statuses / sizeof *statuses; i++)
    if (after(rows->code, statuses[i].code)) status = statuses[i].status;
  if (same(rows->code, "42501")) status = same(caller->role, anonymous) ? 401 : 403;
  refuse(answer, status, rows);
}

static void refuse_filter(struct answer *answer, const char *column) {
  refuse_request(answer, 400, "PGRST100", textf("The filter on \"%s\" is not understood", column));
}

static void refuse_select(struct answer *answer) {
  refuse_request(answer, 400, "PGRST100", "\"select\" takes only names of columns here");
}

// What is asked for ----------------------------------------------------------------------

static bool is_one_of(const char *text, const char *const *list) {
  while (*list && !same(text, *list)) list++;
  return *list != 0;
}

// The parameters that aren't filters, and the headers, as far as they mean something here: null, or what
// doesn't. Leaving out a wish might change more than was asked.
static const char *find_unclear(const struct request *request) {
  static const char *const
      reading[] = {"select", "apikey", "order", "limit", "offset", 0},
      *const writing[] = {"select", "apikey", 0}, *const inserting[] = {"select", "apikey", "columns", 0},
      *const all[] = {"select", "apikey", "order", "limit", "offset", "columns", "on_conflict", 0},
      *const preferences[] = {"return=minimal",  "return=representation", "count=exact", "missing=default",
                              "handling=strict", "handling=lenient",      "tx=commit",   0};
  const bool insert = same(request->method, "POST"),
             read = same(request->method, "GET") || same(request->method, "HEAD");
  if (!percent_decoded(request->query, strlen(request->query), true)) return "query";
  const char *query = request->query, *name, *value;
  while ((name = next_parameter(&query, &value))) {
    if (!is_one_of(name, all) && !insert) continue;
    const char *rest = query, *again;
    while ((again = next_parameter(&rest, &value)))
      if (same(again, name)) return name;
    if (!is_one_of(name, read ? reading : insert ? inserting : writing)) return name;
  }

  for (int i = 0; i < request->header_count; i++) {
    const char *header = request->headers[i].name, *wish = request->headers[i].value;
    if (!strcasecmp(header, "range")) return header;
    if ((!strcasecmp(header, "accept-profile") || !strcasecmp(header, "content-profile")) &&
        !same(wish, schema))
      return header;
    if (!strcasecmp(header, "accept") && *wish && !strstr(wish, "*/*") && !strstr(wish, "application/json") &&
        !strstr(wish, "application/openapi+json") && !strstr(wish, "application/vnd.pgrst.object+json"))
      return header;
    for (size_t size; !strcasecmp(header, "prefer") && *wish; wish += size) {
      wish += strspn(wish, ", ");
      size = strcspn(wish, ", ");
      if (size && !is_one_of(part(wish, size), preferences)) return header;
    }
  }
  return 0;
}

// Parts of statements ---------------------------------------------------------------------

// "id,title" as names; false for more than that.
static bool add_columns(struct text *sql, const char *list) {
  if (!list || !*list || same(list, "*")) {
    add(sql, "*");
    return true;
  }
  for (const char *comma = "";; comma = ",") {
    size_t size = strcspn(list, ",");
    const char *name = part(list, size);
    if (*name == '"' && size > 1 && name[size - 1] == '"') name = part(name + 1, size - 2);
    if (!*name || strpbrk(name, "*()\":!")) return false;
    add(sql, comma);
    add_name(sql, name);
    if (!list[size]) return true;
    list += size + 1;
  }
}

static bool add_condition(struct statement *statement, const char *column, const char *wish) {
  static const struct {
    const char *name, *sql;
    bool has_value;
  } operators[] = {
      {"eq.", " = ", true},
      {"neq.", " <> ", true},
      {"gt.", " > ", true},
      {"gte.", " >= ", true},
      {"lt.", " < ", true},
      {"lte.", " <= ", true},
      {"like.", " like ", true},
      {"ilike.", " ilike ", true},
      {"is.null", " is null", false},
      {"is.true", " is true", false},
      {"is.false", " is false", false},
  };
  for (size_t i = 0; i < sizeof operators / sizeof *operators; i++) {
    const char *value = after(wish, operators[i].name);
    if (!value || (*value && !operators[i].has_value)) continue;
    if (strstr(operators[i].name, "like") && strchr(value, '*')) return false;  // a wildcard to others
    add_name(&statement->sql, column);
    add(&statement->sql, operators[i].sql);
    return !operators[i].has_value || add_value(statement, value);
  }
  return false;
}

// Null, or the parameter that isn't understood.
static const char *add_where(struct statement *statement, const char *query) {
  static const char *const others[] = {"select",  "order",       "limit", "offset",
                                       "columns", "on_conflict", "apikey"};
  const char *name, *value, *joint = " where ";
  while ((name = next_parameter(&query, &value))) {
    bool other = false;
    for (size_t i = 0; i < sizeof others / sizeof *others; i++) other |= same(name, others[i]);
    if (other) continue;
    add(&statement->sql, joint);
    if (!add_condition(statement, name, value)) return name;
    joint = " and ";
  }
  return 0;
}

// "title.desc,id" as names with their directions.
static bool add_order(struct text *sql, const char *order) {
  for (const char *joint = " order by "; order && *order; joint = ",") {
    size_t size = strcspn(order, ","), name = strcspn(order, ",.");
    add(sql, joint);
    add_name(sql, part(order, name));
    const char *direction = part(order + name, size - name);
    if (same(direction, ".desc")) add(sql, " desc");
    else if (*direction && !same(direction, ".asc")) return false;
    order += size + (order[size] == ',');
  }
  return true;
}

static bool add_limits(struct text *sql, const struct request *request) {
  static const char *const names[] = {"limit", "offset"};
  for (int i = 0; i < 2; i++) {
    const char *number = request_parameter(request, names[i]);
    if (!number) continue;
    if (!*number || strspn(number, "0123456789") != strlen(number) || strlen(number) > 18) return false;
    addf(sql, " %s %s", names[i], number);
  }
  return true;
}

// Rows ------------------------------------------------------------------------------------

static bool prefers(const struct request *request, const char *wish) {
  const char *preferences = request_header(request, "prefer");
  return preferences && strstr(preferences, wish);
}

// Answers with the rows of the statement, which are called `found`.
static void answer_rows(const struct request *request, struct answer *answer, const struct caller *caller,
                        struct statement *statement, const char *total) {
  const char *accept = request_header(request, "accept");
  const bool one = accept && strstr(accept, "application/vnd.pgrst.object+json");
  const char *sql =
      textf("with found as (%s) select coalesce(json_agg(found.*)%s, '[]'), count(*), (%s) from found",
            statement->sql.at, one ? "->0" : "", total);
  struct rows rows = ask_database(database, caller, sql, statement->values, statement->count);
  if (rows.code || !rows.count) return refuse_rows(answer, &rows, caller);
  const char *count = rows.values[1], *all = rows.values[2];
  if (one && !same(count, "1"))
    return refuse_request(answer, 406, "PGRST116", textf("Cannot make one object of %s rows", count));

  const long long first = atoll(request_parameter(request, "offset") ?: "0");
  if (same(count, "0")) addf(&answer->headers, "Content-Range: */%s\r\n", all ?: "*");
  else addf(&answer->headers, "Content-Range: %lld-%lld/%s\r\n", first, first + atoll(count) - 1, all ?: "*");
  add(&answer->body, rows.values[0]);
  if (one) answer->type = "application/vnd.pgrst.object+json; charset=utf-8";
}

static void read_rows(const struct request *request, struct answer *answer, const struct caller *caller,
                      const char *table) {
  struct statement statement = {0};
  struct text total = {0};
  add(&statement.sql, "select ");
  if (!add_columns(&statement.sql, request_parameter(request, "select"))) return refuse_select(answer);
  addf(&statement.sql, " from %s", table);
  const size_t where = statement.sql.size;
  const char *unclear = add_where(&statement, request->query);
  if (unclear) return refuse_filter(answer, unclear);
  if (prefers(request, "count=exact"))
    addf(&total, "select count(*) from %s%s", table, statement.sql.at + where);
  else add(&total, "null");
  if (!add_order(&statement.sql, request_parameter(request, "order")) || !add_limits(&statement.sql, request))
    return refuse_request(answer, 400, "PGRST100", "\"order\", \"limit\" or \"offset\" is not understood");
  answer_rows(request, answer, caller, &statement, total.at);
}

// The names of the members that all rows have. False if they differ, or if several rows have none.
static bool add_members(struct text *names, const char *rows) {
  for (const char *row = json_first(rows); row; row = json_next(row)) {
    if (*row != '{') return false;
    struct text these = {0};
    for (const char *item = json_first(row); item; item = json_next(json_next(item))) {
      const char *name = json_text(item);
      if (!name) return false;
      if (these.size) add(&these, ",");
      add_name(&these, name);
    }
    if (!these.size) add(&these, "");
    if (names->at && (!names->size || !same(names->at, these.at))) return false;
    *names = these;
  }
  return true;
}

// Null, or why the body is of no use.
static const char *add_change(struct statement *statement, const struct request *request, const char *table) {
  const bool insert = same(request->method, "POST");
  struct text *sql = &statement->sql, names = {0};
  const char *rows = json_read(request->body);
  if (rows && *rows == '{') rows = textf("[%s]", rows);
  if (!rows || *rows != '[' || !add_members(&names, rows))
    return "The body must be JSON: an object, or several with the same members";
  if (!names.at || (!names.size && !insert)) return "There is nothing to write";
  const char *columns = request_parameter(request, "columns");
  if (columns && !same(columns, names.at))
    return "\"columns\" must name the members of the body, in their order";

  addf(sql, insert ? "insert into %s" : "update %s set ", table);
  if (!names.size) {
    add(sql, " default values");
    return 0;
  }
  addf(sql, insert ? "(%s) " : "(%s) = (", names.at);
  addf(sql, "select %s from json_populate_recordset(null::%s, ", names.at, table);
  add_value(statement, rows);
  add(sql, insert ? ")" : "))");
  return 0;
}

static void change_rows(const struct request *request, struct answer *answer, const struct caller *caller,
                        const char *table) {
  const bool insert = same(request->method, "POST");
  struct statement statement = {0};
  if (same(request->method, "DELETE")) {
    addf(&statement.sql, "delete from %s", table);
  } else {
    const char *fault = add_change(&statement, request, table);
    if (fault) return refuse_request(answer, 400, "PGRST102", fault);
  }
  if (!insert) {
    const size_t before = statement.sql.size;
    const char *unclear = add_where(&statement, request->query);
    if (unclear) return refuse_filter(answer, unclear);
    if (statement.sql.size == before)
      return refuse_request(answer, 400, "21000", "Changing all rows takes a filter");
  }

  if (prefers(request, "return=representation")) {
    add(&statement.sql, " returning ");
    if (!add_columns(&statement.sql, request_parameter(request, "select"))) return refuse_select(answer);
    answer_rows(request, answer, caller, &statement, "null");
    if (answer->status == 200 && insert) answer->status = 201;
    return;
  }
  struct rows rows = ask_database(database, caller, statement.sql.at, statement.values, statement.count);
  if (rows.code) return refuse_rows(answer, &rows, caller);
  answer->status = insert ? 201 : 204;
}

// The tables that the caller may use, in the form of an OpenAPI description.
static void list_tables(struct answer *answer, const struct caller *caller) {
  struct rows rows =
      ask(database, caller,
          "with columns as (select c.relname as table, a.attname as name, a.attnum, a.attnotnull as required,"
          "    json_build_object('format', format_type(a.atttypid, a.atttypmod), 'type', case t.typcategory"
          "      when 'N' then case when t.typname ~ '^int' then 'integer' else 'number' end"
          "      when 'B' then 'boolean' when 'A' then 'array' else 'string' end) as about"
          "  from pg_class c join pg_attribute a on a.attrelid = c.oid join pg_type t on t.oid = a.atttypid"
          "  where c.relnamespace = $1::text::regnamespace and c.relkind in ('r', 'v', 'm', 'f', 'p')"
          "    and a.attnum > 0 and not a.attisdropped"
          "    and has_any_column_privilege(c.oid, 'select, insert, update')),"
          " tables as (select columns.table as name, json_object_agg(name, about order by attnum) as columns,"
          "    coalesce(json_agg(name order by attnum) filter (where required), '[]') as required"
          "  from columns group by columns.table),"
          " shown as (select name, json_build_object('get', json_build_object('tags', json_build_array(name),"
          "    'responses', json_build_object('200', json_build_object('description', 'OK')))) as path,"
          "    json_build_object('type', 'object', 'required', required, 'properties', columns) as definition"
          "  from tables)"
          " select json_build_object('swagger', '2.0', 'basePath', '/',"
          "    'info', json_build_object('title', $1::text, 'version', '1'),"
          "    'paths', coalesce(json_object_agg('/' || name, path order by name), '{}'),"
          "    'definitions', coalesce(json_object_agg(name, definition order by name), '{}')) from shown",
          schema);
  if (rows.code || !rows.count) return refuse_rows(answer, &rows, caller);
  answer->type = "application/openapi+json; charset=utf-8";
  add(&answer->body, rows.values[0]);
}

static void handle(struct request *request, struct answer *answer) {
  answer->type = "application/json; charset=utf-8";
  if (request->listener == 1) {  // whoever started us asks whether we are of use yet
    const bool known = same(request->path, "/ready"), useful = known && !ask(database, 0, "select 1").code;
    answer->status = useful ? 200 : known ? 503 : 404;
    return;
  }
  struct caller caller = caller_of(request, secret, anonymous);
  if (caller.refusal) return refuse_request(answer, 401, "PGRST301", caller.refusal);

  const char *unclear = find_unclear(request);
  if (unclear)
    return refuse_request(answer, 400, "PGRST100", textf("\"%s\" is not understood here", unclear));
  const char *name = percent_decoded(request->path + 1, strlen(request->path + 1), false);
  if (!name || strchr(name, '/')) return refuse_request(answer, 404, "PGRST125", "Invalid path");
  const bool read = same(request->method, "GET") || same(request->method, "HEAD");
  if (read && !*name) return list_tables(answer, &caller);
  struct text table = {0};
  add_name(&table, schema);
  add(&table, ".");
  add_name(&table, name);
  if (read) return read_rows(request, answer, &caller, table.at);
  if (*name &&
      (same(request->method, "POST") || same(request->method, "PATCH") || same(request->method, "DELETE")))
    return change_rows(request, answer, &caller, table.at);
  refuse_request(answer, 405, "PGRST117", "Unsupported HTTP method");
}

int main(void) {
  const char *url = getenv("PGRST_DB_URI"), *schemas = getenv("PGRST_DB_SCHEMAS");
  anonymous = getenv("PGRST_DB_ANON_ROLE");
  secret = getenv("PGRST_JWT_SECRET");
  if (schemas) schema = part(schemas, strcspn(schemas, ","));
  if (!url || !anonymous || !secret || !(database = open_database(url, "postgrest"))) {
    fprintf(stderr, "postgrest: PGRST_DB_URI, PGRST_DB_ANON_ROLE and PGRST_JWT_SECRET are needed\n");
    return 1;
  }
  const int listeners[] = {net_given_listener(0), net_given_listener(1)};
  const struct http_service service = {.handle = handle, .largest_body = 32 << 20};
  return serve_http(&service, listeners, listeners[1] < 0 ? 1 : 2);
}
