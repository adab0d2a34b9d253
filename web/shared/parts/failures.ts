import known from "../../known.json";

// The application's own sentences, by the failures' names
export const { failures } = known;
export type FailureName = keyof typeof failures;

// By what the pages tell one failure from another. plain_words.ts has what they mean to people.
const kinds = {
  access: [
    "hosted_access_ended",
    "hosted_access_too_little",
    "wrong_access_token",
    "account_disconnected",
    "account_not_connected",
    "account_unreadable",
    "account_unusable",
    "account_not_renewed",
  ],
  databaseAddress: ["hosted_database_gone", "hosted_password_refused", "address_unreadable"],
  lostSecrets: [
    "secrets_missing",
    "secrets_sealed",
    "secrets_damaged",
    "vault_key_damaged",
    "vault_key_missing",
  ],
  otherTab: ["settings_changed"],
  stopped: ["stopped_early"],
  quit: ["move_stopped_by_quitting", "shutting_down"],
  review: [
    "source_changed",
    "changed_during_capture",
    "function_source_changed",
    "destination_changed",
    "destination_changed_since",
    "import_refused",
    "capture_interrupted",
    "connection_forgotten",
  ],
  signInOver: ["sign_in_expired", "sign_in_gone", "sign_in_unusable", "account_unusable"],
  starting: ["starting"],
  uploadGone: ["upload_gone"],
} satisfies Record<string, FailureName[]>;

export const isAbout = (failure: string | Error | null | undefined, what: keyof typeof kinds) => {
  const text = failure instanceof Error ? failure.message : failure;
  return kinds[what].some((name) => text?.includes(failures[name]));
};
