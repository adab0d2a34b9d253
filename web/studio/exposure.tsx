// Who else can see the rows of a table, by the project's API.
import type { Table } from "./catalogue";
import { literal, look } from "./database";
import { begin } from "./queries";
import { nameOf } from "./rows";
import { useLoaded } from "./tasks";

interface Access {
  guarded: boolean; // by row-level security
  policies: boolean;
  open: boolean; // a view that shows what its owner may see
  reads: boolean; // this and the next: whoever has the anonymous key
  writes: boolean;
}

async function readAccess({ id, schema }: Table) {
  const { rows } = await look(
    "select relrowsecurity as guarded, exists (select from pg_policy where polrelid = c.oid) as policies, " +
      "relkind = 'm' or relkind = 'v' and not coalesce((select option_value::bool from " +
      "pg_options_to_table(reloptions) where option_name = 'security_invoker'), false) as open, " +
      "has_table_privilege('anon', c.oid, 'select') as reads, " +
      "has_table_privilege('anon', c.oid, 'insert, update, delete') as writes " +
      `from pg_class c where oid = ${Number(id)} and has_schema_privilege('anon', relnamespace, 'usage') ` +
      `and ${literal(schema)} = any(regexp_split_to_array(` +
      "coalesce(current_setting('pgrst.db_schemas', true), 'public'), '\\s*,\\s*'))",
  );
  return (rows[0] as unknown as Access | undefined) ?? null; // none where the API doesn't show the schema
}

export const howTo = "-- Change this as you need it, then run it.\n";

export const policyOn = (table: string) =>
  `-- Who may do what. The service key needs no policy.\n` +
  `create policy "Everyone can read" on ${table} for select using (true);\n\n` +
  `-- To see what the anonymous key sees, run: set role anon; select * from ${table};\n`;

const morePolicyOn = (table: string) =>
  `-- Who may do what, beside what other policies allow.\n` +
  `create policy "Signed-in users can add" on ${table} for insert to authenticated with check (true);\n\n` +
  `-- To see what signed-in users see, run: set role authenticated; select * from ${table};\n`;

// Leads to the SQL for another policy, and switches them on where they are off.
export const AddPolicy = ({ table, more = false }: { table: Table; more?: boolean }) => {
  const name = nameOf(table);
  const policy = more ? morePolicyOn(name) : policyOn(name);
  const first = table.rls_enabled ? "" : `alter table ${name} enable row level security;\n\n`;
  return (
    <button onClick={() => begin(howTo + first + policy)}>
      {table.rls_enabled ? "Add a policy…" : "Restrict access…"}
    </button>
  );
};

export function Exposure({ table }: { table: Table }) {
  const { value } = useLoaded(() => readAccess(table), [table.id, table.rls_enabled]);
  if (!value) return null;
  const { guarded, policies, open, reads, writes } = value;
  if (table.kind === "table" && guarded)
    return policies ? null : (
      <p className="hint tools">
        The API shows these rows only to the service key, as there are no policies yet.{" "}
        <AddPolicy table={table} />
      </p>
    );
  if (!reads && !writes) return null;
  const can = reads && writes && table.kind === "table" ? "read and change" : reads ? "read" : "change";
  return (
    <p className="hint tools">
      Anyone with the anonymous key, which web pages contain, can {can} these rows
      {open && ", whatever the policies of the tables behind them say"}.{" "}
      {table.kind === "table" && <AddPolicy table={table} />}
    </p>
  );
}
