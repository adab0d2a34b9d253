// A library that processes.c loads while it runs.
#define EXPORT __attribute__((visibility("default")))

// What both expect of each other.
__asm__(".section .custom_section.kivo.ext_abi,\"\",@\n.ascii \"0123456789abcdef\"");

extern int twice(int number);
extern int shared_number;

static int more;
static int *const address_of_more = &more;
__attribute__((constructor)) static void begin(void) { more = 2; }

EXPORT int answer(void) { return twice(shared_number) + (*address_of_more)++; }
EXPORT int (*same(void))(int) { return twice; }

// Each process has its own.
static __thread int own = 7;
EXPORT int next_own(void) { return own++; }

// Nobody has it.
__attribute__((weak)) extern int absent(int number);
EXPORT int has_absent(void) { return absent != 0; }
EXPORT int call_absent(void) { return absent(1); }
