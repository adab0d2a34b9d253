// What the application tells of projects, and what it is asked to do with them.

export type State =
  "creating" | "starting" | "running" | "stopping" | "stopped" | "updating" | "deleting" | "error";

export interface Smtp {
  enabled: boolean;
  host: string;
  port: number;
  username: string;
  senderEmail: string;
  senderName: string;
  hasPassword: boolean;
}

export interface Provider {
  enabled: boolean;
  clientId: string;
  url: string;
  hasSecret: boolean;
}

// What a project's file storage takes.
export interface Storage {
  fileSizeLimit: number; // bytes
  features: { imageTransformation: { enabled: boolean }; s3Protocol: { enabled: boolean } };
}

export interface Project {
  id: string;
  name: string;
  branchOf?: string; // the project of which an assistant made it as a branch
  state: State;
  lastError: string | null;
  configurationRevision: number;
  apiUrl: string; // the public one, where there is one
  localApiUrl: string;
  publicApiUrl: string | null;
  siteUrl: string;
  allowedOrigins: string[];
  autoStart: boolean;
  connections: Connections; // with dots in place of the secrets
  databasePorts: DatabasePort[]; // none before the first start
  dataDirectory: string;
  s3Enabled?: boolean; // when it last started
  storage: Storage;
  auth: {
    smtp: Smtp;
    confirmEmail: boolean;
    secureEmailChange: boolean;
    redirectUrls: string[];
    providers: Record<string, Provider>;
  };
}

export interface DatabasePort {
  port: number;
  title: string;
  hint: string;
}

export interface Connections {
  apiUrl: string;
  anonKey: string;
  serviceRoleKey: string;
  databaseUrl: string;
  host: string;
  port: number;
  database: string;
  username: string;
  databasePassword: string;
  s3Endpoint: string;
  s3AccessKeyId: string;
  s3SecretAccessKey: string;
}

export interface CreateProject {
  name: string;
  databasePassword: string;
  start: boolean;
  autoStart: boolean;
}

export interface RestoreBackup {
  uploadId: string;
  name: string;
  passphrase: string;
  databasePassword: string;
}

export interface ProviderUpdate {
  enabled: boolean;
  clientId: string;
  url: string;
  secret?: string;
  clearSecret?: boolean;
}

// What is absent stays as it is.
export interface UpdateProject {
  expectedRevision: number;
  name?: string;
  databasePassword?: string;
  replaceLostSecrets?: boolean; // by new ones around the database password
  siteUrl?: string;
  allowedOrigins?: string[];
  publicApiUrl?: string; // empty: none any more
  autoStart?: boolean;
  storage?: Storage;
  auth?: {
    smtp?: Partial<Omit<Smtp, "hasPassword">> & { password?: string; clearPassword?: boolean };
    confirmEmail?: boolean;
    secureEmailChange?: boolean;
    redirectUrls?: string[];
    providers?: Record<string, ProviderUpdate>;
  };
}

export interface Metrics {
  enabled: boolean;
  port: number;
  error?: string | null; // why they can't be read though they are on
}

export interface Settings {
  launchAtLogin?: boolean; // only where there is a desktop
  metrics?: Metrics; // only where they can be changed
}

// A long action, as the application recorded it.
export interface Operation {
  id: string;
  kind: string;
  projectId: string | null;
  status: "pending" | "running" | "complete" | "failed" | "interrupted";
  phase: string;
  createdAt: number; // seconds since 1970
  updatedAt: number;
  result?: unknown;
  error?: string | null;
  downloadAvailable?: boolean; // of a backup
}

// A project on the hosted platform that this application can reach.
export interface HostedConnection {
  id: string;
  projectRef: string;
  name: string;
}
