// Who can use the rows of a table, or the files of a bucket, by the project's API: its policies. The usual ones are
// offered as sentences, and the pages say these of policies that are just so. They say of others who can do what, as
// far as a name allows it, and guess nothing.
import {
  isOwner,
  referencesOf,
  refersToUsers,
  tablesKnown,
  targetOf,
  type Column,
  type Table,
} from "./catalogue";
import { isText } from "./column_types";
import { literal, look, name } from "./database";
import { nameOf } from "./rows";

// What the policies are for.
export type Place = Pick<Table, "schema" | "name" | "kind" | "columns" | "relationships"> & {
  bucket?: string;
  isPublic?: boolean; // anyone can open its files by their links
};

const files = { schema: "storage", name: "objects", kind: "table" as const, columns: [], relationships: [] };
export const filesOf = (bucket: string, isPublic = false): Place => ({ ...files, bucket, isPublic });

export const listed = (texts: string[]) => new Intl.ListFormat("en-GB").format(texts);

// ------------------------------------------------------------------------------------ What can be chosen

export interface Offer {
  sentence: string;
  deeds: "ALL" | "SELECT";
  role: "authenticated" | "public";
  condition: string;
  checks: string[]; // what else new and changed rows need
  before?: string | false; // what it takes
  isRare?: boolean; // offered only where it is there already
}

// Conditions stand here as the database gives them back, so that a policy is known by what it does.
const user = "( SELECT auth.uid() AS uid)";
const equal = (one: string, other: string) => `(${one} = ${other})`;
const every = (conditions: string[]) =>
  conditions.length > 1 ? `(${conditions.join(" AND ")})` : (conditions[0] ?? "true");
const valueOf = (place: string, { format }: Column) =>
  ["varchar", "bpchar"].includes(format) ? `(${place})::text` : place;
const isHis = (place: string, owner: Column) =>
  equal(valueOf(place, owner), isText(owner) ? `(${user})::text` : user);
const within = ({ bucket }: Place) =>
  bucket === undefined ? [] : [equal("bucket_id", `${literal(bucket)}::text`)];

// The column that says whose row it is.
export const ownerOf = (table: Pick<Place, "schema" | "name" | "columns" | "relationships">) =>
  table.columns.find(isOwner) ??
  table.columns.find(({ name }) => refersToUsers(table, name)) ??
  table.columns.find(({ name }) => name === "user_id");

// Whose rows of another table decide here: `here` is what one of them has in `there`.
function sharedBy(table: Table, there: Column, here: string) {
  const at = (column: Column) => `${name(table.name)}.${name(column.name)}`;
  const exists = (...conditions: string[]) =>
    `(EXISTS ( SELECT\n   FROM ${nameOf(table)}\n  WHERE ${every(conditions)}))`;
  const owner = ownerOf(table);
  const same = equal(valueOf(at(there), there), here);
  return { table: table.name, seen: exists(same), own: owner && exists(same, isHis(at(owner), owner)) };
}

export function offersFor(place: Place): Offer[] {
  const { bucket } = place;
  const [things, read, change] =
    bucket === undefined ? ["rows", "read", "read and change"] : ["files", "see", "see, upload and delete"];
  const offer = (who: "Users" | "Everyone", deed: string, which: string, condition?: string): Offer => ({
    sentence: `${who} can ${deed} ${which}`,
    deeds: deed === read ? "SELECT" : "ALL",
    role: who === "Users" ? "authenticated" : "public",
    condition: every([...within(place), ...(condition ? [condition] : [])]),
    checks: [],
  });
  const toAll = [offer("Users", change, `all ${things}`), offer("Users", read, `all ${things}`)];
  const toEveryone = offer("Everyone", read, `all ${things}`);
  if (bucket !== undefined) {
    const tables = tablesKnown().filter(({ schema, name }) => schema === "public" && name !== place.name);
    const photos = tables.flatMap((table) =>
      table.columns
        .filter((column) => column.is_unique && isText(column))
        .map((column) => sharedBy(table, column, "objects.name")),
    );
    return [
      offer("Users", change, "their own files", equal("owner_id", `(${user})::text`)),
      ...toAll,
      ...photos.map(({ table, seen }, index) => ({
        ...offer("Everyone", read, `files of ${table} they see`, seen),
        isRare: index > 2,
      })),
      toEveryone,
    ];
  }

  const owner = ownerOf(place);
  const before = !owner
    ? "add user_id uuid default auth.uid() references auth.users on delete set null"
    : owner.default_value === null && `alter ${name(owner.name)} set default auth.uid()`;
  const keys = referencesOf(place).filter(({ source_columns: [, second] }) => !second);
  const shared = place.columns.flatMap((column) => {
    const key = keys.find(({ source_columns }) => source_columns[0] === column.name);
    const target = key && targetOf(key);
    const there = target?.columns.find(({ name }) => name === key!.target_columns[0]);
    if (!there || target!.name === place.name || refersToUsers(place, column.name)) return [];
    const here = `${name(place.name)}.${name(column.name)}`;
    return { column, ...sharedBy(target!, there, valueOf(here, column)) };
  });
  const first = shared.find(({ column }) => !column.is_nullable) ?? shared[0]; // to which a row belongs
  const marks = place.columns.filter(({ format }) => format === "bool");
  return [
    {
      ...offer(
        "Users",
        change,
        "their own rows",
        owner ? isHis(name(owner.name), owner) : equal("user_id", user),
      ),
      // Nobody adds to what he can't see.
      checks: shared.map(({ column, seen }) => `((${name(column.name)} IS NULL) OR ${seen})`),
      before: before && `alter table ${nameOf(place)} ${before};\n`,
    },
    ...shared.flatMap((one) =>
      [
        ...(one.own ? [offer("Users", change, `rows of their own ${one.table}`, one.own)] : []),
        offer("Users", change, `rows of ${one.table} they see`, one.seen),
        offer("Everyone", read, `rows of ${one.table} they see`, one.seen),
      ].map((offer) => ({ ...offer, isRare: one !== first })),
    ),
    ...toAll,
    ...marks.map((mark, index) => ({
      ...offer("Everyone", read, `rows where ${mark.name} is true`, name(mark.name)),
      isRare: index > 0 || Boolean(first),
    })),
    toEveryone,
  ];
}

// A name that no other policy has. The database lets it have 63 bytes, and keeps those for all buckets in one table.
function titleOf({ bucket }: Place, sentence: string, taken: string[]) {
  let start = bucket === undefined ? sentence : `${bucket}: ${sentence}`;
  while (new TextEncoder().encode(start).length > 59) start = [...start].slice(0, -1).join("");
  for (let title = start, number = 2; ; title = `${start} ${number++}`)
    if (!taken.includes(title)) return title;
}

export function sqlOf(place: Place, offer: Offer, taken: string[]) {
  const { sentence, deeds, role, condition, checks, before } = offer;
  const title = titleOf(place, sentence, taken);
  const clauses = (deeds === "SELECT" ? " for select" : "") + (role === "public" ? "" : ` to ${role}`);
  const inside = (condition: string) => (condition.startsWith("(") ? condition : `(${condition})`);
  const check = checks.length ? `\n  with check ${every([condition, ...checks])}` : "";
  return `${before || ""}create policy ${name(title)} on ${nameOf(place)}${clauses}\n  using ${inside(condition)}${check};`;
}

// --------------------------------------------------------------------------------------- What there is

export interface Policy {
  policyname: string;
  permissive: "PERMISSIVE" | "RESTRICTIVE";
  cmd: string; // "SELECT", "ALL"
  roles: string[];
  qual: string | null; // the condition for rows that there are
  with_check: string | null; // and for new ones, if that is another
}

export interface Access {
  exposed: boolean; // by the API, as its schema is
  guarded: boolean; // by row-level security, which a view can ask of the tables behind it
  anon: string[]; // what the anonymous key may do, as far as policies agree: "read"
  authenticated: string[];
  policies: Policy[]; // of storage.objects those for all buckets
  users: { email: string; claims: string }[]; // the latest
}

export async function readAccess(place: Place): Promise<Access | null> {
  // Many views can be written through. The bits say whether this one can.
  const allowed = (role: string) =>
    "(select coalesce(json_agg(deed), '[]') from (values ('read', 'select', 0), ('add', 'insert', 8), " +
    "('edit', 'update', 4), ('delete', 'delete', 16)) _(deed, privilege, bit) " +
    `where has_schema_privilege('${role}', relnamespace, 'usage') and (has_table_privilege('${role}', c.oid, privilege) ` +
    `or has_any_column_privilege('${role}', c.oid, nullif(privilege, 'delete'))) ` +
    `and pg_relation_is_updatable(c.oid, true) & bit = bit) as ${role}`;
  const { rows } = await look(
    `select ${literal(place.schema)} in (select btrim(s, ' "') from string_to_table(` +
      "coalesce(nullif(current_setting('pgrst.db_schemas', true), ''), 'public'), ',') s) as exposed, " +
      "relrowsecurity or relkind = 'v' and coalesce((select option_value::bool " +
      "from pg_options_to_table(reloptions) where option_name = 'security_invoker'), false) as guarded, " +
      `${allowed("anon")}, ${allowed("authenticated")}, ` +
      "(select coalesce(json_agg(p order by permissive, policyname desc), '[]') from pg_policies p " +
      `where schemaname = ${literal(place.schema)} and tablename = ${literal(place.name)}) as policies, ` +
      "(select coalesce(json_agg(u), '[]') from (select email, json_build_object('sub', id, 'role', 'authenticated', " +
      "'email', email, 'app_metadata', raw_app_meta_data, 'user_metadata', raw_user_meta_data, 'aal', 'aal1')::text " +
      "as claims from auth.users where email <> '' order by created_at desc limit 20) u) as users " +
      `from pg_class c where oid = to_regclass(${literal(nameOf(place))})`,
  );
  return (rows[0] as unknown as Access | undefined) ?? null;
}

// Halves of an OR would stand in a third pair of parentheses.
const ofBuckets =
  /^\({1,2}bucket_id = (?:ANY \(ARRAY\[)?((?:'(?:[^']|'')*'::text(?:, )?)+)[\])]*(?: AND (.*)\))?$/s;

// Whether the policy lets through nothing but files of other buckets.
const isElsewhere = ({ bucket }: Place, { qual, with_check }: Policy) =>
  bucket !== undefined &&
  [qual, with_check].every((text) => {
    const [, buckets] = ofBuckets.exec(text ?? "") ?? [];
    return text === null || (buckets !== undefined && !buckets.includes(`${literal(bucket)}::text`));
  });

export const policiesFor = (place: Place, { policies }: Access) =>
  policies.filter((policy) => !isElsewhere(place, policy));

// Whether it's for this bucket alone, so that no other one misses it.
export const isOwn = (place: Place, { qual, with_check }: Policy) =>
  within(place).every((here) =>
    [qual, with_check].every((text) => text === null || text === here || text.startsWith(`(${here} AND `)),
  );

// Whether the policy is the offered one, whatever it's called. Tables that refer to more than they did then need
// more for new rows.
export const isOffered = ({ deeds, role, condition, checks }: Offer, policy: Policy) =>
  policy.permissive === "PERMISSIVE" &&
  policy.cmd === deeds &&
  policy.roles.join() === role &&
  policy.qual === condition &&
  [null, ...["", ...checks].map((_, count) => every([condition, ...checks.slice(0, count)]))].includes(
    policy.with_check,
  );

const deeds: Record<string, string[]> = {
  ALL: ["read", "add", "edit", "delete"],
  SELECT: ["read"],
  INSERT: ["add"],
  UPDATE: ["edit"],
  DELETE: ["delete"],
};

// Who can do what by the policy, as far as rights go. What the Studio doesn't offer, its name alone tells.
export function sentenceOf(place: Place, access: Access, policy: Policy) {
  const { policyname, permissive, cmd, roles } = policy;
  if (permissive === "RESTRICTIVE") return `“${policyname}”`;
  const all = deeds[cmd]!;
  const isFor = (...some: string[]) => roles.some((role) => role === "public" || some.includes(role));
  const users = isFor("authenticated") ? all.filter((deed) => access.authenticated.includes(deed)) : [];
  const visitors = isFor("anon") ? all.filter((deed) => access.anon.includes(deed)) : [];
  const offer = offersFor(place).find((offer) => isOffered(offer, policy));
  if (offer && users.length === all.length && (offer.role !== "public" || visitors.length === all.length))
    return offer.sentence;
  const say = (who: string, able: string[]) =>
    able.length ? [`${who} can ${able.length === 4 ? "read and change" : listed(able)}`] : [];
  const said = !isFor("anon", "authenticated")
    ? say(`Who has the role ${roles.join(" or ")}`, all)
    : String(users) === String(visitors)
      ? say("Everyone", users)
      : [...say("Signed-in users", users), ...say(users.length ? "visitors" : "Visitors", visitors)];
  const things = place.bucket === undefined ? "rows" : "files";
  return `${said.join(", and ") || "Nobody can use"} ${things} that “${policyname}” allows`;
}

// The policy that lets everybody do everything, if there is one, whatever its name says.
const policyForAll = (place: Place, access: Access) => {
  const policies = access.anon.length > 1 ? policiesFor(place, access) : [];
  const isLimited = policies.some(({ permissive }) => permissive === "RESTRICTIVE");
  return policies.find(
    ({ cmd, roles, qual, with_check }) =>
      !isLimited &&
      cmd === "ALL" &&
      roles.some((role) => role === "public" || role === "anon") &&
      [qual, with_check ?? qual].every((text) => text === "true" || text === every(within(place))),
  );
};

// Whether strangers can change all rows.
export const isOpen = (place: Place, access: Access) =>
  access.guarded
    ? Boolean(policyForAll(place, access))
    : [...access.anon, ...access.authenticated].some((deed) => deed !== "read");

// "Everyone can read all rows. Users can read and change their own rows."
export function sayAccess(place: Place, access: Access) {
  const { kind, bucket, isPublic } = place;
  const { exposed, guarded, anon, authenticated } = access;
  const isView = kind.endsWith("view");
  const things = bucket === undefined ? "rows" : "files";
  if (!exposed && bucket === undefined) return "";
  if (!anon.length && !authenticated.length)
    return `Neither users nor visitors have rights to these ${things}.`;
  if (isView && guarded) return "It shows each person what the tables behind it allow him.";
  const all = guarded && policyForAll(place, access);
  if (!guarded || all) {
    const past = isView ? ", whatever the policies of the tables behind them say" : "";
    const why = all ? `, as “${all.policyname}” allows that` : past;
    const say = (who: string, deeds: string[]) =>
      deeds.length ? [`${who} can ${listed(deeds)} these ${things}${why}.`] : [];
    const more = all ? [] : authenticated.filter((deed) => !anon.includes(deed));
    const anyone = "Anyone with the anonymous key, which web pages contain,";
    return [...say(anyone, anon), ...say("Signed-in users", more)].join(" ");
  }
  const say = (kind: Policy["permissive"]) =>
    policiesFor(place, access)
      .filter(({ permissive }) => permissive === kind)
      .map((policy) => sentenceOf(place, access, policy));
  const [allowing, limiting] = [say("PERMISSIVE"), say("RESTRICTIVE")];
  return [
    ...(isPublic ? ["Everyone who has a file’s link can open it"] : []),
    ...(allowing.length
      ? allowing
      : [`No policy lets anybody ${isPublic ? "list or change" : "use"} these ${things}`]),
    ...(allowing.length && limiting.length ? [`All of this is limited by ${listed(limiting)}`] : []),
    "",
  ]
    .join(". ")
    .trim();
}
