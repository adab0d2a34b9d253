
/*
 * What people tie to tables and views runs with the rights of whoever touches these. So anybody's trigger can do
 * everything once a superuser changes a row. Who writes SQL knows what he touches. Others don't:
 *
 * - Who looks at rows in a program. Its sessions say so by kivo.shows_rows. What belongs to others than superusers
 *   and the services runs there with their own rights, or is refused.
 * - Who has no such rights, but calls a superuser's function that has; and the services, whose tables are others'
 *   business, too. There it's the same, but for tables and views that do nothing more than their owners can.
 */
#include "access/relation.h"
#include "catalog/pg_class.h"
#include "catalog/pg_language.h"
#include "catalog/pg_namespace.h"
#include "catalog/pg_proc.h"
#include "catalog/pg_type.h"
#include "nodes/execnodes.h"
#include "nodes/nodeFuncs.h"
#include "utils/acl.h"
#include "utils/array.h"
#include "utils/builtins.h"
#include "utils/fmgroids.h"
#include "utils/lsyscache.h"
#include "utils/rel.h"
#include "utils/typcache.h"

bool		shows_rows;

static const char services[] = ",voveraze_auth_admin,voveraze_storage_admin,voveraze_realtime_admin,";

static bool
is_among(Oid role, const char *names)
{
	char	   *name = GetUserNameFromId(role, false);

	return !strchr(name, ',') && strstr(names, psprintf(",%s,", name));
}

static bool
lends_rights(void)
{
	Oid			user = GetUserId(),
				login = GetAuthenticatedUserId();

	return !shows_rows && (superuser() ? !superuser_arg(login) : user == login && is_among(user, services));
}

static bool
is_foreign(Oid owner)
{
	return !superuser_arg(owner) && !is_among(owner, services);
}

static void
refuse(const char *what, const char *name, const char *hint)
{
	ereport(ERROR,
			(errcode(ERRCODE_INSUFFICIENT_PRIVILEGE),
			 errmsg("%s \"%s\" would run somebody else's code with a superuser's rights", what, name),
			 errhint("%s", hint)));
}

/* Its owner can leave nothing behind that runs later, either. */
int
security_of(Oid owner)
{
	return SECURITY_LOCAL_USERID_CHANGE |
		((shows_rows || lends_rights()) && is_foreign(owner) ? SECURITY_RESTRICTED_OPERATION : 0);
}

/*
 * Functions that do something, or read what not everybody may. What others wrote has their rights anyway, and what the
 * services wrote for conditions is harmless.
 */
static bool
is_powerful(Oid function, void *context)
{
	const char *harmless = ",nextval,random,gen_random_uuid,clock_timestamp,timeofday,gen_random_bytes,gen_salt,"
		"uuid_generate_v1,uuid_generate_v1mc,uuid_generate_v4,",
			   *read = ",table_to_xml,table_to_xml_and_xmlschema,schema_to_xml,schema_to_xml_and_xmlschema,"
		"database_to_xml,database_to_xml_and_xmlschema,";
	HeapTuple	tuple = SearchSysCache1(PROCOID, ObjectIdGetDatum(function));
	Form_pg_proc form = (Form_pg_proc) GETSTRUCT(tuple);
	const char *name = psprintf(",%s,", NameStr(form->proname));
	bool		compiled = form->prolang == INTERNALlanguageId || form->prolang == ClanguageId,
				result = !is_foreign(form->proowner);

	if (form->provolatile == PROVOLATILE_IMMUTABLE)
		result = false;
	else if (form->provolatile == PROVOLATILE_STABLE)
		result = result && (compiled ? strstr(read, name) != NULL : superuser_arg(form->proowner));
	else if (compiled && strstr(harmless, name))
		result = false;
	ReleaseSysCache(tuple);
	return result;
}

static bool
calls_powerful(Node *node, void *context)
{
	if (node && IsA(node, Query))
		return query_tree_walker((Query *) node, calls_powerful, context, 0);
	return node && (check_functions_in_node(node, is_powerful, context) ||
					expression_tree_walker(node, calls_powerful, context));
}

/* What the owner of a table or view has written into it becomes a part of others' statements. */
static bool
contains_powerful(Oid relation)
{
	Relation	table = relation_open(relation, NoLock);
	TupleDesc	columns = RelationGetDescr(table);
	TupleConstr *written = columns->constr;
	RuleLock   *rules = table->rd_rules;
	bool		found = false;

	for (int i = 0; written && i < written->num_defval; i++)
		found |= calls_powerful(stringToNode(written->defval[i].adbin), NULL);
	for (int i = 0; written && i < written->num_check; i++)
		found |= calls_powerful(stringToNode(written->check[i].ccbin), NULL);
	for (int i = 0; rules && i < rules->numLocks; i++)
		found |= calls_powerful(rules->rules[i]->qual, NULL) || calls_powerful((Node *) rules->rules[i]->actions, NULL);
	for (int i = 0; i < columns->natts; i++)
	{
		Oid			type = TupleDescAttr(columns, i)->atttypid;
		DomainConstraintRef *domain;

		if (!OidIsValid(type) || get_typtype(type) != TYPTYPE_DOMAIN)
			continue;
		domain = palloc(sizeof *domain);	/* which lasts as long as this memory */
		InitDomainConstraintRef(type, domain, CurrentMemoryContext, false);
		foreach_ptr(DomainConstraintState, one, domain->constraints)
			found |= calls_powerful((Node *) one->check_expr, NULL);
	}
	relation_close(table, NoLock);
	return found;
}

bool
runs_as_owner(Oid function)
{
	HeapTuple	tuple;
	Form_pg_proc form;
	Datum		defaults;
	bool		foreign,
				none;

	if (!shows_rows && !lends_rights())
		return false;
	tuple = SearchSysCache1(PROCOID, ObjectIdGetDatum(function));
	if (!HeapTupleIsValid(tuple))
		return false;
	form = (Form_pg_proc) GETSTRUCT(tuple);
	foreign = is_foreign(form->proowner);
	/* Its caller works out the arguments that are left out. */
	defaults = SysCacheGetAttr(PROCOID, tuple, Anum_pg_proc_proargdefaults, &none);
	if (foreign && !none && calls_powerful(stringToNode(TextDatumGetCString(defaults)), NULL))
		refuse("function", NameStr(form->proname), "Give the function to another owner.");
	ReleaseSysCache(tuple);
	return foreign;
}

void
check_owner(Oid relation)
{
	HeapTuple	tuple;
	Form_pg_class form;

	if (!superuser() || !(shows_rows || lends_rights()))
		return;
	tuple = SearchSysCache1(RELOID, ObjectIdGetDatum(relation));
	form = (Form_pg_class) GETSTRUCT(tuple);
	if (is_foreign(form->relowner) && (shows_rows || contains_powerful(relation)))
		refuse(form->relkind == RELKIND_VIEW ? "view" : "table", NameStr(form->relname),
			   "Give it to the owner of what uses it.");
	ReleaseSysCache(tuple);
}

void
check_domain(Oid owner, const char *name, Node *condition)
{
	if (shows_rows && is_foreign(owner) && calls_powerful(condition, NULL))
		refuse("domain", name, "Give the domain to another owner.");
}

/* Nobody knows who made a trigger. Those who may are known. */
static bool
may_tie(Oid role)
{
	/* The API's roles may often do so by a general grant, but write no such SQL */
	return role == ACL_ID_PUBLIC || (is_foreign(role) && !is_among(role, ",anon,authenticated,service_role,"));
}

void
check_trigger(Relation table, const char *name, Node *condition)
{
	HeapTuple	tuple;
	Datum		rights;
	bool		none;

	if (!(shows_rows && superuser()) && !lends_rights())
		return;
	tuple = SearchSysCache1(RELOID, ObjectIdGetDatum(RelationGetRelid(table)));
	rights = SysCacheGetAttr(RELOID, tuple, Anum_pg_class_relacl, &none);
	if (is_foreign(table->rd_rel->relowner) && calls_powerful(condition, NULL))
		refuse("the condition of trigger", name, "Give the table to the owner of what uses it.");
	if (!none && calls_powerful(condition, NULL))
	{
		Acl		   *acl = DatumGetAclPCopy(rights);

		for (int i = 0; i < ACL_NUM(acl); i++)
			if (ACLITEM_GET_PRIVS(ACL_DAT(acl)[i]) & ACL_TRIGGER && may_tie(ACL_DAT(acl)[i].ai_grantee))
				refuse("the condition of trigger", name, "Take the right to make triggers on this table from others.");
	}
	ReleaseSysCache(tuple);
}

/*
 * Assistants that may only read all data could do more with what the system's own tables keep from everybody: passwords
 * of foreign servers, and by what those of this one can be guessed.
 */
bool
is_kept_from(Oid role, Oid relation)
{
	return get_rel_namespace(relation) == PG_CATALOG_NAMESPACE && is_among(role, ",kivo_mcp_reader,");
}
