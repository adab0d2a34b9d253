// What a press of a button can mend of what a review has found, by the finding's code. The sentences come with the
// findings (core/moves/review/findings.cpp).
import type { Choice, Finding, Selection } from "./hosted_api";

// What it changes in what is taken along. None: the user has to choose.
export interface Mend {
  title: string;
  change?: (selection: Selection) => Partial<Selection>;
  elsewhere?: boolean; // into another project
}

const another: Mend = { title: "Choose another project", elsewhere: true };
const withUsers: Mend = { title: "Include the users", change: () => ({ users: true }) };
const withoutUsers: Mend = { title: "Leave the users here", change: () => ({ users: false }) };
const withBuckets: Mend = { title: "Include the buckets", change: () => ({ buckets: true }) };
const choose: Mend = { title: "Change the selection" };

const mends: Record<string, Mend> = {
  target_not_empty: another,
  postgres_downgrade: another,
  unsupported_account_state: withoutUsers,
  users_required: withUsers,
  buckets_required: withBuckets,
  storage_users_required: withUsers,
  storage_object_ids: choose,
  buckets_required_by_rows: withBuckets,
  auth_schema: withoutUsers,
  auth_settings: choose,
};

const without = (names: string[] | null, name: string) => names!.filter((one) => one !== name);

export function mendOf({ code, objects }: Finding): Mend | undefined {
  const name = objects[0] ?? "";
  if (code.startsWith("local_function_secret_"))
    return {
      title: "Leave it out",
      change: ({ functionSecrets }) => ({ functionSecrets: without(functionSecrets, name) }),
    };
  if (code.startsWith("unsupported_function_"))
    return { title: "Leave it out", change: ({ functions }) => ({ functions: without(functions, name) }) };
  return mends[code];
}

export const withSelection = (choice: Choice, change: Partial<Selection>): Choice => ({
  ...choice,
  selection: { ...choice.selection, ...change },
});
