// Calls the functions for files with what they have to refuse, and prints where the answer
// is another than expected. Finds a read-only directory as 3, a writable one as 4, an image
// as 5 and a single file as 6; each directory holds "file" (10 bytes) and "dir/below".
#include <stdint.h>
#include <stdio.h>
#include <string.h>

#define HOST(name, ...) \
  __attribute__((import_module("wasi_snapshot_preview1"), import_name(#name))) int name(__VA_ARGS__)

typedef uint32_t u32;
typedef uint64_t u64;
HOST(fd_advise, u32, u64, u64, u32);
HOST(fd_allocate, u32, u64, u64);
HOST(fd_close, u32);
HOST(fd_fdstat_get, u32, u32);
HOST(fd_fdstat_set_flags, u32, u32);
HOST(fd_fdstat_set_rights, u32, u64, u64);
HOST(fd_filestat_get, u32, u32);
HOST(fd_filestat_set_size, u32, u64);
HOST(fd_filestat_set_times, u32, u64, u64, u32);
HOST(fd_pread, u32, u32, u32, u64, u32);
HOST(fd_prestat_dir_name, u32, u32, u32);
HOST(fd_prestat_get, u32, u32);
HOST(fd_pwrite, u32, u32, u32, u64, u32);
HOST(fd_read, u32, u32, u32, u32);
HOST(fd_readdir, u32, u32, u32, u64, u32);
HOST(fd_renumber, u32, u32);
HOST(fd_seek, u32, u64, u32, u32);
HOST(fd_sync, u32);
HOST(fd_tell, u32, u32);
HOST(fd_write, u32, u32, u32, u32);
HOST(path_create_directory, u32, u32, u32);
HOST(path_filestat_get, u32, u32, u32, u32, u32);
HOST(path_filestat_set_times, u32, u32, u32, u32, u64, u64, u32);
HOST(path_link, u32, u32, u32, u32, u32, u32, u32);
HOST(path_open, u32, u32, u32, u32, u32, u64, u64, u32, u32);
HOST(path_readlink, u32, u32, u32, u32, u32, u32);
HOST(path_remove_directory, u32, u32, u32);
HOST(path_rename, u32, u32, u32, u32, u32, u32);
HOST(path_symlink, u32, u32, u32, u32, u32);
HOST(path_unlink_file, u32, u32, u32);

enum {
  ok,
  badf = 8,
  exist = 20,
  fault,
  fbig,
  ilseq = 25,
  inval = 28,
  isdir = 31,
  nametoolong = 37,
  noent = 44,
  notdir = 54,
  notsup = 58,
  perm = 63,
  rofs = 69,
  spipe,
  xdev = 75
};
enum { read_only = 3, writable, image, mapped, none = 99 };
enum { create = 1, directory = 2, exclusive = 4, truncate = 8 };  // how to open
enum { reading = 1 << 1, writing = 1 << 6 };                      // rights
enum { append = 1, dsync = 2, nonblock = 4 };                     // flags of descriptors

static int failures;
#define EXPECT(expected, call) expect(__LINE__, #call, expected, call)
static void expect(int line, const char *call, u32 expected, u32 got) {
  if (expected != got) ++failures, printf("line %d: %s is %u, not %u\n", line, call, got, expected);
}

static _Alignas(8) char out[4096];
#define OUT ((u32)out)
#define TEXT(text) (u32)(text), sizeof(text) - 1
#define END ((u32)__builtin_wasm_memory_size(0) << 16)

static int open_as(u32 fd, const char *path, u32 how, u64 rights, u32 flags) {
  int error = path_open(fd, 1, (u32)path, strlen(path), how, rights, 0, flags, OUT);
  return error ? -error : *(int *)out;
}

static void pointers(int file) {
  struct {
    u32 at, size;
  } place = {OUT + 64, 8}, beyond = {END - 4, 8}, huge = {OUT, 0xffffffff};
  u32 one = (u32)&place;
  EXPECT(fault, fd_read(file, END - 4, 1, OUT));
  EXPECT(fault, fd_read(file, one, 0x20000000, OUT));
  EXPECT(inval, fd_read(file, one + 1, 1, OUT));
  EXPECT(inval, fd_read(file, 0, 1025, OUT));
  EXPECT(fault, fd_read(file, (u32)&beyond, 1, OUT));
  EXPECT(fault, fd_write(file, (u32)&huge, 1, OUT));
  EXPECT(fault, fd_read(file, one, 1, END - 2));
  EXPECT(inval, fd_read(file, one, 1, OUT + 1));
  EXPECT(fault, fd_pread(file, one, 1, 0, 0xffffffff));
  EXPECT(inval, fd_pread(file, one, 1, (u64)1 << 63, OUT));
  EXPECT(inval, fd_pwrite(file, one, 1, (u64)1 << 63, OUT));
  EXPECT(inval, fd_fdstat_get(file, 4));
  EXPECT(fault, fd_fdstat_get(file, END - 8));
  EXPECT(fault, fd_filestat_get(file, END - 56));
  EXPECT(inval, fd_tell(file, OUT + 4));
  EXPECT(fault, fd_seek(file, 0, 0, END - 4));
  EXPECT(fault, fd_readdir(writable, END - 8, 4096, 0, OUT));
  EXPECT(fault, path_unlink_file(writable, OUT, 0xffffffff));
  EXPECT(fault, path_unlink_file(writable, 0xffffffff, 1));
  EXPECT(noent, path_unlink_file(writable, OUT, 0));
  EXPECT(fault, path_unlink_file(writable, END + 1, 0));
  EXPECT(nametoolong, path_unlink_file(writable, 0, END));
  EXPECT(ilseq, path_create_directory(writable, TEXT("\xff")));
  EXPECT(inval, path_create_directory(writable, TEXT("a\0b")));
  EXPECT(fault, path_filestat_get(writable, 0, TEXT("file"), END));
  EXPECT(fault, path_open(writable, 0, TEXT("file"), 0, reading, 0, 0, END));
}

static void descriptors(int file) {
  EXPECT(inval, fd_seek(none, 0, 3, OUT));
  EXPECT(badf, fd_seek(none, 0, 2, OUT));
  EXPECT(badf, fd_seek(writable, 0, 0, 1));
  EXPECT(spipe, fd_seek(0, 0, 0, 1));
  EXPECT(inval, fd_seek(file, -1, 0, OUT));
  EXPECT(spipe, fd_pread(0, OUT, 0, 0, OUT));
  EXPECT(spipe, fd_pwrite(1, OUT, 0, 0, OUT));
  EXPECT(badf, fd_write(0, OUT, 0, OUT));
  EXPECT(badf, fd_read(1, OUT, 0, OUT));
  EXPECT(badf, fd_read(writable, OUT, 0, OUT));
  EXPECT(ok, fd_advise(file, 0, 0, 5));
  EXPECT(inval, fd_advise(none, 0, 0, 6));
  EXPECT(spipe, fd_advise(1, 0, 0, 0));
  EXPECT(badf, fd_advise(writable, 0, 0, 0));
  EXPECT(notsup, fd_allocate(file, 0, 1));
  EXPECT(badf, fd_allocate(none, 0, 1));
  EXPECT(notsup, fd_fdstat_set_rights(file, 0, 0));
  EXPECT(badf, fd_fdstat_set_flags(file, append));
  EXPECT(inval, fd_fdstat_set_flags(none, 32));
  EXPECT(inval, fd_filestat_set_times(none, 0, 0, 3));
  EXPECT(inval, fd_filestat_set_times(none, 0, 0, 16));
  EXPECT(fbig, fd_filestat_set_size(file, (u64)1 << 63));
  EXPECT(notsup, fd_filestat_set_times(read_only, 0, 0, 1));
  EXPECT(rofs, fd_filestat_set_times(image, 0, 0, 1));
  EXPECT(badf, fd_filestat_set_times(mapped, 0, 0, 1));
  EXPECT(ok, fd_sync(writable));
  EXPECT(badf, fd_prestat_get(file, OUT));
  EXPECT(badf, fd_prestat_get(none, OUT));
  EXPECT(notdir, fd_prestat_dir_name(file, OUT, 100));
  EXPECT(notdir, fd_prestat_dir_name(none, OUT, 100));
  EXPECT(nametoolong, fd_prestat_dir_name(writable, OUT, 2));
  EXPECT(badf, fd_readdir(mapped, OUT, 100, 0, OUT));
  EXPECT(badf, fd_readdir(file, OUT, 100, 0, OUT));

  EXPECT(ok, fd_renumber(file, file));
  EXPECT(badf, fd_renumber(file, none));
  int other = open_as(writable, "file", 0, reading, 0), below = open_as(writable, "dir", directory, 0, 0);
  EXPECT(notsup, fd_prestat_get(below, OUT));
  EXPECT(notsup, fd_prestat_dir_name(below, OUT, 100));
  EXPECT(badf, fd_filestat_set_size(other, 0));
  EXPECT(badf, fd_filestat_set_times(other, 0, 0, 1));
  EXPECT(ok, fd_renumber(below, other));
  EXPECT(badf, fd_close(below));
  EXPECT(below, open_as(writable, "file", 0, reading, 0));
  EXPECT(ok, fd_close(below));
  EXPECT(ok, fd_close(other));
  EXPECT(badf, fd_close(other));
}

static void opening(void) {
  struct {
    u32 fd;
    const char *path;
    u32 how, rights, flags, expected;
  } cases[] = {
      {none, "file", 16, reading, 0, inval},
      {none, "file", 0, reading, 32, inval},
      {none, "file", 0, 1u << 30, 0, inval},
      {none, "file", 0, reading, 0, badf},
      {1, "file", 0, reading, 0, notdir},
      {writable, "file", 0, reading, dsync, notsup},
      {writable, "dir", directory | create, 0, 0, inval},
      {writable, "dir", directory, writing, 0, inval},
      {writable, "dir", directory, 0, append, isdir},
      {writable, "dir", 0, reading | writing, 0, isdir},
      {writable, "file", directory, reading, 0, notdir},
      {writable, "file", create | exclusive, writing, 0, exist},
      {writable, "../file", 0, reading, 0, perm},
      {writable, "/file", 0, reading, 0, perm},
      {read_only, "file", 0, writing, 0, rofs},
      {read_only, "file", exclusive, 0, dsync, rofs},
      {read_only, "new", create, 0, 0, rofs},
      {read_only, "file", 0, reading, dsync, notsup},
      {image, "file", 0, writing, 0, rofs},
      {image, "none", truncate, 0, 0, rofs},
      {image, "none", 0, reading, 0, noent},
      {image, "file", directory, 0, 0, notdir},
      {image, "file/", 0, reading, 0, notdir},
      {image, "/file", 0, reading, 0, perm},
      {mapped, "file", 0, reading, 0, notdir},
  };
  for (int i = 0; i < (int)(sizeof cases / sizeof *cases); ++i) {
    int got = -open_as(cases[i].fd, cases[i].path, cases[i].how, cases[i].rights, cases[i].flags);
    if (got != (int)cases[i].expected)
      ++failures, printf("opening %d: %d, not %u\n", i, got, cases[i].expected);
  }
}

static void paths(void) {
  EXPECT(notsup, path_unlink_file(read_only, TEXT("file")));
  EXPECT(rofs, path_unlink_file(image, TEXT("file")));
  EXPECT(badf, path_unlink_file(mapped, TEXT(".")));
  EXPECT(badf, path_unlink_file(1, 0xffffffff, 8));
  EXPECT(rofs, path_rename(image, TEXT("file"), writable, TEXT("file")));
  EXPECT(notsup, path_rename(writable, TEXT("file"), read_only, TEXT("new")));
  EXPECT(notsup, path_link(read_only, 0, TEXT("file"), writable, TEXT("new")));
  EXPECT(inval, path_link(none, 2, TEXT("file"), writable, TEXT("new")));
  EXPECT(badf, path_link(none, 1, TEXT("file"), writable, TEXT("new")));
  EXPECT(inval, path_link(writable, 1, TEXT("file"), writable, TEXT("new")));
  EXPECT(perm, path_symlink(TEXT("/etc"), writable, TEXT("new")));
  EXPECT(noent, path_filestat_get(writable, 0, TEXT("new"), OUT));
  EXPECT(notsup, path_symlink(TEXT("file"), read_only, TEXT("new")));
  EXPECT(inval, path_filestat_get(none, 2, TEXT("file"), OUT));
  EXPECT(inval, path_filestat_set_times(none, 0, TEXT("file"), 0, 0, 12));
  EXPECT(notsup, path_filestat_set_times(read_only, 0, TEXT("file"), 0, 0, 1));
  EXPECT(inval, path_readlink(image, TEXT("file"), OUT, 10, OUT));
  EXPECT(noent, path_readlink(image, TEXT("none"), OUT, 10, OUT));

  EXPECT(ok, path_symlink(TEXT("target"), writable, TEXT("link")));
  EXPECT(fault, path_readlink(writable, TEXT("link"), END - 2, 10, OUT));
  EXPECT(ok, path_readlink(writable, TEXT("link"), OUT + 8, 3, OUT));
  EXPECT(3, *(u32 *)out);
  EXPECT(0, memcmp(out + 8, "tar", 4));
  EXPECT(ok, path_unlink_file(writable, TEXT("link")));
}

static void listings(u32 fd) {
  struct {
    u64 next, inode;
    u32 name_size;
    uint8_t type;
  } *entry = (void *)(out + 8);
  memset(out, 0, sizeof out);
  EXPECT(ok, fd_readdir(fd, OUT + 8, 30, 0, OUT));
  EXPECT(30, *(u32 *)out);
  EXPECT(1, entry->next);
  EXPECT(1, entry->name_size);
  EXPECT(3, entry->type);
  EXPECT('.', out[8 + 24]);
  EXPECT(2, out[8 + 25]);
  EXPECT(ok, fd_readdir(fd, OUT + 8, 1000, 2, OUT));
  EXPECT(24 + 3 + 24 + 4, *(u32 *)out);
  EXPECT(ok, fd_readdir(fd, 0xffffffff, 1000, 4, OUT));
  EXPECT(0, *(u32 *)out);
}

static void reading_files(u32 fd, const char *path) {
  struct {
    u32 at, size;
  } places[] = {{OUT + 100, 0}, {OUT + 100, 4}, {OUT + 200, 8}};
  int file = open_as(fd, path, 0, reading, 0);
  u32 all = 0, next;
  do {
    EXPECT(ok, fd_read(file, (u32)places, 3, OUT));
    all += next = *(u32 *)out;
  } while (next);
  EXPECT(10, all);
  EXPECT(ok, fd_pread(file, (u32)places, 3, 6, OUT));
  EXPECT(4, *(u32 *)out);
  EXPECT(0, memcmp(out + 100, "6789", 4));
  EXPECT(ok, fd_tell(file, OUT));
  EXPECT(10, *(u64 *)out);
  EXPECT(ok, fd_seek(file, -3, 2, OUT));
  EXPECT(7, *(u64 *)out);
  EXPECT(inval, fd_seek(file, -8, 1, OUT));
  EXPECT(ok, fd_filestat_get(file, OUT));
  EXPECT(4, out[16]);
  EXPECT(10, *(u64 *)(out + 32));
  EXPECT(ok, fd_close(file));
}

int main(void) {
  int file = open_as(writable, "file", 0, reading | writing, 0);
  pointers(file);
  descriptors(file);
  opening();
  paths();
  for (u32 fd = read_only; fd <= image; ++fd) listings(fd), reading_files(fd, "file");
  reading_files(mapped, ".");
  return failures > 0;
}
