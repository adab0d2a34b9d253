// A new project on the hosted platform, on its way. It goes on while the user looks at other pages.
import { pause } from "./browser";
import * as api from "./hosted_api";
import { show } from "./store";

export interface Creation {
  for: string; // the local project that is to move there
  name: string;
  password: string;
  ready?: api.HostedConnection;
  failure?: string;
  again?: () => void; // looks once more whether it is ready, where it exists
}

const mayTake = 15 * 60_000; // until it can be used

let current: Creation | null = null;

export function tell(creation: Creation | null) {
  current = creation;
  show({ creation });
}

// The platform has a project at once, but it takes minutes until it can be used.
async function reach(access: api.Access, projectRef: string, creation: Creation) {
  tell(creation);
  const end = Date.now() + mayTake;
  const isWanted = () => current === creation;
  while (isWanted())
    try {
      const ready = await api.connectByPassword(access, projectRef, creation.password);
      if (isWanted()) tell({ ...creation, ready });
    } catch (error) {
      const { message: failure } = error as Error;
      if (isWanted() && (api.isAccess(failure) || Date.now() > end))
        tell({ ...creation, failure, again: () => void reach(access, projectRef, { ...creation }) });
      else await pause(3000);
    }
}

export async function create(owner: string, access: api.Access, project: api.NewHostedProject) {
  const creation: Creation = { for: owner, name: project.name, password: project.databasePassword };
  tell(creation);
  try {
    const { projectRef } = await api.create(access, project);
    if (current === creation) await reach(access, projectRef, { ...creation });
  } catch (error) {
    if (current === creation) tell({ ...creation, failure: (error as Error).message });
  }
}
