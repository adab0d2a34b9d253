// Says in whole sentences who can use the rows of a table, or the files of a bucket, by the project's API.
import {
  added,
  changes,
  conditionIn,
  deedsOf,
  emailsOf,
  groups,
  inBucket,
  isElsewhere,
  isOfFiles,
  isTheOwner,
  listed,
  phrases,
  sayExtent,
  tableOf,
  visitors,
  wordsOf,
  type Access,
  type Condition,
  type Deed,
  type Place,
  type Policy,
  type Role,
  type Rule,
} from "./policies";

// Whether strangers can change the rows.
export const isUnguarded = ({ guarded, anon, authenticated }: Access) =>
  !guarded && changes.some((deed) => [...anon, ...authenticated].includes(deed));

// Stands around SQL within a sentence.
export const mark = "\0";
const asCode = (text: string) => mark + text + mark;

// Somebody's own condition, as short as it can be understood.
function quoted(text: string, place: Place) {
  const [, , rest = text] = (isOfFiles(place) && !isElsewhere(place, text) && inBucket.exec(text)) || [];
  const plain = rest
    .replace(/\s+/g, " ")
    .replace(/('(?:[^']|'')*')::text|\bpublic\.(?=\w)/g, "$1")
    .replace(/\( SELECT ([\w.]+\(\)) AS \w+\)/g, "(SELECT $1)")
    .replace(/\(SELECT (auth\.\w+\(\))\)/g, "$1")
    .replaceAll("( SELECT ", "(SELECT ");
  const bare = plain.replace(/^\((.*)\)$/, "$1");
  return asCode(isClosed(bare) ? bare : plain);
}

// Whether each parenthesis has its other half.
function isClosed(text: string) {
  let depth = 0;
  for (const [each] of text.replace(/'(?:[^']|'')*'|"(?:[^"]|"")*"/g, "").matchAll(/[()]/g))
    if ((depth += each === "(" ? 1 : -1) < 0) return false;
  return !depth;
}

// What a condition means, or the first half of it, where the rest is of another kind.
function meaningOf(text: string, place: Place): { condition: Condition; more?: string } {
  const condition = conditionIn(text, place);
  if (condition.rows) return { condition };
  const [, , inside] = (isOfFiles(place) && inBucket.exec(text)) || [];
  const [, first, more] = /^\((\(.*?\)|\w+|".*?") AND (.*)\)$/s.exec(inside ? `(${inside})` : text) ?? [];
  const known = first && isClosed(first) ? conditionIn(first, place) : {};
  return known.rows ? { condition: known, more } : { condition };
}

interface Part {
  who: string;
  extent: (isNew: boolean) => string;
  deeds: Deed[];
  condition: Condition;
  after: string; // what changed ones have to meet
}

// Each single thing, where "change" stands for all of them in a policy's name.
const deedsIn = (place: Place) => [wordsOf(place).add, wordsOf(place).change, "delete"];

// For whom a policy counts, as far as they may do that at all.
const isFor = (policy: Policy, role: Role, deed: Deed, access: Access) =>
  policy[role] && access[role].includes(deed) && deedsOf(policy.deed).includes(deed);

// What the policies allow to whom, each to its extent.
function partsOf(place: Place, access: Access) {
  const parts: Part[] = [];
  const allowing = access.policies.filter(({ restrictive }) => !restrictive);
  for (const policy of allowing)
    for (const deed of deedsOf(policy.deed)) {
      const text = deed === "add" ? (policy.check ?? policy.using) : policy.using;
      if (text === null || text === "false" || isElsewhere(place, text)) continue;
      const { condition, more } = policy.meaning ? { condition: policy.meaning } : meaningOf(text, place);
      const { of } = condition;
      if (deed === "add" && of?.members && of.table === place.name) continue; // no new group has members
      const isForUsers = isFor(policy, "authenticated", deed, access);
      const isForVisitors = isFor(policy, "anon", deed, access) && !condition.who;
      if (!isForUsers && !isForVisitors) continue;
      const who = condition.people
        ? emailsOf(access.users, condition.people)
        : !isForUsers
          ? visitors
          : isForVisitors
            ? groups.everyone
            : groups.users;
      const extent = (isNew: boolean) => {
        if (!condition.rows)
          return `the ${wordsOf(place).rows} that your own rule ${quoted(text, place)} allows`;
        const said = sayExtent(place, condition, isNew);
        return more ? `${said}${/ (that|where) /.test(said) ? "," : ""} where ${quoted(more, place)}` : said;
      };
      const others = allowing.filter(
        (other) =>
          other !== policy &&
          (["anon", "authenticated"] as const).some((role) =>
            [policy, other].every((each) => isFor(each, role, "change", access)),
          ),
      );
      const after = deed === "change" ? sayAfter(place, policy, condition, others) : "";
      if (after === null) continue;
      const same = parts.find(
        (part) => part.who === who && part.extent(false) === extent(false) && part.after === after,
      );
      if (!same) parts.push({ who, extent, deeds: [deed], condition, after });
      else if (!same.deeds.includes(deed)) same.deeds.push(deed);
    }
  return parts;
}

// What changed rows have to meet, by this policy or by any other. Nothing comes of it if that can't be.
function sayAfter(place: Place, { using, check }: Policy, before: Condition, others: Policy[]) {
  if (!check || check === using) return "";
  const { condition, more } = meaningOf(check, place);
  const { rows, who, of } = condition;
  const isSame = (other: Condition) =>
    Boolean(rows && other.rows) &&
    String(condition.people) === String(other.people) &&
    sayExtent(place, condition) === sayExtent(place, other);
  if (!more && (isSame(before) || (rows === "all" && !who && !of))) return "";
  const ways = others.flatMap(({ using, check: its, meaning }) => {
    const text = its ?? using ?? "";
    const known = meaning ?? conditionIn(text, place);
    const isOther = text !== check && text !== "false" && (its || !known.people) && (more || !isSame(known));
    if (!isOther) return [];
    return known.rows && !known.people ? `they are ${sayExtent(place, known)}` : "another policy allows it";
  });
  if (check === "false" && !ways.length) return null;
  const or = [...new Set(ways)].map((way) => ` or ${way}`).join("");
  return ` if ${quoted((isSame(before) && more) || check, place)} holds afterwards${or}`;
}

// By what "their own" ones are.
function sayOwner(place: Place, { rows, column, of }: Condition) {
  if (rows !== "own" || !isTheOwner(of ? tableOf(of) : place, column)) return [];
  if (isOfFiles(place) && !of) return ["A file belongs to whoever uploaded it."];
  return [`${of ? `The owner of ${of.table}` : "A row’s owner"} stands in ${asCode(column ?? added.own!)}.`];
}

// Who can use only some columns.
function sayNarrow({ narrow }: Access, can: (role: Role, deed: Deed) => boolean) {
  const words: Partial<Record<Deed, string>> = {
    read: "read only",
    add: "add rows with nothing but",
    change: "edit only",
  };
  const those = narrow.filter(({ role, deed }) => can(role, deed));
  const ways = those.map(
    ({ deed, columns }) =>
      `can ${words[deed]} ${columns.length > 1 ? "the columns" : "the column"} ${listed(columns.map(asCode))}.`,
  );
  return [...new Set(ways)].map((way) => {
    const roles = those.filter((_, index) => ways[index] === way).map(({ role }) => role);
    return `${roles.length > 1 ? groups.everyone : roles[0] === "anon" ? visitors : groups.users} ${way}`;
  });
}

// What has to hold besides, for those who can do something at all.
function sayLimit(place: Place, policy: Policy, can: (role: Role, deed: Deed) => boolean) {
  const { using, check } = policy;
  const { rows, read, add, change } = wordsOf(place);
  const words: Partial<Record<Deed, string>> = { read, add, change };
  const say = (text: string | null, some: Deed[], which: string) => {
    const deeds = some.filter((deed) => deedsOf(policy.deed).includes(deed));
    const roles = (["anon", "authenticated"] as const).filter(
      (role) => policy[role] && deeds.some((deed) => can(role, deed)),
    );
    if (!text || text === "true" || !roles.length) return [];
    const who = roles.length > 1 ? groups.everyone : roles[0] === "anon" ? visitors : groups.users;
    const done = deeds.filter((deed) => roles.some((role) => can(role, deed)));
    const verbs = listed(done.map((deed) => words[deed] ?? deed));
    return [`But ${who[0]!.toLowerCase()}${who.slice(1)} can ${verbs} ${which} meet ${quoted(text, place)}.`];
  };
  const only = `only ${rows} that`;
  return using === null || check === null || check === using
    ? say(using ?? check, ["read", ...changes], only)
    : [
        ...say(using, ["read", "change", "delete"], only),
        ...say(check, ["add", "change"], `${rows} only so that they`),
      ];
}

// Whether somebody can be both, and whether all who are one are the other.
const isShared = (one: string, other: string) =>
  one === other || [one, other].includes(groups.everyone) || ![one, other].includes(visitors);
const isAmong = (one: string, other: string) =>
  other === groups.everyone || (other === groups.users && ![groups.everyone, visitors].includes(one));

// Where the rules of others hold for the same rows.
function sayElsewhere({ others, above }: Access) {
  const say = (names: string[], many: string) => (names.length > 3 ? many : listed(names.map(asCode)));
  return [
    ...(above.length
      ? [`Rows here are deleted with those of ${say(above, "other tables")} that they belong to.`]
      : []),
    ...(others.length ? [`More may be possible through ${say(others, "other tables and views")}.`] : []),
  ];
}

// "Everyone can read all rows. Signed-in users can change their own rows." SQL stands between marks.
export function sayAccess(place: Place, access: Access) {
  const { exposed, guarded, policies, anon, authenticated } = access;
  const { rows, read } = wordsOf(place);
  if (!exposed && place.bucket === undefined) return "";
  const isView = place.kind.endsWith("view");
  const elsewhere = isView ? [] : sayElsewhere(access);
  const nobody = `Only the service key can ${listed([place.isPublic ? "list" : read, ...(isView ? [] : deedsIn(place))])} these ${rows} through the API.`;
  if (isView && guarded && (anon.length || authenticated.length)) {
    const each = anon.length ? "person" : "signed-in user";
    const can = changes.some((deed) => [...anon, ...authenticated].includes(deed))
      ? "read and change"
      : "read";
    return `The API lets each ${each} ${can} what the tables and views behind this one allow him.`;
  }
  if (!guarded) {
    const past = isView ? ", whatever the policies of the tables behind them say." : ".";
    const say = (who: string, deeds: Deed[]) =>
      deeds.length
        ? [`${who} can ${listed(phrases(place, deeds, () => `these ${rows}`, deedsIn(place)))}${past}`]
        : [];
    const said = [
      ...say("Anyone with the anonymous key, which web pages contain,", anon),
      ...say(
        groups.users,
        authenticated.filter((deed) => !anon.includes(deed)),
      ),
    ];
    const isOpen = deedsOf("all").every((deed) => anon.includes(deed));
    const narrow = sayNarrow(access, (role, deed) => access[role].includes(deed));
    return [...(said.length ? said : [nobody]), ...narrow, ...(isOpen ? [] : elsewhere)].join(" ");
  }

  const parts = partsOf(place, access);
  // Who sees none changes none, and who can use all has no need of less.
  const all = sayExtent(place, { rows: "all" });
  const isPart = (one: string, other: string) => one.startsWith(`${other} where `);
  const isMore = (one: string, other: string) =>
    one === all ? other !== all : other.endsWith(" " + one) || isPart(other, one);
  const reading = parts.filter(({ deeds }) => deeds.includes("read"));
  const readable = (who: string) =>
    reading.filter((part) => isAmong(who, part.who) || part.who === who).map(({ extent }) => extent(false));
  const seen = new Map(parts.map((part) => [part, readable(part.who)]));
  const isSeen = ({ who }: Part) => reading.some((part) => isShared(who, part.who));
  for (const part of parts)
    part.deeds = part.deeds.filter(
      (deed) =>
        (deed === "add" || isSeen(part)) &&
        !parts.some(
          ({ who, extent, deeds, after }) =>
            deeds.includes(deed) &&
            !after &&
            (who === part.who
              ? isMore(extent(false), part.extent(false)) ||
                (part.after && extent(false) === part.extent(false))
              : who === groups.everyone && extent(false) === all),
        ),
    );
  // Nor does anybody change more than he sees.
  for (const part of parts) {
    const { extent } = part;
    const [old, known] = [extent(false), seen.get(part)!];
    const isOfThese = known.some((each) => old === `their own ${each}`);
    if (!isOfThese && known.some((each) => each === all || each === old || isPart(old, each))) continue;
    const words = isOfThese
      ? "their own among these"
      : old === all
        ? `${all} that they can read`
        : `${old} (of those that they can read)`;
    part.extent = (isNew) => (isNew ? extent(isNew) : words);
  }
  parts.sort((a, b) => Number(b.deeds.includes("read")) - Number(a.deeds.includes("read")));
  const said = new Map<string, Part[]>();
  for (const part of parts) if (part.deeds.length) said.set(part.who, [...(said.get(part.who) ?? []), part]);
  const weight = ({ deeds }: Part) => (deeds.includes("read") ? deeds.length : 0);
  // In an order that stays once new policies have names.
  const most = [visitors, groups.users, groups.everyone]; // others go on from there
  const inOrder = [...said].sort(([a], [b]) => most.indexOf(b) - most.indexOf(a) || a.localeCompare(b));
  const isLong = (text: string) => / (that|where|if) /.test(text);
  const wordsFor = ({ extent, after }: Part) => extent(false) + after;
  const compare = (a: string, b: string) => Number(isLong(a)) - Number(isLong(b)) || a.localeCompare(b);
  const sentences = inOrder.map(([who, can]) => {
    can.sort((a, b) => weight(b) - weight(a) || compare(wordsFor(a), wordsFor(b)));
    const said = can.flatMap(({ deeds, extent, after }) =>
      phrases(place, deeds, extent, deedsIn(place)).map((each) => each + after),
    );
    // "rows of films that they can read and change" would be others.
    const isShort = said.length < 3 && !isLong(said[0]!);
    return `${who} can ${isShort ? listed(said) : said.join(". They can also ")}.`;
  });
  if (place.isPublic) sentences.unshift("Everyone who has a file’s link can open it.");
  if (!said.size) return [...sentences, nobody, ...elsewhere].join(" ");
  const shown = [...said.values()].flat();
  const can = (role: Role, deed: Deed) =>
    shown.some(
      ({ who, deeds }) => deeds.includes(deed) && isShared(who, role === "anon" ? visitors : groups.users),
    );
  const narrow = sayNarrow(access, can);
  const limits = policies
    .filter(({ restrictive }) => restrictive)
    .flatMap((each) => sayLimit(place, each, can));
  // Else "They can also delete their own rows" would promise too much.
  const isOwn = ({ condition }: Part) => condition.rows === "own" && !condition.of;
  const others = shown.filter((part) => part.deeds.includes("change") && !isOwn(part));
  const isTaken = shown.some(
    (part) =>
      isOwn(part) &&
      others.some(({ deeds }) => part.deeds.some((deed) => deed !== "add" && !deeds.includes(deed))) &&
      access.narrow.every(
        ({ deed, columns }) => deed !== "change" || columns.includes(part.condition.column!),
      ),
  );
  if (isTaken && !isOfFiles(place)) narrow.push("Whoever can edit a row can make it his own.");
  const owners = new Set(shown.flatMap(({ condition }) => sayOwner(place, condition)));
  return [...sentences, ...narrow, ...limits, ...owners, ...elsewhere].join(" ");
}

// The same of what will be, once there are such policies, too.
export const sayFuture = (place: Place, access: Access, rules: Rule[]) =>
  sayAccess(place, {
    ...access,
    guarded: true,
    policies: [
      ...access.policies,
      ...rules.map(({ who, deed, ...meaning }): Policy => {
        const anon = who === "everyone";
        const said = { name: "", roles: [], using: "", check: null };
        return { ...said, deed, anon, authenticated: true, restrictive: false, meaning };
      }),
    ],
  });
