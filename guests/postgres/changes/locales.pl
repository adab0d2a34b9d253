# The C library has no locales: others stand in for them.
in 'src/backend/utils/adt/pg_locale.c';
append 'locales.c';
in 'src/include/utils/pg_locale.h';
before 'extern bool check_locale(', <<'C';
extern char provider_for_libc(const char *collate, const char *ctype, const char **locale);
C

in 'src/backend/commands/collationcmds.c', 'DefineCollation';
after 'collctype = defGetString(lcctypeEl);', <<'C';

		if (collprovider == COLLPROVIDER_LIBC && collcollate && collctype)
		{
			collprovider = provider_for_libc(collcollate, collctype, &colllocale);
			if (collprovider != COLLPROVIDER_LIBC)
				collcollate = collctype = NULL;
		}
C

# Whoever names a locale of the C library for a database, but no provider, means that one.
in 'src/backend/commands/dbcommands.c', 'createdb';
before 'Check that the chosen locales are valid', <<'C';
	if (strcmp(dbcollate, src_collate) != 0 || strcmp(dbctype, src_ctype) != 0)
	{
		const char *name;
		char		provider = provider_for_libc(dbcollate, dbctype, &name);

		if (dlocprovider ? dblocprovider == COLLPROVIDER_LIBC : !dbuiltinlocale && !diculocale)
		{
			dblocprovider = provider;
			dblocale = name;
		}
	}

C
