// What people choose in both dialogs about policies: by which column, or for whom.
import { Choice } from "../shared/parts/parts";
import { isOwner, referencesOf, refersToUsers, type Column } from "./catalogue";
import { isText } from "./column_types";
import type { Place, Rule, User } from "./policies";

// Those that may hold a user's identifier, the likeliest first.
export function ownersIn(place: Place) {
  const referring = referencesOf(place).flatMap(({ source_columns }) => source_columns);
  const likely = (column: Column) =>
    Number(isOwner(column)) * 4 +
    Number(refersToUsers(place, column.name)) * 2 +
    Number(/user|owner|author/.test(column.name));
  const found = place.columns.filter((column) => {
    const { name, format, default_value, is_generated } = column;
    if (is_generated || default_value?.includes("gen_random_uuid()")) return false;
    if (referring.includes(name)) return refersToUsers(place, name);
    return format === "uuid" || (isText(column) && /(user|owner|author).*id$/i.test(name));
  });
  found.sort((a, b) => likely(b) - likely(a));
  return { owners: found.map(({ name }) => name), likely: found[0] && likely(found[0]) ? found[0].name : "" };
}

interface OwnerProps {
  place: Place;
  value: string;
  onChange: (column: string) => void;
}

export const Owner = ({ place, value, onChange }: OwnerProps) => (
  <Choice
    label="Column with the user’s ID"
    value={value}
    options={[
      ...ownersIn(place).owners.map((name): [string, string] => [name, name]),
      ["", "A new one, user_id"],
    ]}
    onChange={onChange}
    hint={
      "Rows that a program adds belong to whoever is signed in there." +
      (value ? "" : " Existing rows belong to nobody yet.")
    }
  />
);

export const marks = (place: Place) => [
  ...place.columns
    .filter(({ format }) => format === "bool")
    .map(({ name }): [string, string] => ["is " + name, `Those where ${name} is true`]),
  ["is ", "Those where a new column, published, is true"] as [string, string],
];

// What somebody chose among all rows and those above.
export const markedBy = (extent: string): Pick<Rule, "rows" | "column"> =>
  extent.startsWith("is ") ? { rows: "marked", column: extent.slice(3) || undefined } : { rows: "all" };
export const extentOf = ({ rows, column }: Rule) => (rows === "marked" ? `is ${column}` : rows);

interface PeopleProps {
  users: User[];
  chosen: string[];
  onChange: (ids: string[]) => void;
}

export const People = ({ users, chosen, onChange }: PeopleProps) => (
  <fieldset>
    <legend>People</legend>
    {users.map(({ id, email }) => (
      <label key={id} className="option">
        <input
          type="checkbox"
          checked={chosen.includes(id)}
          required={!chosen.length}
          onChange={({ target }) =>
            onChange(target.checked ? [...chosen, id] : chosen.filter((each) => each !== id))
          }
        />
        {email}
      </label>
    ))}
    {users.length >= 20 && (
      <p className="hint">These are the latest. To choose others, put their IDs into the SQL.</p>
    )}
  </fieldset>
);
