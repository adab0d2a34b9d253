// Who can use the rows of a table by the project's API: its policies, as people say them and as SQL. In the same way,
// those of storage.objects say who can use the files of a bucket.
import { isOwner, referencesOf, tablesKnown, type Table } from "./catalogue";
import { isText } from "./column_types";
import { literal, look, name } from "./database";
import { nameOf } from "./rows";

// What the policies are for: a table, or the files of a bucket.
export type Place = Pick<Table, "schema" | "name" | "kind" | "columns" | "relationships"> & {
  bucket?: string;
  isPublic?: boolean; // anyone can open its files by their links
};

export const isOfFiles = (place: Place) => nameOf(place) === "storage.objects";

const files = { schema: "storage", name: "objects", kind: "table" as const, columns: [], relationships: [] };
export const filesOf = (bucket?: string, isPublic = false): Place => ({ ...files, bucket, isPublic });

// ------------------------------------------------------------------------------------------- Rules

const commands = {
  all: "",
  read: " for select",
  add: " for insert",
  change: " for update",
  delete: " for delete",
};
export type Deed = keyof typeof commands;
const changes: Deed[] = ["add", "change", "delete"];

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
  within?: Parent; // whoever has it has to read that row, too
}

// What these pages can write, and understand where others have written it.
export interface Rule extends Extent {
  who: "everyone" | "users" | "people"; // users are signed in
  people?: string[]; // the identifiers of chosen users
  deed: Deed;
}

type Condition = Partial<Rule> & { bucket?: string }; // without `rows` if it's of another kind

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
const inBucket =
  /^\((?:\(bucket_id = '((?:[^']|'')*)'::text\) AND (.*)|bucket_id = '((?:[^']|'')*)'::text)\)$/s;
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
const functionOf = ({ table, members }: Parent) =>
  name("public") + "." + name(`${table}_in_${members!.table}`);
const questionOf = ({ schema, table, column, person }: Members) =>
  `select ${name(column)} from ${name(schema)}.${name(table)} where ${name(person)} = auth.uid()`;

let questions: Record<string, string> = {}; // that the functions of policies ask, by their names
const asking = new RegExp(String.raw`^\((${part}) IN \( SELECT (?:public\.)?(${part})\(\) AS ${part}\)\)$`);
const question = new RegExp(
  String.raw`^\s*select (${part}) from (${part})\.(${part}) where (${part}) = auth\.uid\(\)\s*$`,
);

function membersIn(text: string): Condition | undefined {
  const [, mine, asked] = asking.exec(text) ?? [];
  const found = asked && question.exec(questions[unquoted(asked)] ?? "");
  if (!found) return;
  const [column, schema, table, person] = found.slice(1).map(unquoted) as [string, string, string, string];
  const there = tablesKnown().find((each) => each.schema === schema && each.name === table);
  const key = there && referencesOf(there).find(({ source_columns }) => source_columns[0] === column);
  if (!key) return;
  const of = {
    schema: key.target_table_schema,
    table: key.target_table_name,
    key: key.target_columns[0]!,
    column: unquoted(mine!),
    members: { schema, table, column, person },
  };
  return { rows: "all", who: "users", of };
}

// What a condition means, as the database writes it.
function conditionIn(text: string, place: Place): Condition {
  const [, some, rest = "true", whole] = (isOfFiles(place) && inBucket.exec(text)) || [];
  const bucket = some ?? whole;
  if (bucket !== undefined) return { ...conditionIn(rest, place), bucket: bucket.replaceAll("''", "'") };
  const by = (pattern: RegExp) => pattern.exec(text)?.slice(1).find(Boolean);
  if (text === "true") return { rows: "all" };
  if (by(people)) return { rows: "all", who: "people", people: by(people)!.match(/[\w-]{36}/g)! };
  const [, first, second] = /^\((\(.*?\)) AND (\((?:EXISTS|[^()]* IN) .*\))\)$/s.exec(text) ?? [];
  if (first) {
    const [mine, shared] = [conditionIn(first, place), membersIn(second!) ?? parentIn(second!, place)];
    return mine.who === "users" && !mine.of && shared?.rows === "all" ? { ...mine, within: shared.of } : {};
  }
  for (const [rows, pattern] of extents) {
    const column = by(pattern);
    if (column)
      return { rows, column: unquoted(column), ...(/own|named/.test(rows) && { who: "users" as const }) };
  }
  return membersIn(text) ?? parentIn(text, place) ?? {};
}

const added: Partial<Record<Extent["rows"], string>> = { own: "user_id", marked: "published" }; // where a table has no such column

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
      ? `${name(column)} in (select ${functionOf({ schema, table, key, column, members })}())`
      : `exists (select from ${name(schema)}.${name(table)} where ` +
        `${all(`${name(table)}.${name(key)} = ${name(mine)}.${name(column)}`, more)})`;
  const condition = of ? seen(of, conditions[rows]) : conditions[rows];
  return (
    all(bucket !== undefined && `bucket_id = ${literal(bucket)}`, condition, within && seen(within)) || "true"
  );
}

// ------------------------------------------------------------------------------------------- Words

export const listed = (texts: string[]) => new Intl.ListFormat("en-GB").format(texts);

// `all` is what those do who can do all but reading.
export const wordsOf = (place: Place) =>
  isOfFiles(place)
    ? { rows: "files", read: "see", add: "upload", all: ["upload", "delete"] }
    : { rows: "rows", read: "read", add: "add", all: ["change"] };

// "all rows", "rows where seen is true", "rows of their own lists"
export function sayExtent(place: Place, condition: Condition, isNew = false): string {
  const { rows, column, of, within } = condition;
  const mine = wordsOf(place).rows;
  const seers = ({ members }: Parent) =>
    members ? `that name them in ${members.table}` : "that they can read";
  if (of?.members && of.table === place.name) return `${mine} ${seers(of)}`;
  if (within)
    return `${sayExtent(place, { rows, column }, isNew)} ${isNew ? "in" : "of"} ${within.table} ${seers(within)}`;
  const refersTo = (table: Parent) =>
    isOfFiles(place) || referencesOf(place).some((key) => key.source_columns.includes(table.column));
  if (of && !of.members && !refersTo(of))
    return rows === "all"
      ? `${mine} with ${of.table} that they can read`
      : rows === "own" || rows === "named"
        ? `${mine} that name them in ${of.table}`
        : `${mine} with ${sayExtent(place, { rows, column }).replace(mine, of.table)}`;
  const things = of?.table ?? mine;
  const words = {
    all: of ? `${things} ${seers(of)}` : isNew ? things : `all ${things}`,
    own: isNew && !of ? `${things} of their own` : `their own ${things}`,
    named: `${things} that name them in ${column}`,
    marked: `${things} where ${column ?? added.marked} is true`,
    unmarked: `${things} where ${column} isn’t true`,
  };
  return (of ? `${mine} ${isNew ? "to" : "of"} ` : "") + words[rows!];
}

// "read and change their own rows", "add rows"
function phrases(place: Place, deeds: Deed[], extent: (isNew: boolean) => string) {
  const words = wordsOf(place);
  const isWhole = changes.every((deed) => deeds.includes(deed));
  const old = [
    ...(deeds.includes("read") ? [words.read] : []),
    ...(isWhole ? words.all : deeds.filter((deed) => deed === "change" || deed === "delete")),
  ];
  return [
    ...(old.length ? [`${listed(old)} ${extent(false)}`] : []),
    ...(deeds.includes("add") && !isWhole ? [`${words.add} ${extent(true)}`] : []),
  ];
}

const phrase = (...what: Parameters<typeof phrases>) => listed(phrases(...what));

const deedsOf = (deed: Deed): Deed[] => (deed === "all" ? ["read", ...changes] : [deed]);

export interface User {
  id: string;
  email: string;
}

// Whether each user has others of the rows.
export const isPersonal = ({ rows }: Extent) => rows === "own" || rows === "named";

const visitors = "Visitors who aren’t signed in";
const groups = { everyone: "Everyone", users: "Signed-in users" };
const emailsOf = (users: User[], ids: string[]) =>
  listed(ids.map((id) => users.find((user) => user.id === id)?.email ?? `User ${id}`));

export function sayRule(place: Place, rule: Rule, users: User[]) {
  const who = rule.who === "people" ? emailsOf(users, rule.people!) : groups[rule.who];
  const can = phrase(place, deedsOf(rule.deed), (isNew) => sayExtent(place, rule, isNew));
  return `${isPersonal(rule) ? "Users" : who} can ${can}`;
}

const typeOfKey = ({ schema, table, key }: Parent) =>
  tablesKnown()
    .find((each) => each.schema === schema && each.name === table)!
    .columns.find(({ name }) => name === key)!.declared_type;

// A policy that makes the rule, under a name that no other has, and the column that it takes.
export function sqlOf(place: Place, rule: Rule, { users, names }: { users: User[]; names: string[] }) {
  const table = nameOf(place);
  const columns: Partial<Record<Extent["rows"], string>> = {
    own: `add ${added.own} uuid default auth.uid() references auth.users on delete set null`,
    marked: `add ${added.marked} boolean not null default false`,
  };
  const column = place.columns.find(({ name }) => name === rule.column);
  const fills = isPersonal(rule) && !rule.of && column && !isOwner(column);
  const owner = rule.rows === "named" ? "array[auth.uid()]" : "auth.uid()";
  const change = rule.column
    ? fills && `alter ${name(rule.column)} set default ${owner}`
    : columns[rule.rows];
  const whole = (place.bucket === undefined ? "" : place.bucket + ": ") + sayRule(place, rule, users);
  const shortened = (end: string) => {
    const letters = [...whole];
    while (new TextEncoder().encode(letters.join("") + end).length > 63) letters.pop(); // as the database would
    return letters.join("") + end;
  };
  let unique = shortened("");
  for (let number = 2; names.includes(unique); number++) unique = shortened(` ${number}`);
  const group = [rule.of, rule.within].find((each) => each?.members);
  return (
    (change ? `alter table ${table} ${change};\n` : "") +
    (group
      ? `create or replace function ${functionOf(group)}() returns setof ${typeOfKey(group)}\n` +
        `  language sql stable security definer set search_path = ''\n  as ${literal(questionOf(group.members!))};\n`
      : "") +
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
}

export interface Access {
  exposed: boolean; // by the API, as its schema is
  guarded: boolean; // by row-level security
  open: boolean; // a view that shows what its owner may see
  policies: Policy[];
  names: string[]; // of those for other buckets, too
  anon: Deed[]; // what the anonymous key may do, as far as policies agree
  authenticated: Deed[];
  users: (User & { claims: string })[]; // the latest, and those whom policies name
}

export async function readAccess(place: Place): Promise<Access | null> {
  const isFor = (role: string) =>
    `exists (select from unnest(polroles) r where r = 0 or pg_has_role('${role}', r, 'usage')) as ${role}`;
  const allowed = (role: string) =>
    "(select coalesce(json_agg(deed), '[]') from (values ('read', 'select'), ('add', 'insert'), ('change', 'update'), " +
    `('delete', 'delete')) _(deed, privilege) where has_schema_privilege('${role}', relnamespace, 'usage') ` +
    `and has_table_privilege('${role}', c.oid, privilege)) as ${role}`;
  const chosen =
    "select id[1]::uuid from pg_policy, regexp_matches(concat(pg_get_expr(polqual, polrelid), " +
    "pg_get_expr(polwithcheck, polrelid)), '''([0-9a-f-]{36})''::uuid', 'g') id where polrelid = c.oid";
  const { rows } = await look(
    `select ${literal(place.schema)} = any(regexp_split_to_array(coalesce(current_setting('pgrst.db_schemas', true), ` +
      "'public'), '\\s*,\\s*')) as exposed, relrowsecurity as guarded, relkind = 'm' or relkind = 'v' and not coalesce(" +
      "(select option_value::bool from pg_options_to_table(reloptions) where option_name = 'security_invoker'), false) " +
      "as open, (select coalesce(json_agg(p order by name), '[]') from (select polname as name, case polcmd " +
      "when 'r' then 'read' when 'a' then 'add' when 'w' then 'change' when 'd' then 'delete' else 'all' end as deed, " +
      "array(select coalesce(rolname, 'public') from unnest(polroles) r left join pg_roles on oid = r order by 1) as roles, " +
      `${isFor("anon")}, ${isFor("authenticated")}, not polpermissive as restrictive, ` +
      'pg_get_expr(polqual, polrelid) as "using", pg_get_expr(polwithcheck, polrelid) as "check" ' +
      `from pg_policy where polrelid = c.oid) p) as policies, ${allowed("anon")}, ${allowed("authenticated")}, ` +
      "(select coalesce(json_agg(u), '[]') from (select id, email, json_build_object('sub', id, 'role', 'authenticated', " +
      "'email', email, 'app_metadata', raw_app_meta_data, 'user_metadata', raw_user_meta_data, 'aal', 'aal1')::text " +
      "as claims from auth.users where email <> '' and id = any (array(select id from auth.users where email <> '' " +
      `order by created_at desc limit 20) || array(${chosen})) order by created_at desc) u) as users, ` +
      "(select coalesce(json_object_agg(proname, prosrc), '{}') from pg_proc where pronamespace = 'public'::regnamespace " +
      "and prosecdef and exists (select from pg_policy where polrelid = c.oid and strpos(concat(" +
      "pg_get_expr(polqual, polrelid), pg_get_expr(polwithcheck, polrelid)), proname || '()') > 0)) as functions " +
      `from pg_class c where oid = to_regclass(${literal(nameOf(place))})`,
  );
  const access = rows[0] as unknown as (Omit<Access, "names"> & { functions: typeof questions }) | undefined;
  if (!access) return null;
  questions = { ...questions, ...access.functions };
  const concerns = ({ using, check }: Policy) =>
    place.bucket === undefined ||
    [using, check].some((text) => text && (!/bucket_id/.test(text) || text.includes(literal(place.bucket!))));
  const { policies } = access;
  return { ...access, policies: policies.filter(concerns), names: policies.map(({ name }) => name) };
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

// Whether anybody can change the rows.
export const isUnguarded = ({ guarded, anon }: Access) =>
  !guarded && changes.some((deed) => anon.includes(deed));

// Stands around SQL within a sentence.
export const mark = "\0";

// Somebody's own condition, as short as it can be understood.
function quoted(text: string, place: Place) {
  const [, , rest = text] = (isOfFiles(place) && inBucket.exec(text)) || [];
  const plain = rest
    .replace(/\s+/g, " ")
    .replace(/\( SELECT (?:public\.)?([\w.]+\(\)) AS \w+\)/g, "(SELECT $1)")
    .replace(/\(SELECT (auth\.\w+\(\))\)/g, "$1");
  return mark + plain.replace(/^\((.*)\)$/, "$1") + mark;
}

interface Part {
  who: string;
  extent: (isNew: boolean) => string;
  deeds: Deed[];
}

// What the policies allow to whom, each to its extent.
function partsOf(place: Place, { policies, anon, authenticated, users }: Access) {
  const parts: Part[] = [];
  for (const policy of policies.filter(({ restrictive }) => !restrictive))
    for (const deed of deedsOf(policy.deed)) {
      const text = deed === "add" ? (policy.check ?? policy.using) : policy.using;
      if (text === null || text === "false") continue;
      const condition = conditionIn(text, place);
      const isForUsers = policy.authenticated && authenticated.includes(deed);
      const isForVisitors = policy.anon && anon.includes(deed) && !condition.who;
      if (!isForUsers && !isForVisitors) continue;
      const who = condition.people
        ? emailsOf(users, condition.people)
        : !isForUsers
          ? visitors
          : isForVisitors
            ? groups.everyone
            : groups.users;
      const extent = (isNew: boolean) =>
        condition.rows
          ? sayExtent(place, condition, isNew)
          : `the ${wordsOf(place).rows} that your own rule ${quoted(text, place)} allows`;
      const same = parts.find((part) => part.who === who && part.extent(false) === extent(false));
      if (!same) parts.push({ who, extent, deeds: [deed] });
      else if (!same.deeds.includes(deed)) same.deeds.push(deed);
    }
  return parts;
}

// "Everyone can read all rows. Signed-in users can change their own rows." SQL stands between marks.
export function sayAccess(place: Place, access: Access) {
  const { exposed, guarded, open, policies, anon, users } = access;
  const { rows, read, all: change } = wordsOf(place);
  if (!exposed && place.bucket === undefined) return "";
  if (place.kind === "view" && !open)
    return "The API shows to each person what the tables behind this view allow.";
  if (!guarded) {
    const can = anon.filter((deed) => deed === "read" || place.kind === "table");
    return (
      can.length > 0 &&
      `Anyone with the anonymous key, which web pages contain, can ${phrase(place, can, () => `these ${rows}`)}` +
        (open ? ", whatever the policies of the tables behind them say." : ".")
    );
  }

  const parts = partsOf(place, access);
  // Who sees none changes none, and who can use all has no need of less.
  const all = sayExtent(place, { rows: "all" });
  const isMore = (one: string, other: string) => (one === all ? other !== all : other.endsWith(" " + one));
  const readable = (who: string) =>
    parts
      .filter(({ deeds }) => deeds.includes("read"))
      .filter((part) =>
        [who, groups.everyone, who === visitors ? who : groups.users].some((each) => each === part.who),
      )
      .map(({ extent }) => extent(false));
  const seen = new Map(parts.map((part) => [part, readable(part.who)]));
  for (const part of parts)
    part.deeds = part.deeds.filter(
      (deed) =>
        (deed === "add" || seen.get(part)!.length) &&
        !parts.some(
          ({ who, extent, deeds }) =>
            deeds.includes(deed) &&
            (who === part.who
              ? isMore(extent(false), part.extent(false))
              : who === groups.everyone && extent(false) === all),
        ),
    );
  // Nor does anybody change more than he sees.
  for (const part of parts) {
    const { extent } = part;
    const old = extent(false);
    if (seen.get(part)!.some((each) => each === all || each === old)) continue;
    part.extent = (isNew) =>
      isNew
        ? extent(isNew)
        : old === all
          ? `${all} that they can read`
          : `${old}, as far as they can read them`;
  }
  parts.sort((a, b) => Number(b.deeds.includes("read")) - Number(a.deeds.includes("read")));
  const said = new Map<string, string[]>();
  for (const { who, extent, deeds } of parts)
    if (deeds.length) said.set(who, [...(said.get(who) ?? []), ...phrases(place, deeds, extent)]);
  const limits = policies
    .filter(({ restrictive }) => restrictive)
    .map(
      (policy) => `${sayPolicy(place, policy, users)} ${quoted(policy.using ?? policy.check ?? "", place)}.`,
    );
  const sentences = [...said].map(([who, can]) => `${who} can ${listed(can)}.`);
  if (place.isPublic) sentences.unshift("Everyone who has a file’s link can open it.");
  if (!said.size)
    sentences.push(`Only the service key can ${listed([read, ...change])} these ${rows} through the API.`);
  else sentences.push(...limits);
  return sentences.join(" ");
}
