// Who else can use the rows of a table, or the files of a bucket, by the project's API.
import { useState } from "react";
import { Dialog, Failure, Icon } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { useCatalogue } from "./catalogue";
import { name, run } from "./database";
import {
  isOnlyFor,
  isPersonal,
  isUnguarded,
  listed,
  mark,
  readAccess,
  ruleOf,
  sayAccess,
  sayExtent,
  sqlOf,
  wordsOf,
  type Access,
  type Extent,
  type Place,
  type Rule,
} from "./policies";
import { link } from "./place";
import { PolicyList } from "./policy_list";
import { nameOf } from "./rows";
import {
  People,
  Which,
  codeOf,
  extentOf,
  laterHint,
  ownersIn,
  partsIn,
  sharedIn,
  usePeople,
} from "./rule_fields";
import { SignUp } from "./sign_up";
import { SqlDialog } from "./sql_dialog";

// What people mean, and the rules that make it.
const everyone: Rule = { who: "everyone", deed: "read", rows: "all" };
const users: Rule = { who: "users", deed: "read", rows: "all" };
const own: Rule = { who: "users", deed: "all", rows: "own" };
const people: Rule = { who: "people", deed: "all", rows: "all" };

function choicesFor(place: Place, owner: Extent): [text: string, rules: Rule[]][] {
  const { rows, read, all } = wordsOf(place);
  const change = listed(all);
  const both = listed([read, ...all]);
  const theirs = sayExtent(place, owner);
  const their = theirs.startsWith("their") ? "their own" : theirs.replace(/^\w+/, "those");
  return [
    [`Everyone can ${read} ${rows}`, [everyone]],
    [`Everyone can ${read} ${rows}, users can ${change} ${their}`, [everyone, own]],
    [`Everyone can ${read} ${rows}, people you choose can ${change} them`, [everyone, people]],
    [`Signed-in users can ${read} ${rows}`, [users]],
    [`Signed-in users can ${read} all ${rows}, and ${change} ${their}`, [users, own]],
    [`Signed-in users can ${both} all ${rows}`, [{ ...users, deed: "all" }]],
    ...sharedIn(place).flatMap((extent): [string, Rule[]][] => {
      const some = sayExtent(place, extent);
      const whole: [string, Rule[]] = [
        `Signed-in users can ${both} ${some}`,
        [{ ...users, deed: "all", ...extent }],
      ];
      if (!extent.of!.members) return [whole];
      return [
        [`Signed-in users can ${read} ${some}, and ${change} ${their}`, [{ ...users, ...extent }, own]],
        whole,
      ];
    }),
    [`Users can ${both} ${theirs}`, [own]],
    [`People you choose can ${both} ${rows}`, [people]],
    [`Only the service key can ${both} ${rows}`, []],
  ];
}

interface AccessDialogProps {
  place: Place;
  access: Access;
  onSingle: () => void; // for who wants to change one policy
  onDone: () => void;
  onClose: () => void;
}

function AccessDialog({ place, access, onSingle, onDone, onClose }: AccessDialogProps) {
  const { rows, read, add } = wordsOf(place);
  const isTable = place.bucket === undefined;
  const policies = access.policies.filter((policy) => isOnlyFor(place, policy));
  const rules = policies.map((policy) => ruleOf(place, policy));
  const owners = ownersIn(place);
  const [owner, setOwner] = useState<Extent>({
    ...extentOf(rules.find((rule) => rule && isPersonal(rule)) ?? owners[0]!),
    within: undefined,
  });
  const [extent, setExtent] = useState<Extent>(
    rules.find((rule) => rule?.deed === "read" && !isPersonal(rule)) ?? { rows: "all" },
  );
  const those = usePeople(access.users, rules.find((rule) => rule?.people)?.people);
  const choices = choicesFor(place, owner);
  const make = (chosen: Rule[]) => {
    const readable = chosen.find(({ of }) => of) ?? extent;
    // Who reads only what belongs to some rows adds nothing to others.
    const of = readable.rows === "all" && !owner.of ? readable.of : undefined;
    const within = chosen.length > 1 && of?.table !== place.name ? of : undefined;
    return chosen.map((rule): Rule => {
      if (isPersonal(rule)) return { ...rule, ...extentOf(owner), within };
      if (rule.who === "people") return { ...rule, people: those.ids };
      return rule.deed === "read" ? { ...rule, ...extentOf(readable) } : rule;
    });
  };
  // None where there are other policies than these choices make: nobody should replace those without meaning to.
  const codes = rules.map((rule) => rule && codeOf(rule));
  const [now] = useState(() =>
    choices.findIndex(([, chosen]) => String(make(chosen).map(codeOf).sort()) === String([...codes].sort())),
  );
  const [choice, choose] = useState(access.guarded && now >= 0 ? now : policies.length ? -1 : 0);
  const chosen = choices[choice]?.[1] ?? [];
  const shared = chosen.find(({ of }) => of);
  const made = make(chosen);
  // What is as it should be stays.
  const gone = policies.filter((_, index) => !made.some((rule) => codeOf(rule) === codes[index]));
  const names = access.names.filter((name) => !gone.some((policy) => policy.name === name));
  const added = made.filter((rule) => !codes.includes(codeOf(rule)));
  const table = nameOf(place);
  const sql = choices[choice] && [
    ...gone.map((policy) => `drop policy ${name(policy.name)} on ${table};`),
    ...(access.guarded ? [] : [`alter table ${table} enable row level security;`]),
    ...sqlOf(place, added, { users: those.users, names }),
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
        {choices.map(([text, rules], index) => (
          <label key={index} className="option">
            <input
              type="radio"
              name="access"
              required
              checked={index === choice}
              disabled={!access.users.length && rules.includes(people)}
              onChange={() => choose(index)}
            />
            {text}
          </label>
        ))}
        <p className="hint">
          {isTable && "Who can change rows can also add and delete them. "}The service key can do everything.{" "}
          <SignUp />.
          {isTable && (
            <>
              {" "}
              How a group shares rows stands in <code>guests/README.md</code>.
            </>
          )}
          {!access.users.length && (
            <>
              {" "}
              To choose people, <a href={link("users")}>create them</a> first.
            </>
          )}
        </p>
      </fieldset>
      {(isTable || extent.of) && !shared && chosen.some(({ deed }) => deed === "read") && (
        <Which
          label={`${isTable ? "Rows" : "Files"} that ${chosen.includes(everyone) ? "everyone" : "all of them"} can ${read}`}
          place={place}
          value={extent}
          extents={partsIn(place)}
          onChange={setExtent}
        />
      )}
      {isTable && chosen.includes(own) && (
        <Which
          label="Rows that are a user’s own"
          place={place}
          value={owner}
          extents={owners}
          onChange={setOwner}
        />
      )}
      {shared && <p className="hint">{laterHint(shared)}</p>}
      {chosen.includes(people) && <People {...those} />}
      <p className={now >= 0 || !gone.length ? "tools hint" : "tools warning"}>
        <span>
          {now >= 0 || !gone.length
            ? `For finer rules, such as who can only ${add} ${rows}:`
            : `This replaces ${gone.length === 1 ? "the policy" : "the policies"} ` +
              `${listed(gone.map(({ name }) => `“${name}”`))}.`}
        </span>
        <button type="button" onClick={onSingle}>
          Single policies…
        </button>
      </p>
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
          <span>
            {sentence.split(mark).map((text, index) => (index % 2 ? <code key={index}>{text}</code> : text))}
          </span>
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
      <Failure text={trouble} />
      {whole && <PolicyList place={place} access={access} onChange={change} />}
      {dialog === "access" && !isTable && <ViewDialog place={place} onDone={done} onClose={close} />}
      {dialog === "access" && isTable && (
        <AccessDialog
          key={JSON.stringify(policies)} // it begins with those that there are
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
