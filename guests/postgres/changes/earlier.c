
#include "access/parallel.h"
#include "utils/guc_hooks.h"

/*
 * With kivo.as_before, who only reads finds what was there before that transaction, as if it hadn't ended yet: so who
 * saw a row that it has deleted can be judged by all that it has deleted. That lasts until the server clears up, mostly
 * when it needs the room. What was done under a savepoint counts as done.
 */
static Snapshot
as_asked_for(Snapshot snapshot)
{
	TransactionId one = (TransactionId) as_before;

	if (!TransactionIdIsNormal(one) || !XactReadOnly || snapshot->suboverflowed || snapshot->takenDuringRecovery ||
		!TransactionIdPrecedes(one, snapshot->xmax))
		return snapshot;
	snapshot->xip[snapshot->xcnt++] = one;	/* the place is that of our own, which never stands there */
	if (TransactionIdPrecedes(one, snapshot->xmin))
		snapshot->xmin = one;
	snapshot->snapXactCompletionCount = 0;	/* the next one is made anew */
	return snapshot;
}

/* Only a service may say so, before it takes somebody's role. */
bool
check_as_before(int *newval, void **extra, GucSource source)
{
	if (*newval == 0 || InitializingParallelWorker)
		return true;
	GUC_check_errcode(ERRCODE_INSUFFICIENT_PRIVILEGE);
	return serves_many && source == PGC_S_SESSION && IsTransactionState() &&
		GetUserId() == GetAuthenticatedUserId() && strcmp(GetUserNameFromId(GetUserId(), false), "authenticator") == 0;
}
