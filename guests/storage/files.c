#include "guests/storage/files.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include "guests/old/crypto.h"

#ifndef FILES
#define FILES "/data"
#endif

static const char *incoming(const char *version) { return textf(FILES "/incoming/%s", version); }

// Null for what is no version of ours: rows can be written by others, too.
static const char *place(const char *version) {
  if (!version || strlen(version) != 32 || strspn(version, "0123456789abcdef") != 32) return 0;
  return textf(FILES "/%.2s/%s", version, version);
}

// Whether nobody writes the upload any more. Another run may share this place, and ends those that stall
// within minutes.
static bool is_abandoned(const char *path) {
  struct stat about;
  return !stat(path, &about) && time(0) - about.st_mtime > 60 * 60;
}

bool prepare_files(void) {
  const char *path = incoming("");
  if (mkdir(path, 0700) && errno != EEXIST) return false;
  DIR *directory = opendir(path);
  if (!directory) return false;
  for (struct dirent *entry; (entry = readdir(directory));)
    if (entry->d_name[0] != '.' && is_abandoned(incoming(entry->d_name))) unlink(incoming(entry->d_name));
  closedir(directory);
  return true;
}

const char *new_version(int *file) {
  const char *version = random_name();
  *file = open(incoming(version), O_WRONLY | O_CREAT | O_EXCL, 0600);
  return version;
}

bool keep_version(const char *version) {
  mkdir(textf(FILES "/%.2s", version), 0700);
  return !rename(incoming(version), place(version));
}

int open_version(const char *version, int64_t *size) {
  const char *path = place(version);
  int file = path ? open(path, O_RDONLY) : -1;
  struct stat about;
  if (file < 0 || fstat(file, &about)) return -1;
  *size = about.st_size;
  return file;
}

void remove_version(const char *version) {
  const char *path = place(version);
  if (path && unlink(path)) unlink(incoming(version));
}

const char *copy_version(const char *version) {
  int64_t size;
  int from = open_version(version, &size), to;
  if (from < 0) return 0;
  const char *copy = new_version(&to);
  static char bytes[64 << 10];
  ssize_t count;
  bool good = to >= 0;
  while (good && (count = read(from, bytes, sizeof bytes)) != 0)
    good = count > 0 && write(to, bytes, count) == count;
  good = good && !fsync(to);
  close(from);
  if (to >= 0) close(to);
  if (good && keep_version(copy)) return copy;
  remove_version(copy);
  return 0;
}

// Forms -----------------------------------------------------------------------------------

// Passes on all that comes before the next `end`, which begins with the only line end in it or has
// none. One of the two takes it. False if there is no such end, or the text grows too long.
static bool pass_until(FILE *from, const char *end, FILE *file, struct text *text) {
  size_t found = 0;
  for (int byte; (byte = getc(from)) != EOF;) {
    if (byte != end[found]) {
      if (file) fwrite(end, 1, found, file);
      else add_bytes(text, end, found);
      found = 0;
    }
    if (byte == end[found]) {
      if (!end[++found]) return true;
    } else if (file) {
      putc(byte, file);
    } else {
      char one = (char)byte;
      add_bytes(text, &one, 1);
      if (text->size > 64 << 10) return false;
    }
  }
  return false;
}

// A parameter such as name="file" of a header.
static const char *quoted_parameter(const char *headers, const char *name) {
  const char *found = strstr(headers, textf("%s=\"", name));
  if (!found) return 0;
  found = strchr(found, '"') + 1;
  return part(found, strcspn(found, "\"\r"));
}

static bool read_form(FILE *in, FILE *out, const char *boundary, struct form *form) {
  const char *next = textf("\r\n--%s", boundary);
  struct text before = {0};
  if (!pass_until(in, next + 2, 0, &before)) return false;
  for (;;) {
    struct text headers = {0}, value = {0};
    // Each header line ends the one before; an empty line ends them all.
    for (size_t size = 0;; size = headers.size) {
      if (!pass_until(in, "\r\n", 0, &headers)) return false;
      if (size && headers.size == size) break;
      add(&headers, "\n");
    }
    const char *name = quoted_parameter(headers.at, " name"),
               *type = strcasestr(headers.at, "\ncontent-type:");
    if (strstr(headers.at, "filename=")) {
      if (type) type += 14, type += strspn(type, " "), form->type = part(type, strcspn(type, "\n"));
      return pass_until(in, next, out, 0);
    }
    if (!name || !pass_until(in, next, 0, &value)) return false;
    if (same(name, "cacheControl")) form->cache_control = textf("max-age=%s", value.at ? value.at : "");
    if (same(name, "metadata")) form->metadata = value.at;
  }
}

const char *unpack_form(const char *version, const char *content_type, struct form *form) {
  const char *boundary = strstr(content_type, "boundary=");
  if (!boundary) return 0;
  boundary += 9;
  boundary = *boundary == '"' ? part(boundary + 1, strcspn(boundary + 1, "\""))
                              : part(boundary, strcspn(boundary, "; "));
  int file;
  const char *unpacked = new_version(&file);
  FILE *in = fopen(incoming(version), "r"), *out = file < 0 ? 0 : fdopen(file, "w");
  bool good = in && out && read_form(in, out, boundary, form);
  if (in) fclose(in);
  if (good) good = !fflush(out) && (form->size = ftello(out)) >= 0 && !fsync(file);
  if (out) good = !fclose(out) && good;
  remove_version(good ? version : unpacked);
  return good ? unpacked : 0;
}
