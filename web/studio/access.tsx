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
  sayFuture,
  sayWithin,
  sqlOf,
  wordsOf,
  type Access,
  type Deed,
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
  hintOf,
  likelyOwnersIn,
  otherOwnersIn,
  ownersIn,
  markedIn,
  sharedIn,
  usePeople,
  withParents,
} from "./rule_fields";
import { SignUp } from "./sign_up";
import { SqlDialog } from "./sql_dialog";

// What people mean, and the rules that make it.
const everyone: Rule = { who: "everyone", deed: "read", rows: "all" };
const users: Rule = { who: "users", deed: "read", rows: "all" };
const allUsers: Rule = { ...users, deed: "all" };
const own: Rule = { who: "users", deed: "all", rows: "own" }; // by what a list says
const people: Rule = { who: "people", deed: "all", rows: "all" };
const peopleReading: Rule = { ...people, deed: "read" };

type Answer = [text: string, rule?: Rule];
const idOf = (rule?: Rule) => (rule ? codeOf(rule) : "none");

// Who can do all, and who else can read: what is chosen there adds up.
function answersFor(place: Place, owners: Extent[], marked: Extent[], other?: Extent): Answer[][] {
  const { rows, read, all } = wordsOf(place);
  const both = listed([read, ...all]);
  const shared = sharedIn(place);
  const say = ({ within, ...extent }: Extent) =>
    sayExtent(place, extent) +
    (extent.rows === "own" && !extent.column
      ? ", by a new column"
      : within
        ? ` (${sayWithin(place, within)})`
        : "");
  const some = (who: string, can: string, rule: Rule, extents: Extent[]) =>
    extents.map((extent): Answer => [`${who} can ${can} ${say(extent)}`, { ...rule, ...extent }]);
  return [
    [
      ...some("Users", both, allUsers, owners),
      ...(other ? [[`Users can ${both} ${say(other)}`, own] satisfies Answer] : []),
      ...some("Signed-in users", both, allUsers, place.bucket === undefined ? shared : []), // files are there before such rows
      [`Signed-in users can ${both} all ${rows}`, allUsers],
      [`People you choose can ${both} ${rows}`, people],
      [`Only the service key can ${both} ${rows}`],
    ],
    [
      [`Everyone can ${read} ${rows}`, everyone],
      ...some("Everyone", read, everyone, [...marked, ...shared.filter(({ of }) => !of!.members)]),
      [`Signed-in users can ${read} ${rows}`, users],
      ...some("Signed-in users", read, users, marked),
      ...some("Signed-in users", read, users, place.bucket === undefined ? shared : []), // there, others decide that
      ...some("Signed-in users", read, users, likelyOwnersIn(place)),
      [`People you choose can ${read} ${rows}`, peopleReading],
      ["Nobody"],
    ],
  ];
}

const withFound = (offered: Extent[], found: Extent[]) => [
  ...offered,
  ...found.filter((one) => !offered.some((each) => codeOf(each) === codeOf(one))),
];

// Whether who can change rows has no need of a rule to read them.
const isCovered = (rule?: Rule, changers?: Rule) =>
  rule && changers && codeOf(extentOf(rule)) === codeOf({ ...extentOf(changers), within: undefined });

// SQL in it stands as such.
const Sentence = ({ text }: { text: string }) => (
  <span>{text.split(mark).map((part, index) => (index % 2 ? <code key={index}>{part}</code> : part))}</span>
);

interface AccessDialogProps {
  place: Place;
  access: Access;
  onSingle: () => void; // for who wants to change one policy
  onDone: () => void;
  onClose: () => void;
}

function AccessDialog({ place, access, onSingle, onDone, onClose }: AccessDialogProps) {
  const { rows, read, add, all } = wordsOf(place);
  const isTable = place.bucket === undefined;
  const policies = access.policies.filter((policy) => isOnlyFor(place, policy));
  const rules = policies.map((policy) => ruleOf(place, policy));
  const extentsOf = (deed: Deed, isIt: (extent: Extent) => boolean) =>
    rules.flatMap((rule) => (rule?.deed === deed && isIt(rule) ? extentOf(rule) : []));
  const owners = withFound(
    ownersIn(place).map((each) => withParents(place, each)),
    extentsOf("all", isPersonal),
  );
  const marked = withFound(
    markedIn(place),
    extentsOf("read", ({ rows }) => /marked/.test(rows)),
  );
  const isOwned = !isTable || owners.some(({ of }) => !of);
  const others = isOwned ? [] : otherOwnersIn(place).map((each) => withParents(place, each));
  const [owner, setOwner] = useState(others[0]);
  const idsFor = (deed: Deed) => rules.find((rule) => rule?.people && rule.deed === deed)?.people;
  const those = [usePeople(access.users, idsFor("all")), usePeople(access.users, idsFor("read"))];
  const answers = answersFor(place, owners, marked, others.length ? owner : undefined);
  const make = (both: (Rule | undefined)[]) => {
    const made = both.flatMap((rule): Rule[] => {
      if (!rule) return [];
      if (rule === own) return [{ ...rule, ...owner }];
      if (rule.who === "people") return [{ ...rule, people: those[rule === people ? 0 : 1]!.ids }];
      return [rule];
    });
    const isWhole = (rule: Rule) => made.some((each) => codeOf(each) === codeOf({ ...rule, deed: "all" }));
    return made.filter((rule) => rule.deed === "all" || !isWhole(rule));
  };
  // None where there are other policies than these choices make: nobody should replace those without meaning to.
  const codes = rules.map((rule) => rule && codeOf(rule));
  const [now] = useState(() =>
    answers[0]!
      .flatMap(([, one]) => answers[1]!.map(([, other]) => [one, other]))
      .reverse() // where nobody else has to read, nobody does
      .find((both) => String(make(both).map(codeOf).sort()) === String([...codes].sort())),
  );
  const [choice, choose] = useState(() =>
    access.guarded && now ? now.map(idOf) : policies.length ? [] : [undefined, everyone].map(idOf),
  );
  const chosenIn = (some: Answer[], at: number) => some.find(([, rule]) => idOf(rule) === choice[at]);
  const changing = chosenIn(answers[0]!, 0)?.[1];
  const shown = [answers[0]!, answers[1]!.filter(([, rule]) => !isCovered(rule, changing))];
  const chosen = shown.map(chosenIn);
  const isChosen = chosen.every(Boolean);
  const [changers, readers] = chosen.map((answer) => answer?.[1]);
  const made = make([changers, readers]);
  // What is as it should be stays.
  const gone = policies.filter((_, index) => !made.some((rule) => codeOf(rule) === codes[index]));
  const replaces = isChosen && !now && gone.length > 0;
  const names = access.names.filter((name) => !gone.some((policy) => policy.name === name));
  const added = made.filter((rule) => !codes.includes(codeOf(rule)));
  const table = nameOf(place);
  const known = those.flatMap(({ users }) => users);
  const sql = isChosen && [
    ...gone.map((policy) => `drop policy ${name(policy.name)} on ${table};`),
    ...(access.guarded ? [] : [`alter table ${table} enable row level security;`]),
    ...sqlOf(place, added, { users: known, names }),
  ];
  const kept = access.policies.filter((policy) => !gone.includes(policy));
  const hints = [changers, readers].map((rule) => rule && rule !== own && hintOf(place, rule));
  const questions = [
    `Who can ${listed(isTable ? [read, add, ...all, "delete"] : [read, ...all])} ${rows}?`,
    `Who else can ${read} ${rows}?`,
  ];
  return (
    <SqlDialog
      title={`Access to ${place.bucket ?? place.name}`}
      deed="Apply"
      sql={sql ? sql.join("\n") + "\n" : ""}
      onDone={onDone}
      onClose={onClose}
    >
      {questions.map((question, at) => (
        <fieldset key={question}>
          <legend>{question}</legend>
          {shown[at]!.map(([text, rule]) => (
            <label key={idOf(rule)} className="option">
              <input
                type="radio"
                name={question}
                required
                checked={idOf(rule) === choice[at]}
                disabled={!access.users.length && rule?.who === "people"}
                onChange={() =>
                  choose(questions.map((_, each) => (each === at ? idOf(rule) : choice[each]!)))
                }
              />
              {text}
            </label>
          ))}
          {at === 0 && !access.users.length && (
            <p className="hint">
              To choose people, <a href={link("users")}>create them</a> first.
            </p>
          )}
          {at === 0 && isTable && !sharedIn(place).some(({ of }) => of!.members) && (
            <p className="hint">
              How groups of users share rows stands in <code>guests/README.md</code>.
            </p>
          )}
          {at === 0 && owner && changers === own && (
            <Which
              label="Rows that are a user’s own"
              place={place}
              value={owner}
              deed="all"
              extents={others}
              onChange={setOwner}
            />
          )}
          {[changers, readers][at]?.who === "people" && <People {...those[at]!} />}
          {hints[at] && <p className="hint">{hints[at]}</p>}
        </fieldset>
      ))}
      {isChosen && (
        <p>
          Then: <Sentence text={sayFuture(place, { ...access, policies: kept, users: known }, added)} />
        </p>
      )}
      {made.some(({ who }) => who === "users") && (
        <p className="hint">
          <SignUp />.
        </p>
      )}
      <p className={replaces ? "tools warning" : "tools hint"}>
        <span>
          {!isChosen && !now
            ? "None of these says what holds now. To keep that, and add to it:"
            : replaces
              ? `This replaces ${gone.length === 1 ? "the policy" : "the policies"} ` +
                `${listed(gone.map(({ name }) => `“${name}”`))}.`
              : `For finer rules, such as who can only ${add} ${rows}:`}
        </span>
        <button type="button" onClick={onSingle}>
          Single policies…
        </button>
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
function ViewDialog({ place, access, onDone, onClose }: Omit<AccessDialogProps, "onSingle">) {
  const { guarded, anon, authenticated } = access;
  const most = anon.length ? "everyone" : authenticated.length ? "users" : "nobody";
  const now: Readers = guarded && most !== "nobody" ? "each" : most;
  const [readers, choose] = useState(now);
  const view = nameOf(place);
  const isSame = readers === now && !isUnguarded(access);
  const isEach = readers === "each";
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
