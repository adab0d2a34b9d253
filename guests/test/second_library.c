// A library that needs library.c, loaded before it.
__asm__(".section .custom_section.kivo.ext_abi,\"\",@\n.ascii \"0123456789abcdef\"");

extern int answer(void);
__attribute__((visibility("default"))) int next_answer(void) { return answer() + 1; }
