// Writes the TypeScript type of a project's schema `public`. It runs by itself in a small engine, which gives it two
// functions: __query(sql) runs a SELECT and gives {"rows": ...} or {"error": ...} as a text, and __compare(a, b)
// puts two names in order as people do.
const Typegen = (() => {
  const ask = (sql) => {
    const { rows, error } = JSON.parse(__query(sql));
    if (error) throw new Error(error);
    return rows;
  };
  const sorted = (things, name = (thing) => thing.name) =>
    [...things].sort((a, b) => __compare(name(a), name(b)));

  // ------------------------------------------------------------------------------------- What there is

  // Types that the schema itself has made, by their numbers. A domain is what it is based on.
  const ownTypes = () =>
    ask(`
      select t.oid::text as id, t.typname as name, t.typtype as kind, t.typbasetype::text as base,
        t.typrelid::text as relation, t.typelem::text as element, n.nspname as schema, t.typcategory as category,
        coalesce((select jsonb_agg(e.enumlabel order by e.enumsortorder) from pg_enum e where e.enumtypid = t.oid), '[]')
          as labels
      from pg_type t join pg_namespace n on n.oid = t.typnamespace
      where t.typtype <> 'p' or t.typname in ('void', 'record', 'json', 'jsonb')`);

  const relations = () =>
    ask(`
      select c.oid::text as id, c.relname as name, c.relkind as kind, pg_relation_is_updatable(c.oid, false) as changes,
        (select coalesce(jsonb_agg(jsonb_build_object(
            'name', a.attname, 'type', a.atttypid::text, 'required', a.attnotnull,
            'filled', a.atthasdef or a.attidentity <> '', 'fixed', a.attgenerated <> '' or a.attidentity = 'a')), '[]')
          from pg_attribute a where a.attrelid = c.oid and a.attnum > 0 and not a.attisdropped) as columns
      from pg_class c
      where c.relnamespace = 'public'::regnamespace and c.relkind in ('r', 'p', 'v', 'm', 'f', 'c')
        and not exists (select from pg_depend d where d.classid = 'pg_class'::regclass and d.objid = c.oid
                        and d.deptype = 'e')`);

  const foreignKeys = () =>
    ask(`
      select k.conrelid::text as relation, k.conname as name, target.relname as target,
        (select jsonb_agg(a.attname order by u.place) from unnest(k.conkey) with ordinality u(number, place)
          join pg_attribute a on a.attrelid = k.conrelid and a.attnum = u.number) as columns,
        (select jsonb_agg(a.attname order by u.place) from unnest(k.confkey) with ordinality u(number, place)
          join pg_attribute a on a.attrelid = k.confrelid and a.attnum = u.number) as target_columns
      from pg_constraint k join pg_class target on target.oid = k.confrelid
      where k.contype = 'f' and k.conparentid = 0 and k.connamespace = 'public'::regnamespace
        and target.relnamespace = 'public'::regnamespace`);

  // Only those that can be called by the names of their arguments.
  const functions = () =>
    ask(`
      select p.proname as name, p.prorettype::text as result, p.proretset as many,
        p.pronargs - p.pronargdefaults as needed,
        coalesce((select jsonb_agg(jsonb_build_object('name', coalesce(p.proargnames[a.place::int], ''), 'type', a.type::text,
                     'mode', coalesce(p.proargmodes[a.place::int]::text, 'i')) order by a.place)
          from unnest(coalesce(p.proallargtypes, p.proargtypes::oid[])) with ordinality a(type, place)), '[]') as arguments
      from pg_proc p
      where p.pronamespace = 'public'::regnamespace and p.prokind = 'f'
        and p.prorettype not in ('trigger'::regtype, 'event_trigger'::regtype)
        and not exists (select from pg_depend d where d.classid = 'pg_proc'::regclass and d.objid = p.oid
                        and d.deptype = 'e')`);

  // ---------------------------------------------------------------------------------------- Its types

  const plain = {
    bool: "boolean",
    int2: "number",
    int4: "number",
    int8: "number",
    float4: "number",
    float8: "number",
    numeric: "number",
    json: "Json",
    jsonb: "Json",
    void: "undefined",
    record: "Record<string, unknown>",
  };

  const word = (name) => (/^[A-Za-z_$][\w$]*$/.test(name) ? name : JSON.stringify(name));
  const member = (group, name) => `Database["public"]["${group}"][${JSON.stringify(name)}]`;

  // What a value of the type is, as JSON carries it.
  function describe(id, types, known) {
    const type = types.get(id);
    if (!type) return "unknown";
    if (type.kind === "d") return describe(type.base, types, known);
    if (type.category === "A" && type.element !== "0") {
      const element = describe(type.element, types, known);
      return (element.includes(" | ") ? `(${element})` : element) + "[]";
    }
    if (type.kind === "e") {
      if (type.schema === "public") return member("Enums", type.name);
      return type.labels.map((label) => JSON.stringify(label)).join(" | ") || "never";
    }
    if (type.kind === "c") {
      const relation = known.get(type.relation);
      if (!relation) return "Record<string, unknown>";
      if (relation.kind === "c") return member("CompositeTypes", type.name);
      return member(relation.kind === "v" || relation.kind === "m" ? "Views" : "Tables", type.name) + '["Row"]';
    }
    return plain[type.name] ?? "string";
  }

  // ------------------------------------------------------------------------------------------ Its text

  // Objects and lists as they stand in the file; texts are types already.
  function write(value, indent = "") {
    if (typeof value === "string") return value;
    const inner = indent + "  ";
    if (Array.isArray(value))
      return value.length ? `[\n${value.map((each) => inner + write(each, inner) + ",\n").join("")}${indent}]` : "[]";
    const members = Object.entries(value);
    if (!members.length) return "{}";
    return `{\n${members.map(([name, each]) => `${inner}${name}: ${write(each, inner)}\n`).join("")}${indent}}`;
  }

  const object = (things, key, value) => Object.fromEntries(things.map((thing) => [key(thing), value(thing)]));

  function generate() {
    const types = new Map(ownTypes().map((type) => [type.id, type]));
    const all = relations();
    const known = new Map(all.map((relation) => [relation.id, relation]));
    const keys = foreignKeys();
    const typeOf = (id) => describe(id, types, known);
    const orNull = (column) => typeOf(column.type) + (column.required ? "" : " | null");

    const row = (columns) => object(columns, (column) => word(column.name), orNull);
    const insert = (columns) =>
      object(
        columns,
        (column) => word(column.name) + (column.required && !column.filled ? "" : "?"),
        (column) => (column.fixed ? "never" : orNull(column)),
      );
    const update = (columns) =>
      object(
        columns,
        (column) => word(column.name) + "?",
        (column) => (column.fixed ? "never" : orNull(column)),
      );
    const relationships = (relation) =>
      sorted(keys.filter((key) => key.relation === relation.id)).map((key) => ({
        foreignKeyName: JSON.stringify(key.name),
        columns: `[${key.columns.map((name) => JSON.stringify(name)).join(", ")}]`,
        referencedRelation: JSON.stringify(key.target),
        referencedColumns: `[${key.target_columns.map((name) => JSON.stringify(name)).join(", ")}]`,
      }));

    const relation = (each) => {
      const columns = sorted(each.columns);
      const changes = Number(each.changes); // 8: inserts, 4: updates
      return {
        Row: row(columns),
        ...(changes & 8 && { Insert: insert(columns) }),
        ...(changes & 4 && { Update: update(columns) }),
        Relationships: relationships(each),
      };
    };
    const group = (kinds) =>
      object(sorted(all.filter((each) => kinds.includes(each.kind))), (each) => word(each.name), relation);

    // One name may stand for several functions: whoever calls it has one of them in mind.
    const signature = (each) => {
      const given = each.arguments.filter(({ mode }) => "ibv".includes(mode));
      const columns = each.arguments.filter(({ mode }) => "obt".includes(mode));
      const result = columns.length > 1 || columns.some(({ mode }) => mode === "t")
        ? write(object(columns, ({ name }) => word(name), ({ type }) => typeOf(type)), "        ")
        : typeOf(each.result);
      return {
        Args: object(
          sorted(given.map((argument, place) => ({ ...argument, optional: place >= each.needed }))),
          ({ name, optional }) => word(name) + (optional ? "?" : ""),
          ({ type }) => typeOf(type),
        ),
        Returns: each.many ? (/^[^{]* \| /.test(result) ? `(${result})[]` : `${result}[]`) : result,
      };
    };
    const callable = functions().filter(
      ({ arguments: list }) => new Set(list.map(({ name }) => name)).size === list.length,
    );
    const byName = new Map();
    for (const each of sorted(callable)) byName.set(each.name, [...(byName.get(each.name) ?? []), each]);

    const schema = {
      Tables: group(["r", "p", "f"]),
      Views: group(["v", "m"]),
      Functions: object(
        [...byName],
        ([name]) => word(name),
        ([, all]) => (all.length === 1 ? signature(all[0]) : all.map((each) => write(signature(each), "      ")).join(" | ")),
      ),
      Enums: object(
        sorted([...types.values()].filter(({ kind, schema }) => kind === "e" && schema === "public")),
        ({ name }) => word(name),
        ({ labels }) => labels.map((label) => JSON.stringify(label)).join(" | ") || "never",
      ),
      CompositeTypes: object(
        sorted(all.filter(({ kind }) => kind === "c")),
        ({ name }) => word(name),
        ({ columns }) => row(sorted(columns)),
      ),
    };
    return (
      "type Json = string | number | boolean | null | { [key: string]: Json | undefined } | Json[]\n\n" +
      `export type Database = ${write({ public: schema })}\n`
    );
  }

  return { generate };
})();
