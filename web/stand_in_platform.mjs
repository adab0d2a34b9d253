// A hosted platform for tests of the pages: its sign-in and its management API. What it knows can be changed
// while it runs.
import { createHash, randomUUID } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";

const reference = () => randomUUID().replaceAll("-", "").slice(0, 20);

export async function startPlatform(dataFolder) {
  const signIns = {}; // by their identifiers
  let latest;
  const platform = {
    organizations: [{ slug: "team", name: "Team" }, { name: {} }], // nobody can use the second
    projects: [],
    regions: [null, { code: "eu-1", name: "Frankfurt" }, { code: "us-1" }, { code: "us-2", status: "full" }],
    tokens: ["personal"], // that are valid
    tokensLast: 3600, // seconds
    readyAfter: 2, // times that a new project is asked for
    delay: 0, // of each answer, in milliseconds
    fail: {}, // statuses by "GET /projects" and the like
    asked: [],
    signIn: () => (latest.answer = "ready"),
    decline: () => (latest.answer = "declined"),
  };
  const newTokens = () => {
    const accessToken = randomUUID();
    platform.tokens.push(accessToken);
    return {
      accessToken,
      refreshToken: randomUUID(),
      expiresAt: Math.floor(Date.now() / 1000) + platform.tokensLast,
    };
  };
  const connect = {
    start({ challenge }) {
      const id = randomUUID();
      signIns[id] = latest = { challenge, answer: "pending" };
      return { id, authorizationUrl: "https://127.0.0.1/v1/oauth/authorize?flow=" + id };
    },
    poll({ id, proof }) {
      const { challenge, answer } = signIns[id];
      if (createHash("sha256").update(proof).digest("hex") !== challenge) return { status: "refused" };
      return { status: answer, ...(answer === "ready" && { tokens: newTokens() }) };
    },
    refresh: () => newTokens(),
  };
  const described = (ref) => platform.projects.find((project) => project.id === ref);
  const api = [
    ["GET", /^\/organizations$/, () => platform.organizations],
    ["GET", /^\/projects$/, () => platform.projects],
    ["GET", /^\/projects\/available-regions/, () => ({ all: { specific: platform.regions } })],
    [
      "POST",
      /^\/projects$/,
      (_, { name, organization_slug, region_selection }) => {
        const project = {
          id: reference(),
          name,
          organization_slug,
          region: region_selection.code,
          status: "COMING_UP",
        };
        platform.projects.push(project);
        setTimeout(() => (project.status = "ACTIVE_HEALTHY"), platform.readyAfter * 1000);
        return project;
      },
    ],
    ["GET", /^\/projects\/(\w+)$/, ([, ref]) => described(ref)],
    [
      "GET",
      /^\/projects\/(\w+)\/config\/database\/pooler$/,
      ([, ref]) => [
        {
          database_type: "PRIMARY",
          connection_string: `postgresql://postgres.${ref}:[YOUR-PASSWORD]@eu.pooler.example.com:6543/postgres`,
        },
      ],
    ],
  ];
  const answer = (method, target, token, body) => {
    if (target.startsWith("/connect/")) return [200, connect[target.slice(9)](body)];
    const path = target.slice(3);
    const call = `${method} ${path}`;
    if (platform.fail[call]) return [platform.fail[call]];
    if (!platform.tokens.includes(token)) return [401];
    for (const [one, pattern, reply] of api) {
      const match = one === method && pattern.exec(path);
      const known = match && reply(match, body);
      if (known) return [200, known];
    }
    return [404];
  };
  const server = createServer(async (request, response) => {
    let text = "";
    for await (const chunk of request) text += chunk;
    const body = text ? JSON.parse(text) : undefined;
    platform.asked.push({ call: `${request.method} ${request.url}`, body });
    const token = request.headers.authorization?.slice(7);
    const [status, json] = answer(request.method, request.url, token, body);
    setTimeout(() => response.writeHead(status).end(JSON.stringify(json)), platform.delay);
  });
  await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${server.address().port}`;
  mkdirSync(dataFolder + "/administration/hosted", { recursive: true, mode: 0o700 });
  writeFileSync(
    dataFolder + "/administration/hosted/platform.json",
    JSON.stringify({
      managementUrl: address + "/v1",
      connectUrl: address + "/connect",
      projectDomain: "hosted.example",
      domain: "example.com",
    }),
  );
  platform.stop = () => {
    server.closeAllConnections();
    server.close();
  };
  return platform;
}
