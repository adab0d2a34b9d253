// What people can answer to who can use the rows of a table, or the files of a bucket, and which policies that makes.
import { name } from "./database";
import {
  isOnlyFor,
  isPersonal,
  listed,
  ruleOf,
  sayExtent,
  sayWithin,
  sqlOf,
  wordsOf,
  type Access,
  type Deed,
  type Extent,
  type Place,
  type Rule,
  type User,
} from "./policies";
import { nameOf } from "./rows";
import {
  codeOf,
  extentOf,
  likelyOwnersIn,
  markedIn,
  otherOwnersIn,
  ownersIn,
  sharedIn,
  withParents,
} from "./rule_fields";

// What people mean, and the rules that make it.
const everyone: Rule = { who: "everyone", deed: "read", rows: "all" };
const users: Rule = { who: "users", deed: "read", rows: "all" };
const allUsers: Rule = { ...users, deed: "all" };
export const own: Rule = { who: "users", deed: "all", rows: "own" }; // by what a list says
export const people: Rule = { who: "people", deed: "all", rows: "all" };
const peopleReading: Rule = { ...people, deed: "read" };

export type Answer = [text: string, rule?: Rule];
export const idOf = (rule?: Rule) => (rule ? codeOf(rule) : "none");
export const usual = [undefined, everyone].map(idOf); // where there are no policies to begin with

// The policies for these rows or files alone, as rules where these pages understand them.
const rulesNow = (place: Place, { policies }: Access) =>
  policies
    .filter((policy) => isOnlyFor(place, policy))
    .map((policy) => ({ policy, rule: ruleOf(place, policy) }));

// What can be a user's own here: likely, by policies that there are, and else by what a list says.
export function ownersFor(place: Place, access: Access) {
  const owners = withFound(
    ownersIn(place).map((each) => withParents(place, each)),
    extentsNow(place, access, "all", isPersonal),
  );
  const isOwned = place.bucket !== undefined || owners.some(({ of }) => !of);
  return { owners, others: isOwned ? [] : otherOwnersIn(place).map((each) => withParents(place, each)) };
}

const extentsNow = (place: Place, access: Access, deed: Deed, isIt: (extent: Extent) => boolean) =>
  rulesNow(place, access).flatMap(({ rule }) => (rule?.deed === deed && isIt(rule) ? extentOf(rule) : []));

const withFound = (offered: Extent[], found: Extent[]) => [
  ...offered,
  ...found.filter((one) => !offered.some((each) => codeOf(each) === codeOf(one))),
];

// Who can do all, and who else can read: what is chosen there adds up.
export function answersFor(place: Place, access: Access, owners: Extent[], other?: Extent): Answer[][] {
  const { rows, read, all } = wordsOf(place);
  const both = listed([read, ...all]);
  const shared = sharedIn(place);
  const marked = withFound(
    markedIn(place),
    extentsNow(place, access, "read", ({ rows }) => /marked/.test(rows)),
  );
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
      [place.isPublic ? "Only who has a file’s link" : "Nobody"],
    ],
  ];
}

// Whether who can change rows has no need of a rule to read them.
export const isCovered = (rule?: Rule, changers?: Rule) =>
  rule &&
  changers?.who === "users" &&
  rule.who !== "everyone" &&
  codeOf(extentOf(rule)) === codeOf({ ...extentOf(changers), within: undefined });

// What two answers come to, with what else was chosen for them.
export function rulesFor(answers: (Rule | undefined)[], owner: Extent | undefined, chosen: string[][]) {
  const rules = answers.flatMap((rule, at): Rule[] => {
    if (!rule) return [];
    if (rule === own) return [{ ...rule, ...owner }];
    return [rule.who === "people" ? { ...rule, people: chosen[at] } : rule];
  });
  const isWhole = (rule: Rule) => rules.some((each) => codeOf(each) === codeOf({ ...rule, deed: "all" }));
  return rules.filter((rule) => rule.deed === "all" || !isWhole(rule));
}

// The answers that say most of what holds now, and their rules. Other policies may be there beside these.
export function answersNow(
  place: Place,
  access: Access,
  [changing, reading]: Answer[][],
  make: (answers: (Rule | undefined)[]) => Rule[],
) {
  const codes = rulesNow(place, access).map(({ rule }) => rule && codeOf(rule));
  return changing!
    .flatMap(([, one]) => reading!.map(([, other]) => [one, other]))
    .sort((a, b) => a.filter(Boolean).length - b.filter(Boolean).length) // where nobody else has to read, nobody does
    .map((both) => ({ both, rules: make(both) }))
    .filter(({ rules }) => rules.every((rule) => codes.includes(codeOf(rule))))
    .reduce((best, each) => (each.rules.length > best.rules.length ? each : best));
}

// Who is chosen now, for both questions.
export const peopleNow = (place: Place, access: Access) =>
  (["all", "read"] as const).map(
    (deed) => rulesNow(place, access).find(({ rule }) => rule?.people && rule.deed === deed)?.rule?.people,
  );

// The way from one answer's rules to another's. Other policies stay, but for those that somebody doesn't want.
export function changesFor(
  place: Place,
  access: Access,
  [before, rules]: [Rule[], Rule[]],
  unwanted: string[],
  known: User[],
) {
  const isIn = (some: Rule[], rule: Rule | null) =>
    rule && some.some((each) => codeOf(each) === codeOf(rule));
  const all = rulesNow(place, access);
  const changed = all.filter(({ rule }) => !isIn(rules, rule));
  const others = changed.filter(({ rule }) => !isIn(before, rule)).map(({ policy }) => policy);
  const gone = changed
    .map(({ policy }) => policy)
    .filter((policy) => !others.includes(policy) || unwanted.includes(policy.name));
  const added = rules.filter((rule) => !all.some((each) => isIn([rule], each.rule)));
  const names = access.names.filter((name) => !gone.some((policy) => policy.name === name));
  const table = nameOf(place);
  const steps = [
    ...gone.map((policy) => `drop policy ${name(policy.name)} on ${table};`),
    ...(access.guarded ? [] : [`alter table ${table} enable row level security;`]),
    ...sqlOf(place, added, { users: known, names }),
  ];
  return { others, gone, added, sql: steps.length ? steps.join("\n") + "\n" : "" };
}
