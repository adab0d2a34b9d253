
/* Set for a session that works for many: what they prepare is kept apart from what its client does. */
bool		serves_many;

/*
 * A service that works for many takes the role of one for a transaction. With kivo.role_stays, nothing that runs
 * there finds a way back to the service's own rights.
 */
bool		role_stays;

bool
keeps_role(void)
{
	return role_stays && !InitializingParallelWorker;
}
