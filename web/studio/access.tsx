// Who else can use the rows of a table, or the files of a bucket, by the project's API.
import { useState } from "react";
import { Choice, Dialog, Failure, Icon } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { name } from "./database";
import {
  isOnlyFor,
  isUnguarded,
  listed,
  readAccess,
  ruleOf,
  sayAccess,
  sqlOf,
  wordsOf,
  type Access,
  type Place,
  type Rule,
} from "./policies";
import { link } from "./place";
import { PolicyList } from "./policy_list";
import { nameOf } from "./rows";
import { Owner, People, extentOf, markedBy, marks, ownersIn } from "./rule_fields";
import { SqlDialog } from "./sql_dialog";

// What people mean, and the rules that make it.
const everyone: Rule = { who: "everyone", deed: "read", rows: "all" };
const users: Rule = { who: "users", deed: "read", rows: "all" };
const own: Rule = { who: "users", deed: "all", rows: "own" };
const people: Rule = { who: "people", deed: "all", rows: "all" };

function choicesFor(place: Place): Record<string, Rule[]> {
  const { rows, read, all } = wordsOf(place);
  const change = listed(all);
  const both = listed([read, ...all]);
  return {
    [`Everyone can ${read} ${rows}`]: [everyone],
    [`Everyone can ${read} ${rows}, users can ${change} their own`]: [everyone, own],
    [`Everyone can ${read} ${rows}, people you choose can ${change} them`]: [everyone, people],
    [`Signed-in users can ${read} ${rows}`]: [users],
    [`Signed-in users can ${read} all ${rows}, and ${change} their own`]: [users, own],
    [`Signed-in users can ${both} all ${rows}`]: [{ ...users, deed: "all" }],
    [`Users can ${both} their own ${rows}`]: [own],
    [`People you choose can ${both} ${rows}`]: [people],
    [`Only the service key can ${both} ${rows}`]: [],
  };
}

const kindOf = ({ who, deed, rows }: Rule) =>
  [who, deed, deed === "read" && rows === "marked" ? "all" : rows].join(" ");
const kindsOf = (rules: (Rule | null)[]) =>
  rules
    .map((rule) => rule && kindOf(rule))
    .sort()
    .join();

interface AccessDialogProps {
  place: Place;
  access: Access;
  onSingle: () => void; // for who wants to change one policy
  onDone: () => void;
  onClose: () => void;
}

function AccessDialog({ place, access, onSingle, onDone, onClose }: AccessDialogProps) {
  const { rows, read } = wordsOf(place);
  const isTable = place.bucket === undefined;
  const policies = access.policies.filter((policy) => isOnlyFor(place, policy));
  const rules = policies.map((policy) => ruleOf(place, policy));
  const choices = choicesFor(place);
  // None where people have written policies: nobody should replace those without meaning to.
  const now = Object.keys(choices).find((each) => kindsOf(choices[each]!) === kindsOf(rules));
  const [choice, choose] = useState(
    (access.guarded && now) || (policies.length ? "" : Object.keys(choices)[0]!),
  );
  const [owner, setOwner] = useState(
    rules.find((rule) => rule?.rows === "own")?.column ?? ownersIn(place).likely,
  );
  const [extent, setExtent] = useState(
    rules.flatMap((rule) => (rule?.deed === "read" ? extentOf(rule) : []))[0] ?? "all",
  );
  const [ids, setIds] = useState(rules.find((rule) => rule?.people)?.people ?? []);
  const chosen = choices[choice] ?? [];
  const names = access.names.filter((name) => !policies.some((policy) => policy.name === name));
  const made = chosen.map((rule): Rule => {
    if (rule.rows === "own") return { ...rule, column: isTable ? owner || undefined : "owner_id" };
    if (rule.who === "people") return { ...rule, people: ids };
    return rule.deed === "read" && isTable ? { ...rule, ...markedBy(extent) } : rule;
  });
  const table = nameOf(place);
  const sql = choice && [
    ...policies.map((policy) => `drop policy ${name(policy.name)} on ${table};`),
    ...(access.guarded ? [] : [`alter table ${table} enable row level security;`]),
    ...made.map((rule) => sqlOf(place, rule, { ...access, names })),
  ];
  return (
    <SqlDialog
      title={`Access to ${place.bucket ?? place.name}`}
      deed="Apply"
      sql={sql ? sql.join("\n") + "\n" : ""}
      onDone={onDone}
      onClose={onClose}
    >
      <fieldset>
        <legend>Who can use the {rows} through the API?</legend>
        {Object.keys(choices).map((each) => (
          <label key={each} className="option">
            <input
              type="radio"
              name="access"
              required
              checked={each === choice}
              disabled={!access.users.length && choices[each]!.includes(people)}
              onChange={() => choose(each)}
            />
            {each}
          </label>
        ))}
        <p className="hint">
          {isTable && "Who can change rows can also add and delete them. "}Anyone can sign up, so signed-in
          users may be strangers. The service key can do everything.
          {!access.users.length && (
            <>
              {" "}
              To choose people, <a href={link("users")}>create them</a> first.
            </>
          )}
        </p>
      </fieldset>
      {isTable && chosen.some(({ deed }) => deed === "read") && (
        <Choice
          label={`Rows that ${chosen.includes(everyone) ? "everyone" : "all of them"} can ${read}`}
          value={extent}
          options={[["all", "All"], ...marks(place)]}
          onChange={setExtent}
        />
      )}
      {isTable && chosen.includes(own) && <Owner place={place} value={owner} onChange={setOwner} />}
      {chosen.includes(people) && <People users={access.users} chosen={ids} onChange={setIds} />}
      {policies.length > 0 && (
        <p className={now ? "tools hint" : "tools warning"}>
          {!now && (
            <span>
              This replaces {policies.length === 1 ? "the policy" : "the policies"}{" "}
              {policies.map(({ name }) => `“${name}”`).join(", ")}.
            </span>
          )}
          <button type="button" onClick={onSingle}>
            Change single policies…
          </button>
        </p>
      )}
    </SqlDialog>
  );
}

// A view shows all rows that its owner may see, unless it's told otherwise.
const ViewDialog = ({ place, onDone, onClose }: Omit<AccessDialogProps, "access" | "onSingle">) => (
  <SqlDialog
    title={`Access to ${place.name}`}
    deed="Apply"
    sql={`alter view ${nameOf(place)} set (security_invoker = true);\n`}
    onDone={onDone}
    onClose={onClose}
  >
    <p>From now on, the view shows to each person only what the tables behind it would.</p>
  </SqlDialog>
);

const visitor = JSON.stringify({ role: "anon" });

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
  const [dialog, show] = useState<"access" | "policies" | null>(null);
  if (failure && !access) return <Failure text={failure} />;
  if (!access) return null;
  const sentence = sayAccess(place, access);
  const { guarded, open, policies, users } = access;
  const isTable = place.kind === "table";
  const isOpen = isTable && isUnguarded(access);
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
          <span>{sentence}</span>
          {(isTable || (open && place.kind === "view")) && (
            <button
              onClick={() => {
                reload(); // others may have changed the policies
                show("access");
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
      )}
      {whole && <PolicyList place={place} access={access} onChange={change} />}
      {dialog === "access" && !isTable && <ViewDialog place={place} onDone={done} onClose={close} />}
      {dialog === "access" && isTable && (
        <AccessDialog
          place={place}
          access={access}
          onSingle={() => show("policies")}
          onDone={done}
          onClose={close}
        />
      )}
      {dialog === "policies" && (
        <Dialog title={`Policies of ${place.bucket ?? place.name}`} onClose={close}>
          <PolicyList place={place} access={access} onChange={change} />
          <footer>
            <button onClick={close}>Close</button>
          </footer>
        </Dialog>
      )}
    </>
  );
}
