// The people who have an account in the project's own sign-in.
import { useState, type FormEvent } from "react";
import {
  Button,
  Choice,
  Copy,
  Dialog,
  Failure,
  Field,
  Icon,
  Notice,
  Switch,
  Title,
} from "../shared/parts/parts";
import { useAction, useLoaded } from "../shared/parts/tasks";
import { reasonIn } from "../shared/backend/request";
import { linkTo } from "../shared/backend/route";
import { useView } from "../shared/backend/store";
import { literal, look } from "./database";
import { askService } from "./gateway";
import { DialogEnd, Loading, Time } from "./parts";
import { listed } from "./policies";
import { SignUp } from "./sign_up";
import { project, type SectionProps } from "./place";
import { ask } from "./tasks";

const address = `/api/platform/auth/${project}/`;

interface User {
  id: string;
  email: string | null;
  created: number; // this and those below in seconds since 1970
  signed_in: number | null;
  confirmed: number | null;
  invited: number | null;
  banned: number | null; // until then
  providers: string | null;
  claimed: boolean; // by whoever signed up with the address, and followed no mail there
}

const orders: Record<string, string> = {
  "Newest first": "created_at desc",
  "Oldest first": "created_at",
  "By email": "email",
  "Last signed in": "last_sign_in_at desc nulls last",
};
const usual = 100; // users of a page

async function readUsers(wanted: string, order: string, page: number, signal: AbortSignal) {
  const seconds = (time: string) => `extract(epoch from ${time})::float8`;
  const { rows } = await look(
    `select id, email, ${seconds("created_at")} as created, ${seconds("last_sign_in_at")} as signed_in, ` +
      `${seconds("email_confirmed_at")} as confirmed, ${seconds("invited_at")} as invited, ` +
      `case when banned_until > now() then ${seconds("banned_until")} end as banned, ` +
      "(select string_agg(provider, ', ' order by provider) from auth.identities where user_id = users.id) as providers, " +
      "exists (select from auth.identities where user_id = users.id and identity_data ? 'unproved') as claimed " +
      "from auth.users where deleted_at is null " +
      `and (strpos(lower(email), lower(${literal(wanted)})) > 0 or id::text = ${literal(wanted)} or ${literal(wanted)} = '') ` +
      `order by ${orders[order]}, id limit ${usual + 1} offset ${page * usual}`,
    signal,
  );
  return { users: rows.slice(0, usual) as unknown as User[], more: rows.length > usual };
}

// Tables whose rows a user takes along when he is deleted: they refer to him, or to rows that go with him.
async function readFollowing(signal: AbortSignal) {
  const { rows } = await look(
    "with recursive following(id) as (select 'auth.users'::regclass::oid union " +
      "select conrelid from pg_constraint join following on confrelid = id where contype = 'f' and confdeltype = 'c') " +
      "select concat_ws('.', nullif(relnamespace::regnamespace::text, 'public'), relname) as name " +
      "from following join pg_class on oid = id where relnamespace <> 'auth'::regnamespace and not relispartition order by name",
    signal,
  );
  return rows.map(({ name }) => name as string);
}

const At = ({ seconds, otherwise }: { seconds: number | null; otherwise: string }) =>
  seconds === null ? <>{otherwise}</> : <Time at={new Date(seconds * 1000)} />;

function stateOf({ banned, confirmed, invited, claimed }: User, confirms?: boolean) {
  if (banned) return "Banned";
  if (confirmed && claimed && confirms) return "Can sign in, address never confirmed";
  if (confirmed) return "Active";
  return invited ? "Invited" : "Can’t sign in, address not confirmed yet";
}

// ------------------------------------------------------------------------------------------ Dialogs

const settings = `/${linkTo(project, "settings")}/`; // and the name of one

type Done = (changed: boolean) => void;

const useProject = () => useView().projects?.find(({ id }) => id === project);
const useAuth = () => useProject()?.auth;
const useMail = () => useAuth()?.smtp.enabled ?? true;
const useConfirms = () => useAuth()?.confirmEmail;

// The link that a mail would hold.
async function fetchLink(type: "invite" | "recovery", email: string) {
  const answer = await askService("POST", "/auth/v1/admin/generate_link", {
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ type, email }),
  });
  const text = await answer.text();
  if (!answer.ok) throw reasonIn(text);
  return JSON.parse(text).action_link as string;
}

const isHere = /^https?:\/\/(localhost|127\.\d+\.\d+\.\d+|\[::1\])([:/]|$)/;

function NewUser({ invites, onClose }: { invites: boolean; onClose: Done }) {
  const [email, setEmail] = useState("");
  const [password, setPassword] = useState("");
  const [confirm, setConfirm] = useState(true);
  const { act, busy, failure } = useAction();
  const mails = useMail();
  const siteUrl = useProject()?.siteUrl ?? "";
  const passesOn = invites && !mails; // a link, by hand
  const close = () => onClose(passesOn); // it has made the user
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (passesOn) return;
    const user = invites ? { email } : { email, password, email_confirm: confirm };
    act(() => ask("POST", address + (invites ? "invite" : "users"), user).then(() => onClose(true)));
  };
  return (
    <Dialog title={invites ? "Invite a user" : "Create a user"} onClose={close}>
      <form onSubmit={submit}>
        <Field
          label="Email"
          type="email"
          required
          value={email}
          onChange={setEmail}
          hint={
            invites && (
              <>
                {passesOn ? "Send them the link yourself. It leads" : "They get a link by email, which leads"}{" "}
                to your app at{" "}
                <a target="_blank" href={settings + "siteUrl"}>
                  {siteUrl}
                </a>
                {isHere.test(siteUrl) && ", which only this computer can open"}. It holds for a week.
              </>
            )
          }
        />
        {!invites && (
          <>
            <Field
              label="Password"
              type="password"
              autoComplete="new-password"
              required
              value={password}
              onChange={setPassword}
            />
            <Switch
              label="The address is already confirmed"
              hint="Otherwise they have to confirm it before they can sign in."
              checked={confirm}
              onChange={setConfirm}
            />
          </>
        )}
        <Failure text={failure} />
        <footer>
          {passesOn ? (
            <Copy what="link" text={() => fetchLink("invite", email)} title="Copy link" />
          ) : (
            <Button className="primary" busy={busy}>
              {invites ? "Send invitation" : "Create user"}
            </Button>
          )}
          <button type="button" onClick={close}>
            {passesOn ? "Close" : "Cancel"}
          </button>
        </footer>
      </form>
    </Dialog>
  );
}

const bans: [duration: string, title: string][] = [
  ["24h", "for a day"],
  ["168h", "for a week"],
  ["720h", "for 30 days"],
  ["876000h", "permanently"],
];

function UserDialog({ user, onClose }: { user: User; onClose: Done }) {
  const [duration, setDuration] = useState(bans[0]![0]);
  const [sent, setSent] = useState(false);
  const { act, busy, failure } = useAction();
  const confirms = useConfirms();
  const mails = useMail();
  const following = useLoaded(readFollowing, []).value ?? [];
  const one = `${address}users/${user.id}`;
  const end = (action: Promise<unknown>) => action.then(() => onClose(true));
  const recover = () => ask("POST", address + "recover", { email: user.email });
  const ban = (ban_duration: string) => act(() => end(ask("PATCH", one, { ban_duration })));
  return (
    <Dialog title={user.email ?? "User without an email address"} onClose={() => onClose(false)}>
      <dl>
        {(
          [
            ["Status", stateOf(user, confirms)],
            ["Created", <At seconds={user.created} otherwise="" />],
            ["Last sign-in", <At seconds={user.signed_in} otherwise="Never" />],
            ["Signs in with", user.providers ?? "–"],
            ["ID", <code>{user.id}</code>],
            ...(user.banned ? [["Banned until", <At seconds={user.banned} otherwise="" />] as const] : []),
          ] as const
        ).map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <Failure text={failure} />
      {sent && <Notice tone="good">They’ll get an email with a link to choose a new password.</Notice>}
      {user.email && (
        <div>
          {mails ? (
            <Button busy={busy} onClick={() => act(() => recover().then(() => setSent(true)))}>
              Send password link
            </Button>
          ) : (
            <Copy
              what="password link"
              text={() => fetchLink("recovery", user.email!)}
              title="Copy password link"
            />
          )}
        </div>
      )}
      {user.banned ? (
        <Button busy={busy} onClick={() => ban("none")}>
          Lift ban
        </Button>
      ) : (
        <div className="linked">
          <Choice
            label="Ban this user"
            value={duration}
            options={bans}
            onChange={setDuration}
            hint="Who is signed in can go on for up to an hour."
          />
          <Button busy={busy} onClick={() => ban(duration)}>
            Ban user
          </Button>
        </div>
      )}
      <DialogEnd
        busy={busy}
        what="user"
        question={
          "Delete this user? It can’t be undone. " +
          (following.length
            ? `What belongs to them in ${listed(following)} goes, too, whoever added it. Other`
            : "Their") +
          " rows and uploaded files stay. Who is signed in can go on for up to an hour."
        }
        onDelete={() => act(() => end(ask("DELETE", one, {})))}
      >
        <button onClick={() => onClose(false)}>Close</button>
      </DialogEnd>
    </Dialog>
  );
}

// --------------------------------------------------------------------------------------------- List

export default function Users(_: SectionProps) {
  const [wanted, setWanted] = useState("");
  const [order, setOrder] = useState(Object.keys(orders)[0]!);
  const [page, setPage] = useState(0);
  const [dialog, show] = useState<"create" | "invite" | User | null>(null);
  const { value, failure, loading, reload } = useLoaded(
    (signal) => readUsers(wanted.trim(), order, page, signal),
    [wanted, order, page],
  );
  const confirms = useConfirms();
  const close = (changed: boolean) => {
    show(null);
    if (changed) reload();
  };
  return (
    <div className="page">
      <Title>Users</Title>
      {loading && <Loading />}
      <div className="tools">
        <button className="primary" onClick={() => show("create")}>
          <Icon name="plus" /> Create user
        </button>
        <button onClick={() => show("invite")}>Invite…</button>
        <input
          type="search"
          aria-label="Search users"
          placeholder="Search by email"
          value={wanted}
          onChange={(event) => {
            setWanted(event.target.value);
            setPage(0);
          }}
        />
        <select
          aria-label="Order"
          value={order}
          onChange={(event) => {
            setOrder(event.target.value);
            setPage(0);
          }}
        >
          {Object.keys(orders).map((order) => (
            <option key={order}>{order}</option>
          ))}
        </select>
      </div>
      <p className="hint">
        <SignUp />.
      </p>
      <Failure text={failure} />
      {value && !value.users.length && <p className="hint">{wanted ? "No users found." : "No users yet."}</p>}
      <ul className="entries">
        {value?.users.map((user) => (
          <li key={user.id}>
            <button className="entry" onClick={() => show(user)}>
              {user.email ?? user.id}
            </button>
            <span className="hint">{stateOf(user, confirms)}</span>
            <span className="hint">
              Created <At seconds={user.created} otherwise="" />
            </span>
          </li>
        ))}
      </ul>
      {(page > 0 || value?.more) && (
        <div className="tools">
          <button disabled={!page} onClick={() => setPage(page - 1)}>
            Previous
          </button>
          <button disabled={!value?.more} onClick={() => setPage(page + 1)}>
            Next
          </button>
        </div>
      )}
      {(dialog === "create" || dialog === "invite") && (
        <NewUser invites={dialog === "invite"} onClose={close} />
      )}
      {dialog && typeof dialog === "object" && <UserDialog user={dialog} onClose={close} />}
    </div>
  );
}
