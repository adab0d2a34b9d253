// How other programs reach a project. Its secrets are fetched when somebody wants them.
import { useRef, useState, type ReactNode } from "react";
import { Copy, Icon, Notice, Section } from "../../shared/parts/parts";
import type { Connections, DatabasePort, Project } from "../../shared/backend/records";
import { linkTo } from "../../shared/backend/route";
import { backend, isBusy } from "../../shared/backend/store";

type Read = (known: Connections) => string;

interface Group {
  title: string;
  hint: string;
  rows: [name: string, value: Read][]; // those that the project has: others are empty
  examples: [name: string, code: Read, hint?: string][];
}

const quote = (text: string) => `'${text.replaceAll("'", "'\\''")}'`; // for a shell

const page: Read = ({ apiUrl, anonKey }) => `<!doctype html>
<meta charset="utf-8">
<pre></pre>
<script type="module">
  const project = ${JSON.stringify(apiUrl)};
  const key = ${JSON.stringify(anonKey)};
  const answer = await fetch(project + "/rest/v1/", {
    headers: { apikey: key },
  });
  document.querySelector("pre").textContent = await answer.text();
</script>`;

const api: Group = {
  title: "API",
  hint: "For web pages and apps, which can hold the anonymous key. The service key bypasses all access rules, so keep it on a server.",
  rows: [
    ["URL", (known) => known.apiUrl],
    ["Anonymous key", (known) => known.anonKey],
    ["Service key", (known) => known.serviceRoleKey],
  ],
  examples: [
    ["Web page", page],
    [
      "curl",
      (known) => `curl ${quote(known.apiUrl + "/rest/v1/")} \\\n  -H ${quote("apikey: " + known.anonKey)}`,
    ],
  ],
};

function database({ port, title, hint }: DatabasePort): Group {
  const url: Read = (known) => known.databaseUrl.replace(`:${known.port}/`, `:${port}/`);
  return {
    title,
    hint,
    rows: [
      ["URL", url],
      ["Host", (known) => known.host],
      ["Port", () => String(port)],
      ["Database", (known) => known.database],
      ["User", (known) => known.username],
      ["Password", (known) => known.databasePassword],
    ],
    examples: [
      ["psql", (known) => `psql ${quote(url(known))}`],
      [
        "Node.js",
        (known) =>
          `import pg from "pg";\n\n` +
          `const database = new pg.Client(${JSON.stringify(url(known))});\nawait database.connect();`,
      ],
      ["Python", (known) => `import psycopg\n\ndatabase = psycopg.connect(${JSON.stringify(url(known))})`],
      [
        "pg_dump",
        (known) => `build/migration-tools/bin/pg_dump ${quote(url(known))} > copy.sql`,
        "This one lies in Kivo Desktop’s own folder. Debian 12 has an older one, which can’t read this database.",
      ],
    ],
  };
}

const fileStorage: Group = {
  title: "File storage",
  hint: "For S3 clients, in any region, with “path style” where they ask. Where one takes no path in the endpoint, leave it out.",
  rows: [
    ["Endpoint", (known) => known.s3Endpoint],
    ["Access key", (known) => known.s3AccessKeyId],
    ["Secret key", (known) => known.s3SecretAccessKey],
  ],
  examples: [],
};

// Browsers ask for this before they let a page call.
function Callers({ project }: { project: Project }) {
  const { allowedOrigins, publicApiUrl } = project;
  const outside = publicApiUrl ? [new URL(publicApiUrl).origin] : [];
  const origins = new Intl.ListFormat("en").format(new Set([...allowedOrigins, ...outside]));
  const port = /http:\/\/localhost:(\d+)/.exec(origins)?.[1] ?? "3000";
  return (
    <p className="hint">
      Save it as <code>index.html</code>, type <code>python3 -m http.server {port}</code> beside it, and open
      http://localhost:{port}.{" "}
      {origins ? `Pages from ${origins} can call the API.` : "No web page can call the API yet."}{" "}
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
  const secret = value(known).includes(known.databasePassword); // or the same dots in place of another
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

interface ExamplesProps {
  project: Project;
  examples: Group["examples"];
  known: Connections;
  reveal: () => Promise<Connections>;
}

function Examples({ project, examples, known, reveal }: ExamplesProps) {
  const [chosen, choose] = useState(0);
  const [name, code, hint] = examples[chosen]!;
  return (
    <div className="code">
      <div role="group" aria-label="Examples">
        {examples.map(([name], index) => (
          <button key={name} aria-pressed={index === chosen} onClick={() => choose(index)}>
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
      {hint && <p className="hint">{hint}</p>}
      {code === page && <Callers project={project} />}
      {code(known).includes("/rest/v1/") && (
        <p className="hint">
          This shows what there is to call. Add the name of a table behind <code>/rest/v1/</code> to read its
          rows. Kivo Desktop’s <code>README.md</code> leads to a list of all that you can call.
        </p>
      )}
    </div>
  );
}

export function Connect({ project }: { project: Project }) {
  const secrets = useRef<Promise<Connections> | null>(null);
  const reveal = () => {
    secrets.current ??= backend.connections(project.id);
    secrets.current.catch(() => (secrets.current = null));
    return secrets.current;
  };
  const known = project.connections;

  if (!project.databasePorts.length)
    return isBusy(project) ? null : (
      <Notice>
        <p>Start the project for the first time to see its connection details.</p>
      </Notice>
    );
  const groups = [api, ...project.databasePorts.map(database), ...(project.s3Enabled ? [fileStorage] : [])];
  return (
    <>
      {project.state === "stopped" && <p className="hint">Start the project to use these.</p>}
      {groups.map(({ title, hint, rows, examples }) => (
        <Section key={title} title={title} hint={hint}>
          <dl>
            {rows
              .filter(([, value]) => value(known))
              .map(([name, value]) => (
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
          {examples.length > 0 && (
            <Examples project={project} examples={examples} known={known} reveal={reveal} />
          )}
        </Section>
      ))}
    </>
  );
}
