# Random bytes are the C library's. OpenSSL only tries whether they are linked in already.
in 'providers/implementations/rands/seeding/rand_unix.c';
replace ' && defined(__ELF__)' => '';
replace 'extern int getentropy(void *buffer, size_t length) __attribute__((weak))' =>
	'extern int getentropy(void *buffer, size_t length)';

# Old ciphers, for pgcrypto, without a settings file that asks for them.
in 'crypto/provider_predefined.c';
replace '"legacy", NULL, ossl_legacy_provider_init, NULL, 0' => '"legacy", NULL, ossl_legacy_provider_init, NULL, 1';
