// Works on files as any program does, and writes down what it saw: files DIRECTORY REPORT.
// Built for this machine too, where it has to see the same.
#define _GNU_SOURCE
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

// Opened in main before it changes directory, so a relative REPORT is looked up from where the
// program started.
static FILE *report;

// The numbers of errno differ between systems while the names agree, so two reports can be
// compared by name.
static const char *error_name(int number) {
  switch (number) {
#define NAME(error) \
  case error:       \
    return #error
    NAME(ENOENT);
    NAME(EEXIST);
    NAME(ENOTDIR);
    NAME(EISDIR);
    NAME(ENOTEMPTY);
    NAME(EINVAL);
    NAME(ELOOP);
    NAME(EBADF);
    NAME(EPERM);
    NAME(ENAMETOOLONG);
  }
  return "another error";
}

#define SAW(call) saw(#call, call)
// errno is read while the arguments of fprintf are evaluated, before the output could change it. A
// failure reads like `mkdir("dir", 0777): -1 EEXIST`.
static long saw(const char *what, long result) {
  fprintf(report, "%s: %ld%s%s\n", what, result, result < 0 ? " " : "", result < 0 ? error_name(errno) : "");
  return result;
}

// Describes a link itself, not what it leads to. Link counts of directories and sizes of anything
// but regular files become 0, as filesystems differ there; so does a time from 1000 seconds on,
// which leaves only times that were set on purpose.
static void see_status(const char *path) {
  struct stat status;
  if (saw(path, lstat(path, &status)) == 0)
    fprintf(report, "  type %o links %d size %d modified %d\n", status.st_mode & S_IFMT,
            S_ISDIR(status.st_mode) ? 0 : (int)status.st_nlink,
            S_ISREG(status.st_mode) ? (int)status.st_size : 0,
            S_ISREG(status.st_mode) && status.st_mtime < 1000 ? (int)status.st_mtime : 0);
}

static void see_entries(const char *path) {
  struct dirent **entries;
  int count = scandir(path, &entries, NULL, alphasort);
  fprintf(report, "%d entries in %s:", count, path);
  for (int i = 0; i < count; ++i) {
    fprintf(report, " %s(%d)", entries[i]->d_name, entries[i]->d_type == DT_DIR);
    free(entries[i]);
  }
  fprintf(report, "\n");
  free(entries);
}

static void see_text(const char *path) {
  char text[64] = "";
  int file = open(path, O_RDONLY);
  // text is passed as a pointer, so its bytes are printed after read has filled them, in whatever
  // order the arguments are evaluated. A zero byte within the file cuts the printed text short,
  // but not the count.
  fprintf(report, "%s holds %d bytes: %s\n", path, (int)read(file, text, sizeof text - 1), text);
  close(file);
}

static void change_files(void) {
  int file = open("file", O_RDWR | O_CREAT | O_EXCL, 0666);
  SAW(open("file", O_RDWR | O_CREAT | O_EXCL, 0666));
  SAW(write(file, "0123456789", 10));
  // Moves to 7, so the next write covers 7 to 11 and the file grows to 12 bytes: 0123456abcde. The
  // seek to -1 then fails and leaves the position at 12.
  SAW(lseek(file, -3, SEEK_END));
  SAW(write(file, "abcde", 5));
  SAW(lseek(file, -1, SEEK_SET));
  SAW(lseek(file, 0, SEEK_CUR));
  SAW(pwrite(file, "X", 1, 1));
  char text[16] = "";
  SAW(pread(file, text, 4, 6));
  fprintf(report, "read %s\n", text);
  SAW(ftruncate(file, 11));
  // The position is still 12 though the file was cut to 11 bytes, so byte 11 becomes a zero and
  // onetwo follows it. see_text then counts 18 bytes but shows only 0X23456abcd.
  struct iovec places[] = {{"one", 3}, {"", 0}, {"two", 3}};
  SAW(writev(file, places, 3));
  SAW(fsync(file));
  SAW(close(file));
  SAW(close(file));
  see_text("file");

  FILE *appended = fopen("file", "a");
  // fputs may return any non-negative number on success, so only its sign is reported.
  SAW(fputs(" and more", appended) < 0);
  SAW(fclose(appended));
  see_text("file");
  SAW(truncate("file", 3));
  see_text("file");
  struct timespec times[] = {{100, 0}, {200, 5}};
  SAW(utimensat(AT_FDCWD, "file", times, 0));
  see_status("file");
  SAW(open("file", O_RDONLY | O_DIRECTORY));
  SAW(open("file/", O_RDONLY));
  SAW(open("none/new", O_WRONLY | O_CREAT, 0666));
  SAW(open("dir", O_WRONLY));
}

// Needs the file that change_files left, with 3 bytes and a time of 200 seconds.
static void change_names(void) {
  SAW(mkdir("dir", 0777));
  SAW(mkdir("dir", 0777));
  SAW(mkdir("dir/sub/", 0777));
  SAW(rename("file", "dir/moved"));
  SAW(rename("file", "dir/moved"));
  SAW(link("dir/moved", "twin"));
  see_status("twin");
  // A directory can't move into itself, a file can't replace a directory, and a directory can't
  // replace a file: three renames that fail, each with its own error.
  SAW(rename("dir", "dir/sub/dir"));
  SAW(rename("twin", "dir"));
  SAW(rename("dir", "twin"));
  SAW(unlink("dir"));
  SAW(rmdir("dir"));
  SAW(rmdir("twin"));
  SAW(unlink("twin/"));
  SAW(symlink("dir/moved", "link"));
  SAW(symlink("none", "dangling"));
  see_status("link");
  see_text("link");
  char text[16] = "";
  // readlink adds no terminating zero; the zeroed buffer and the byte held back provide it. The
  // next call fails, as twin is no link, and leaves the text as it was.
  SAW(readlink("link", text, sizeof text - 1));
  SAW(readlink("twin", text, sizeof text - 1));
  fprintf(report, "leads to %s\n", text);
  SAW(open("link", O_RDONLY | O_NOFOLLOW));
  SAW(open("dangling", O_RDONLY));
  SAW(access("dangling", F_OK));
  see_entries(".");
  see_entries("dir");
  SAW(rmdir("dir/sub"));
  SAW(unlink("link"));
  SAW(unlink("dir/moved"));
  see_status("twin");
}

// More than one call moves, read back in uneven pieces.
static void copy_much(void) {
  enum { size = 3000000 };
  char *bytes = malloc(size), *copy = malloc(size);
  for (int i = 0; i < size; ++i) bytes[i] = (char)(i * 31 >> 3);
  FILE *file = fopen("large", "w+");
  SAW(fwrite(bytes, 1, size, file));
  rewind(file);
  // 30 pieces of 99991 bytes leave 270 for the last one.
  size_t done = 0, step;
  while ((step = fread(copy + done, 1, 99991, file)) > 0) done += step;
  fclose(file);
  fprintf(report, "copied %d: %d\n", (int)done, memcmp(bytes, copy, size));
  free(bytes);
  free(copy);
}

static void list_many(void) {
  char name[32];
  SAW(mkdir("many", 0777));
  for (int i = 0; i < 1000; ++i) {
    snprintf(name, sizeof name, "many/a rather long name %d", i);
    close(open(name, O_WRONLY | O_CREAT, 0666));
  }
  // The names hold 0 to 999, so 1000 files and a sum of 499500 are expected; "." and ".." don't
  // match the pattern.
  int seen = 0, sum = 0, number;
  DIR *directory = opendir("many");
  for (struct dirent *entry; (entry = readdir(directory));)
    if (sscanf(entry->d_name, "a rather long name %d", &number) == 1) ++seen, sum += number;
  rewinddir(directory);
  fprintf(report, "listed %d, sum %d, again %d\n", seen, sum, readdir(directory) != NULL);
  closedir(directory);
}

int main(int count, char **arguments) {
  if (count != 3 || !(report = fopen(arguments[2], "w")) || chdir(arguments[1])) return 1;
  change_files();
  change_names();
  copy_much();
  list_many();
  return fclose(report) ? 1 : 0;
}
