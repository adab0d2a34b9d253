# A session that serves many callers, one after another, gives none of them what another one has left behind.
in 'src/backend/utils/init/miscinit.c';
append 'sessions.c';
in 'src/include/miscadmin.h';
before 'extern bool InSecurityRestrictedOperation(void);', <<'C';
extern bool serves_many;
extern bool role_stays;
extern bool keeps_role(void);
C
in 'src/backend/utils/misc/guc_tables.c', 'ConfigureNamesBool';
before '{"enable_seqscan", ', <<'C';
		{"kivo.serves_many", PGC_BACKEND, UNGROUPED,
			gettext_noop("Keeps what SQL prepares apart from what the client does."),
			NULL,
			GUC_REPORT | GUC_NO_SHOW_ALL | GUC_NO_RESET_ALL | GUC_NOT_IN_SAMPLE | GUC_DISALLOW_IN_FILE
		},
		&serves_many,
		false,
		NULL, NULL, NULL
	},
	{
		{"kivo.role_stays", PGC_USERSET, UNGROUPED,
			gettext_noop("Keeps the role for as long as this setting lasts."),
			NULL,
			GUC_NO_SHOW_ALL | GUC_NO_RESET_ALL | GUC_NOT_IN_SAMPLE | GUC_DISALLOW_IN_FILE | GUC_NOT_WHILE_SEC_REST
		},
		&role_stays,
		false,
		NULL, NULL, NULL
	},
	{
C
in 'src/backend/utils/misc/guc.c', 'set_config_with_handle';
replace "if (record->flags & GUC_NOT_WHILE_SEC_REST)\n\t{\n\t\tif (InLocalUserIdChange())" =>
	"if (record->flags & GUC_NOT_WHILE_SEC_REST)\n\t{\n\t\tif (InLocalUserIdChange() || keeps_role())";

# A setting of somebody's own that was only made for a transaction, or taken back since, counts as never made. Else
# who has the session next finds '' where a new one has nothing.
in 'src/backend/utils/misc/guc.c', 'GetConfigOptionByName';
after 'record = find_option(', <<'C';
	if (record && missing_ok && (record->flags & GUC_CUSTOM_PLACEHOLDER) &&
		!*((struct config_string *) record)->variable)
		record = NULL;
C

# Locks end with a transaction. So do the numbers that random() goes on with: who knows some, or has chosen a seed, could
# tell the codes that others get.
in 'src/backend/storage/lmgr/proc.c', 'ProcReleaseLocks';
replace 'LockReleaseAll(USER_LOCKMETHOD, false)' => 'LockReleaseAll(USER_LOCKMETHOD, serves_many)';
in 'src/backend/utils/adt/pseudorandomfuncs.c';
after '#include "miscadmin.h"', "#include \"storage/proc.h\"\n";
in 'src/backend/utils/adt/pseudorandomfuncs.c', 'initialize_prng';
before 'if (unlikely(!prng_seed_set))', <<'C';
	static LocalTransactionId seeded_in;

	if (serves_many && seeded_in != MyProc->vxid.lxid)
	{
		seeded_in = MyProc->vxid.lxid;
		prng_seed_set = false;
	}
C
in 'src/backend/utils/adt/pseudorandomfuncs.c', 'setseed';
before 'pg_prng_fseed(&prng_state, seed);', "\tinitialize_prng();\n";

# What one of them prepares ends with his transaction, and none gets at what the client has prepared: he would write
# what others run.
in 'src/backend/commands/prepare.c';
after '#include "access/xact.h"', "#include \"miscadmin.h\"\n";
before 'static void InitQueryHashTable(void);', <<'C';
static bool ends_with_transaction;

static void
end_with_transaction(XactEvent event, void *arg)
{
	if (event != XACT_EVENT_COMMIT && event != XACT_EVENT_ABORT)
		return;
	UnregisterXactCallback(end_with_transaction, arg);
	ends_with_transaction = false;
	DropAllPreparedStatements();
}

C
in 'src/backend/commands/prepare.c', 'StorePreparedStatement';
after 'SaveCachedPlan(plansource);', <<'C';
	if (from_sql && serves_many && !ends_with_transaction)
	{
		RegisterXactCallback(end_with_transaction, NULL);
		ends_with_transaction = true;
	}
C
in 'src/backend/commands/prepare.c', 'DeallocateQuery';
before 'if (stmt->name)', <<'C';
	if (stmt->name && serves_many && !FetchPreparedStatement(stmt->name, true)->from_sql)
		ereport(ERROR,
				(errcode(ERRCODE_INSUFFICIENT_PRIVILEGE),
				 errmsg("prepared statement \"%s\" is the client's", stmt->name)));
C
in 'src/backend/commands/prepare.c', 'DropAllPreparedStatements';
before 'Release the plancache entry', <<'C';
		if (serves_many && !entry->from_sql)
			continue;

C

# Nor does he find the connections that another one has opened.
in 'contrib/dblink/dblink.c';
after '#include "access/relation.h"', "#include \"access/xact.h\"\n";
before 'PG_FUNCTION_INFO_V1(dblink_connect);', <<'C';
static bool end_with_transaction;

static void
end_connections(XactEvent event, void *arg)
{
	HASH_SEQ_STATUS all;
	remoteConnHashEnt *one;

	if (event != XACT_EVENT_COMMIT && event != XACT_EVENT_ABORT)
		return;
	UnregisterXactCallback(end_connections, arg);
	end_with_transaction = false;
	libpqsrv_disconnect(pconn->conn);
	memset(pconn, 0, sizeof *pconn);
	if (!remoteConnHash)
		return;
	hash_seq_init(&all, remoteConnHash);
	while ((one = hash_seq_search(&all)))
	{
		libpqsrv_disconnect(one->rconn.conn);
		hash_search(remoteConnHash, one->name, HASH_REMOVE, NULL);
	}
}

C
in 'contrib/dblink/dblink.c', 'dblink_connect';
after 'dblink_init();', <<'C';
	if (serves_many && !end_with_transaction)
		RegisterXactCallback(end_connections, NULL);
	end_with_transaction = serves_many;
C
