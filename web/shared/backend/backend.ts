// The application, as the pages talk to it: through the browser or from its own window.
import type {
  Connections,
  CreateProject,
  Operation,
  Project,
  RestoreBackup,
  Settings,
  UpdateProject,
} from "./records";

// What they do meanwhile is told to `report`.
export interface Backups {
  save(id: string, passphrase: string, report: (phase: string) => void): Promise<{ downloadUrl: string }>;
  upload(file: File, report: (part: number) => void): Promise<string>; // the upload's identifier
  restore(backup: RestoreBackup, report: (phase: string) => void): Promise<Project>;
}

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

  history?(kind?: string): Promise<Operation[]>; // the newest first
  backups?: Backups;
  signOut?(): Promise<void>;
  quit?(): Promise<unknown>;
  openBrowser?(selection: string): Promise<unknown>; // which has all pages: "studio:ID", or "" for the first
}
