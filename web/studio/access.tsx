// Who else can use the rows of a table, or the files of a bucket, by the project's API.
import { useState } from "react";
import { Failure, Icon } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { useCatalogue } from "./catalogue";
import { name, run } from "./database";
import {
  isOffered,
  isOpen,
  isOwn,
  offersFor,
  ownerOf,
  policiesFor,
  readAccess,
  sayAccess,
  sentenceOf,
  sqlOf,
  type Access,
  type Place,
  type Policy,
} from "./policies";
import { begin } from "./queries";
import { nameOf } from "./rows";
import { SignUp } from "./sign_up";
import { SqlDialog } from "./sql_dialog";

interface AccessDialogProps {
  place: Place;
  access: Access;
  onDone: () => void;
  onClose: () => void;
}

// Offers the usual policies beside those that there are.
function AccessDialog({ place, access, onDone, onClose }: AccessDialogProps) {
  const [items] = useState(() => {
    const offers = offersFor(place);
    const policies = policiesFor(place, access);
    const others = policies.filter((policy) => !offers.some((offer) => isOffered(offer, policy)));
    return [
      ...offers
        .map((offer) => ({
          text: offer.sentence,
          offer,
          policies: policies.filter((policy) => isOffered(offer, policy)),
        }))
        .filter(({ offer, policies }) => !offer.isRare || policies.length),
      ...others.map((policy) => ({
        text:
          sentenceOf(place, access, policy) +
          (policy.permissive === "RESTRICTIVE" ? " (limits the others)" : "") +
          (isOwn(place, policy) ? "" : " (in other buckets, too)"),
        offer: undefined,
        policies: [policy],
      })),
    ];
  });
  const [chosen, choose] = useState(items.filter(({ policies }) => policies.length));
  const dropped = items.filter((item) => !chosen.includes(item)).flatMap(({ policies }) => policies);
  const added = chosen.flatMap(({ offer, policies }) => (offer && !policies.length ? [offer] : []));
  const taken = access.policies
    .filter((policy) => !dropped.includes(policy))
    .map(({ policyname }) => policyname);
  const sql = [
    ...dropped.map(({ policyname }) => `drop policy ${name(policyname)} on ${nameOf(place)};`),
    ...(access.guarded ? [] : [`alter table ${nameOf(place)} enable row level security;`]),
    ...(added.length && !access.authenticated.length // where somebody has taken away all rights
      ? [`grant select, insert, update, delete on ${nameOf(place)} to anon, authenticated;`]
      : []),
    ...added.map((offer) => sqlOf(place, offer, taken)),
  ];
  const owner = ownerOf(place);
  return (
    <SqlDialog
      title={`Access to ${place.bucket ?? place.name}`}
      deed="Apply"
      sql={sql.join("\n")}
      onDone={onDone}
      onClose={onClose}
    >
      <fieldset>
        <legend>What do you allow?</legend>
        {items.map((item, index) => (
          <label key={index} className="option">
            <input
              type="checkbox"
              checked={chosen.includes(item)}
              onChange={({ target }) =>
                choose(target.checked ? [...chosen, item] : chosen.filter((one) => one !== item))
              }
            />
            {item.text}
          </label>
        ))}
      </fieldset>
      <p className="hint">
        {owner && (
          <>
            <code>{owner.name}</code> says whose row it is.{" "}
          </>
        )}
        {sql.some((text) => text.includes(" add user_id ")) && (
          <>
            A new column <code>user_id</code> says whose row it is.{" "}
          </>
        )}
        <SignUp />.
      </p>
    </SqlDialog>
  );
}

type Readers = "everyone" | "users" | "each" | "nobody";
const roles = {
  everyone: "anon, authenticated",
  users: "authenticated",
  each: "anon, authenticated",
  nobody: "",
};

// What isn't a table has no policies. A view shows and changes what its owner may, unless it's told otherwise.
function ViewDialog({ place, access, onDone, onClose }: AccessDialogProps) {
  const { guarded, anon, authenticated } = access;
  const most = anon.length ? "everyone" : authenticated.length ? "users" : "nobody";
  const now: Readers = guarded && most !== "nobody" ? "each" : most;
  const [readers, choose] = useState(now);
  const view = nameOf(place);
  const isEach = readers === "each";
  const isChanged = isOpen(place, access); // through it, by anybody
  const isSame = readers === now && !isChanged && (!isEach || anon.length > 0);
  const sql = [
    `revoke all on ${view} from public, anon, authenticated;`,
    ...(roles[readers] ? [`grant ${isEach ? "all" : "select"} on ${view} to ${roles[readers]};`] : []),
    ...(guarded === isEach ? [] : [`alter view ${view} set (security_invoker = ${isEach});`]),
  ];
  const answers: [Readers, string][] = [
    ["everyone", "Everyone can read its rows"],
    ["users", "Signed-in users can read its rows"],
    ["each", "Each person can read and change what the tables behind it allow him"],
    ["nobody", "Neither users nor visitors can read its rows"],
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
      {!isEach && isChanged && (
        <p className="hint">Neither users nor visitors can change rows through it then.</p>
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
  whole?: boolean; // with their conditions
}

const Conditions = ({ policies }: { policies: Policy[] }) => (
  <ul className="entries policies">
    {policies.map(({ policyname, permissive, cmd, roles, qual, with_check }) => (
      <li key={policyname}>
        <div>
          “{policyname}”
          <code>
            {permissive === "RESTRICTIVE" && "as restrictive "}for {cmd.toLowerCase()} to {roles.join(", ")}
            {qual && ` using ${qual}`}
            {with_check && ` with check ${with_check}`}
          </code>
        </div>
      </li>
    ))}
  </ul>
);

// Says who can use the rows, and lets people change that.
export function Exposure({ place, viewer, onView, onChange, whole }: ExposureProps) {
  const {
    value: access,
    failure,
    reload,
  } = useLoaded(() => readAccess(place), [nameOf(place), place.bucket, place.columns]);
  const { failure: trouble } = useLoaded(() => tryPolicies(place, access), [access]);
  const { isBegun } = useCatalogue(); // what can be chosen goes by columns
  const [isChanging, change] = useState(false);
  if (!access) return <Failure text={failure} />;
  const policies = policiesFor(place, access);
  const sentence = sayAccess(place, access);
  const isTable = place.kind === "table";
  const isWarning = isOpen(place, access);
  const Asking = isTable ? AccessDialog : ViewDialog;
  return (
    <>
      {sentence && (
        <p className={isWarning ? "tools warning" : "tools hint"}>
          {isWarning && <Icon name="warning" />}
          {(!whole || isWarning || !policies.length) && <span>{sentence}</span>}
          <button
            disabled={isBegun}
            onClick={() => {
              reload(); // others may have changed the policies
              change(true);
            }}
          >
            {isWarning
              ? "Restrict access…"
              : isTable && !policies.length
                ? "Allow access…"
                : "Change access…"}
          </button>
          {onView && (access.guarded || !isTable) && (
            <select aria-label="Seen by" value={viewer} onChange={({ target }) => onView(target.value)}>
              <option value="">Seen in the Studio</option>
              <option value={visitor}>Seen by visitors</option>
              {access.users.map(({ email, claims }) => (
                <option key={email} value={claims}>
                  Seen by {email}
                </option>
              ))}
            </select>
          )}
        </p>
      )}
      <Failure text={trouble} />
      {whole && (
        <>
          {policies.length > 0 && <Conditions policies={policies} />}
          <button
            onClick={() => begin(`create policy "Who can do what" on ${nameOf(place)}\n  using (false);\n`)}
          >
            Add with SQL
          </button>
        </>
      )}
      {isChanging && (
        <Asking
          key={JSON.stringify(access.policies)} // it begins with those that there are
          place={place}
          access={access}
          onDone={() => {
            change(false);
            reload();
            onChange?.();
          }}
          onClose={() => change(false)}
        />
      )}
    </>
  );
}
