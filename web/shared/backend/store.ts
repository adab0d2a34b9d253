// What the pages show: read from the application again and again, and at once after each
// action.
import { useSyncExternalStore } from "react";
import { isAbout } from "../parts/failures";
import { SignedOut, Unavailable } from "./request";
import { browser } from "./browser";
import type { HostedConnection, Project, State } from "./records";
import { inWindow, ownWindow } from "./window";

export const backend = inWindow ? ownWindow : browser;

export interface View {
  projects: Project[] | null; // null until they were read
  trouble: string | null; // why they can't be read now
  signedOut: boolean;
  refused: boolean; // the link that should have signed in
  left: Record<string, State>; // which a project was in when this page began an action on it
  failures: Record<string, string>; // of the last action on a project, by its identifier
  failure: string | null; // of an action that began elsewhere
  drafts: Record<string, Draft>; // of settings, by their projects' identifiers
  creations: Record<string, Creation>; // on the hosted platform, by the projects that are to move there
}

export type Value = string | boolean;
export type Edits = Record<string, Value>; // by names such as "smtp.host" and "google.clientId"

// What was typed and not saved. It stays while the user looks at other pages.
export interface Draft {
  typed: Edits;
  revision: number; // of the settings that the user has seen
  saving?: boolean;
  saved?: boolean;
  failure?: string;
}

// A new project on the hosted platform, on its way.
export interface Creation {
  name: string;
  password: string;
  ready?: HostedConnection;
  failure?: string;
  again?: () => void; // looks once more whether it is ready, where it exists
}

let view: View = {
  projects: null,
  trouble: null,
  signedOut: false,
  refused: false,
  left: {},
  failures: {},
  failure: null,
  drafts: {},
  creations: {},
};
const readers = new Set<() => void>();

export function show(change: Partial<View>) {
  view = { ...view, ...change };
  readers.forEach((reader) => reader());
}

const subscribe = (reader: () => void) => {
  readers.add(reader);
  return () => void readers.delete(reader);
};
export const useView = () => useSyncExternalStore(subscribe, () => view);

// ------------------------------------------------------------------------------ Reading

const settled: State[] = ["running", "stopped", "error"];
export const isBusy = (project: Project) => !settled.includes(project.state);

let timer = 0;
let latest = 0; // reading: an older one that comes late says nothing new

export async function refresh() {
  const mine = ++latest;
  clearTimeout(timer);
  let next = 2000;
  try {
    const projects = await backend.list();
    if (mine !== latest) return;
    if (projects.some(isBusy)) next = 400;
    if (view.trouble || JSON.stringify(projects) !== JSON.stringify(view.projects))
      show({ projects, trouble: null });
  } catch (error) {
    if (mine !== latest) return;
    if (error instanceof SignedOut) return show({ signedOut: true });
    next = 700;
    show({ trouble: (error as Error).message });
  }
  if (!document.hidden) timer = window.setTimeout(refresh, next);
}
document.addEventListener("visibilitychange", () => !document.hidden && !view.signedOut && refresh());

// ------------------------------------------------------------------------------- Drafts

export const draftOf = (project: Project): Draft =>
  view.drafts[project.id] ?? { typed: {}, revision: project.configurationRevision };

// Forgets how the last saving ended, unless the change tells.
export const changeDraft = (project: Project, change: Partial<Draft>) => {
  const { typed, revision, saving } = draftOf(project);
  show({ drafts: { ...view.drafts, [project.id]: { typed, revision, saving, ...change } } });
};

// ------------------------------------------------------------------------------- Acting

export function dismiss(project: string) {
  const { [project]: _, ...failures } = view.failures;
  show({ failures });
}

// Runs an action on a project and keeps its failure where the project is shown.
export async function act(project: Project, action: (id: string) => Promise<unknown>) {
  dismiss(project.id);
  show({ left: { ...view.left, [project.id]: project.state } });
  const ended = action(project.id);
  setTimeout(refresh, 50); // it has begun
  try {
    await ended;
  } catch (error) {
    if (error instanceof SignedOut) show({ signedOut: true });
    else if (!(error instanceof Unavailable) && !isAbout(error as Error, "stopped"))
      show({ failures: { ...view.failures, [project.id]: (error as Error).message } });
  }
  await refresh();
  const { [project.id]: _, ...left } = view.left;
  show({ left });
}
