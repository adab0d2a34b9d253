// What failures mean to people who don't know how Kivo Desktop works inside.
import type { Project } from "./records";

const again = "Try it again in a moment.";
const broken = "A part of Kivo Desktop is missing, or belongs to another version. Install it again.";
const closing = "The project’s database is still closing. " + again;
const forced = "The project had to be ended by force. Its database checks itself at the next start.";

const damaged = ({ dataDirectory }: Project) =>
  `A part of the project ended with an error. Start it again; if that doesn’t help, its files may be damaged. They lie in ${dataDirectory}.`;

const meanings: [part: string, meaning: string | ((project: Project) => string)][] = [
  [
    "configured local port is already in use",
    ({ sqlPort }) =>
      `Another program uses port ${sqlPort}, where this project’s database should be. End that program, then start the project again.`,
  ],
  ["run out of disk space", "The disk is full. Make some room, then try it again."],
  ["No space left on device", "The disk is full. Make some room, then try it again."],
  ["database or disk is full", "The disk is full. Make some room, then try it again."],
  [
    "cannot access a required file",
    ({ dataDirectory }) =>
      `The project may not read or write all of its files. They lie in ${dataDirectory}.`,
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
    "The project’s password and keys lie in the key ring of this desktop, which can’t be read. Start Kivo Desktop again, and unlock the key ring when you are asked.",
  ],
  ["did not become ready within", "The project didn’t start within five minutes. Start it again."],
  ["runtime ended unexpectedly", "The project ended by itself. Start it again."],
  ["Runtime binary not found", broken],
  ["runtime missing", broken],
  ["Runtime is missing", broken],
  ["Runtime lacks", broken],
  ["Runtime build/protocol", broken],
  ["runtime handshake", broken],
  ["Invalid runtime", broken],
  [
    "requires a different runtime",
    "Another version of Kivo Desktop made this project. Only that one can start it.",
  ],
  [
    "previous settings were restored",
    "The project didn’t start with these settings, so it goes back to the ones before.",
  ],
  [
    "service restarted before the outcome",
    "Kivo Desktop ended before this was done. See how the project is, then do it again if you still want it.",
  ],
  [
    "Operation failed unexpectedly",
    "Kivo Desktop made a mistake. See how the project is, then try it again.",
  ],
  ["Enter a valid site URL", "The site needs its whole address, such as http://localhost:3000."],
  ["HTTP or HTTPS origin", "Allowed origins need their beginning, too, such as http://localhost:3000."],
  [
    "exact HTTPS origin",
    "The public address begins with https:// and ends before the first slash after that.",
  ],
  [
    "another application may be using it",
    "Another program uses the port of the projects’ APIs. End it, then start Kivo Desktop again.",
  ],
  [
    "instance owns this data directory",
    "Kivo Desktop is running already, perhaps in another session of this computer.",
  ],
  [
    "Cannot bind administration port",
    "Another program uses the port of the pages in the browser. This window does the same.",
  ],
  ["Metrics requires", "Choose a port between 1 and 65535."],
  ["Cannot bind metrics port", "Another program uses this port. Choose another one."],
  ["Too many pending operations", "Too many things are being done at once. " + again],
  ["Application is shutting down", "Kivo Desktop is quitting."],
  ["Sign in to Kivo Desktop", "You were signed out. Try it again now."],
  [
    "between 12 and 256 bytes",
    "The database password needs 12 to 256 characters. Letters with accents count double.",
  ],
  [
    "Enabled SMTP requires",
    "To send through a mail server, fill in its name and port, user and password, and the sender’s address and name.",
  ],
];

// None for what is plain already. Where a failure tells its causes, what it begins with counts.
export function inPlainWords(text: string, project?: Project) {
  const place = ([part]: [string, unknown]) => text.indexOf(part);
  const meaning = meanings.filter((one) => place(one) >= 0).sort((a, b) => place(a) - place(b))[0]?.[1];
  if (typeof meaning !== "function") return meaning;
  return project && meaning(project);
}
