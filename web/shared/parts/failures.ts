import list from "../../../common/failures.h?raw";

// The application's own sentences, by the failures' names
export const failures = new Map(
  [...list.matchAll(/^ +\{"(\w+)", "(.+)"\},$/gm)].map((row) => [row[1]!, row[2]!]),
);

// By what the pages tell one failure from another: names, or pieces of the application's sentences. plain_words.ts
// has what they mean to people, and words_test.mjs finds all of them where they are told.
const pieces = {
  access: [
    "hosted_access_ended",
    "hosted_access_too_little",
    "wrong_access_token",
    "account_disconnected",
    "account_unreadable",
    "account_unusable",
    "account_not_renewed",
    "Voveraze account sign-in",
  ],
  databaseAddress: ["hosted_database_gone", "database connection"],
  exists: ["already exists"],
  lostSecrets: [
    "Project credentials missing",
    "Cannot unlock project credentials",
    "Invalid encrypted credential record",
    "Vault key must contain",
    "secrets that need it",
  ],
  otherTab: ["settings_changed"],
  quit: ["application was quitting", "shutting_down"],
  review: ["prepare a new", "already exists", "connection_forgotten"],
  signInOver: ["sign_in_expired", "Account sign-in not found", "Invalid "],
  starting: ["Starting the local runtime"],
  uploadGone: ["Upload missing or expired"],
};

export const isAbout = (failure: string | Error | null | undefined, what: keyof typeof pieces) => {
  const text = failure instanceof Error ? failure.message : failure;
  return pieces[what].some((piece) => text?.includes(failures.get(piece) ?? piece));
};
