/*
 * Takes HTTP requests apart. head_size tells whether a head has come whole; parse_head then cuts
 * it in place by writing NULs into it, so the request points into that text and must not outlive
 * it. It also leaves in `body` how the length is told, and from this next_part finds the body
 * piece by piece, with or without chunks. Failures are status codes in parse_head and -1 in
 * next_part. The rest looks up headers, parameters and the names of statuses.
 */
#include "guests/old/http_parse.h"

#include <stdlib.h>
#include <string.h>
#include <strings.h>

enum { most_headers = 100, longest_chunk_line = 100 };

// Received bytes may hold a NUL and need none behind them, so strstr won't do. memchr looks only
// where all of wanted still fits: 4 bytes in 10 have 7 places.
static const char *find(const char *bytes, size_t size, const char *wanted) {
  const size_t length = strlen(wanted);
  for (const char *end = bytes + size; (size_t)(end - bytes) >= length; bytes++) {
    bytes = memchr(bytes, *wanted, end - bytes - length + 1);
    if (!bytes || !memcmp(bytes, wanted, length)) return bytes;
  }
  return 0;
}

// Counts the empty line too: 18 for "GET / HTTP/1.1" with both line ends. 0 while the head isn't
// whole.
size_t head_size(const char *bytes, size_t size) {
  const char *end = find(bytes, size, "\r\n\r\n");
  return end ? end + 4 - bytes : 0;
}

// Ends the text at the next `end` and returns what follows that; null if there is none.
static char *cut(char *text, const char *end) {
  char *found = strstr(text, end);
  if (!found) return 0;
  *found = 0;
  return found + strlen(end);
}

static int64_t whole_number(const char *text) {
  // Up to 18 digits fit an int64_t. A sign, a space or no digit at all gives -1, which
  // read_meaning refuses.
  size_t digits = strspn(text, "0123456789");
  return digits && digits < 19 && !text[digits] ? atoll(text) : -1;
}

static int read_meaning(const struct request *request, struct body *body, bool *stay) {
  const char *length = 0;
  for (int i = 0; i < request->header_count; i++) {
    const struct header *header = &request->headers[i];
    if (!strcasecmp(header->name, "content-length")) {
      if (length && !same(length, header->value)) return 400;
      length = header->value;
      body->left = whole_number(length);
    } else if (!strcasecmp(header->name, "transfer-encoding")) {
      if (body->chunked || strcasecmp(header->value, "chunked")) return 501;
      body->chunked = true;
    } else if (!strcasecmp(header->name, "connection") && !strcasecmp(header->value, "close")) {
      *stay = false;
    }
  }
  // A length and chunks together could disagree about where the body ends. With neither, left is 0
  // and the request has no body.
  if (body->left < 0 || (length && body->chunked)) return 400;
  body->complete = !body->chunked && !body->left;
  return 0;
}

int parse_head(char *head, size_t size, struct request *request, struct body *body, bool *stay) {
  *body = (struct body){0};
  // A NUL inside the head would hide all that follows from the string functions below.
  if (strlen(head) != size) return 400;
  // The line is cut off first, so that the search for spaces can't run into the headers. "GET
  // /a?b=1 HTTP/1.1" becomes GET, /a and, further down, b=1.
  char *line = cut(head, "\r\n"), *target = cut(head, " "), *version = target ? cut(target, " ") : 0;
  if (!version || !*head || *target != '/' || !after(version, "HTTP/1.")) return 400;
  *stay = !same(version, "HTTP/1.0");
  request->method = head;
  request->path = target;
  request->query = cut(target, "?");
  if (!request->query) request->query = "";

  struct header *headers = keep(most_headers * sizeof *headers);
  request->headers = headers;
  while (!same(line, "\r\n")) {
    char *next = cut(line, "\r\n"), *value = cut(line, ":");
    // Refuses blanks in or around a name, and with them lines that continue the header before.
    if (!value || strcspn(line, " \t") != strlen(line)) return 400;
    if (request->header_count == most_headers) return 431;
    value += strspn(value, " \t");
    for (size_t end = strlen(value); end && strchr(" \t", value[end - 1]); end--) value[end - 1] = 0;
    headers[request->header_count++] = (struct header){line, value};
    line = next;
  }
  return read_meaning(request, body, stay);
}

// Returns how many bytes were used, line ends included; 0 asks for more. Of
// "5\r\nhello\r\n0\r\n\r\n" the first call uses 8 and gives hello, the second uses the other 7 and
// completes the body.
ssize_t next_part(struct body *body, const char *received, size_t size, const char **part,
                  size_t *part_size) {
  *part = received;
  *part_size = 0;
  size_t line = 0;  // before the part
  if (body->chunked && !body->left) {
    // "SIZE\r\n" and, behind every chunk but the first, a line end before that.
    const size_t start = body->size ? 2 : 0;
    const char *end = size > start ? find(received + start, size - start, "\r\n") : 0;
    if (!end) return size > longest_chunk_line ? -1 : 0;
    // At most 12 digits stay below 2^48, so strtoll can't overflow.
    const size_t digits = strspn(received + start, "0123456789abcdefABCDEF");
    if ((start && memcmp(received, "\r\n", 2)) || !digits || digits > 12 ||
        !strspn(received + start + digits, "\r; "))
      return -1;
    line = end + 2 - received;
    body->left = strtoll(received + start, 0, 16);
    if (!body->left) {  // the last: an empty line follows
      // Nothing is used yet and left is still 0, so the next call reads the same line again.
      if (size < line + 2) return 0;
      if (memcmp(received + line, "\r\n", 2)) return -1;
      body->complete = true;
      return line + 2;
    }
  }
  *part = received + line;
  *part_size = (int64_t)(size - line) < body->left ? size - line : (size_t)body->left;
  body->left -= *part_size;
  body->size += *part_size;
  // A chunked body is completed only by its last chunk, above; here left at 0 just means that
  // another size line follows.
  body->complete = !body->chunked && !body->left;
  return line + *part_size;
}

// What a service sees -----------------------------------------------------------------------

const char *request_header(const struct request *request, const char *name) {
  for (int i = 0; i < request->header_count; i++)
    if (!strcasecmp(request->headers[i].name, name)) return request->headers[i].value;
  return 0;
}

const char *next_parameter(const char **query, const char **value) {
  while (**query) {
    const char *begin = *query;
    // Of "a=1&b" the first pair has size 3 and name 1; b has no equals sign and gets an empty
    // value.
    const size_t size = strcspn(begin, "&"), name = strcspn(begin, "=&");
    *query += size + (begin[size] == '&');
    *value = name < size ? percent_decoded(begin + name + 1, size - name - 1, true) : "";
    const char *decoded = percent_decoded(begin, name, true);
    // Empty pairs, and those for which percent_decoded gives null, are passed over.
    if (size && decoded && *value) return decoded;
  }
  return 0;
}

const char *request_parameter(const struct request *request, const char *name) {
  const char *query = request->query, *value, *found;
  while ((found = next_parameter(&query, &value)))
    if (same(found, name)) return value;
  return 0;
}

const char *status_name(int status) {
  static const struct {
    int status;
    const char *name;
  } names[] = {{101, "Switching Protocols"},
               {200, "OK"},
               {201, "Created"},
               {202, "Accepted"},
               {204, "No Content"},
               {206, "Partial Content"},
               {304, "Not Modified"},
               {400, "Bad Request"},
               {401, "Unauthorized"},
               {403, "Forbidden"},
               {404, "Not Found"},
               {405, "Method Not Allowed"},
               {406, "Not Acceptable"},
               {409, "Conflict"},
               {413, "Content Too Large"},
               {415, "Unsupported Media Type"},
               {416, "Range Not Satisfiable"},
               {422, "Unprocessable Content"},
               {431, "Request Header Fields Too Large"},
               {500, "Internal Server Error"},
               {501, "Not Implemented"},
               {503, "Service Unavailable"},
               {507, "Insufficient Storage"}};
  for (size_t i = 0; i < sizeof names / sizeof *names; i++)
    if (names[i].status == status) return names[i].name;
  return "Unknown";
}
