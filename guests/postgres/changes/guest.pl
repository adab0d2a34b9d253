# The server runs as a guest.

# Signals are marked in this process's control block. Their handlers run where the server looks for interrupts.
in 'src/include/miscadmin.h';
replace "#ifndef WIN32\n#define INTERRUPTS_PENDING_CONDITION()" => <<'C';
#ifdef __wasi__
#define INTERRUPTS_PENDING_CONDITION() \
	(unlikely(*os_pending & ~os_blocked) ? os_run_signals() : (void) 0, \
	 unlikely(InterruptPending))
#elif !defined(WIN32)
#define INTERRUPTS_PENDING_CONDITION()
C

# A signal ends every wait, so that it needs no pipe to the process itself.
in 'src/backend/storage/ipc/latch.c';
before '#elif defined(WAIT_USE_EPOLL) && defined(HAVE_SYS_SIGNALFD_H)', <<'C';
#elif defined(__wasi__)
#define drain() ((void) 0)
C

# For each process the host starts this program anew, as fork and exec would, under the name that it has.
in 'src/backend/postmaster/postmaster.c', 'getInstallationPaths';
replace '#ifdef EXEC_BACKEND' => '#if defined(EXEC_BACKEND) && !defined(__wasi__)';
in 'src/backend/postmaster/launch_backend.c', 'internal_forkexec';
before 'Fire off execv in child', <<'C';
#ifdef __wasi__
	argv[0] = my_exec_path;
	pid = os_spawn(argv);
#else
C
before 'Parent returns pid', "#endif\n";

# What is read is what was written, however long addresses are.
in 'src/backend/postmaster/launch_backend.c', 'read_backend_variables';
replace 'fread(&param, sizeof(param), 1, fp)' => 'fread(&param, SizeOfBackendParameters(0), 1, fp)';

# Endless recursion has to end as an error. Calls use the host's stack, too, mostly more of it than of ours.
in 'src/backend/tcop/postgres.c', 'stack_is_too_deep';
after 'stack_depth = -stack_depth;', <<'C';

#ifdef __wasi__
	{
		long		used = os_stack_used();

		stack_depth = Max(stack_depth, used);
	}
#endif
C

# Random bytes come from the C library: there is no /dev.
in 'src/port/pg_strong_random.c', 'pg_strong_random';
before 'f = open("/dev/urandom"', <<'C';
	for (; len; p += res, len -= res)
		if (getentropy(p, res = len < 256 ? len : 256))
			return false;
	return true;

C

# It can't ask the program `locale` for names, and its files have no owner.
in 'src/backend/commands/collationcmds.c';
replace '#if !defined(WIN32)' => '#if !defined(WIN32) && !defined(__wasi__)';
in 'src/backend/utils/init/miscinit.c', 'checkDataDir';
replace "#if !defined(WIN32) && !defined(__CYGWIN__)\n\tif (stat_buf.st_uid" =>
	"#if !defined(WIN32) && !defined(__CYGWIN__) && !defined(__wasi__)\n\tif (stat_buf.st_uid";

# Most texts have nothing to escape, and are quicker to copy whole than byte by byte.
in 'src/backend/utils/adt/json.c', 'escape_json';
before 'switch (*p)', <<'C';
		const char *plain = p;

		while ((unsigned char) *p >= ' ' && *p != '"' && *p != '\\')
			p++;
		appendBinaryStringInfo(buf, plain, p - plain);
		if (!*p)
			break;
C

# To look up what a type is takes longer than to write most values, and happens for each.
in 'src/backend/utils/adt/jsonfuncs.c', 'json_categorize_type';
before 'Look through any domain', <<'C';
	static const struct
	{
		Oid			type;
		JsonTypeCategory category;
		Oid			output;
	}			usual[] = {
		{TEXTOID, JSONTYPE_OTHER, F_TEXTOUT},
		{INT4OID, JSONTYPE_NUMERIC, F_INT4OUT},
		{INT8OID, JSONTYPE_NUMERIC, F_INT8OUT},
		{UUIDOID, JSONTYPE_OTHER, F_UUID_OUT},
		{TIMESTAMPTZOID, JSONTYPE_TIMESTAMPTZ, F_TIMESTAMPTZ_OUT},
		{BOOLOID, JSONTYPE_BOOL, F_BOOLOUT},
		{NUMERICOID, JSONTYPE_NUMERIC, F_NUMERIC_OUT},
	};

	for (int i = 0; i < lengthof(usual); i++)
		if (typoid == usual[i].type)
		{
			*tcategory = usual[i].category;
			*outfuncoid = usual[i].output;
			return;
		}

C

# Clients expect Linux's numbers for the families of addresses. What is stored keeps the C library's.
in 'src/backend/utils/adt/network.c', 'network_recv';
replace 'ip_family(addr) = pq_getmsgbyte(buf)' => 'ip_family(addr) = pq_getmsgbyte(buf) - 2 + PGSQL_AF_INET';
in 'src/backend/utils/adt/network.c', 'network_send';
replace 'pq_sendbyte(&buf, ip_family(addr))' => 'pq_sendbyte(&buf, ip_family(addr) - PGSQL_AF_INET + 2)';

# Calls of the host take longer than elsewhere. Mostly there is nothing to read before the next query, so wait first; and
# larger answers leave in larger pieces, each of which mostly wakes the client.
in 'src/backend/libpq/be-secure.c', 'secure_read';
after 'waitfor;', "\tbool\t\twaited = port->noblock;\n";
before 'n = secure_raw_read(port, ptr, len)', <<'C';
		if (!waited)
		{
			waited = true;
			errno = EWOULDBLOCK;
			n = -1;
		}
		else
C
in 'src/backend/libpq/pqcomm.c';
replace '#define PQ_SEND_BUFFER_SIZE 8192' => '#define PQ_SEND_BUFFER_SIZE 65536';

# A function that can be jumped back to keeps its values in memory around each call, so what serves requests stays out of
# the loop that does.
in 'src/backend/tcop/postgres.c';
replace "static void\n$_(" => "static pg_noinline void\n$_("
	for qw(exec_simple_query exec_parse_message exec_bind_message exec_execute_message);

# Clients wait while the server starts or recovers. Others send them away.
in 'src/backend/postmaster/postmaster.c', 'ServerLoop';
replace 'ConfigurePostmasterWaitSet(true)' => 'ConfigurePostmasterWaitSet(false)';
in 'src/backend/postmaster/postmaster.c', 'PostmasterStateMachine';
replace 'ConfigurePostmasterWaitSet(true)' => 'ConfigurePostmasterWaitSet(false)';
in 'src/backend/postmaster/postmaster.c', 'process_pm_child_exit';
after 'connsAllowed = true;', "\t\t\tConfigurePostmasterWaitSet(true);\n";
in 'src/backend/postmaster/postmaster.c', 'HandleChildCrash';
before 'We now transit into a state of waiting for children to die', "\tConfigurePostmasterWaitSet(false);\n\n";

# The host has room for 127 processes. Beside the sessions some 20 serve the server itself, and who comes too late
# mostly gets one that says so.
in 'src/backend/utils/init/postinit.c', 'check_max_connections';
before 'if (*newval + autovacuum_max_workers', <<'C';
	const int	most = 100;

	if (*newval > most && IsUnderPostmaster)
	{
		GUC_check_errdetail("\"max_connections\" can be %d at most.", most);
		return false;
	}
	if (*newval > most)
	{
		/* Set earlier, or elsewhere: no reason not to start */
		if (IsPostmasterEnvironment)
			ereport(LOG, errmsg("\"max_connections\" is %d, not %d: there is no room for more", most, *newval));
		*newval = most;
	}

C
in 'src/backend/postmaster/postmaster.c', 'report_fork_failure_to_client';
after 'int			rc;', <<'C';
	static const char too_many[] = "SFATAL\0VFATAL\0C53300\0Msorry, too many clients already\0";
	const uint32 size = pg_hton32(4 + sizeof too_many);
C
before "We'll retry after EINTR", <<'C';
	/* What stays unread would end the connection before the answer is there */
	(void) recv(client_sock->sock, buffer, sizeof buffer, 0);
	buffer[0] = 'E';
	memcpy(buffer + 1, &size, 4);
	memcpy(buffer + 5, too_many, sizeof too_many);

C
replace 'strlen(buffer) + 1' => '5 + sizeof too_many';

# What the host sets with the command, holds over all files. Nobody should have to find that out.
in 'src/backend/utils/misc/guc.c', 'AlterSystemSetConfigFile';
before 'if (!parse_and_validate_value(', <<'C';
				if (record->source == PGC_S_ARGV && pg_strcasecmp(value, ShowGUCOption(record, false)) != 0)
					ereport(ERROR,
							(errcode(ERRCODE_CANT_CHANGE_RUNTIME_PARAM),
							 errmsg("parameter \"%s\" cannot be changed", name),
							 errdetail("This server only runs with \"%s\".", ShowGUCOption(record, false))));

C
in 'src/backend/utils/misc/guc.c', 'set_config_with_handle';
after '((value != NULL) || source == PGC_S_DEFAULT);', <<'C';

	if (record->source == PGC_S_ARGV && source == PGC_S_FILE && changeVal && value)
	{
		if (IsPostmasterEnvironment && !IsUnderPostmaster &&
			pg_strcasecmp(value, ShowGUCOption(record, false)) != 0)
			ereport(LOG,
					errmsg("\"%s\" stays \"%s\": this server does not run with \"%s\"",
						   name, ShowGUCOption(record, false), value));
		return -1;
	}
C

# Whoever reads the log knows the lines of the database by their beginning, whatever else its user puts there.
in 'src/backend/utils/error/elog.c', 'log_line_prefix';
before 'log_status_format(buf, Log_line_prefix, edata);', "\tappendStringInfoString(buf, \"postgres: \");\n";
