// What failures mean to people who don't know how Kivo Desktop works inside.
import type { Project } from "../backend/records";
import { Quoted } from "../backend/request";
import { failures, type FailureName } from "./failures";

const again = "Try again in a moment.";
const full = "The disk is full. Free up some space, then try again.";
const broken = "A part of Kivo Desktop is missing or belongs to another version. Install Kivo Desktop again.";
const closing = "The project’s database is still shutting down. " + again;
const repairs = "Its database repairs itself at the next start.";

const sealed =
  "The project’s data are here, but its password and keys can’t be opened: the file vault.key in the folder “administration” of Kivo Desktop’s data is missing, damaged or another one. Put the right one back, or give the project new ones.";

const unusable =
  "What Voveraze answered can’t be used. Check that this computer’s date and time are right, then sign in again.";
const different = "What has arrived differs from what is here, so don’t use the hosted project.";
const disturbed = "Somebody has changed the hosted project during the move, so don’t use it.";

const damaged = ({ dataDirectory }: Project) =>
  `A part of the project failed. Start it again. If that doesn’t help, its files in ${dataDirectory} may be damaged.`;

type Meaning = string | ((project: Project, failure: string) => string);

const words: { [name in FailureName]?: Meaning } = {
  not_running: "The project isn’t running.",
  port_in_use: (_, failure) =>
    `Another program is using ${/port \d+/.exec(failure)?.[0] ?? "a port"}, which this project’s database needs. Close that program, then start the project again.`,
  database_locked: closing,
  disk_full: full,
  files_closed: ({ dataDirectory }) =>
    `Kivo Desktop isn’t allowed to read or write some of the project’s files in ${dataDirectory}.`,
  no_sign_in: ({ dataDirectory }) =>
    `The project’s database doesn’t let Kivo Desktop in. Who can sign in stands in ${dataDirectory}/postgres/pg_hba.conf, which SQL can change, too.`,
  other_password:
    "SQL has changed the password of “postgres”. Enter the new one as the database password in the project’s settings. If you restart the project instead, the old one counts again.",
  database_stopping: closing,
  delete_too_early: closing,
  service_ended: damaged,
  service_failed: damaged,
  unclean_end: "The project ended unexpectedly. " + repairs,
  slow_end: "The project didn’t stop by itself, so Kivo Desktop ended it. " + repairs,
  failed_start: damaged,
  slow_start: "The project didn’t start within five minutes. Start it again.",
  stopped_early: "Somebody stopped the project before it was ready.",
  sudden_end: "The project ended unexpectedly. Start it again.",
  shutting_down: "Kivo Desktop is quitting.",
  settings_taken_back: "The project didn’t start with the new settings, so the old ones were restored.",
  other_version:
    "This project was created by another version of Kivo Desktop, and only that version can start it.",
  second_instance: "Kivo Desktop is already running, perhaps for another user session on this computer.",
  unexpected_failure: "Something went wrong in Kivo Desktop. Check the project, then try again.",
  outcome_unknown:
    "Kivo Desktop was closed before this was finished. Check the project, then try again if necessary.",
  too_many_operations: "Kivo Desktop is busy. " + again,
  api_port_in_use:
    "Another program is using the port that the projects’ APIs need. Close it, then start Kivo Desktop again.",
  signed_out: "You were signed out. Try again.",
  query_gone: "This query is no longer there. It may have been deleted.",

  runtime_not_found: broken,
  runtime_missing: broken,
  runtime_unsuited: broken,
  runtime_of_other_build: broken,
  runtime_without_smtp: broken,
  runtime_without_service: broken,
  runtime_unnamed: broken,
  runtime_unclear: broken,
  runtime_unknown: broken,
  tools_missing: broken,

  key_ring_closed:
    "The project’s password and keys are in this desktop’s keyring, which can’t be read. Restart Kivo Desktop, and unlock the keyring when asked.",
  key_ring_missing:
    "The project’s password and keys are in the keyring of a desktop. If that’s this computer’s, start Kivo Desktop from there. If the project came from another computer, give it new ones.",
  secrets_missing:
    "The project’s data are here, but not its password and keys: those were in the keyring of the computer that it came from, or this computer’s keyring has been reset.",
  secrets_sealed: sealed,
  secrets_damaged: sealed,
  vault_key_damaged: sealed,
  vault_key_missing: sealed,

  operation_cancelled: "You cancelled it. Everything is as it was.",
  functions_left_out:
    "Only four functions can run at a time, in all projects together. Stop another project, then start this one anew.",
  functions_capacity:
    "Only four functions can run at a time, in all projects together. Stop another project, or delete a function.",
  function_changed:
    "This function was changed elsewhere since you opened it. Copy what you need, then discard your changes to see the new version.",
  addon_damaged: "Files of the functions’ runtime are damaged. Turn edge functions on again to replace them.",
  addon_incompatible: "The functions’ runtime doesn’t work on this computer.",
  deployment_taken_back:
    "The new version didn’t start. The log says why. If there was a previous version, it’s running again.",
  project_ended_by_deployment:
    "The new version didn’t start, and then the project didn’t either. Start it again.",
  function_not_started: "", // what follows is the function’s own
  never_prepared: "This function can’t run yet. Deploy it again.",
  no_dependencies: "What the function imports couldn’t be fetched. The log says why.",
  function_damaged: "Files of this function are damaged. Deploy it again.",
  slow_dependencies: "Fetching what the function imports took more than five minutes. " + again,
  function_name:
    "A function’s name can only have lowercase letters, digits and hyphens. It must begin with a letter, and can’t end with a hyphen.",
  secret_name: "This name can’t be used for a secret. Choose a different one.",
  settings_changed: "The project’s settings were changed elsewhere. Reload the page, then try again.",

  passphrase_length: "A passphrase needs at least 12 characters, and 256 at most.",
  password_length:
    "The database password must have 12 to 256 characters. Accented letters count as two or more.",
  wrong_passphrase: "This passphrase doesn’t open the backup. Check it and try again.",
  no_backup: "This file isn’t a backup of a project, or it’s damaged.",
  backup_unencrypted: "This file isn’t a backup of a project.",
  backup_damaged: "The backup’s file is damaged, or a part of it is missing.",
  backup_of_other_version:
    "This backup was made by another version of Kivo Desktop, and only that version can restore it.",
  nothing_to_back_up: "This project has never run, so there is nothing to back up yet. Start it first.",
  transfers_active: "Two backups are already on their way. Try again when they have arrived.",
  transfers_waiting: "Four backups are waiting to be downloaded or restored. Each is removed after an hour.",

  site_url: "The site URL must be complete, such as http://localhost:3000.",
  wrong_origin: "Allowed origins must begin with http:// or https://, such as http://localhost:3000.",
  no_origin: "Allowed origins must begin with http:// or https://, such as http://localhost:3000.",
  public_url:
    "The public URL must begin with https:// and have nothing after the host name, such as https://api.example.com.",
  smtp_settings:
    "To send email through an SMTP server, fill in the server, its port, and the sender’s address and name. A username needs a password, and a password a username.",
  no_port: "A port is a number between 1 and 65535.",
  administration_port_in_use:
    "Another program is using the port that these pages need in a browser. Everything works in this window, too.",
  metrics_settings: "Choose a port between 1 and 65535.",
  metrics_port_in_use: "Another program is using this port. Close that program, or choose a different port.",
  mcp_port_in_use:
    "Another program is using the port for assistants. Close that program, or choose a different port below.",
  mcp_port_is_ours: "Kivo Desktop itself is using this port. Choose a different one.",
  mcp_origin:
    "The public URL must begin with https:// and have nothing after the host name, such as https://kivo.example.com.",
  endpoint_changed:
    "The server’s address has changed since you connected this assistant. Connect it again under Assistants.",
  too_many_clients: "Too many programs are asking for a connection. Try again in a few minutes.",
  request_gone: "It may already have been answered, or it took too long. Have your assistant ask again.",

  hosted_access_ended:
    "Your access to Voveraze has ended, or the access token is wrong. Sign in again, or use a new token.",
  wrong_access_token: "This isn’t an access token. Copy it again.",
  hosted_access_too_little: "Voveraze doesn’t let this account or access token do that.",
  account_disconnected: "You have signed out of the account that this needs. Sign in again.",
  account_unreadable: "The account’s credentials can’t be read. Sign in again.",
  account_unusable: unusable,
  account_not_renewed: "Your access to Voveraze has ended. Sign in again.",
  too_many_accounts: "You have started too many sign-ins. Sign out of an account under Preferences first.",
  sign_in_unreachable: "Voveraze can’t be reached. Check your internet connection.",
  sign_in_interrupted: "The connection to Voveraze was lost. " + again,
  sign_in_failed: "Voveraze couldn’t complete the sign-in. " + again,
  sign_in_expired: "The sign-in was declined or took too long. Try again.",
  sign_in_unusable: unusable,
  hosted_unreachable: "Voveraze can’t be reached. Check your internet connection.",
  hosted_interrupted: "The connection to Voveraze was lost. " + again,
  hosted_too_busy: "Voveraze is getting too many requests. Try again in a few minutes.",
  hosted_plan: "The organization’s plan on Voveraze doesn’t include this.",
  hosted_request_refused: "Voveraze refused this, or has trouble itself. Try again in a moment.",
  hosted_project_stopped:
    "The hosted project isn’t running. Start it on Voveraze first, or wait until it has.",
  pooler_not_ready: "The hosted project’s database isn’t ready yet. Try again in a few minutes.",
  other_hosted_project: "Voveraze knows this project under another reference. Check the reference.",
  too_many_connections: "Too many hosted projects are known here. Forget one under Preferences first.",
  creation_unconfirmed:
    "Voveraze didn’t confirm the new project, but may have created it. Look there before you try again.",
  creation_unnamed: "Voveraze didn’t confirm the new project. Look there before you try again.",
  region_full: "This region takes no new projects at the moment. Choose a different one.",
  organization_gone: "This organization is no longer there. Reload the page.",
  address_unreadable: "This isn’t a database URL. Copy it again from the hosted project.",
  address_without_password: "The database URL must begin with postgresql:// and contain the password.",
  address_of_other_project: "This database URL belongs to another project.",
  user_of_other_project: "This database URL belongs to another project.",
  address_of_other_database: "The database URL must end with /postgres.",
  address_port: "The database URL must have port 5432 or 6543.",
  direct_address_port: "The database URL must have port 5432.",
  connection_forgotten: "This computer no longer knows the hosted project. Start over.",

  own_database_failed:
    "This project’s database, or its copy on this computer, didn’t answer or refused a step. The details name PostgreSQL’s code for the reason, if it gave one.",
  own_database_unclear:
    "This project’s database answers otherwise than PostgreSQL does. SQL may have replaced one of its own functions.",
  hosted_database_gone:
    "The hosted project’s database can’t be reached, or doesn’t accept the password any more.",
  hosted_database_unclear:
    "The hosted project’s database answered with something that can’t be understood. Check on Voveraze that the project works, then try again.",
  hosted_database_refused:
    "The hosted project’s database refused a step of the move. The details name PostgreSQL’s code for the reason.",
  hosted_disk_full: "The hosted project’s disk is full. Give it a larger one.",
  hosted_database_busy: "The hosted project’s database has too much to do. " + again,
  hosted_database_ended: "The hosted project’s database has ended the connection. " + again,
  hosted_password_refused: "The hosted project’s database doesn’t accept the password.",
  hosted_database_forbids:
    "The hosted project doesn’t allow something that this project’s database contains.",

  baseline_missing:
    "Kivo Desktop needs to know what a new project on Voveraze contains. Its README explains how to set that up.",
  root_certificate_missing:
    "Kivo Desktop needs the certificate of Voveraze’s databases. Its README explains how to set that up.",
  migration_selections: "Something you entered can’t be used, such as a port above 65535.",
  start_to_review: "Start the project first.",
  start_to_capture: "The project has been stopped. Start it, then resume the move.",
  start_to_resume: "The project didn’t start again after it was copied. Start it, then resume the move.",
  captured_but_stopped: "The project was copied, but didn’t start again. Start it, then resume the move.",
  changed_during_capture: "This project changed while it was copied. Review the move again.",
  source_changed: "This project has changed since the review. Review the move again.",
  destination_changed: "The hosted project has changed since the review. Review the move again.",
  destination_changed_since: "The hosted project has changed since the review. Review the move again.",
  other_move_runs: "Another project is being moved. Try again when that has ended.",
  wait_for_move: "A project is being moved. Try again when that has ended.",
  wait_for_moves: "A project is being moved. Try again when that has ended.",
  review_changed: "This move was reviewed again elsewhere. Reload the page.",
  table_gone: "A table or bucket that was chosen is no longer there. Choose again.",
  bucket_gone: "A table or bucket that was chosen is no longer there. Choose again.",
  too_many_tables: "Choose 1,000 tables at most, or all of them.",
  staging_space: "There isn’t enough disk space for the copy. Free up some space, then resume the move.",
  move_interrupted: "Kivo Desktop was closed before the move was finished.",
  move_signed_out: "You were signed out of these pages, which stopped the move.",
  capture_interrupted: "Kivo Desktop was closed while the project was copied. Start over.",
  move_timed_out: "One of the two databases took too long. " + again,
  rights_differ: different,
  contents_differ: different,
  accounts_differ: different,
  policies_differ: different,
  buckets_differ: different,
  files_differ: different,
  destination_disturbed: disturbed,
  accounts_appeared: disturbed,
  function_appeared: disturbed,
  hosted_auth_changed:
    "Somebody has changed the hosted project’s sign-in settings since the review. Set them back there, then resume the move.",
  hosted_secrets_changed:
    "Somebody has changed the hosted project’s secrets since the review. Set them back there, then resume the move.",
  hosted_storage_refused: "The hosted project’s file storage refused a file, or has trouble itself. " + again,
  too_many_moves: "There are too many old moves. Remove some of their copies.",
};

// What the system and SQLite say
const meanings: [part: string, meaning: Meaning][] = [
  ["No space left on device", full],
  ["database or disk is full", full],
];

const named = Object.entries(words).map(([name, meaning]): [string, Meaning] => [
  failures[name as FailureName],
  meaning,
]);

// What a project's database and services say. Nothing of that is about the application.
const ofProjects: [part: string, meaning: string][] = [
  [
    "it refuses the password of",
    "SQL has changed the password by which a part of the project signs in to the database. Restart the project, and the old one counts again.",
  ],
  [
    "update or delete on table",
    "Rows of another table still refer to this. Delete or change them first. The details name the table.",
  ],
  [
    "infinite recursion detected in policy",
    "Policies of two tables ask each other, so nobody can read the rows. Have one ask a function that is “security definer”, as Kivo Desktop’s examples.md shows for groups.",
  ],
  ["date/time field value out of range", "Write days as 2027-05-14."],
  ["The resource already exists", "This name is already taken."],
  [
    "contains null values",
    "The rows that are there would have no value in it. Give it a default, or let it be null.",
  ],
  ["object can't have this name", "A file can’t have this name."],
  ["exceeded the maximum allowed size", "The file is larger than the bucket allows."],
  ["file_size_limit is a number", "Enter the maximum size as a number with its unit, such as 20 MB."],
  [
    "A bucket's name has",
    "A bucket’s name can have up to 100 letters, digits and common symbols, such as hyphens.",
  ],
];

// What was taken back needs its cause, too, unless that says no more.
const takenBack: FailureName[] = [
  "settings_taken_back",
  "deployment_taken_back",
  "project_ended_by_deployment",
];

// None for what is plain already. Where a failure tells its causes, what it begins with counts.
export function inPlainWords(failure: string | Error, project?: Project): string | undefined {
  const text = typeof failure === "string" ? failure : failure.message;
  if (failure instanceof Quoted) return ofProjects.find(([part]) => text.includes(part))?.[1];
  const outcome = takenBack.find((name) => text.startsWith(failures[name]));
  if (outcome && text.includes(": ")) {
    const cause = text.slice(text.indexOf(": ") + 2);
    const meaning = cause.includes(failures.failed_start) ? "" : inPlainWords(cause, project);
    return `${words[outcome] as string} ${meaning ?? ""}`.trim();
  }
  const place = ([part]: [string, unknown]) => text.indexOf(part);
  const meaning = [...named, ...meanings]
    .filter((one) => place(one) >= 0)
    .sort((a, b) => place(a) - place(b) || b[0].length - a[0].length)[0]?.[1];
  if (typeof meaning !== "function") return meaning;
  return project && meaning(project, text);
}
