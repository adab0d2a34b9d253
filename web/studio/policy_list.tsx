// The policies of a table, each in plain words.
import { useState } from "react";
import { Choice, Icon } from "../shared/parts/parts";
import { literal, name, run } from "./database";
import { DeleteDialog } from "./parts";
import {
  filesOf,
  isNamedSo,
  isOfFiles,
  isPersonal,
  ruleOf,
  sayPolicy,
  sqlOf,
  textOf,
  wordsOf,
  type Access,
  type Deed,
  type Place,
  type Policy,
  type Rule,
} from "./policies";
import { begin, howTo } from "./queries";
import { nameOf } from "./rows";
import { People, Which, extentOf, partsIn, personalIn, usePeople } from "./rule_fields";
import { SqlDialog } from "./sql_dialog";

const begun = (place: Place) =>
  `${howTo}create policy "Who can do what" on ${nameOf(place)} for select to authenticated\n` +
  `  using (${place.bucket === undefined ? "true" : `bucket_id = ${literal(place.bucket)}`});\n`;

interface PolicyDialogProps {
  place: Place;
  access: Access;
  policy?: Policy; // none for a new one
  onDone: () => void;
  onClose: () => void;
}

const drop = (place: Place, policy: Policy) => `drop policy ${name(policy.name)} on ${nameOf(place)};\n`;

function PolicyDialog({ place, access, policy, onDone, onClose }: PolicyDialogProps) {
  const rule: Rule = (policy && ruleOf(place, policy)) ?? { who: "everyone", deed: "read", rows: "all" };
  const [who, setWho] = useState(rule.who);
  const people = usePeople(access.users, rule.people);
  const [deed, setDeed] = useState<Deed>(rule.deed);
  const [extent, setExtent] = useState(extentOf(rule));
  const { rows, read, add, change } = wordsOf(place);
  const [all, ...parts] = partsIn(place);
  const extents = who === "users" ? [all!, ...personalIn(place), ...parts] : [all!, ...parts];
  const which = who === "people" || (who === "everyone" && isPersonal(extent)) ? all! : extent;
  const made: Rule = { who, deed, ...which, ...(who === "people" && { people: people.ids }) };
  const names = access.names.filter((name) => name !== policy?.name);
  const begins = access.guarded ? "" : `alter table ${nameOf(place)} enable row level security;\n`;
  return (
    <SqlDialog
      title={policy ? "Change policy" : `New policy for ${place.bucket ?? place.name}`}
      deed={policy ? "Save" : "Add policy"}
      sql={
        made.people?.length === 0
          ? ""
          : (policy ? drop(place, policy) : "") +
            begins +
            sqlOf(place, [made], { users: people.users, names }).join("\n") +
            "\n"
      }
      onDone={onDone}
      onClose={onClose}
    >
      {begins && <p>From now on, the API allows nothing but what the policies say.</p>}
      <Choice
        label="Who"
        value={who}
        options={[
          ["everyone", "Everyone"],
          ["users", "Signed-in users"],
          ...(access.users.length ? [["people", "People you choose"] as [string, string]] : []),
        ]}
        onChange={(who) => setWho(who as Rule["who"])}
      />
      {who === "people" && <People {...people} />}
      <Choice
        label="Can"
        value={deed}
        options={[
          ["read", read],
          ["add", add],
          ["change", change],
          ["delete", "delete"],
          ["all", `${read}, ${add}, ${change} and delete`],
        ]}
        onChange={(deed) => setDeed(deed as Deed)}
        hint={
          (deed === "change" || deed === "delete") &&
          !access.policies.some(({ deed }) => deed === "read" || deed === "all") &&
          `This takes another policy by which they can ${read}.`
        }
      />
      {who !== "people" && (
        <Which
          label={`Which ${rows}`}
          place={place}
          value={which}
          deed={deed}
          extents={extents}
          onChange={setExtent}
        />
      )}
    </SqlDialog>
  );
}

interface PolicyListProps {
  place: Place;
  access: Access;
  onChange: () => void;
}

export function PolicyList({ place, access, onChange }: PolicyListProps) {
  const [changed, change] = useState<Policy | "new" | null>(null);
  const [deleted, remove] = useState<Policy | null>(null);
  const done = () => {
    change(null);
    remove(null);
    onChange();
  };
  const edit = (policy: Policy) => {
    if (ruleOf(place, policy)) change(policy);
    else begin(drop(place, policy) + textOf(place, policy));
  };
  return (
    <>
      {!access.policies.length && <p className="hint">There are no policies.</p>}
      <ul className="entries policies">
        {access.policies.map((policy) => {
          const said = sayPolicy(place, policy, access.users);
          return (
            <li key={policy.name}>
              <div>
                {said}
                {!ruleOf(place, policy) && (
                  <>
                    <code>{policy.using ?? policy.check}</code>
                    {policy.using && policy.check && policy.using !== policy.check && (
                      <>
                        New and changed ones have to meet: <code>{policy.check}</code>
                      </>
                    )}
                  </>
                )}
                {!isNamedSo(policy, said) && <p className="hint">“{policy.name}”</p>}
              </div>
              <span className="tools">
                <button aria-label={`Change “${policy.name}”`} onClick={() => edit(policy)}>
                  Change…
                </button>
                <button aria-label={`Delete “${policy.name}”`} onClick={() => remove(policy)}>
                  Delete…
                </button>
              </span>
            </li>
          );
        })}
      </ul>
      {access.policies.length > 0 && (
        <p className="hint">Policies add up: it’s enough if one of them allows something.</p>
      )}
      <div className="tools">
        {(access.exposed || place.bucket !== undefined) && (
          <button onClick={() => change("new")}>
            <Icon name="plus" /> Add policy
          </button>
        )}
        <button onClick={() => begin(begun(place))}>Add with SQL</button>
      </div>
      {changed && (
        <PolicyDialog
          place={changed !== "new" && isOfFiles(place) ? filesOf(ruleOf(place, changed)!.bucket) : place}
          access={access}
          policy={changed === "new" ? undefined : changed}
          onDone={done}
          onClose={() => change(null)}
        />
      )}
      {deleted && (
        <DeleteDialog
          title="Delete this policy?"
          onDelete={() => run(drop(place, deleted)).then(done)}
          onClose={() => remove(null)}
        >
          <p>“{deleted.name}” no longer holds then.</p>
        </DeleteDialog>
      )}
    </>
  );
}
