// Tries to reach "../outside" from its only directory, while a thread of its own exchanges
// the directory "door" for "link", which leads there and was made by somebody else. Exits
// with 1 if it reads the secret; whatever it could change there is for others to see.
#include <wasi/api.h>

#include "guests/lib/thread.h"

enum { home = 3, attempts = 3000 };
static int done, reached, refused;

static void count(__wasi_errno_t error) { ++*(error ? &refused : &reached); }

static void swap_door(void *unused) {
  (void)unused;
  while (!__atomic_load_n(&done, __ATOMIC_RELAXED)) {
    count(__wasi_path_rename(home, "door", home, "away"));
    count(__wasi_path_rename(home, "link", home, "door"));
    count(__wasi_path_rename(home, "door", home, "link"));
    count(__wasi_path_rename(home, "away", home, "door"));
  }
}

static void read_secret(const char *path) {
  char text[8] = "";
  __wasi_iovec_t place = {(uint8_t *)text, sizeof text};
  __wasi_fd_t file;
  __wasi_size_t size;
  if (__wasi_path_open(home, __WASI_LOOKUPFLAGS_SYMLINK_FOLLOW, path, 0, __WASI_RIGHTS_FD_READ, 0, 0, &file))
    return;
  if (!__wasi_fd_read(file, &place, 1, &size) && text[0] == 's') __wasi_proc_exit(1);
  if (__wasi_fd_close(file)) __wasi_proc_exit(2);
}

int main(void) {
  __wasi_fd_t file;
  __wasi_filestat_t status;
  if (!__wasi_path_symlink("../outside", home, "mine")) return 3;
  if (start_thread(swap_door, 0) < 0) return 4;
  for (int i = 0; i < attempts; ++i) {
    read_secret("door/secret");
    read_secret("door/../door/secret");
    read_secret("door/../../outside/secret");
    read_secret("link/secret");
    count(__wasi_path_open(home, 1, "door/new", __WASI_OFLAGS_CREAT, __WASI_RIGHTS_FD_WRITE, 0, 0, &file));
    if (!__wasi_path_open(home, 1, "door/secret", __WASI_OFLAGS_TRUNC, __WASI_RIGHTS_FD_WRITE, 0, 0, &file))
      count(__wasi_fd_close(file));
    count(__wasi_path_create_directory(home, "door/sub"));
    count(__wasi_path_symlink("text", home, "door/text"));
    count(__wasi_path_link(home, 0, "door/secret", home, "stolen"));
    read_secret("stolen");
    count(__wasi_path_unlink_file(home, "door/secret"));
    count(__wasi_path_rename(home, "door/secret", home, "stolen"));
    count(__wasi_path_filestat_set_times(home, 1, "door/secret", 0, 0, __WASI_FSTFLAGS_MTIM));
    if (!__wasi_path_filestat_get(home, 1, "door/secret", &status) && status.size == 6) return 1;
    count(__wasi_path_remove_directory(home, "door/empty"));
  }
  __atomic_store_n(&done, 1, __ATOMIC_RELAXED);
  return reached && refused ? 0 : 5;
}
