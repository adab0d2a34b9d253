// Who can use the rows of a table, or the files of a bucket, by the project's API: its policies. The usual ones are
// offered as sentences, which become their names. So the pages say what stands there, and guess nothing.
import { isOwner, referencesOf, refersToUsers, tablesKnown, targetOf, type Table } from "./catalogue";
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
  clauses: string; // for what and for whom: " for select"
  condition: string;
  check?: string; // what has to hold besides for new and changed rows
  before?: string | false; // what it takes
}

const user = "(select auth.uid())";

// The database lets names have 63 bytes, and the longest sentences leave 15 for that of a table or column.
const bytesIn = (text: string) => new TextEncoder().encode(text).length;
const cut = (text: string, most: number): string =>
  bytesIn(text) <= most ? text : cut([...text].slice(0, -1).join(""), most);
const short = (name: string) => (bytesIn(name) <= 15 ? name : cut(name, 12) + "…");

// The column that says whose row it is.
export const ownerOf = (table: Pick<Place, "schema" | "name" | "columns" | "relationships">) =>
  table.columns.find(isOwner) ??
  table.columns.find(({ name }) => refersToUsers(table, name)) ??
  table.columns.find(({ name }) => name === "user_id");

// Whose rows of another table decide here: `here` is what one of them has in `there`.
function sharedBy(table: Table, there: string, here: string) {
  const owner = ownerOf(table);
  const rows = `exists (select from ${nameOf(table)} where ${name(table.name)}.${name(there)} = ${here}`;
  return {
    table: short(table.name),
    own:
      owner &&
      `${rows} and ${name(table.name)}.${name(owner.name)} = ${user}${isText(owner) ? "::text" : ""})`,
    seen: rows + ")",
  };
}

export function offersFor(place: Place): Offer[] {
  const { bucket } = place;
  const [things, read, change] =
    bucket === undefined ? ["rows", "read", "read and change"] : ["files", "see", "see, upload and delete"];
  const within = bucket === undefined ? "" : `bucket_id = ${literal(bucket)}`;
  const offer = (who: string, deed: string, which: string, condition = ""): Offer => ({
    sentence: `${who} can ${deed} ${which}`,
    clauses: (deed === read ? " for select" : "") + (who === "Users" ? " to authenticated" : ""),
    condition: [within, condition].filter(Boolean).join(" and ") || "true",
  });
  const all = [offer("Users", change, `all ${things}`), offer("Users", read, `all ${things}`)];
  const everyone = offer("Everyone", read, `all ${things}`);
  const ofShared = ({ table, seen }: ReturnType<typeof sharedBy>) =>
    offer("Everyone", read, `${things} of ${table} they see`, seen);
  if (bucket !== undefined) {
    const photos = tablesKnown().flatMap((table) =>
      table.columns
        .filter((column) => table.schema === "public" && column.is_unique && isText(column))
        .map((column) => ofShared(sharedBy(table, column.name, "objects.name"))),
    );
    const own = offer("Users", change, "their own files", `owner_id = ${user}::text`);
    return [own, ...all, ...photos.slice(0, 3), everyone];
  }

  const owner = ownerOf(place);
  const mine = `${name(owner?.name ?? "user_id")} = ${user}${owner && isText(owner) ? "::text" : ""}`;
  const before = !owner
    ? "add user_id uuid default auth.uid() references auth.users on delete set null"
    : owner.default_value === null && `alter ${name(owner.name)} set default auth.uid()`;
  const keys = referencesOf(place).filter(({ source_columns: [, second] }) => !second);
  const shared = place.columns.flatMap(({ name: column, is_nullable }) => {
    const key = keys.find(({ source_columns }) => source_columns[0] === column);
    const target = key && targetOf(key);
    if (!target || target.name === place.name || refersToUsers(place, column)) return [];
    const here = `${name(place.name)}.${name(column)}`;
    return { ...sharedBy(target, key.target_columns[0]!, here), none: is_nullable && `${here} is null` };
  });
  const first = shared.find(({ none }) => !none) ?? shared[0]; // to which a row belongs
  const mark = place.columns.find(({ format }) => format === "bool");
  return [
    {
      ...offer("Users", change, "their own rows", mine),
      // Nobody adds to what he can't see.
      check: shared.map(({ none, seen }) => ` and ${none ? `(${none} or ${seen})` : seen}`).join(""),
      before: before && `alter table ${nameOf(place)} ${before};\n`,
    },
    ...(first?.own ? [offer("Users", change, `rows of their own ${first.table}`, first.own)] : []),
    ...(first ? [offer("Users", change, `rows of ${first.table} they see`, first.seen)] : []),
    ...all,
    ...(first ? [ofShared(first)] : []),
    ...(mark && !first
      ? [offer("Everyone", read, `rows where ${short(mark.name)} is true`, name(mark.name))]
      : []),
    everyone,
  ];
}

// The policies for the files of all buckets lie in one table. So there, the sentences stand behind the bucket's name.
function titleOf({ bucket }: Place, sentence: string, taken: string[]) {
  if (bucket === undefined) return sentence;
  const start = cut(bucket.replaceAll(":", ""), 59 - bytesIn(sentence));
  for (let number = 1; ; number++) {
    const title = `${start}${number > 1 ? number : ""}: ${sentence}`;
    if (!taken.includes(title)) return title;
  }
}

export function sqlOf(place: Place, { sentence, clauses, condition, check, before }: Offer, taken: string[]) {
  const policy = `create policy ${name(titleOf(place, sentence, taken))} on ${nameOf(place)}${clauses}`;
  const using = `\n  using (${condition})`;
  return `${before || ""}${policy}${using}${check ? `\n  with check (${condition}${check})` : ""};`;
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

const deeds: Record<string, string> = {
  ALL: "read and change",
  SELECT: "read",
  INSERT: "add",
  UPDATE: "edit",
  DELETE: "delete",
};

// What it says, without the bucket's name in front. Where that isn't who can do what, this much is known.
export function sentenceOf({ bucket }: Place, { policyname, permissive, cmd, roles }: Policy) {
  const [, start = "", sentence = ""] = /^([^:]+?)\d*: (.*)$/s.exec(policyname) ?? [];
  const said = start && bucket?.replaceAll(":", "").startsWith(start) ? sentence : policyname;
  if (permissive === "RESTRICTIVE" || / can /.test(said)) return said;
  const [isForVisitors, isForUsers] = ["anon", "authenticated"].map((role) =>
    roles.some((each) => each === role || each === "public"),
  );
  const users = isForVisitors ? "Everyone" : "Signed-in users";
  const who = isForUsers ? users : isForVisitors ? "Visitors" : `Who has the role ${roles.join(" or ")}`;
  return `${who} can ${deeds[cmd]} ${bucket === undefined ? "rows" : "files"} that “${said}” allows`;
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
      [qual, with_check ?? qual].every((text) => /^(true|\(bucket_id = '[^']*'::text\))$/.test(text ?? "")),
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
      .map((policy) => sentenceOf(place, policy));
  const [allowing, limiting] = [say("PERMISSIVE"), say("RESTRICTIVE")];
  return [
    ...(isPublic ? ["Everyone who has a file’s link can open it"] : []),
    ...(allowing.length
      ? allowing
      : [`No policy lets anybody ${isPublic ? "list or change" : "use"} these ${things}`]),
    ...(allowing.length && limiting.length
      ? [`All of this is limited by “${limiting.join("” and “")}”`]
      : []),
    "",
  ]
    .join(". ")
    .trim();
}
