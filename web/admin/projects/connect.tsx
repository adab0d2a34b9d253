// How other programs reach a project. Its secrets are fetched when somebody wants them.
import { useRef, useState, type ReactNode } from "react";
import { Copy, Icon, Notice, Section } from "../../shared/parts/parts";
import type { Connections, Project } from "../../shared/backend/records";
import { linkTo } from "../../shared/backend/route";
import { backend, isBusy } from "../../shared/backend/store";

const hidden = "••••••••••••";

// What is known without the secrets.
const open = (project: Project): Connections => ({
  apiUrl: project.apiUrl,
  anonKey: hidden,
  serviceRoleKey: hidden,
  databaseUrl: `postgresql://postgres:${hidden}@127.0.0.1:${project.sqlPort}/postgres?sslmode=disable`,
  host: "127.0.0.1",
  port: project.sqlPort,
  database: "postgres",
  username: "postgres",
  databasePassword: hidden,
  s3Endpoint: project.apiUrl + "/storage/v1/s3",
  s3AccessKeyId: "kivo-desktop-client",
  s3SecretAccessKey: hidden,
});

type Group = [title: string, hint: string, rows: [name: string, value: (known: Connections) => string][]];

const groups: Group[] = [
  [
    "Database",
    "For PostgreSQL drivers and tools.",
    [
      ["URL", (known) => known.databaseUrl],
      ["Host", (known) => known.host],
      ["Port", (known) => String(known.port)],
      ["Database", (known) => known.database],
      ["User", (known) => known.username],
      ["Password", (known) => known.databasePassword],
    ],
  ],
  [
    "API",
    "Web pages can use the anonymous key. The service key bypasses all access rules, so keep it on a server.",
    [
      ["URL", (known) => known.apiUrl],
      ["Anonymous key", (known) => known.anonKey],
      ["Service key", (known) => known.serviceRoleKey],
    ],
  ],
];

const fileStorage: Group = [
  "File storage",
  "For S3 clients.",
  [
    ["Endpoint", (known) => known.s3Endpoint],
    ["Access key", (known) => known.s3AccessKeyId],
    ["Secret key", (known) => known.s3SecretAccessKey],
  ],
];

const quote = (text: string) => `'${text.replaceAll("'", "'\\''")}'`; // for a shell

const clients: [name: string, code: (known: Connections) => string][] = [
  ["psql", (known) => `psql ${quote(known.databaseUrl)}`],
  [
    "curl",
    (known) => `curl ${quote(known.apiUrl + "/rest/v1/")} \\\n  -H ${quote("apikey: " + known.anonKey)}`,
  ],
  [
    "fetch",
    (known) =>
      `const answer = await fetch(${JSON.stringify(known.apiUrl + "/rest/v1/")}, {\n` +
      `  headers: { apikey: ${JSON.stringify(known.anonKey)} },\n});`,
  ],
  [
    "Node.js",
    (known) =>
      `import pg from "pg";\n\n` +
      `const database = new pg.Client(${JSON.stringify(known.databaseUrl)});\nawait database.connect();`,
  ],
  ["pg_dump", (known) => `build/migration-tools/bin/pg_dump ${quote(known.databaseUrl)} > copy.sql`],
  ["Python", (known) => `import psycopg\n\ndatabase = psycopg.connect(${JSON.stringify(known.databaseUrl)})`],
];

// Browsers ask for this before they let a page call.
function Callers({ project }: { project: Project }) {
  const origins = new Intl.ListFormat("en").format(project.allowedOrigins);
  return (
    <p className="hint">
      {origins ? `In a browser, this works on pages from ${origins}.` : "No web page can call the API yet."}{" "}
      <a href={linkTo(project.id, "settings") + "/allowedOrigins"}>Change allowed origins</a>
    </p>
  );
}

// Breaks between its parts, when it has to, and keeps the short "http://" with what follows.
function Address({ text }: { text: string }) {
  const parts = text.match(/(https?:\/\/)?[^@/]+[@/]*/g) ?? [];
  return <code>{parts.length < 2 ? text : parts.map((part, index) => <span key={index}>{part}</span>)}</code>;
}

interface ValueProps {
  what: string;
  known: Connections;
  value: (known: Connections) => string;
  reveal: () => Promise<Connections>;
  show: (value: string) => ReactNode;
}

// A value to look at and to copy, which shows its secret only when told to.
function Value({ what, known, value, reveal, show }: ValueProps) {
  const [revealed, setRevealed] = useState<Connections | null>(null);
  const [failure, setFailure] = useState("");
  const secret = value(known).includes(hidden);
  const toggle = async () => {
    setFailure("");
    try {
      setRevealed(revealed ? null : await reveal());
    } catch (error) {
      setFailure((error as Error).message);
    }
  };
  return (
    <>
      {show(value(revealed ?? known))}
      {failure && <span className="trouble">{failure}</span>}
      {secret && (
        <button
          type="button"
          className="quiet"
          aria-label={(revealed ? "Hide " : "Show ") + what}
          title={revealed ? "Hide" : "Show"}
          onClick={toggle}
        >
          <Icon name={revealed ? "hidden" : "eye"} />
        </button>
      )}
      <Copy what={what} text={async () => value(secret ? (revealed ?? (await reveal())) : known)} />
    </>
  );
}

export function Connect({ project }: { project: Project }) {
  const [client, setClient] = useState(0);
  const secrets = useRef<Promise<Connections> | null>(null);
  const reveal = () => {
    secrets.current ??= backend.connections(project.id);
    secrets.current.catch(() => (secrets.current = null));
    return secrets.current;
  };
  const known = open(project);
  const [name, code] = clients[client]!;

  if (!project.sqlPort)
    return isBusy(project) ? null : (
      <Notice>
        <p>Start the project for the first time to see its connection details.</p>
      </Notice>
    );
  return (
    <>
      {project.state === "stopped" && <p className="hint">Start the project to use these.</p>}
      <section className="code">
        <div role="group" aria-label="Examples">
          {clients.map(([name], index) => (
            <button key={name} aria-pressed={index === client} onClick={() => setClient(index)}>
              {name}
            </button>
          ))}
        </div>
        <div className="value">
          <Value
            key={name}
            what={`the ${name} example`}
            known={known}
            value={code}
            reveal={reveal}
            show={(text) => (
              <pre role="figure" aria-label={name}>
                {text}
              </pre>
            )}
          />
        </div>
        {code(known).includes("/rest/v1/") && (
          <p className="hint">
            This lists the tables. Add the name of one to the URL to read its rows. All that you can call
            stands in <code>guests/README.md</code>, in Kivo Desktop’s own folder.
          </p>
        )}
        {name === "pg_dump" && (
          <p className="hint">
            This one lies in Kivo Desktop’s own folder. Debian 12 has an older one, which can’t read this
            database.
          </p>
        )}
        {name === "fetch" && <Callers project={project} />}
      </section>
      {[...groups, ...(project.s3Enabled ? [fileStorage] : [])].map(([title, hint, rows]) => (
        <Section key={title} title={title} hint={hint}>
          <dl>
            {rows.map(([name, value]) => (
              <div key={name}>
                <dt>{name}</dt>
                <dd className="value">
                  <Value
                    what={`${title} ${name}`}
                    known={known}
                    value={value}
                    reveal={reveal}
                    show={(text) => <Address text={text} />}
                  />
                </dd>
              </div>
            ))}
          </dl>
        </Section>
      ))}
    </>
  );
}
