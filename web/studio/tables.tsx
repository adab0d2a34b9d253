// The tables and views of the project's database.
import { useEffect, useState } from "react";
import { Icon, Notice, Title } from "../src/parts";
import { readCatalogue, useCatalogue, type Table } from "./catalogue";
import { Failure, Loading, Split } from "./parts";
import { link, type SectionProps } from "./place";
import { begin } from "./queries";
import { Structure } from "./structure";
import { TableRows } from "./table_rows";

const example = `create table films (
  id bigint generated always as identity primary key,
  title text not null,
  year int
);
`;

const CreateTable = ({ title, primary }: { title: string; primary?: boolean }) => (
  <a
    className={primary ? "button primary" : "button"}
    href={link("sql", "new")}
    onClick={() => begin(example)}
  >
    <Icon name="plus" /> {title}
  </a>
);

function TableList({ tables, table, schema }: { tables: Table[]; table?: string; schema: string }) {
  const [wanted, setWanted] = useState("");
  const schemas = [...new Set(["public", schema, ...tables.map(({ schema }) => schema)])].sort();
  const shown = tables.filter(
    (each) => each.schema === schema && each.name.toLowerCase().includes(wanted.toLowerCase()),
  );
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
      <ul>
        {shown.map(({ id, name, kind }) => (
          <li key={id}>
            <a href={link("tables", schema, name)} aria-current={name === table ? "page" : undefined}>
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

function TablePage({ table, path }: { table: Table; path: string[] }) {
  const [column, value] = path; // of the rows to begin with
  const structure = column === "structure" && value === undefined;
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
        <Structure table={table} />
      ) : (
        <TableRows
          key={`${table.id} ${column} ${value}`}
          table={table}
          filter={value === undefined ? undefined : { column: column!, operator: "=", value }}
        />
      )}
    </>
  );
}

export default function Tables({ path: [schema = "public", name, ...path] }: SectionProps) {
  const { tables, failure } = useCatalogue();
  useEffect(() => {
    if (tables) readCatalogue();
    addEventListener("focus", readCatalogue); // somebody may come back from another program
    return () => removeEventListener("focus", readCatalogue);
  }, []);
  if (!tables) return failure ? <Failure text={failure} /> : <Loading />;
  const table = tables.find((table) => table.schema === schema && table.name === name);
  return (
    <Split
      title="Tables"
      home={link("tables", schema)}
      chosen={Boolean(name)}
      list={
        <>
          <TableList tables={tables} table={name} schema={schema} />
          <CreateTable title="New table" />
        </>
      }
    >
      <Failure text={failure} />
      {table ? (
        <TablePage table={table} path={path} />
      ) : name ? (
        <Notice title={`There is no table “${name}” here.`}>
          <p>It may have been deleted or renamed.</p>
        </Notice>
      ) : (
        <div className="nothing">
          <Title>Tables</Title>
          {tables.some((table) => table.schema === schema) ? (
            <p>Choose a table to see its rows.</p>
          ) : (
            <>
              <p>There are no tables in “{schema}” yet.</p>
              <CreateTable title="Create a table with SQL" primary />
            </>
          )}
        </div>
      )}
    </Split>
  );
}
