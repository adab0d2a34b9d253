// What a review finds, in words for people, with what mends it.
import type { Choice, Finding, Selection } from "./hosted_api";
import { providers } from "../projects/sign_in_settings";

// What a press of a button changes in what is taken along. None: the user has to choose.
export interface Mend {
  title: string;
  change?: (selection: Selection) => Partial<Selection>;
  elsewhere?: boolean; // into another project
}

interface Words {
  text: string;
  mend?: Mend;
}

const another: Mend = { title: "Choose another project", elsewhere: true };
const withUsers: Mend = { title: "Include the users", change: () => ({ users: true }) };
const withoutUsers: Mend = { title: "Leave the users here", change: () => ({ users: false }) };
const withBuckets: Mend = { title: "Include the buckets", change: () => ({ buckets: true }) };
const choose: Mend = { title: "Change the selection" };

const megabytes = (text: string) => `${Number(text).toLocaleString("en")} MB`;

const findings: Record<string, Words | ((numbers: string[]) => Words)> = {
  target_not_empty: {
    text: "The hosted project isn’t empty. A move overwrites nothing, so it needs a new project.",
    mend: another,
  },
  postgres_downgrade: {
    text: "The hosted project has an older PostgreSQL than this one. Upgrade it, or create a new one.",
    mend: another,
  },
  unsupported_objects: { text: "These can’t be moved as they are. Change them, then review the move again." },
  unsupported_account_state: {
    text: "Some users are protected in ways that can’t be moved.",
    mend: withoutUsers,
  },
  users_required: {
    text: "Rows in these tables belong to users, so the users have to move, too.",
    mend: withUsers,
  },
  buckets_required: { text: "Files need their buckets.", mend: withBuckets },
  storage_users_required: {
    text: "Some files belong to users, so the users have to move, too.",
    mend: withUsers,
  },
  storage_object_ids: {
    text: "These tables refer to files by IDs, which change when the files are moved. Leave the rows of these tables here, or refer to files by their names.",
    mend: choose,
  },
  buckets_required_by_rows: {
    text: "Rows in these tables refer to buckets, so the buckets have to move, too.",
    mend: withBuckets,
  },
  disk_space: ([needed = "", free = ""]) => ({
    text: `The move needs ${megabytes(needed)} of disk space on this computer, and ${megabytes(free)} are free. Free up some space, then review the move again.`,
  }),
  missing_profiles: { text: "Users move without the rows that belong to them." },
  missing_files: { text: "Some files stay here. Rows that refer to them will lead nowhere." },
  fresh_login: { text: "Users keep their passwords, but have to sign in again." },
  capture_space: ([needed = ""]) => ({
    text: `The move takes about ${megabytes(needed)} of disk space on this computer.`,
  }),
  oauth_storage_limit: {
    text: "Voveraze doesn’t say how large a file can be. If you have very large ones, check the hosted project’s limit first.",
  },
  file_times: {
    text: "Files are created anew in the hosted project, so their dates are those of the move.",
  },
  external_effects: {
    text: "Database functions, triggers and policies move as they are. Check them for URLs and keys that only work here.",
  },
  database_settings: { text: "These settings of the database stay here:" },
};

// Sentences that stand for a finding of several kinds.
const messages: [part: string, words: Words][] = [
  [
    "Local SMTP is disabled",
    { text: "This project sends no email, so there’s no mail server to move.", mend: choose },
  ],
  [
    "cannot use a local mail server",
    {
      text: "The mail server is on your own network, where the hosted project can’t reach it. Enter another one.",
      mend: choose,
    },
  ],
  [
    "without wildcards, commas",
    { text: "Enter each redirect URL in full, without wildcards or commas.", mend: choose },
  ],
  [
    "HTTP(S) URL",
    {
      text: "The site URL or a redirect URL can’t be used. Each must be complete, such as https://example.com.",
      mend: choose,
    },
  ],
  ["SMTP password unavailable", { text: "The mail server needs a password.", mend: choose }],
  [
    "OAuth provider credential unavailable",
    { text: "A sign-in provider has no client secret. Enter one, or leave the provider out.", mend: choose },
  ],
  [
    "OAuth provider is not configured",
    { text: "A sign-in provider isn’t set up here. Enter its credentials, or leave it out.", mend: choose },
  ],
  [
    "does not expose every selected Auth setting",
    {
      text: "The hosted project doesn’t know all of the sign-in settings that were chosen. Leave some out.",
      mend: choose,
    },
  ],
  [
    "plaintext TOTP factors",
    {
      text: "Some users sign in with a phone or a passkey as well, which can’t be moved.",
      mend: withoutUsers,
    },
  ],
];

const without = (names: string[] | null, name: string) => names!.filter((one) => one !== name);

export function wordsOf({ code, message, objects }: Finding): Words {
  const known = findings[code];
  if (typeof known === "function") return known(message.match(/\d+/g) ?? []);
  if (known) return known;
  const name = objects[0] ?? "";
  if (code.startsWith("local_function_secret_"))
    return {
      text: `The secret ${name} refers to this computer. Leave it out, and set the right one in the hosted project.`,
      mend: {
        title: "Leave it out",
        change: ({ functionSecrets }) => ({ functionSecrets: without(functionSecrets, name) }),
      },
    };
  if (code.startsWith("unsupported_function_"))
    return {
      text: `Voveraze doesn’t take the edge function ${name}: ${message.slice(message.indexOf(": ") + 2)}`,
      mend: { title: "Leave it out", change: ({ functions }) => ({ functions: without(functions, name) }) },
    };
  const meaning = messages.find(([part]) => message.includes(part))?.[1];
  return meaning ?? { text: message, ...(code === "auth_schema" && { mend: withoutUsers }) };
}

// ------------------------------------------------------------------------------ Single things

const things: [pattern: RegExp, text: string][] = [
  [
    /^File owners cannot be preserved .*/,
    "Files would lose their owners, because this account or token can’t read the project’s secrets. Use another one, or leave the files here",
  ],
  [/^Some selected files belong to users missing .*/, "Files of users who no longer exist"],
  [/^Storage custom metadata must be .*/, "Files with more than 2 KB of metadata of their own"],
  [/^Extension (\S+) requires a dedicated .*/, "Extension $1"],
  [/^Encrypted or non-TOTP MFA .*/, "A second step by phone or passkey"],
  [
    /^(.+): (.+) depends on (.+)\. Include its rows.*/,
    "$1: its rows refer to those of $3, which have to move, too",
  ],
  [/^(.+): (.+) references an omitted bucket.*/, "$1: its rows refer to a bucket that would stay here"],
  [/^(.+) takes a superuser, .*/s, "$1: only a superuser can create it, and hosted projects have none"],
  [
    /^Enable matching extension (\S+) (\S+) .*, in the schema (.+)/,
    "Extension $1: enable version $2 in the hosted project, in the schema $3",
  ],
  [/^Enable matching extension (\S+) (\S+) .*/, "Extension $1: enable version $2 in the hosted project"],
  [/^Unqualified managed-schema customization: (.+)/, "$1: it isn’t as the platform made it"],
  [/^Missing managed-schema baseline object: (.+)/, "$1: it’s missing here"],
  [/^Bucket (.+) has ownership or advanced settings.*/, "Bucket $1: it has an owner or special settings"],
  [
    /^Storage object (.+) exceeds destination transfer limit/,
    "File $1: the hosted project doesn’t allow files that large",
  ],
  [/^Storage object (.+) cannot be copied: .*/, "File $1: its name or its metadata can’t be moved"],
];

export function thing(raw: string) {
  const text = raw.replace(/"([a-z_]\w*)"/g, "$1"); // simple names need no quotes
  const known = things.find(([pattern]) => pattern.test(text));
  return known ? text.replace(...known) : text;
}

// ------------------------------------------------------------------------------ Afterwards

// What is left to do by hand, where it has anything to do with what was taken along.
const steps: [pattern: RegExp, text: string, applies?: (selection: Selection) => boolean][] = [
  [
    /^Switch application .*/,
    "Try everything with the hosted project first. Then give your app its URL and keys, which its dashboard shows.",
  ],
  [
    /^Test anonymous and signed-in .*/,
    "Check that users see what they should, signed in and not, and that they can open their files.",
  ],
  [/^Configure domains.*/, "Set up domains, network restrictions and backups there."],
  [
    /^Check the destination plan.*/,
    "Check that the organization’s plan has enough room for the database and the files.",
  ],
  [
    /^SMTP credentials .*/,
    "Have the hosted project send you an email. Its mail server may not know it yet.",
    ({ smtp }) => smtp,
  ],
  [
    /^Test deployed Edge Functions.*/,
    "Try the edge functions there. They have other limits, and reach other servers.",
  ],
  [/^Redeploy 1 omitted .*/, "One edge function has stayed here. Deploy it there yourself if you need it."],
  [
    /^Redeploy (\d+) omitted .*/,
    "$1 edge functions have stayed here. Deploy those there yourself that you need.",
  ],
  [/^Register (\S+) with (\S+), .*/, "Enter $1 at $2 as a redirect URL, then try to sign in with it."],
  [/^Only selected table rows .*/, "Refresh the materialized views there. They have arrived empty."],
  [/^Local gateway .*/, "Saved SQL, allowed origins and backups stay here."],
  [
    /^The local project remains .*/,
    "This project stays here. What has changed in it since it was copied hasn’t moved.",
  ],
];

// What isn't known here comes first, as it was told.
export function stepsOf(checklist: string[], selection: Selection) {
  const known = steps.filter(([, , applies]) => applies?.(selection) !== false);
  const others = checklist.filter((step) => !steps.some(([pattern]) => pattern.test(step)));
  const all = known.flatMap(([pattern, text]) =>
    checklist.filter((step) => pattern.test(step)).map((step) => step.replace(pattern, text)),
  );
  return [...others, ...all].map((step) =>
    step.replace(/(?<= at )\w+(?= as a )/, (name) => providers[name] ?? name),
  );
}

export const withSelection = (choice: Choice, change: Partial<Selection>): Choice => ({
  ...choice,
  selection: { ...choice.selection, ...change },
});
