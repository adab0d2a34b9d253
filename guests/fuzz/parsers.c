// Gives anything to all that reads what comes from outside: clients, forms, the database.
#include "guests/old/crypto.h"
#include "guests/old/http_parse.h"
#include "guests/old/json.h"
#include "guests/old/postgres.c"
#include "guests/old/websocket.h"

#define FILES "/tmp/fuzz-guests"
#include "guests/storage/files.c"

static void check(bool holds) {
  if (!holds) abort();
}

// As the server does it, with a buffer that ends where the input ends.
static void try_http(const char *bytes, size_t size) {
  const size_t head = head_size(bytes, size);
  struct request request = {0};
  struct body body;
  bool stay;
  if (!head || parse_head(part(bytes, head), head, &request, &body, &stay)) return;
  bytes += head;
  size -= head;
  while (!body.complete) {
    const char *next;
    size_t next_size;
    ssize_t used = next_part(&body, bytes, size, &next, &next_size);
    check(used <= (ssize_t)size);
    if (used <= 0) break;
    check(next >= bytes && next + next_size <= bytes + used);
    add_bytes(&body.kept, next, next_size);
    bytes += used;
    size -= used;
  }
  check(body.size == (int64_t)body.kept.size);
  const char *query = request.query, *value;
  while (next_parameter(&query, &value)) check(value != 0);
  caller_of(&request, "secret", "anon");
}

static void walk(const char *value) {
  json_source(value);
  const char *text = json_text(value);
  if (text) {  // it must read back as the same text
    const char *again = json_quoted(text);
    check(json_read(again) && same(json_text(again), text));
  }
  for (const char *item = json_first(value); item; item = json_next(item)) walk(item);
}

static void try_frames(const char *bytes, size_t size) {
  char *copy = part(bytes, size);
  struct frame frame;
  for (ssize_t used; (used = read_frame(copy, size, &frame)) > 0; copy += used, size -= used)
    check((size_t)used <= size && frame.bytes + frame.size <= copy + used);
}

static void try_database(const char *bytes, size_t size) {
  int ends[2];
  if (size > 60000 || socketpair(AF_UNIX, SOCK_STREAM, 0, ends)) return;
  check(write(ends[1], bytes, size) == (ssize_t)size);
  shutdown(ends[1], SHUT_WR);
  struct database *database = open_database("postgres://me:secret@localhost:1/it", "fuzz");
  database->socket = ends[0];
  struct rows rows = {0};
  if (size && *bytes == 'R') sign_in(database);
  if (read_answers(database, 1, &rows))
    for (int i = 0; i < rows.count * rows.columns; i++)
      check(!rows.values[i] || strlen(rows.values[i]) <= size);
  close(ends[0]);
  close(ends[1]);
}

static void try_form(const char *bytes, size_t size) {
  static bool ready;
  if (!ready) mkdir(FILES, 0700), ready = prepare_files();
  int file;
  const char *version = new_version(&file);
  check(file >= 0 && write(file, bytes, size) == (ssize_t)size);
  close(file);
  struct form form = {0};
  const char *unpacked = unpack_form(version, "multipart/form-data; boundary=b", &form);
  check(!unpacked || form.size <= (int64_t)size);
  remove_version(unpacked ? unpacked : version);
}

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  if (!size) return 0;
  struct memory mine = {0};
  memory = &mine;
  const char *bytes = (const char *)data + 1, *text = part(bytes, --size), *value, *refusal;
  switch (*data % 7) {
    case 0:
      try_http(bytes, size);
      break;
    case 1:
      if ((value = json_read(text))) walk(value);
      break;
    case 2:
      try_frames(bytes, size);
      break;
    case 3:
      try_database(bytes, size);
      break;
    case 4:
      try_form(bytes, size);
      break;
    case 5:
      open_database(text, "fuzz");
      break;
    case 6:
      token_claims(text, "secret", &refusal);
      break;
  }
  forget(&mine);
  return 0;
}
