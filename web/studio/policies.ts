// Who can use the rows of a table by the project's API: its policies, as people say them and as SQL. In the same way,
// those of storage.objects say who can use the files of a bucket.
import {
  isKey,
  isOwner,
  referencesOf,
  refersToUsers,
  tablesKnown,
  type Column,
  type Table,
} from "./catalogue";
import { isText } from "./column_types";
import { literal, look, name } from "./database";
import { nameOf } from "./rows";

// What the policies are for: a table, or the files of a bucket.
export type Place = Pick<Table, "schema" | "name" | "kind" | "columns" | "relationships"> & {
  bucket?: string;
  isPublic?: boolean; // anyone can open its files by their links
  askers?: number[]; // tables whose policies ask these rows: if those here asked back, they would never end
};

export const isOfFiles = (place: Place) => nameOf(place) === "storage.objects";

const files = { schema: "storage", name: "objects", kind: "table" as const, columns: [], relationships: [] };
export const filesOf = (bucket?: string, isPublic = false): Place => ({ ...files, bucket, isPublic });

// ------------------------------------------------------------------------------------------- Users

const like = (text: string, pattern: RegExp) => Number(pattern.test(text));

// The columns that may hold a user's identifier, or those of several, the likeliest first.
export function ownerColumns(place: Pick<Place, "schema" | "name" | "columns" | "relationships">) {
  const referring = referencesOf(place).flatMap(({ source_columns }) => source_columns);
  const likely = (column: Column) =>
    Number(isOwner(column)) * 4 +
    Number(refersToUsers(place, column.name)) * 2 +
    like(column.name, /user|owner|author|member/);
  return place.columns
    .filter((column) => {
      const { name, format, default_value, is_generated } = column;
      if (is_generated || default_value?.includes("gen_random_uuid()")) return false;
      if (referring.includes(name)) return refersToUsers(place, name);
      return /^_?uuid$/.test(format) || (isText(column) && /(user|owner|author).*id$/i.test(name));
    })
    .map((column) => ({ column, likely: likely(column) }))
    .sort((a, b) => b.likely - a.likely);
}

// Whether a row is a user's own by this column rather than by any other. Nothing stands for a new one.
export function isTheOwner(table?: Parameters<typeof ownerColumns>[0], name?: string) {
  if (!table || !name) return true;
  if (nameOf(table) === "storage.objects") return /^owner/.test(name);
  const columns = ownerColumns(table);
  const likely = columns.find(({ column }) => column.name === name)?.likely ?? 0;
  return !columns.some((each) => each.column.name !== name && each.likely && each.likely >= likely);
}

// The columns that may say who is a member, where a table has members: those of its key first, and last who adds them.
export function personsIn(table: Table) {
  const those = ownerColumns(table).filter(({ column }) => column.format === "uuid");
  const rank = (column: Column) => Number(isKey(table, column)) * 2 - Number(isOwner(column));
  return those.some(({ likely }) => likely)
    ? those
        .map(({ column }) => column)
        .sort((a, b) => rank(b) - rank(a))
        .map(({ name }) => name)
    : [];
}

// ------------------------------------------------------------------------------------------- Rules

const commands = {
  all: "",
  read: " for select",
  add: " for insert",
  change: " for update",
  delete: " for delete",
};
export type Deed = keyof typeof commands;
export const changes: Deed[] = ["add", "change", "delete"];

// Another table's row, which has in `key` what stands in `column` here.
export interface Parent {
  schema: string;
  table: string;
  key: string;
  column: string;
  members?: Members; // where those see it who stand there, not all who can read it
}

// A table that says in `person` who belongs to which row, as `column` refers to that.
export interface Members {
  schema: string;
  table: string;
  column: string;
  person: string;
}

// Which rows: all, or some by a column that holds a user's identifier, holds several, is true or isn't.
export interface Extent {
  rows: "all" | "own" | "named" | "marked" | "unmarked";
  column?: string; // none for a new one
  of?: Parent; // then it says so of that row, and counts for who can read it
  within?: Parent[]; // whoever has it has to read those rows, too
}

// What these pages can write, and understand where others have written it.
export interface Rule extends Extent {
  who: "everyone" | "users" | "people"; // users are signed in
  people?: string[]; // the identifiers of chosen users
  deed: Deed;
}

export type Condition = Partial<Rule> & { bucket?: string }; // without `rows` if it's of another kind

const part = String.raw`(?:\w+|"(?:[^"]|"")+")`;
const column = String.raw`\(?((?!true\b|false\b)${part})\)?(?:::text)?`;
const user = String.raw`\(*(?: ?SELECT )?auth\.uid\(\)(?: AS uid)?\)*(?:::text)?`;
const id = String.raw`'[\w-]{36}'::uuid`;
const people = new RegExp(String.raw`^\(${user} = (${id}|ANY \(ARRAY\[${id}(?:, ${id})*\]\))\)$`);
const extents: [Extent["rows"], RegExp][] = [
  ["own", new RegExp(String.raw`^\((?:${column} = ${user}|${user} = ${column})\)$`)],
  ["named", new RegExp(String.raw`^\(${user} = ANY \(${column}\)\)$`)],
  ["marked", new RegExp(String.raw`^(?:${column}|\(${column} (?:= true|IS TRUE)\))$`)],
  ["unmarked", new RegExp(String.raw`^\(${column} IS NOT TRUE\)$`)],
];
export const inBucket =
  /^\((?:\(bucket_id = '((?:[^']|'')*)'::text\) AND (.*)|bucket_id = '((?:[^']|'')*)'::text)\)$/s;
const bucketsIn = /^\(bucket_id = (?:ANY \(ARRAY\[)?((?:'(?:[^']|'')*'::text(?:, )?)+)[\])]+$/;

// Whether a condition lets through nothing but files of other buckets.
export function isElsewhere({ bucket }: Place, text: string): boolean {
  if (bucket === undefined) return false;
  const [, those] = bucketsIn.exec(text) ?? [];
  if (those) return !those.includes(literal(bucket));
  // Each half of an AND or OR stands in parentheses, as both do together.
  const halves: string[] = [];
  let [depth, from, by] = [0, 1, ""];
  for (const { 0: token, index } of text.matchAll(/'(?:[^']|'')*'|"(?:[^"]|"")*"|[()]| AND | OR /g)) {
    if (token === "(") depth++;
    else if (token === ")") depth--;
    else if (depth === 1 && token.startsWith(" ")) {
      halves.push(text.slice(from, index));
      [from, by] = [index + token.length, token];
    }
  }
  halves.push(text.slice(from, -1));
  const isIt = (half: string) => isElsewhere({ bucket } as Place, half);
  return by === " AND " ? halves.some(isIt) : by === " OR " && halves.every(isIt);
}

const ofParent = new RegExp(
  String.raw`^\(EXISTS \( SELECT(?: 1)?\s+FROM (?:(${part})\.)?(${part})\s+` +
    String.raw`WHERE \(?\((${part})\.(${part}) = (${part})\.(${part})\)(?: AND (.*)\))?\)\)$`,
  "s",
);

const unquoted = (text: string) => text.replace(/^"(.*)"$/s, (_, quoted) => quoted.replaceAll('""', '"'));

function parentIn(text: string, place: Place): Condition | undefined {
  const [, schema = "public", table, ...rest] = ofParent.exec(text) ?? [];
  if (!table) return;
  const [one, ofOne, other, ofOther, more] = rest as [string, string, string, string, string?];
  const names = [table, name(place.name)];
  const isTurned = one !== table;
  if (String(isTurned ? [other, one] : [one, other]) !== String(names) || table === names[1]) return;
  const [key, column] = isTurned ? [ofOther, ofOne] : [ofOne, ofOther];
  const named = new RegExp(`(?<![\\w"])${table.replace(/\W/g, "\\$&")}\\.`, "g");
  const condition = more ? conditionIn(more.replace(named, ""), place) : { rows: "all" as const };
  if (!condition.rows || condition.of || condition.people) return;
  const of = {
    schema: unquoted(schema),
    table: unquoted(table),
    key: unquoted(key),
    column: unquoted(column),
  };
  return { ...condition, of };
}

// Policies that ask each other's tables never end. So those about members ask a function, which reads past them.
let functions: Record<string, Members | null> = {}; // whom those ask that there are, by their calls

// One that asks the same, or a new one under a name that no other has.
function functionOf({ table, members }: Parent) {
  const { schema, table: asked, column, person } = members!;
  const found = Object.entries(functions).find(
    ([, known]) =>
      known?.schema === schema && known.table === asked && known.column === column && known.person === person,
  );
  const callOf = (title: string) => `public.${name(title)}()`;
  const isUsed = (title: string) => callOf(title) in functions;
  return found
    ? { call: found[0], isNew: false }
    : { call: callOf(unusedName(`${table}_in_${asked}`, isUsed)), isNew: true };
}

// As long as the database lets it be, with a number where another has it.
function unusedName(whole: string, isUsed: (name: string) => boolean) {
  const shortened = (end: string) => {
    const isTooLong = (text: string) => new TextEncoder().encode(text + end).length > 63;
    if (!isTooLong(whole)) return whole + end;
    const letters = [...whole];
    while (isTooLong(letters.join("") + "…")) letters.pop();
    return letters.join("").replace(/ \S*$/, "…") + end; // sentences end with a word
  };
  let unused = shortened("");
  for (let number = 2; isUsed(unused); number++) unused = shortened(` ${number}`);
  return unused;
}

const asking = new RegExp(String.raw`^\((${part}) IN \( SELECT (${part}\.${part}\(\)) AS ${part}\)\)$`);
const question = new RegExp(
  String.raw`^BEGIN ATOMIC\s+SELECT (?:${part}\.)?(${part})(?: AS ${part})?\s+FROM (${part})\.(${part})\s+` +
    String.raw`WHERE \((?:${part}\.)?(${part}) = auth\.uid\(\)\);\s+END$`,
);

function membersAskedBy(body: string | null): Members | null {
  const found = question.exec(body ?? "");
  if (!found) return null;
  const [column, schema, table, person] = found.slice(1).map(unquoted) as [string, string, string, string];
  return { schema, table, column, person };
}

function membersIn(text: string, place: Place): Condition | undefined {
  const [, mine, call] = asking.exec(text) ?? [];
  const members = call && functions[call];
  if (!members) return;
  const there = tableOf(members);
  const key = there && referencesOf(there).find(({ source_columns }) => source_columns[0] === members.column);
  if (!key) return;
  const of = {
    schema: key.target_table_schema,
    table: key.target_table_name,
    key: key.target_columns[0]!,
    column: unquoted(mine!),
    members,
  };
  const isOfGroup =
    of.schema === place.schema && of.table === place.name
      ? of.column === of.key
      : referencesOf(place).some(
          (each) =>
            each.source_columns[0] === of.column &&
            each.target_table_schema === of.schema &&
            each.target_table_name === of.table,
        );
  return isOfGroup ? { rows: "all", who: "users", of } : undefined;
}

const isGroup = ({ members }: Parent) => Boolean(members);
const further = new RegExp(String.raw` AND (?=\((?:EXISTS|${part} IN|\(${part} IS NULL\) OR) )`);
const orNone = new RegExp(String.raw`^\(\((${part}) IS NULL\) OR (.*)\)$`, "s");

// What a condition means, as the database writes it.
export function conditionIn(text: string, place: Place): Condition {
  const [, some, rest = "true", whole] = (isOfFiles(place) && inBucket.exec(text)) || [];
  const bucket = some ?? whole;
  if (bucket !== undefined) return { ...conditionIn(rest, place), bucket: bucket.replaceAll("''", "'") };
  const by = (pattern: RegExp) => pattern.exec(text)?.slice(1).find(Boolean);
  if (text === "true") return { rows: "all" };
  if (by(people)) return { rows: "all", who: "people", people: by(people)!.match(/[\w-]{36}/g)! };
  const [, first, others] = /^\((\(.*?\)|\w+|".*?") AND (.*)\)$/s.exec(text) ?? [];
  if (first) {
    const mine = conditionIn(first, place);
    const shared = others!.split(further).map((each) => {
      const [, none, asked = each] = (mine.who && orNone.exec(each)) || []; // nobody else has those of nothing
      const found = membersIn(asked, place) ?? parentIn(asked, place);
      return none && unquoted(none) !== found?.of?.column ? undefined : found;
    });
    const within = shared.flatMap((each) => (each?.rows === "all" && each.of ? [each.of] : []));
    const isKnown = within.length === shared.length && (within.length === 1 || !within.some(isGroup));
    if (!isKnown || !mine.rows || mine.rows === "all" || mine.of) return {};
    return { ...(within.some(isGroup) && { who: "users" }), ...mine, within };
  }
  for (const [rows, pattern] of extents) {
    const column = by(pattern);
    if (column)
      return { rows, column: unquoted(column), ...(/own|named/.test(rows) && { who: "users" as const }) };
  }
  return membersIn(text, place) ?? parentIn(text, place) ?? {};
}

export const added: Partial<Record<Extent["rows"], string>> = { own: "user_id", marked: "published" }; // where a table has no such column

function conditionOf({ bucket, columns, name: mine }: Place, { people, rows, column, of, within }: Rule) {
  const isOfText =
    !of && (bucket !== undefined || columns.some((each) => each.name === column && isText(each)));
  const shown = name(column ?? added[rows] ?? "");
  const user = "(select auth.uid())";
  const conditions = {
    all: people && `${user} in (${people.map(literal).join(", ")})`,
    own: `${shown} = ${user}${isOfText ? "::text" : ""}`,
    named: `${user} = any (${shown})`,
    marked: shown,
    unmarked: `${shown} is not true`,
  };
  const all = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(" and ");
  const seen = ({ schema, table, key, column, members }: Parent, more?: string) =>
    members
      ? `${name(column)} in (select ${functionOf({ schema, table, key, column, members }).call})`
      : `exists (select from ${name(schema)}.${name(table)} where ` +
        `${all(`${name(table)}.${name(key)} = ${name(mine)}.${name(column)}`, more)})`;
  const condition = of ? seen(of, conditions[rows]) : conditions[rows];
  // People can also have rows that belong to nothing.
  const isOptional = (parent: Parent) =>
    isPersonal({ rows }) && columns.some((each) => each.name === parent.column && each.is_nullable);
  const parents = (within ?? []).map((parent) =>
    isOptional(parent) ? `(${name(parent.column)} is null or ${seen(parent)})` : seen(parent),
  );
  return all(bucket !== undefined && `bucket_id = ${literal(bucket)}`, condition, ...parents) || "true";
}

// ------------------------------------------------------------------------------------------- Words

export const listed = (texts: string[]) => new Intl.ListFormat("en-GB").format(texts);

// `all` is what those do who can do all but reading.
export const wordsOf = (place: Place) =>
  isOfFiles(place)
    ? { rows: "files", read: "see", add: "upload", change: "replace", all: ["upload", "delete"] }
    : { rows: "rows", read: "read", add: "add", change: "edit", all: ["change"] };

export const tableOf = ({ schema, table }: { schema: string; table: string }) =>
  tablesKnown().find((each) => each.schema === schema && each.name === table);

// Whether another column of the table refers to the same rows as this one.
export function isOneOfSome(table: Parameters<typeof referencesOf>[0], column: string) {
  const targets = referencesOf(table).map((key): [column: string, target: string] => [
    key.source_columns[0]!,
    `${name(key.target_table_schema)}.${name(key.target_table_name)}`,
  ]);
  const target = targets.find(([each]) => each === column)?.[1];
  return targets.some(([each, other]) => each !== column && other === target);
}

// "in members". Where that names several people, or several such rows, it says which are meant.
function inMembers({ column, person, ...members }: Members) {
  const there = tableOf(members);
  const persons = there ? personsIn(there) : [];
  return (
    (persons.some((each) => each !== person) ? `as ${person} ` : "") +
    `in ${members.table}${there && isOneOfSome(there, column) ? ` by ${column}` : ""}`
  );
}

const seers = ({ members }: Parent) =>
  members ? `that name them ${inMembers(members)}` : "that they can read";
const belonging = (place: Place, { column }: Parent, usual: string) =>
  isOneOfSome(place, column) ? `whose ${column} is among` : usual;

// "of films and halls that they can read"
export function sayWithin(place: Place, parents: Parent[], isNew = false) {
  const usual = isNew ? "in" : "of";
  const those = parents.map((each, index) => {
    const words = belonging(place, each, usual);
    return index && words === usual ? each.table : `${words} ${each.table}`;
  });
  return `${listed(those)} ${seers(parents[0]!)}`;
}

// "all rows", "rows where seen is true", "rows of their own lists"
export function sayExtent(place: Place, condition: Condition, isNew = false): string {
  const { rows, column, of, within } = condition;
  const mine = wordsOf(place).rows;
  if (of?.members && of.table === place.name) return `${mine} ${seers(of)}`;
  if (within) {
    const theirs = sayExtent(place, { rows, column }, isNew);
    const which = isPersonal({ rows: rows! }) ? "" : ","; // "rows where seen is true, of films"
    return `${theirs}${which} ${sayWithin(place, within, isNew)}`;
  }
  const refersTo = (table: Parent) =>
    isOfFiles(place) ||
    referencesOf(place).some(
      (key) => key.source_columns.includes(table.column) && key.target_table_name === table.table,
    );
  if (of && !of.members && !refersTo(of))
    return rows === "all"
      ? `${mine} with ${of.table} that they can read`
      : rows === "own" || rows === "named"
        ? `${mine} that name them in ${of.table}`
        : `${mine} with ${sayExtent(place, { rows, column }).replace(mine, of.table)}`;
  const things = of?.table ?? mine;
  const owned = of ? tableOf(of) : place;
  const words = {
    all: of ? `${things} ${seers(of)}` : isNew ? things : `all ${things}`,
    own: !isTheOwner(owned, column)
      ? `${things} with their ID in ${column}`
      : isNew && !of
        ? `${things} of their own`
        : `their own ${things}`,
    named: `${things} that name them in ${column}`,
    marked: `${things} where ${column ?? added.marked} is true`,
    unmarked: `${things} where ${column} isn’t true`,
  };
  return (of ? `${mine} ${belonging(place, of, isNew ? "to" : "of")} ` : "") + words[rows!];
}

// "read and change their own rows", "add rows". Who can do all but reading does what `all` says.
export function phrases(
  place: Place,
  deeds: Deed[],
  extent: (isNew: boolean) => string,
  all = wordsOf(place).all,
) {
  const words = wordsOf(place);
  const isWhole = changes.every((deed) => deeds.includes(deed));
  const some = (["change", "delete"] as const).filter((deed) => deeds.includes(deed));
  const old = [
    ...(deeds.includes("read") ? [words.read] : []),
    ...(isWhole ? all : some.map((deed) => (deed === "change" ? words.change : deed))),
  ];
  return [
    ...(old.length ? [`${listed(old)} ${extent(false)}`] : []),
    ...(deeds.includes("add") && !isWhole ? [`${words.add} ${extent(true)}`] : []),
  ];
}

const phrase = (...what: Parameters<typeof phrases>) => listed(phrases(...what));

export const deedsOf = (deed: Deed): Deed[] => (deed === "all" ? ["read", ...changes] : [deed]);

export interface User {
  id: string;
  email: string;
}

// Whether each user has others of the rows.
export const isPersonal = ({ rows }: Extent) => rows === "own" || rows === "named";

export const visitors = "Visitors who aren’t signed in";
export const groups = { everyone: "Everyone", users: "Signed-in users" };
export const emailsOf = (users: User[], ids: string[]) =>
  listed(ids.map((id) => users.find((user) => user.id === id)?.email ?? `User ${id}`));

export function sayRule(place: Place, rule: Rule, users: User[]) {
  const who = rule.who === "people" ? emailsOf(users, rule.people!) : groups[rule.who];
  const can = phrase(place, deedsOf(rule.deed), (isNew) => sayExtent(place, rule, isNew));
  return `${isPersonal(rule) ? "Users" : who} can ${can}`;
}

// Whether rows have to belong to whoever adds them. Others may be named there, too, such as a message's recipient.
export const ownsAdded = ({ deed, column, of, ...extent }: Rule) =>
  isPersonal(extent) && !of && (!column || deed === "all" || deed === "add");

const typeOfKey = (group: Parent) =>
  tableOf(group)!.columns.find(({ name }) => name === group.key)!.declared_type;

interface Known {
  users: User[];
  names: string[]; // of other policies
}

// The function that a rule about members takes, where there is none yet. It follows when columns get other names.
function functionFor({ of, within }: Rule) {
  const group = [of, ...(within ?? [])].find((each) => each?.members);
  const { call, isNew } = group ? functionOf(group) : {};
  if (!group || !isNew) return [];
  const { schema, table, column, person } = group.members!;
  return [
    `create function ${call} returns setof ${typeOfKey(group)}\n` +
      `  language sql stable security definer set search_path = ''\n  begin atomic\n` +
      `    select ${name(column)} from ${name(schema)}.${name(table)} where ${name(person)} = auth.uid();\n  end;`,
  ];
}

// Policies that make the rules, and what these take.
export const sqlOf = (place: Place, rules: Rule[], known: Known) => [
  ...new Set(rules.flatMap(functionFor)),
  ...rules.map((rule) => policyOf(place, rule, known)),
];

// A policy under a name that no other has, and the column that it takes.
function policyOf(place: Place, rule: Rule, { users, names }: Known) {
  const table = nameOf(place);
  const columns: Partial<Record<Extent["rows"], string>> = {
    own: `add ${added.own} uuid default auth.uid() references auth.users on delete set null`,
    marked: `add ${added.marked} boolean not null default false`,
  };
  const column = place.columns.find(({ name }) => name === rule.column);
  const fills = ownsAdded(rule) && column && !isOwner(column);
  const owner = rule.rows === "named" ? "array[auth.uid()]" : "auth.uid()";
  const change = rule.column
    ? fills && `alter ${name(rule.column)} set default ${owner}`
    : columns[rule.rows];
  const whole = (place.bucket === undefined ? "" : place.bucket + ": ") + sayRule(place, rule, users);
  const unique = unusedName(whole, (name) => names.includes(name));
  return (
    (change ? `alter table ${table} ${change};\n` : "") +
    `create policy ${name(unique)} on ${table}${commands[rule.deed]}` +
    `${rule.who === "everyone" ? "" : " to authenticated"}\n` +
    `  ${rule.deed === "add" ? "with check" : "using"} (${conditionOf(place, rule)});`
  );
}

// ----------------------------------------------------------------------------------------- Reading

// One that somebody has made, in whatever way.
export interface Policy {
  name: string;
  deed: Deed;
  roles: string[]; // "public" is everybody
  anon: boolean; // whether it is for whoever has the anonymous key
  authenticated: boolean;
  restrictive: boolean;
  using: string | null; // the condition for rows that there are
  check: string | null; // and for new ones, if that is another
  meaning?: Condition; // where there is no SQL yet
}

export type Role = "anon" | "authenticated";

export interface Access {
  exposed: boolean; // by the API, as its schema is
  guarded: boolean; // by row-level security, which a view can ask of the tables behind it
  policies: Policy[];
  names: string[]; // of those for other buckets, too
  anon: Deed[]; // what the anonymous key may do, as far as policies agree
  authenticated: Deed[];
  narrow: { role: Role; deed: Deed; columns: string[] }[]; // what they may do only with some columns
  users: (User & { claims?: string })[]; // the latest, and those whom policies name
  askers: number[]; // tables whose policies ask these rows
  others: string[]; // views and partitions that show some of the rows by their own rules
  above: string[]; // tables whose rows take some of these along when people delete them, whatever the policies say
}

export async function readAccess(place: Place): Promise<Access | null> {
  const isFor = (role: string) =>
    `exists (select from unnest(polroles) r where r = 0 or pg_has_role('${role}', r, 'usage')) as ${role}`;
  // Many views can be written through. The bits say whether this one can.
  const allowed = (role: Role) =>
    "(select coalesce(json_agg(deed), '[]') from (values ('read', 'select', 0), ('add', 'insert', 8), " +
    "('change', 'update', 4), ('delete', 'delete', 16)) _(deed, privilege, bit) " +
    `where has_schema_privilege('${role}', relnamespace, 'usage') and (has_table_privilege('${role}', c.oid, privilege) ` +
    `or has_any_column_privilege('${role}', c.oid, nullif(privilege, 'delete'))) ` +
    `and pg_relation_is_updatable(c.oid, true) & bit = bit) as ${role}`;
  const narrow =
    "(select coalesce(json_agg(n), '[]') from (select role, deed, array_agg(attname order by attnum) as columns " +
    "from (values ('anon'), ('authenticated')) _(role), (values ('read', 'select'), ('add', 'insert'), " +
    "('change', 'update')) __(deed, privilege), pg_attribute where attrelid = c.oid and attnum > 0 and not attisdropped " +
    "and not has_table_privilege(role, c.oid, privilege) and has_column_privilege(role, c.oid, attnum, privilege) " +
    "group by role, deed) n) as narrow";
  const chosen =
    "select id[1]::uuid from pg_policy, regexp_matches(concat(pg_get_expr(polqual, polrelid), " +
    "pg_get_expr(polwithcheck, polrelid)), '''([0-9a-f-]{36})''::uuid', 'g') id where polrelid = c.oid";
  // Who reads a table asks its policies for reading, and so on.
  const asking =
    "from pg_policy p join pg_depend d on classid = 'pg_policy'::regclass and objid = p.oid and " +
    "refclassid = 'pg_class'::regclass and refobjid <> polrelid and polcmd in ('r', '*')";
  const askers =
    `with recursive askers as (select polrelid ${asking} where refobjid = c.oid ` +
    `union select p.polrelid ${asking} join askers on refobjid = askers.polrelid) select polrelid::int8 from askers`;
  const isExposed = (schema: string) =>
    `${schema} in (select btrim(s, ' "') from string_to_table(` +
    "coalesce(nullif(current_setting('pgrst.db_schemas', true), ''), 'public'), ',') s)";
  // Views ask for their owner's rights, and partitions don't know the policies of the whole, nor this theirs.
  const others =
    "with recursive wholes as (select c.oid as id union select inhparent from pg_inherits join wholes on inhrelid = id), " +
    "pieces as (select c.oid as id union select inhrelid from pg_inherits join pieces on inhparent = id), " +
    "showing as (select id from wholes union select id from pieces union select ev_class from showing " +
    "join pg_depend on refclassid = 'pg_class'::regclass and refobjid = id and classid = 'pg_rewrite'::regclass " +
    "join pg_rewrite w on w.oid = objid) select o.relname from showing join pg_class o on o.oid = id " +
    `join pg_namespace n on n.oid = o.relnamespace where id <> c.oid and ${isExposed("nspname")} ` +
    "and case when o.relkind = 'v' then not coalesce((select option_value::bool from pg_options_to_table(o.reloptions) " +
    "where option_name = 'security_invoker'), false) else not o.relrowsecurity or " +
    "exists (select from pg_policy where polrelid = o.oid) end and exists (select from (values ('anon'), " +
    "('authenticated')) _(role) where has_schema_privilege(role, n.oid, 'usage') and (has_any_column_privilege(role, " +
    "o.oid, 'select, insert, update') or has_table_privilege(role, o.oid, 'delete'))) order by 1";
  const above =
    "with recursive taking as (select conrelid, confrelid from pg_constraint where contype = 'f' and confdeltype = 'c'), " +
    "ways as (select confrelid as above, confrelid as top from taking where conrelid = c.oid and confrelid <> c.oid " +
    "union select above, confrelid from ways join taking on conrelid = top) " +
    "select distinct a.relname from ways join pg_class a on a.oid = above join pg_class o on o.oid = top " +
    `join pg_namespace n on n.oid = o.relnamespace where ${isExposed("nspname")} and exists (select from ` +
    "(values ('anon'), ('authenticated')) _(role) where has_schema_privilege(role, n.oid, 'usage') and " +
    "has_table_privilege(role, o.oid, 'delete') and (not o.relrowsecurity or exists (select from pg_policy, " +
    "unnest(polroles) r where polrelid = o.oid and polpermissive and polcmd in ('d', '*') " +
    "and (r = 0 or pg_has_role(role, r, 'usage'))))) order by 1";
  const { rows } = await look(
    `select ${isExposed(literal(place.schema))} as exposed, ` +
      "relrowsecurity or relkind = 'v' and coalesce((select option_value::bool " +
      "from pg_options_to_table(reloptions) where option_name = 'security_invoker'), false) as guarded, " +
      "(select coalesce(json_agg(p order by name), '[]') from (select polname as name, case polcmd " +
      "when 'r' then 'read' when 'a' then 'add' when 'w' then 'change' when 'd' then 'delete' else 'all' end as deed, " +
      "array(select coalesce(rolname, 'public') from unnest(polroles) r left join pg_roles on oid = r order by 1) as roles, " +
      `${isFor("anon")}, ${isFor("authenticated")}, not polpermissive as restrictive, ` +
      'pg_get_expr(polqual, polrelid) as "using", pg_get_expr(polwithcheck, polrelid) as "check" ' +
      `from pg_policy where polrelid = c.oid) p) as policies, ${allowed("anon")}, ${allowed("authenticated")}, ${narrow}, ` +
      "(select coalesce(json_agg(u), '[]') from (select id, email, json_build_object('sub', id, 'role', 'authenticated', " +
      "'email', email, 'app_metadata', raw_app_meta_data, 'user_metadata', raw_user_meta_data, 'aal', 'aal1')::text " +
      "as claims from auth.users where email <> '' and id = any (array(select id from auth.users where email <> '' " +
      `order by created_at desc limit 20) || array(${chosen})) order by created_at desc) u) as users, ` +
      `to_json(array(${askers})) as askers, to_json(array(${others})) as others, ` +
      `to_json(array(${above})) as above, ` +
      "(select coalesce(json_object_agg(f.oid::regprocedure::text, case when prosecdef then pg_get_function_sqlbody(f.oid) " +
      "end), '{}') from pg_proc f where pronamespace = to_regnamespace('public') and pronargs = 0) as functions " +
      `from pg_class c where oid = to_regclass(${literal(nameOf(place))})`,
  );
  const found = rows[0] as unknown as
    (Omit<Access, "names"> & { functions: Record<string, string | null> }) | undefined;
  if (!found) return null;
  const { functions: bodies, ...access } = found;
  functions = Object.fromEntries(Object.entries(bodies).map(([call, body]) => [call, membersAskedBy(body)]));
  const concerns = ({ restrictive, using, check }: Policy) =>
    restrictive || [using, check].some((text) => text && !isElsewhere(place, text));
  const { policies } = access;
  return { ...access, policies: policies.filter(concerns), names: policies.map(({ name }) => name) };
}

// What goes with a table: where it has members, the functions that ask it, unless policies of others need them.
export async function sqlBeforeDrop(table: Table) {
  const access = await readAccess(table);
  const asking = Object.entries(functions).filter(
    ([call, members]) =>
      members?.schema === table.schema && members.table === table.name && call.includes("_in_"), // as these pages call them
  );
  if (!access || !asking.length) return "";
  const own = access.names.map((policy) => `drop policy ${name(policy)} on ${nameOf(table)};\n`);
  return [...own, ...asking.map(([call]) => `drop function ${call};\n`)].join("");
}

const audiences: Record<string, keyof typeof groups> = {
  public: "everyone",
  "anon,authenticated": "everyone",
  authenticated: "users",
};

// The rule that a policy is, if these pages could have made it.
export function ruleOf(place: Place, policy: Policy): (Rule & Condition) | null {
  const { deed, roles, restrictive, using, check } = policy;
  const text = using ?? check;
  const who = audiences[String(roles)];
  if (!who || restrictive || text === null || (check ?? text) !== text) return null;
  const condition = conditionIn(text, place);
  return condition.rows ? { who, deed, ...condition, rows: condition.rows } : null;
}

// The policy as somebody would write it.
export function textOf(place: Place, { name: title, deed, roles, restrictive, using, check }: Policy) {
  const to = roles.map((role) => (role === "public" ? role : name(role))).join(", ");
  return (
    `create policy ${name(title)} on ${nameOf(place)}${restrictive ? " as restrictive" : ""}${commands[deed]} to ${to}` +
    `${using === null ? "" : `\n  using (${using})`}${check === null ? "" : `\n  with check (${check})`};\n`
  );
}

// Whether it's about these rows or files alone.
export const isOnlyFor = (place: Place, { using, check }: Policy) =>
  conditionIn(using ?? check ?? "", place).bucket === place.bucket;

// "Everyone can read rows that meet:" goes on with conditions of another kind.
export function sayPolicy(place: Place, policy: Policy, users: User[]) {
  const rule = ruleOf(place, policy);
  const elsewhere = place.bucket === undefined && rule?.bucket !== undefined;
  if (rule) return (elsewhere ? rule.bucket + ": " : "") + sayRule(place, rule, users);
  const roles = String(policy.roles);
  const who = audiences[roles]
    ? groups[audiences[roles]]
    : roles === "anon"
      ? visitors
      : `Who has the role ${policy.roles.join(" or ")}`;
  const extent = `${policy.restrictive ? "only " : ""}${wordsOf(place).rows} that meet:`;
  return `${who} can ${phrase(place, deedsOf(policy.deed), () => extent)}`;
}

// Whether its name says the same, be it cut or with a bucket in front.
export function isNamedSo({ name: title }: Policy, said: string) {
  const begun = title.replace(/…( \d+)?$/, "");
  return begun === title ? title.endsWith(said) : said.startsWith(begun.replace(/^.*?: /, ""));
}
