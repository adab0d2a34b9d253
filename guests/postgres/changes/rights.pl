# Nobody's code gets rights by being tied to what others touch: rights.c says who is judged, and how.
in 'src/backend/utils/misc/superuser.c';
append 'rights.c';
in 'src/include/miscadmin.h';
before 'extern bool superuser(void);', <<'C';
struct Node;
struct RelationData;
extern bool shows_rows;
extern int	security_of(Oid owner);
extern bool runs_as_owner(Oid function);
extern void check_owner(Oid relation);
extern bool is_kept_from(Oid role, Oid relation);
extern void check_domain(Oid owner, const char *name, struct Node *condition);
extern void check_trigger(struct RelationData *table, const char *name, struct Node *condition);
C
in 'src/backend/utils/misc/guc_tables.c', 'ConfigureNamesBool';
before '{"enable_seqscan", ', <<'C';
		{"kivo.shows_rows", PGC_SU_BACKEND, UNGROUPED,
			gettext_noop("Runs what others have tied to tables and views with their own rights."),
			NULL,
			GUC_NO_SHOW_ALL | GUC_NO_RESET_ALL | GUC_NOT_IN_SAMPLE | GUC_DISALLOW_IN_FILE
		},
		&shows_rows,
		false,
		NULL, NULL, NULL
	},
	{
C

# Functions, triggers among them
in 'src/backend/utils/fmgr/fmgr.c';
replace 'needs_fmgr_hook = NULL;' => 'needs_fmgr_hook = runs_as_owner;';
in 'src/backend/utils/fmgr/fmgr.c', 'fmgr_security_definer';
replace 'if (procedureStruct->prosecdef)' =>
	'if (procedureStruct->prosecdef || FmgrHookIsNeeded(fcinfo->flinfo->fn_oid))';
replace 'save_sec_context | SECURITY_LOCAL_USERID_CHANGE' => 'save_sec_context | security_of(fcache->userid)';
# What such a one sets, would choose what its caller runs next.
before 'if (fcache->configNames != NIL) /* Need a new GUC nesting level */', <<'C';
	if (OidIsValid(fcache->userid) && security_of(fcache->userid) & SECURITY_RESTRICTED_OPERATION)
		save_nestlevel = -NewGUCNestLevel();
	else
C
before "if (fcache->configNames != NIL)\n\t\tAtEOXact_GUC(true, save_nestlevel);", <<'C';
	if (save_nestlevel < 0)
		AtEOXact_GUC(false, -save_nestlevel);
	else
C

# Views and tables
in 'src/backend/executor/execMain.c', 'ExecCheckPermissions';
after 'ExecCheckOneRelPerms(perminfo);', <<'C';
		if (get_rel_relkind(perminfo->relid) == RELKIND_VIEW)
			check_owner(perminfo->relid);
C
in 'src/backend/executor/execMain.c', 'CheckValidResultRelNew';
before 'switch (resultRel->rd_rel->relkind)', "\tcheck_owner(RelationGetRelid(resultRel));\n";

# Conditions
in 'src/backend/commands/trigger.c', 'TriggerEnabled';
after 'tgqual = stringToNode(trigger->tgqual);', <<'C';
			check_trigger(relinfo->ri_RelationDesc, trigger->tgname, tgqual);
C
in 'src/backend/utils/cache/typcache.c';
after '#include "lib/dshash.h"', "#include \"miscadmin.h\"\n";
in 'src/backend/utils/cache/typcache.c', 'load_domaintype_info';
after 'check_expr = (Expr *) stringToNode(constring);', <<'C';
			check_domain(typTup->typowner, NameStr(typTup->typname), (Node *) check_expr);
C

# Who may read all data doesn't always get passwords.
in 'src/backend/catalog/aclchk.c', 'pg_class_aclmask_ext';
replace 'has_privs_of_role(roleid, ROLE_PG_READ_ALL_DATA))' =>
	'has_privs_of_role(roleid, ROLE_PG_READ_ALL_DATA) && !is_kept_from(roleid, table_oid))';

# The default rights in a schema are for what people make there. An extension says itself who may use what.
in 'src/backend/catalog/aclchk.c', 'get_user_default_acl';
replace 'schema_acl = get_default_acl_internal(' => 'schema_acl = creating_extension ? NULL : get_default_acl_internal(';
