// The dialog in which people say who can use the rows of a table, or the files of a bucket.
import { useState } from "react";
import {
  answersFor,
  answersNow,
  changesFor,
  idOf,
  isCovered,
  own,
  ownersFor,
  peopleNow,
  rulesFor,
  usual,
  type Answer,
} from "./answers";
import { link } from "./place";
import { listed, ruleOf, sayPolicy, wordsOf, type Access, type Place, type Rule } from "./policies";
import { People, Which, hintOf, sharedIn, usePeople } from "./rule_fields";
import { mark, sayFuture } from "./sentences";
import { SignUp } from "./sign_up";
import { SqlDialog } from "./sql_dialog";

// SQL in it stands as such.
export const Sentence = ({ text }: { text: string }) => (
  <span>{text.split(mark).map((part, index) => (index % 2 ? <code key={index}>{part}</code> : part))}</span>
);

export interface AccessDialogProps {
  place: Place;
  access: Access;
  onSingle: () => void; // for who wants to change one policy
  onDone: () => void;
  onClose: () => void;
}

export function AccessDialog({ place, access, onSingle, onDone, onClose }: AccessDialogProps) {
  const { rows, read, add, change } = wordsOf(place);
  const isTable = place.bucket === undefined;
  const { owners, others } = ownersFor(place, access);
  const [owner, setOwner] = useState(others[0]);
  const [changersNow, readersNow] = peopleNow(place, access);
  const those = [usePeople(access.users, changersNow), usePeople(access.users, readersNow)];
  const answers = answersFor(place, access, owners, owner);
  const make = (both: (Rule | undefined)[]) =>
    rulesFor(
      both,
      owner,
      those.map(({ ids }) => ids),
    );

  const [now] = useState(() => answersNow(place, access, answers, make));
  const [begun] = useState(() => (access.guarded || access.policies.length ? now.both.map(idOf) : usual));
  const [choice, choose] = useState(begun);
  const [unwanted, refuse] = useState<string[]>([]); // other policies
  const chosenIn = (some: Answer[], at: number) => some.find(([, rule]) => idOf(rule) === choice[at]);
  const changing = chosenIn(answers[0]!, 0)?.[1];
  const shown = [answers[0]!, answers[1]!.filter(([, rule]) => !isCovered(rule, changing))];
  const chosen = shown.map((some, at) => chosenIn(some, at) ?? some.at(-1)!); // one may have gone, as the first says the same
  const [changers, readers] = chosen.map(([, rule]) => rule);

  const made = make([changers, readers]);
  const isChosen = made.every(({ people }) => people?.length !== 0);
  const known = those.flatMap(({ users }) => users);
  const { others: more, gone, added, sql } = changesFor(place, access, [now.rules, made], unwanted, known);
  const kept = access.policies.filter((policy) => !gone.includes(policy));
  const isTouched = String(choice) !== String(begun) || unwanted.length > 0;
  const hints = [changers, readers].map((rule) => rule && rule !== own && hintOf(place, rule));
  const questions = [
    `Who can ${listed([read, add, change, "delete"])} ${rows}?`,
    `Who else can ${read} ${rows}?`,
  ];
  return (
    <SqlDialog
      title={`Access to ${place.bucket ?? place.name}`}
      deed="Apply"
      sql={isChosen ? sql : ""}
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
                checked={rule === chosen[at]![1]}
                disabled={!access.users.length && rule?.who === "people"}
                onChange={() =>
                  choose(questions.map((_, each) => (each === at ? idOf(rule) : choice[each]!)))
                }
              />
              {text}
              {!rule && at === 0 && more.length > 0 && ", and whoever the policies below let"}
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
      {more.length > 0 && (
        <fieldset>
          <legend>Which other policies stay?</legend>
          {more.map((policy) => (
            <label key={policy.name} className="option">
              <input
                type="checkbox"
                checked={!unwanted.includes(policy.name)}
                onChange={({ target }) =>
                  refuse(
                    target.checked
                      ? unwanted.filter((each) => each !== policy.name)
                      : [...unwanted, policy.name],
                  )
                }
              />
              {ruleOf(place, policy) ? sayPolicy(place, policy, known) : `“${policy.name}”`}
            </label>
          ))}
        </fieldset>
      )}
      {isChosen && (
        <p className="outcome">
          Then: <Sentence text={sayFuture(place, { ...access, policies: kept, users: known }, added)} />
        </p>
      )}
      {made.some(({ who }) => who === "users") && (
        <p className="hint">
          <SignUp />.
        </p>
      )}
      <p className="tools hint">
        <span>
          For finer rules, such as who can only {add} {rows}
          {isTouched ? ", apply this, and come back." : ":"}
        </span>
        {!isTouched && (
          <button type="button" onClick={onSingle}>
            Single policies…
          </button>
        )}
      </p>
    </SqlDialog>
  );
}
