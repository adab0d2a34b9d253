// The tables and views of the project's database.
import { useEffect, useState, type KeyboardEvent } from "react";
import { Failure, Icon, Title } from "../shared/parts/parts";
import { readCatalogue, renewCatalogue, useCatalogue, useWhole, type Table } from "./catalogue";
import { Loading, Missing, Split } from "./parts";
import { link, type SectionProps } from "./place";
import { Structure } from "./structure";
import { TableDialog } from "./table_dialog";
import { TableRows } from "./table_rows";

function TableList({ tables, table, schema }: { tables: Table[]; table?: string; schema: string }) {
  const [wanted, setWanted] = useState("");
  const schemas = [...new Set(["public", schema, ...tables.map(({ schema }) => schema)])].sort();
  const shown = tables.filter(
    (each) => each.schema === schema && each.name.toLowerCase().includes(wanted.toLowerCase()),
  );
  // The whole list is one stop for the Tab key: the arrows lead through it.
  const entrance = Math.max(
    0,
    shown.findIndex(({ name }) => name === table),
  );
  const press = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    const links = [...event.currentTarget.querySelectorAll("a")];
    links[links.indexOf(document.activeElement as HTMLAnchorElement) + step]?.focus();
    event.preventDefault();
  };
  return (
    <>
      <select
        aria-label="Schema"
        value={schema}
        onChange={(event) => void (location.hash = link("tables", event.target.value))}
      >
        {schemas.map((schema) => (
          <option key={schema}>{schema}</option>
        ))}
      </select>
      <input
        type="search"
        aria-label="Search tables"
        placeholder="Search"
        value={wanted}
        onChange={(event) => setWanted(event.target.value)}
      />
      <ul onKeyDown={press}>
        {shown.map(({ id, name, kind }, index) => (
          <li key={id}>
            <a
              href={link("tables", schema, name)}
              aria-current={name === table ? "page" : undefined}
              tabIndex={index === entrance ? 0 : -1}
            >
              {name}
              {kind !== "table" && <span className="hint">{kind}</span>}
            </a>
          </li>
        ))}
      </ul>
      {!shown.length && <p className="hint">{wanted ? "Nothing found." : "No tables here."}</p>}
    </>
  );
}

function TablePage({ table: entry, path }: { table: Table; path: string[] }) {
  const { whole: table, failure } = useWhole(entry);
  if (!table) return failure ? <Failure text={failure} /> : <Loading />;
  const [part, section] = path;
  const structure = part === "structure";
  const address = link("tables", table.schema, table.name);
  return (
    <>
      <Title>{table.name}</Title>
      <nav className="tabs" aria-label={table.name}>
        <a href={address} aria-current={structure ? undefined : "page"}>
          Rows
        </a>
        <a href={address + "/structure"} aria-current={structure ? "page" : undefined}>
          Structure
        </a>
      </nav>
      {structure ? (
        <Structure table={table} section={section} />
      ) : (
        <TableRows key={table.id} table={table} part={part} />
      )}
    </>
  );
}

export default function Tables({ path: [schema = "public", name, ...path] }: SectionProps) {
  const { tables, failure } = useCatalogue();
  const [creates, create] = useState(false);
  useEffect(() => {
    renewCatalogue();
    addEventListener("focus", readCatalogue); // somebody may come back from another program
    return () => removeEventListener("focus", readCatalogue);
  }, []);
  if (!tables) return failure ? <Failure text={failure} /> : <Loading />;
  const table = tables.find((table) => table.schema === schema && table.name === name);
  return (
    <>
      <Split
        title="Tables"
        home={link("tables", schema)}
        chosen={Boolean(name)}
        list={
          <>
            <button onClick={() => create(true)}>
              <Icon name="plus" /> New table
            </button>
            <TableList tables={tables} table={name} schema={schema} />
          </>
        }
      >
        <Failure text={failure} />
        {table ? (
          <TablePage table={table} path={path} />
        ) : name ? (
          <Missing what="Table" name={name} />
        ) : (
          <div className="nothing">
            <Title>Tables</Title>
            {tables.some((table) => table.schema === schema) ? (
              <p>Choose a table to see its rows.</p>
            ) : (
              <>
                <p>There are no tables in “{schema}” yet.</p>
                <button className="primary" onClick={() => create(true)}>
                  <Icon name="plus" /> Create a table
                </button>
              </>
            )}
          </div>
        )}
      </Split>
      {/* Not within: a small screen hides one part or the other. */}
      {creates && <TableDialog schema={schema} onClose={() => create(false)} />}
    </>
  );
}
