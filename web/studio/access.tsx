// Who else can use the rows of a table, by the project's API.
import { useState } from "react";
import { Choice, Failure, Icon } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { referencesOf, type Column, type Table } from "./catalogue";
import { literal, look, name } from "./database";
import { isText, nameOf } from "./rows";
import { SqlDialog } from "./sql_dialog";

const extents = ["no rows", "the rows that the policies allow", "their own rows", "all rows"];
const newRows = ["no rows", "rows that the policies allow", "rows of their own", "rows"];

// How far each goes. Who can do all but reading to the same extent can "change" these rows.
type Deed = "read" | "add" | "change" | "delete";
type Deeds = Record<Deed, number>;
const changes: Deed[] = ["add", "change", "delete"];

interface Access {
  guarded: boolean; // by row-level security
  policies: string[];
  open: boolean; // a view that shows what its owner may see
  anon: Deeds; // whoever has the anonymous key
  authenticated: Deeds;
  users: { email: string; claims: string }[]; // the latest
}

// Which rows a role `r` can use by statements of one kind. Visitors have none of their own.
const extent = (privilege: string, command: string) =>
  `case when not (has_schema_privilege(r.oid, relnamespace, 'usage') and ` +
  `has_table_privilege(r.oid, c.oid, '${privilege}')) then 0 when not relrowsecurity then 3 else ` +
  "(select case when count(*) = 0 then 0 when exists (select from pg_policy where polrelid = c.oid and not polpermissive) " +
  "then 1 when bool_or(rule = 'true') then 3 when not bool_and(is_own) then 1 when rolname = 'anon' then 0 else 2 end " +
  `from (select pg_get_expr(${command === "a" ? "coalesce(polwithcheck, polqual)" : "polqual"}, polrelid) as rule, * from pg_policy) p ` +
  "cross join lateral (select rule ~ '^\\(\\S+ = \\(*( SELECT )?auth\\.uid\\(\\)( AS uid)?\\)*(::text)?\\)*$' as is_own) o " +
  `where polrelid = c.oid and polpermissive and polcmd in ('${command}', '*') and rule is not null ` +
  "and exists (select from unnest(polroles) role where role = 0 or pg_has_role(r.oid, role, 'usage'))) end";

async function readAccess({ id, schema }: Table) {
  const deeds = (role: string) =>
    `(select json_build_object('read', ${extent("select", "r")}, 'add', ${extent("insert", "a")}, ` +
    `'change', ${extent("update", "w")}, 'delete', ${extent("delete", "d")}) ` +
    `from pg_roles r where rolname = '${role}') as ${role}`;
  const { rows } = await look(
    "select relrowsecurity as guarded, array(select polname from pg_policy where polrelid = c.oid order by 1) as policies, " +
      "relkind = 'm' or relkind = 'v' and not coalesce((select option_value::bool from " +
      "pg_options_to_table(reloptions) where option_name = 'security_invoker'), false) as open, " +
      "(select coalesce(json_agg(u), '[]') from (select email, json_build_object('sub', id, 'role', 'authenticated', " +
      "'email', email, 'app_metadata', raw_app_meta_data, 'user_metadata', raw_user_meta_data, 'aal', 'aal1')::text " +
      "as claims from auth.users where email <> '' order by created_at desc limit 20) u) as users, " +
      `${deeds("anon")}, ${deeds("authenticated")} from pg_class c where oid = ${Number(id)} ` +
      `and ${literal(schema)} = any(regexp_split_to_array(` +
      "coalesce(current_setting('pgrst.db_schemas', true), 'public'), '\\s*,\\s*'))",
  );
  return (rows[0] as unknown as Access | undefined) ?? null; // none where the API doesn't show the schema
}

const listed = (texts: string[]) => new Intl.ListFormat("en-GB").format(texts);

// "Everyone can read all rows. Signed-in users can change the rows that its policies allow."
function sentenceOf({ guarded, open, anon, authenticated }: Access, { kind }: Table) {
  if (kind === "view" && !open) return "The API shows to each person what the tables behind this view allow.";
  const isWhole = [anon, authenticated].every((can) => changes.every((deed) => can[deed] === can.change));
  const deeds: Deed[] = ["read", ...(isWhole ? ["change" as const] : changes)];
  if (!guarded) {
    const can = deeds.filter((deed) => anon[deed] && (deed === "read" || kind === "table"));
    return (
      can.length > 0 &&
      `Anyone with the anonymous key, which web pages contain, can ${listed(can)} these rows` +
        (open ? ", whatever the policies of the tables behind them say." : ".")
    );
  }
  const said: Record<string, Record<string, string[]>> = {}; // by who and what
  const say = (who: string, deed: Deed, extent: number) => {
    if (extent) ((said[who] ??= {})[(deed === "add" ? newRows : extents)[extent]!] ??= []).push(deed);
  };
  for (const deed of deeds) {
    const all = Math.min(anon[deed], authenticated[deed]);
    say("Everyone", deed, all);
    if (authenticated[deed] > all) say("Signed-in users", deed, authenticated[deed]);
    if (anon[deed] > all) say("Visitors who aren’t signed in", deed, anon[deed]);
  }
  const sentences = Object.entries(said).map(
    ([who, can]) =>
      `${who} can ${listed(Object.entries(can).map(([rows, deeds]) => `${listed(deeds)} ${rows}`))}.`,
  );
  return sentences.join(" ") || "Only the service key can read and change these rows through the API.";
}

// ------------------------------------------------------------------------------------------- Choosing

const rules: Record<string, string> = {
  "Everyone can read": "for select using (true)",
  "Signed-in users can read": "for select to authenticated using (true)",
  "Signed-in users can read and change all rows": "to authenticated using (true)",
  "Users can read and change their own rows": "to authenticated using ($own)",
};
const everyone = "Everyone can read";
const own = "Users can read and change their own rows";

// What people mean, and the rules that make it.
const choices: Record<string, string[]> = {
  ...Object.fromEntries(Object.keys(rules).map((rule) => [rule, [rule]])),
  "Everyone can read, users can change their own rows": [everyone, own],
  "Only the service key can read and change": [],
};

const added = "user_id"; // where no column says whose a row is

// Those that may hold a user's identifier, the likeliest first.
function ownersIn(table: Table) {
  const users = referencesOf(table).filter(({ target_table_schema }) => target_table_schema === "auth");
  const likely = ({ name }: Column) =>
    Number(users.some(({ source_columns }) => source_columns.includes(name))) * 2 +
    Number(/user|owner|author/.test(name));
  const found = table.columns.filter(
    (column) => !column.is_generated && (column.format === "uuid" || isText(column)),
  );
  found.sort((a, b) => likely(b) - likely(a));
  return { found, likely: found[0] && likely(found[0]) ? found[0].name : "" };
}

interface AccessDialogProps {
  table: Table;
  policies: string[];
  onDone: () => void;
  onClose: () => void;
}

function AccessDialog({ table, policies, onDone, onClose }: AccessDialogProps) {
  const { found, likely } = ownersIn(table);
  // None where people have written policies: nobody should replace those without meaning to.
  const now = Object.keys(choices).find((each) => [...choices[each]!].sort().join() === policies.join());
  const [choice, choose] = useState((table.rls_enabled && now) || (policies.length ? "" : everyone));
  const [owner, setOwner] = useState(likely);
  const place = nameOf(table);
  const chosen = choices[choice] ?? [];
  const column = found.find(({ name }) => name === owner);
  const fills = column && !column.default_value?.includes("auth.uid()");
  const user = "(select auth.uid())" + (column && isText(column) ? "::text" : "");
  const isOwn = `${name(owner || added)} = ${user}`;
  const byOwner = chosen.includes(own);
  const sql = choice !== "" && [
    ...policies.map((policy) => `drop policy ${name(policy)} on ${place};`),
    `alter table ${place} enable row level security;`,
    byOwner &&
      !owner &&
      `alter table ${place} add ${added} uuid default auth.uid() references auth.users on delete set null;`,
    byOwner && fills && `alter table ${place} alter ${name(owner)} set default auth.uid();`,
    ...chosen.map(
      (rule) => `create policy ${name(rule)} on ${place}\n  ${rules[rule]!.replace("$own", isOwn)};`,
    ),
  ];
  return (
    <SqlDialog
      title={`Access to ${table.name}`}
      deed="Apply"
      sql={sql ? sql.filter(Boolean).join("\n") + "\n" : ""}
      onDone={onDone}
      onClose={onClose}
    >
      <fieldset>
        <legend>Who can use the rows through the API?</legend>
        {Object.keys(choices).map((each) => (
          <label key={each} className="option">
            <input
              type="radio"
              name="access"
              required
              checked={each === choice}
              onChange={() => choose(each)}
            />
            {each}
          </label>
        ))}
        <p className="hint">All else takes the service key.</p>
      </fieldset>
      {byOwner && (
        <Choice
          label="Column with the user’s ID"
          value={owner}
          options={[...found.map(({ name }): [string, string] => [name, name]), ["", `A new one, ${added}`]]}
          onChange={setOwner}
          hint={
            "New rows belong to whoever adds them." + (owner ? "" : " Existing rows belong to nobody yet.")
          }
        />
      )}
      {policies.length > 0 && (
        <p className={now ? "hint" : "tools warning"}>
          <span>
            This replaces {policies.length === 1 ? "the policy" : "the policies"}{" "}
            {policies.map((policy) => `“${policy}”`).join(", ")}.
          </span>
        </p>
      )}
    </SqlDialog>
  );
}

// A view shows all rows that its owner may see, unless it's told otherwise.
const ViewDialog = ({ table, onDone, onClose }: Omit<AccessDialogProps, "policies">) => (
  <SqlDialog
    title={`Access to ${table.name}`}
    deed="Apply"
    sql={`alter view ${nameOf(table)} set (security_invoker = true);\n`}
    onDone={onDone}
    onClose={onClose}
  >
    <p>From now on, the view shows to each person only what the tables behind it would.</p>
  </SqlDialog>
);

const visitor = JSON.stringify({ role: "anon" });

interface ExposureProps {
  table: Table;
  viewer?: string; // to whom the rows are shown: a token's claims, or nothing for the user himself
  onView?: (viewer: string) => void;
  onChange?: () => void; // of the policies
}

// Says who can use the rows, and lets people change that.
export function Exposure({ table, viewer, onView, onChange }: ExposureProps) {
  const { value, failure, reload } = useLoaded(() => readAccess(table), [table.id, table.rls_enabled]);
  const [asks, ask] = useState(false);
  const isTable = table.kind === "table";
  if (failure && !value) return <Failure text={failure} />;
  const sentence = value && sentenceOf(value, table);
  if (!sentence) return null;
  const { guarded, open, policies, users } = value;
  const isOpen = isTable && !guarded && changes.some((deed) => value.anon[deed]);
  const dialog = {
    table,
    onDone() {
      ask(false);
      reload();
      onChange?.();
    },
    onClose: () => ask(false),
  };
  return (
    <>
      <p className={isOpen ? "tools warning" : "tools hint"}>
        {isOpen && <Icon name="warning" />}
        <span>{sentence}</span>
        {(isTable || (open && table.kind === "view")) && (
          <button
            onClick={() => {
              reload(); // others may have changed the policies
              ask(true);
            }}
          >
            {!guarded ? "Restrict access…" : policies.length ? "Change access…" : "Allow access…"}
          </button>
        )}
        {onView && (guarded || !isTable) && (
          <select aria-label="Seen by" value={viewer} onChange={({ target }) => onView(target.value)}>
            <option value="">Seen by you</option>
            <option value={visitor}>Seen by visitors</option>
            {users.map(({ email, claims }) => (
              <option key={email} value={claims}>
                Seen by {email}
              </option>
            ))}
          </select>
        )}
      </p>
      {asks && (isTable ? <AccessDialog {...dialog} policies={policies} /> : <ViewDialog {...dialog} />)}
    </>
  );
}
