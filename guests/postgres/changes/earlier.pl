# Who saw a row that has just been deleted can still be found out: earlier.c says how.
in 'src/backend/utils/time/snapmgr.c';
append 'earlier.c';
in 'src/include/utils/guc_hooks.h';
before 'extern bool check_application_name(', <<'C';
extern int	as_before;
extern bool check_as_before(int *newval, void **extra, GucSource source);
C
in 'src/backend/utils/misc/guc_tables.c', 'ConfigureNamesInt';
before '{"archive_timeout", ', <<'C';
		{"kivo.as_before", PGC_USERSET, UNGROUPED,
			gettext_noop("Shows those who only read what was there before this transaction."),
			NULL,
			GUC_NO_SHOW_ALL | GUC_NOT_IN_SAMPLE | GUC_DISALLOW_IN_FILE
		},
		&as_before,
		0, INT_MIN, INT_MAX,
		check_as_before, NULL, NULL
	},
	{
C
in 'src/backend/utils/time/snapmgr.c';
before 'static void SnapshotResetXmin(void);', <<'C';
int			as_before;
static Snapshot as_asked_for(Snapshot snapshot);
C
in 'src/backend/utils/time/snapmgr.c', 'GetTransactionSnapshot';
replace '= GetSnapshotData(&CurrentSnapshotData)' => '= as_asked_for(GetSnapshotData(&CurrentSnapshotData))', 3;
in 'src/backend/utils/time/snapmgr.c', 'ExportSnapshot';
before 'topXid = GetTopTransactionIdIfAny();', <<'C';
	if (as_before)
		ereport(ERROR, errmsg("a look at what was before can only be taken here"));
C

# Who may have known of a deleted row is judged by policies, which need all of it. A partition's row may be told as one
# of the whole table, which has policies of its own.
in 'src/backend/access/heap/heapam.c', 'ExtractReplicaIdentity';
replace 'if (replident == REPLICA_IDENTITY_FULL)' => <<'C';
if (replident == REPLICA_IDENTITY_FULL ||
		(key_required && (relation->rd_rel->relrowsecurity || relation->rd_rel->relispartition) &&
		 (!relation->rd_pubdesc || relation->rd_pubdesc->pubactions.pubdelete)))
C
in 'src/backend/replication/logical/proto.c', 'logicalrep_write_delete';
replace 'rel->rd_rel->relreplident == REPLICA_IDENTITY_FULL)' =>
	'rel->rd_rel->relreplident == REPLICA_IDENTITY_FULL || rel->rd_rel->relrowsecurity)';
