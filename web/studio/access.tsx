// Who else can use the rows of a table, or the files of a bucket, by the project's API.
import { useState } from "react";
import { Dialog, Failure, Icon } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { AccessDialog, Sentence, type AccessDialogProps } from "./access_dialog";
import { useCatalogue } from "./catalogue";
import { run } from "./database";
import { readAccess, type Access, type Place } from "./policies";
import { PolicyList } from "./policy_list";
import { nameOf } from "./rows";
import { isUnguarded, sayAccess } from "./sentences";
import { SqlDialog } from "./sql_dialog";

type Readers = "everyone" | "users" | "each" | "nobody";
const roles = {
  everyone: "anon, authenticated",
  users: "authenticated",
  each: "anon, authenticated",
  nobody: "",
};

// What isn't a table has no policies. A view shows and changes what its owner may, unless it's told otherwise.
function ViewDialog({ place, access, onDone, onClose }: Omit<AccessDialogProps, "onSingle">) {
  const { guarded, anon, authenticated } = access;
  const most = anon.length ? "everyone" : authenticated.length ? "users" : "nobody";
  const now: Readers = guarded && most !== "nobody" ? "each" : most;
  const [readers, choose] = useState(now);
  const view = nameOf(place);
  const isEach = readers === "each";
  const isSame = readers === now && !isUnguarded(access) && (!isEach || anon.length > 0);
  const sql = [
    `revoke all on ${view} from public, anon, authenticated;`,
    ...(roles[readers] ? [`grant ${isEach ? "all" : "select"} on ${view} to ${roles[readers]};`] : []),
    ...(guarded === isEach ? [] : [`alter view ${view} set (security_invoker = ${isEach});`]),
  ];
  const answers: [Readers, string][] = [
    ["everyone", "Everyone can read its rows"],
    ["users", "Signed-in users can read its rows"],
    ["each", "Each person can read and change what the tables behind it allow him"],
    ["nobody", "Only the service key can read its rows"],
  ];
  return (
    <SqlDialog
      title={`Access to ${place.name}`}
      deed="Apply"
      sql={isSame ? "" : sql.join("\n") + "\n"}
      onDone={onDone}
      onClose={onClose}
    >
      <fieldset>
        <legend>Who can use {place.name}?</legend>
        {answers
          .filter(([answer]) => answer !== "each" || place.kind === "view")
          .map(([answer, text]) => (
            <label key={answer} className="option">
              <input
                type="radio"
                name="readers"
                checked={answer === readers}
                onChange={() => choose(answer)}
              />
              {text}
            </label>
          ))}
      </fieldset>
      {isSame && <p className="hint">So it is now.</p>}
      {!isEach && isUnguarded(access) && (
        <p className="hint">Only the service key can change rows through it then.</p>
      )}
    </SqlDialog>
  );
}

const visitor = JSON.stringify({ role: "anon" });
const user = JSON.stringify({ role: "authenticated", sub: "00000000-0000-0000-0000-000000000000" });

// The database takes policies that can't be followed, such as two that ask each other's tables.
async function tryPolicies(place: Place, access?: Access | null) {
  if (place.kind !== "table" || !access?.guarded || !access.policies.length) return;
  if (!access.authenticated.includes("read")) return; // nobody asks them
  const { schema, name } = place;
  const table = { schema, name, viewer: user };
  await run(`select from ${nameOf(place)} limit 0`, undefined, { read_only: true, table });
}

interface ExposureProps {
  place: Place;
  viewer?: string; // to whom the rows are shown: a token's claims, or nothing for the user himself
  onView?: (viewer: string) => void;
  onChange?: () => void; // of the policies
  whole?: boolean; // with each policy
}

// Says who can use the rows, and lets people change that.
export function Exposure({ place, viewer, onView, onChange, whole }: ExposureProps) {
  const {
    value: access,
    failure,
    reload,
  } = useLoaded(() => readAccess(place), [nameOf(place), place.bucket, place.columns]);
  const { failure: trouble } = useLoaded(() => tryPolicies(place, access), [access]);
  const { isBegun } = useCatalogue(); // other tables say what policies mean
  const [dialog, show] = useState<"access" | "policies" | null>(null);
  if (failure && !access) return <Failure text={failure} />;
  if (!access || isBegun) return null;
  const sentence = sayAccess(place, access);
  const { guarded, anon, policies, users, askers } = access;
  const asked = { ...place, askers };
  const isTable = place.kind === "table";
  const isOpen = isUnguarded(access);
  const change = () => {
    reload();
    onChange?.();
  };
  const close = () => show(null);
  const done = () => {
    close();
    change();
  };
  return (
    <>
      {sentence && (
        <p className={isOpen ? "tools warning" : "tools hint"}>
          {isOpen && <Icon name="warning" />}
          <Sentence text={sentence} />
          <button
            onClick={() => {
              reload(); // others may have changed the policies
              show("access");
            }}
          >
            {!guarded && anon.length > 0
              ? "Restrict access…"
              : policies.length || !isTable
                ? "Change access…"
                : "Allow access…"}
          </button>
          {onView && (guarded || !isTable) && (
            <select aria-label="Seen by" value={viewer} onChange={({ target }) => onView(target.value)}>
              <option value="">Seen in the Studio</option>
              <option value={visitor}>Seen by visitors</option>
              {users.map(({ email, claims }) => (
                <option key={email} value={claims}>
                  Seen by {email}
                </option>
              ))}
            </select>
          )}
        </p>
      )}
      <Failure text={trouble} />
      {whole && <PolicyList place={asked} access={access} onChange={change} />}
      {dialog === "access" && !isTable && (
        <ViewDialog place={place} access={access} onDone={done} onClose={close} />
      )}
      {dialog === "access" && isTable && (
        <AccessDialog
          key={JSON.stringify(policies)} // it begins with those that there are
          place={asked}
          access={access}
          onSingle={() => show("policies")}
          onDone={done}
          onClose={close}
        />
      )}
      {dialog === "policies" && (
        <Dialog title={`Policies of ${place.bucket ?? place.name}`} onClose={close}>
          <PolicyList place={asked} access={access} onChange={change} />
          <footer>
            <button onClick={close}>Close</button>
          </footer>
        </Dialog>
      )}
    </>
  );
}
