// The application, as the pages talk to it: through the browser or from its own window.
import type { Connections, CreateProject, Operation, Project, Settings, UpdateProject } from "./records";

// Calls fail with an Error whose message is a sentence for people. Actions answer when they
// have ended.
export interface Backend {
  list(): Promise<Project[]>;
  create(project: CreateProject): Promise<Project>;
  update(id: string, changes: UpdateProject): Promise<Project>;
  start(id: string): Promise<unknown>;
  stop(id: string): Promise<unknown>;
  remove(id: string): Promise<unknown>;
  connections(id: string): Promise<Connections>;
  settings(): Promise<Settings>;
  changeSettings(changes: Partial<Settings>): Promise<Settings>;

  history?(): Promise<Operation[]>; // the newest first
  signOut?(): Promise<void>;
  quit?(): Promise<unknown>;
}
