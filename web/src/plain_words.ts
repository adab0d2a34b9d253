// What failures mean to people who don't know how Kivo Desktop works inside.
import type { Project } from "./records";

const again = "Try again in a moment.";
const broken = "A part of Kivo Desktop is missing or belongs to another version. Install Kivo Desktop again.";
const closing = "The project’s database is still shutting down. " + again;
const forced =
  "The project didn’t stop by itself and had to be forced to. Its database repairs itself at the next start.";

const damaged = ({ dataDirectory }: Project) =>
  `A part of the project failed. Start it again. If that doesn’t help, its files in ${dataDirectory} may be damaged.`;

const meanings: [part: string, meaning: string | ((project: Project) => string)][] = [
  [
    "configured local port is already in use",
    ({ sqlPort }) =>
      `Another program is using port ${sqlPort}, which this project’s database needs. Close that program, then start the project again.`,
  ],
  ["run out of disk space", "The disk is full. Free up some space, then try again."],
  ["No space left on device", "The disk is full. Free up some space, then try again."],
  ["database or disk is full", "The disk is full. Free up some space, then try again."],
  [
    "cannot access a required file",
    ({ dataDirectory }) =>
      `Kivo Desktop isn’t allowed to read or write some of the project’s files in ${dataDirectory}.`,
  ],
  ["still holds this project's database lock", closing],
  ["still owns this project's data", closing],
  ["did not shut down cleanly", forced],
  ["exceeded its shutdown deadline", forced],
  ["exited before it was ready", damaged],
  ["service exited with code", damaged],
  ["service failed during shutdown", damaged],
  [
    "Credential store unavailable",
    "The project’s password and keys are in this desktop’s keyring, which can’t be read. Restart Kivo Desktop, and unlock the keyring when asked.",
  ],
  ["did not become ready within", "The project didn’t start within five minutes. Start it again."],
  ["runtime ended unexpectedly", "The project stopped unexpectedly. Start it again."],
  ["Runtime binary not found", broken],
  ["runtime missing", broken],
  ["Runtime is missing", broken],
  ["Runtime lacks", broken],
  ["Runtime build/protocol", broken],
  ["runtime handshake", broken],
  ["Invalid runtime", broken],
  [
    "requires a different runtime",
    "This project was created by another version of Kivo Desktop, and only that version can start it.",
  ],
  [
    "previous settings were restored",
    "The project didn’t start with the new settings, so the old ones were restored.",
  ],
  [
    "service restarted before the outcome",
    "Kivo Desktop was closed before this was finished. Check the project, then try again if necessary.",
  ],
  [
    "Operation failed unexpectedly",
    "Something went wrong in Kivo Desktop. Check the project, then try again.",
  ],
  ["Enter a valid site URL", "The site URL must be complete, such as http://localhost:3000."],
  [
    "HTTP or HTTPS origin",
    "Allowed origins must begin with http:// or https://, such as http://localhost:3000.",
  ],
  [
    "exact HTTPS origin",
    "The public URL must begin with https:// and have nothing after the host name, such as https://api.example.com.",
  ],
  [
    "another application may be using it",
    "Another program is using the port that the projects’ APIs need. Close it, then start Kivo Desktop again.",
  ],
  [
    "instance owns this data directory",
    "Kivo Desktop is already running, perhaps for another user session on this computer.",
  ],
  [
    "Cannot bind administration port",
    "Another program is using the port that these pages need in a browser. Everything works in this window, too.",
  ],
  ["Metrics requires", "Choose a port between 1 and 65535."],
  ["Cannot bind metrics port", "Another program is using this port. Choose a different one."],
  ["Cannot bind MCP port", "Another program is using the port for assistants. Choose a different one below."],
  ["Choose an unused MCP port", "Kivo Desktop itself is using this port. Choose a different one."],
  [
    "Remote MCP origin requires",
    "The public URL must begin with https:// and have nothing after the host name, such as https://kivo.example.com.",
  ],
  [
    "Endpoint changed",
    "The server’s address has changed since you connected this assistant. Connect it again under Assistants.",
  ],
  [
    "Request not found",
    "It may already have been answered, or it took too long. Have your assistant ask again.",
  ],
  ["OAuth capacity reached", "Too many programs are asking for a connection. Try again in a few minutes."],
  [
    "previous deployment restored",
    "The new version didn’t start, so the one before was put back, if there was one. The log says why.",
  ],
  ["Dependency preparation failed", "What the function imports couldn’t be fetched. The log says why."],
  ["exceeded five minutes", "Fetching what the function imports took more than five minutes. " + again],
  ["operation_cancelled", "You cancelled it. Everything is as it was."],
  [
    "functions_capacity",
    "Only four functions can run at a time, in all projects together. Stop another project, or delete a function.",
  ],
  [
    "Function changed",
    "This function was changed elsewhere since you opened it. Copy what you need, then discard your changes to see the new version.",
  ],
  ["Damaged prepared dependency", "Files of this function are damaged. Deploy it again."],
  ["never prepared", "This function can’t run yet. Deploy it again."],
  ["before changing the runtime", "Other projects use the functions’ runtime. Stop them, then try again."],
  ["addon_incompatible", "The functions’ runtime doesn’t work on this computer."],
  [
    "Settings changed in another tab",
    "The project’s settings were changed elsewhere. Reload the page, then try again.",
  ],
  [
    "Invalid function name",
    "A function’s name has small letters, digits and hyphens, and begins with a letter.",
  ],
  ["reserved function secret name", "This name can’t be used for a secret. Choose a different one."],
  ["Too many pending operations", "Kivo Desktop is busy. " + again],
  ["Application is shutting down", "Kivo Desktop is quitting."],
  ["Sign in to Kivo Desktop", "You were signed out. Try again."],
  ["Use a backup passphrase", "A passphrase needs at least 12 characters, and 256 at most."],
  [
    "Cannot decrypt backup",
    "This passphrase doesn’t open the backup. Check it and try again.",
  ],
  ["Invalid encrypted backup", "This file isn’t a backup of a project, or it’s damaged."],
  ["passphrase-encrypted backup is required", "This file isn’t a backup of a project."],
  ["The backup is damaged", "The backup’s file is damaged, or a part of it is missing."],
  [
    "Backup requires a different runtime",
    "This backup was made by another version of Kivo Desktop, and only that version can restore it.",
  ],
  [
    "Start this project once",
    "This project has never run, so there is nothing to back up yet. Start it first.",
  ],
  ["Two backup transfers", "Two backups are already on their way. Try again when they have arrived."],
  [
    "existing transfers first",
    "Four backups are waiting to be downloaded or restored. Each is removed after an hour.",
  ],
  [
    "between 12 and 256 bytes",
    "The database password must have 12 to 256 characters. Accented letters count as two or more.",
  ],
  [
    "Enabled SMTP requires",
    "To send email through an SMTP server, fill in all of its fields: server, port, username, password, and the sender’s address and name.",
  ],
];

// None for what is plain already. Where a failure tells its causes, what it begins with counts.
export function inPlainWords(text: string, project?: Project) {
  const place = ([part]: [string, unknown]) => text.indexOf(part);
  const meaning = meanings.filter((one) => place(one) >= 0).sort((a, b) => place(a) - place(b))[0]?.[1];
  if (typeof meaning !== "function") return meaning;
  return project && meaning(project);
}
