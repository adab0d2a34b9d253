
/*
 * What other systems' C libraries know of languages, this one doesn't: a text's order under any name but "C"
 * would be that of its bytes. So ICU stands in for them, and the server itself for "C.UTF-8".
 *
 * Gives the provider for two names of the C library's, and its own name for them, or null.
 */
#include <unicode/uloc.h>

static const char *
language_of(const char *name, bool *is_utf8)
{
	const char *encoding = strchr(name, '.');
	char	   *language,
				with_script[ULOC_FULLNAME_CAPACITY];	/* ICU knows zh_CN as zh_Hans_CN */
	UErrorCode	status = U_ZERO_ERROR;

	if (strcmp(name, "C") == 0 || strcmp(name, "POSIX") == 0)
		return "";
	if (!encoding || (pg_strcasecmp(encoding, ".UTF-8") != 0 && pg_strcasecmp(encoding, ".UTF8") != 0))
		return NULL;
	*is_utf8 = true;
	language = pnstrdup(name, encoding - name);
	if (strcmp(language, "C") == 0)
		return "";
	uloc_addLikelySubtags(language, with_script, sizeof with_script, &status);
	for (int i = uloc_countAvailable(); i-- > 0;)
		if (strcmp(uloc_getAvailable(i), language) == 0 ||
			(U_SUCCESS(status) && strcmp(uloc_getAvailable(i), with_script) == 0))
			return language;
	return NULL;
}

char
provider_for_libc(const char *collate, const char *ctype, const char **locale)
{
	bool		is_utf8 = false;
	const char *order = language_of(collate, &is_utf8);

	if (!order || !language_of(ctype, &is_utf8))
		ereport(ERROR,
				(errcode(ERRCODE_INVALID_PARAMETER_VALUE),
				 errmsg("could not create locale \"%s\": there is none of this name", order ? ctype : collate),
				 errhint("There are \"C\", \"POSIX\", \"C.UTF-8\", and for other languages names like \"en_US.UTF-8\".")));
	*locale = *order ? order : is_utf8 ? "C.UTF-8" : NULL;
	return *order ? COLLPROVIDER_ICU : is_utf8 ? COLLPROVIDER_BUILTIN : COLLPROVIDER_LIBC;
}
