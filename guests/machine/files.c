// The files of the machine, as fs.json describes them; the host brings their contents when asked.
#include <stdlib.h>
#include <string.h>

#include "guests/machine/machine.h"

// Kept as text and searched anew for each path; nothing is parsed ahead.
static struct buffer description;

// One entry per blob that was asked for, so paths with the same content share it.
static struct file {
  struct file *next;
  char *blob;
  enum file_state state;
  struct buffer content;
} *files;

EXPORT(fs_load) int fs_load(const char *text, int size) {
  release(&description);
  add(&description, text, size);
  return strstr(description.at, "\"fsroot\"") ? 0 : fail_with("this is no description of files");
}

// Behind the value that starts here.
static const char *skip(const char *at) {
  // Stops at a comma or closing bracket outside of any inner list: from "[1,[2]],3" it goes to the
  // comma before the 3. Strings are passed as a whole, escaped quotes included, so that brackets
  // and commas in them don't count.
  int depth = 0;
  do {
    if (*at == '"')
      for (at++; *at != '"'; at++) at += *at == '\\';
    if (*at == '[') depth++;
    if (*at == ']') depth--;
    at++;
  } while (*at && (depth || (*at != ',' && *at != ']')));
  return at;
}

// The last field of the entry with this name, in the list that starts here.
static const char *entry(const char *list, const char *name, size_t size) {
  for (const char *at = list + 1; *at == '['; at = skip(at) + 1) {
    const char *field = at + 1;
    // The quote behind the name has to match too, or "bin" would also find "binary".
    const bool found = !strncmp(field + 1, name, size) && field[1 + size] == '"';
    for (int i = 0; i < 6; i++) field = skip(field) + 1;
    if (found) return field;
  }
  return 0;
}

static char *blob_of(const char *path) {
  // 9 is the length of the quoted name and its colon; the list must follow without a blank.
  const char *at = strstr(description.at, "\"fsroot\"") + 9;
  // Goes down one name at a time: the last field of a directory is its own list, that of a file is
  // the name of its blob.
  while (at && *at == '[' && *path) {
    path += strspn(path, "/");
    const size_t size = strcspn(path, "/");
    at = entry(at, path, size);
    path += size;
  }
  // A copy that the caller owns; 0 for a directory or a path that leads nowhere.
  return at && *at == '"' ? strndup(at + 1, strcspn(at + 1, "\"")) : 0;
}

static struct file *with_blob(const char *blob, size_t size) {
  for (struct file *file = files; file; file = file->next)
    if (strlen(file->blob) == size && !memcmp(file->blob, blob, size)) return file;
  return 0;
}

// The first call for a blob asks the host and gives `waiting`; later ones only report how far it
// has come. `content` points into the list's own memory, so the caller must not release it.
enum file_state find_file(const char *path, struct buffer *content) {
  char *blob = blob_of(path);
  if (!blob) return no_file;
  struct file *file = with_blob(blob, strlen(blob));
  if (!file) {
    file = room_for(sizeof *file);
    *file = (struct file){.next = files, .blob = blob, .state = waiting};
    files = file;
    tell(blob_event, 0, 0, blob, strlen(blob));
  }
  *content = file->content;
  return file->state;
}

EXPORT(blob_buf) void *blob_buf(int size) { return room_for(size); }
// Takes over the host's bytes without copying them, so they have to be memory from this heap, as
// blob_buf() gives it.
EXPORT(blob_raw) int blob_raw(const char *name, int name_size, char *bytes, int size, int room) {
  struct file *file = with_blob(name, name_size);
  if (!file) return fail_with("nobody asked for this");
  file->state = present;
  file->content = (struct buffer){bytes, size, room};
  return 0;
}
EXPORT(blob) int blob(const char *name, int name_size, const char *bytes, int size) {
  (void)bytes, (void)size;
  struct file *file = with_blob(name, name_size);
  if (file) file->state = unreadable;  // the real one would unpack it piece by piece
  return 0;
}
EXPORT(blob_failed) void blob_failed(const char *name, int name_size) {
  struct file *file = with_blob(name, name_size);
  // This stays: find_file() doesn't ask for a blob a second time.
  if (file) file->state = failed;
}
