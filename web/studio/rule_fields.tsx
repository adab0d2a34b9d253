// What people choose in both dialogs about policies: which rows, and for whom.
import { useState } from "react";
import { Choice } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { referencesOf, refersToUsers, tablesKnown, targetOf, type Column, type Table } from "./catalogue";
import { isText } from "./column_types";
import { literal, look, name } from "./database";
import {
  isOneOfSome,
  isPersonal,
  listed,
  ownerColumns,
  ownsAdded,
  personsIn,
  sayExtent,
  sayWithin,
  tableOf,
  type Deed,
  type Extent,
  type Parent,
  type Place,
  type Rule,
  type User,
} from "./policies";

const ownedBy = ({ name, format }: Column): Extent => ({
  rows: format === "_uuid" ? "named" : "own",
  column: name,
});

// The rows of other tables that these refer to, but for those that stand for users.
const parentsOf = (place: Place) =>
  referencesOf(place).flatMap((key): { table: Table; of: Parent }[] => {
    const [column, ...more] = key.source_columns;
    const table = targetOf(key);
    if (!table || more.length || table.name === place.name || refersToUsers(place, column!)) return [];
    return [
      {
        table,
        of: { schema: table.schema, table: table.name, key: key.target_columns[0]!, column: column! },
      },
    ];
  });

const ownersBy = (place: Place, isLikely: boolean) =>
  ownerColumns(place)
    .filter(({ likely }) => Boolean(likely) === isLikely)
    .map(({ column }) => ownedBy(column));

// Rows that likely belong to a user each: by a column, or with the row that they refer to. The likeliest come first.
export function likelyOwnersIn(place: Place): Extent[] {
  if (place.bucket !== undefined) return [{ rows: "own", column: "owner_id" }];
  const parents = askedBy(place).flatMap(({ table, of }) => {
    const owner = ownerColumns(table).find(({ column, likely }) => likely && !isText(column));
    return owner ? [{ ...ownedBy(owner.column), of }] : [];
  });
  const mine = ownersBy(place, true);
  // Whose own row makes him a member of any group could let himself in.
  return groupAdmitting(place) ? [...parents, ...mine] : [...mine, ...parents];
}

// But for others whom rows only name, such as a message's recipient.
export function ownersIn(place: Place): Extent[] {
  const columns = ownerColumns(place);
  const isOnlyNamed = (name?: string) =>
    columns.some(({ column, likely }) => column.name === name && likely < columns[0]!.likely);
  return likelyOwnersIn(place).filter(({ of, column }) => of || !isOnlyNamed(column));
}

// What else can say so: a new column, and any that holds identifiers.
export const otherOwnersIn = (place: Place): Extent[] => [{ rows: "own" }, ...ownersBy(place, false)];

// Only where people can read what such rows refer to: else strangers could add theirs to anything.
export function withParents(place: Place, owner: Extent): Extent {
  const within = place.bucket === undefined && !owner.of ? askedBy(place).map(({ of }) => of) : [];
  return within.length ? { ...owner, within } : owner;
}

// Those of them that policies here can ask, as theirs don't ask these rows.
const askedBy = (place: Place) => parentsOf(place).filter(({ table }) => !place.askers?.includes(table.id));

// Rows of groups, whose members stand in a table of their own: that itself, the groups, and what refers to them.
function groupsOf(place: Place): Parent[] {
  const parents = parentsOf(place).map(({ of }) => of);
  return tablesKnown().flatMap((table) => {
    const says = table.columns.some((column) => isText(column) && !/role|status/.test(column.name));
    const isOther = says || /vote|like|cheer|fav|rating|score|bookmark|reaction|request/i.test(table.name);
    if (isOther || table.kind !== "table" || table.schema !== place.schema) return [];
    const groups = parentsOf(table).filter(({ of }) => !isOneOfSome(table, of.column)); // as matches name two teams
    const isNamedSo =
      /member|participa|guest|collab|help|editor|view|reader|friend|player|student|pupil|shar|enrol|invit/i.test(
        table.name,
      );
    const inKey = (one: string) => table.primary_keys.some(({ name }) => name === one);
    return personsIn(table).flatMap((person) =>
      groups.flatMap(({ table: group, of }) => {
        if (!isNamedSo && !(inKey(person) && inKey(of.column))) return [];
        const members = { schema: table.schema, table: table.name, column: of.column, person };
        const { schema, name } = group;
        if (name === place.name && schema === place.schema)
          return [{ schema, table: name, key: of.key, column: of.key, members }];
        return parents
          .filter((parent) => parent.table === name && parent.schema === schema && parent.key === of.key)
          .map((parent) => ({ ...parent, members }));
      }),
    );
  });
}

// The table of the groups, if these rows say who belongs to which.
const groupAdmitting = (place: Place) =>
  groupsOf(place).find(({ members }) => members!.table === place.name)?.table;

// Rows that keep the names of files: in a column that is called so, or in one that no two rows have alike.
const namingFiles = ({ askers }: Place) =>
  tablesKnown().flatMap(({ id, schema, name, kind, columns, primary_keys }): Parent[] => {
    const texts = columns.filter(isText);
    const key =
      texts.find((each) => /photo|picture|image|avatar|file|path/i.test(each.name)) ??
      texts.find((each) => each.is_unique && !primary_keys.some((key) => key.name === each.name));
    const isAsked = key && kind !== "foreign table" && schema === "public" && !askers?.includes(id);
    return isAsked ? [{ schema, table: name, key: key.name, column: "name" }] : [];
  });

// Rows and files that belong to others which people can read, and those of groups.
export const sharedIn = (place: Place) =>
  (place.bucket === undefined
    ? [...askedBy(place).map(({ of }) => of), ...groupsOf(place)]
    : namingFiles(place)
  ).map((of): Extent => ({ rows: "all", of }));

// The same, and then only where they can read what the rows belong to.
const alsoWithin = (place: Place, extent: Extent): Extent[] => [
  extent,
  ...[
    askedBy(place).map(({ of }) => of),
    ...groupsOf(place)
      .filter(({ table }) => table !== place.name)
      .map((group) => [group]),
  ]
    .filter(({ length }) => length)
    .map((within) => ({ ...extent, within })),
];

// What users can have to themselves.
export const personalIn = (place: Place): Extent[] =>
  place.bucket !== undefined
    ? likelyOwnersIn(place)
    : [...likelyOwnersIn(place), ...otherOwnersIn(place)].flatMap((owner) =>
        owner.of || !owner.column ? [owner] : alsoWithin(place, owner),
      );

// By columns that say so, or the contrary.
export const markedIn = ({ columns }: Place) =>
  columns
    .filter(({ format }) => format === "bool")
    .flatMap(({ name }): Extent[] => [
      { rows: "marked", column: name },
      { rows: "unmarked", column: name },
    ]);

const everything: Extent = { rows: "all" };

export const partsIn = (place: Place): Extent[] =>
  place.bucket !== undefined
    ? [everything, ...sharedIn(place)]
    : [
        everything,
        ...sharedIn(place),
        ...markedIn(place).flatMap((each) => (each.rows === "marked" ? alsoWithin(place, each) : [each])),
        ...(place.columns.some(({ format }) => format === "bool") ? [] : [{ rows: "marked" as const }]),
      ];

function labelOf(place: Place, extent: Extent) {
  const { rows, column, of, within } = extent;
  if (place.bucket === undefined && isPersonal(extent) && !of)
    return (
      (rows === "named"
        ? `Those that name them in ${column}`
        : `Those with their ID in ${column ?? "a new column, user_id"}`) +
      (within ? `, ${sayWithin(place, within)}` : "")
    );
  if (rows === "marked" && !column) return "Those where a new column, published, is true";
  const words = sayExtent(place, extent);
  return words.startsWith("all ")
    ? "All"
    : isPersonal(extent) && !of
      ? "Their own"
      : words.replace(/^\w+/, "Those");
}

export const extentOf = ({ rows, column, of, within }: Extent): Extent => ({ rows, column, of, within });

// Tells apart what isn't the same.
export function codeOf({ who, deed, people, rows, column, of, within }: Partial<Rule> & Extent) {
  const partsOf = (one: Parent) => {
    const { schema, table, column, person } = one.members ?? {};
    return [one.schema, one.table, one.key, one.column, schema, table, column, person];
  };
  return JSON.stringify([who, deed, people, rows, column, of && partsOf(of), within?.map(partsOf).sort()]);
}
const isSame = (one: Extent, other: Extent) => codeOf(extentOf(one)) === codeOf(extentOf(other));

// A row shows the file that it names, whoever has added it.
function hintOfNames({ bucket }: Place, { schema, table, key }: Parent) {
  const there = tableOf({ schema, table });
  if (bucket === undefined || there?.columns.find(({ name }) => name === key)?.is_unique) return "";
  return there?.kind === "table"
    ? ` Whoever adds ${table} sees the files that he names there. So that nobody names another’s, make them ` +
        `unique in SQL: alter table ${name(table)} add unique (${name(key)})`
    : ` Where people add the rows behind ${table} themselves, ${key} should be unique there, or they can name, and ` +
        "so see, others’ files.";
}

// What else to know of it.
export function hintOf(place: Place, rule: Rule) {
  const { rows, column, of, within } = rule;
  if (rows === "all" && of && !of.members)
    return `If you let more people read ${of.table} later, they get these, too.` + hintOfNames(place, of);
  if (rows === "all" && of) return `Whoever can add rows to ${of.members!.table} decides who is named there.`;
  if (place.bucket !== undefined || !ownsAdded(rule)) return "";
  const group = groupAdmitting(place);
  const which = within?.some(({ table }) => table === group)
    ? `the ${group} that he can read`
    : `any of the ${group}`;
  return (
    (group && !within?.some(({ members }) => members) ? `Anybody can add himself to ${which} then. ` : "") +
    "Rows that a program adds belong to whoever is signed in there." +
    (within
      ? ` People can move their own to other ${listed(within.map(({ table }) => table))}, but not give them away.`
      : "") +
    (column ? "" : " Existing rows belong to nobody yet.")
  );
}

interface WhichProps {
  place: Place;
  label: string;
  value: Extent;
  deed: Deed;
  extents: Extent[];
  onChange: (extent: Extent) => void;
}

export function Which({ place, label, value, deed, extents, onChange }: WhichProps) {
  const all = extents.some((each) => isSame(each, value)) ? extents : [value, ...extents];
  return (
    <Choice
      label={label}
      value={codeOf(value)}
      options={all.map((each): [string, string] => [codeOf(each), labelOf(place, each)])}
      onChange={(code) => onChange(all.find((each) => codeOf(each) === code)!)}
      hint={hintOf(place, { who: "users", deed, ...value })}
    />
  );
}

// ------------------------------------------------------------------------------------------ People

const most = 20; // which are shown at a time

const find = async (text: string, signal: AbortSignal) =>
  (
    await look(
      `select id, email from auth.users where strpos(lower(email), lower(${literal(text)})) > 0 ` +
        `order by email limit ${most}`,
      signal,
    )
  ).rows as unknown as User[];

// Those who were chosen, and the users among whom to choose: these, and whoever is looked for.
export function usePeople(users: User[], chosen: string[] = []) {
  const [ids, choose] = useState(chosen);
  const [found, add] = useState<User[]>([]);
  const known = [...users, ...found.filter(({ id }) => !users.some((user) => user.id === id))];
  return { users: known, latest: users, ids, choose, add };
}

export function People({ users, latest, ids, choose, add }: ReturnType<typeof usePeople>) {
  const [wanted, want] = useState("");
  const { value: found } = useLoaded(
    async (signal) => {
      if (!wanted.trim()) return null;
      const found = await find(wanted.trim(), signal);
      add((before) => [...before, ...found.filter(({ id }) => !before.some((user) => user.id === id))]);
      return found;
    },
    [wanted],
  );
  const shown = found ?? latest;
  const others = users.filter((user) => ids.includes(user.id) && !shown.some(({ id }) => id === user.id));
  return (
    <fieldset>
      <legend>People</legend>
      {latest.length >= most && (
        <input
          type="search"
          aria-label="Search people"
          placeholder="Search by email address"
          value={wanted}
          onChange={({ target }) => want(target.value)}
        />
      )}
      {[...others, ...shown].map(({ id, email }) => (
        <label key={id} className="option">
          <input
            type="checkbox"
            checked={ids.includes(id)}
            onChange={({ target }) =>
              choose(target.checked ? [...ids, id] : ids.filter((each) => each !== id))
            }
          />
          {email}
        </label>
      ))}
      {!ids.length && <p className="hint">Choose at least one.</p>}
      {found?.length === 0 && <p className="hint">Nobody has such an address.</p>}
    </fieldset>
  );
}
