// New projects on the hosted platform, on their way: one for each project that is to move there. They go on
// while the user looks at other pages.
import { pause } from "../../shared/backend/browser";
import * as api from "./hosted_api";
import { type Creation, show } from "../../shared/backend/store";

const mayTake = 15 * 60_000; // until it can be used

let current: Record<string, Creation> = {}; // by the project that is to move

export function tell(owner: string, creation?: Creation) {
  const { [owner]: _, ...others } = current;
  current = creation ? { ...others, [owner]: creation } : others;
  show({ creations: current });
}

// The platform has a project at once, but it takes minutes until it can be used.
async function reach(owner: string, access: api.Access, projectRef: string, creation: Creation) {
  tell(owner, creation);
  const end = Date.now() + mayTake;
  const isWanted = () => current[owner] === creation;
  while (isWanted())
    try {
      const ready = await api.connectByPassword(access, projectRef, creation.password);
      if (isWanted()) tell(owner, { ...creation, ready });
    } catch (error) {
      const { message: failure } = error as Error;
      const again = () => void reach(owner, access, projectRef, { ...creation });
      // Whoever has lost access gains nothing by waiting.
      if (isWanted() && (api.isAccess(failure) || Date.now() > end))
        tell(owner, { ...creation, failure, again });
      else await pause(3000);
    }
}

export async function create(owner: string, access: api.Access, project: api.NewHostedProject) {
  const creation: Creation = { name: project.name, password: project.databasePassword };
  tell(owner, creation);
  const isWanted = () => current[owner] === creation;
  try {
    const { projectRef } = await api.create(access, project);
    if (isWanted()) await reach(owner, access, projectRef, { ...creation });
  } catch (error) {
    if (isWanted()) tell(owner, { ...creation, failure: (error as Error).message });
  }
}
