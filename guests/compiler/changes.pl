# The C library as the database needs it.

# A bit for each signal
in 'libc-bottom-half/headers/public/__typedef_sigset_t.h';
replace 'unsigned char sigset_t' => 'unsigned sigset_t';

# A path outside of all directories is one that doesn't exist.
in 'libc-bottom-half/sources/posix.c';
replace 'errno = ENOTCAPABLE' => 'errno = ENOENT', 25;

# What its headers keep from guests
in 'libc-top-half/musl/include/sys/resource.h';
replace '#ifdef __wasilibc_unmodified_upstream' => '#if 1';
in 'libc-top-half/musl/include/sys/time.h';
replace '#ifdef __wasilibc_unmodified_upstream' => '#if 1', 4;
in 'libc-top-half/musl/include/sys/un.h';
replace '#ifdef __wasilibc_unmodified_upstream' => '#if 1', 2;

# Its malloc leaves alone what lies behind the program.
in 'dlmalloc/src/malloc.c';
replace 'try_init_allocator();' => '';
