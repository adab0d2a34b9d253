// An assistant's program, as far as the pages meet it: it asks in the browser for a connection, and calls a tool.
import { createHash, randomBytes } from "node:crypto";
import { createServer } from "node:http";

const read = async (address) => (await fetch(address)).json();
const post = async (address, body, headers = { "content-type": "application/json" }) =>
  (await fetch(address, { method: "POST", headers, body })).json();

// `url` is what a person copies into it. `ask` is where it sends him.
export async function startAssistant(url) {
  const server = createServer((_, response) => response.end("Back in the program")).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const redirect_uri = `http://127.0.0.1:${server.address().port}/back`;

  const { pathname } = new URL(url);
  const resource = await read(new URL("/.well-known/oauth-protected-resource" + pathname, url));
  const issuer = resource.authorization_servers[0];
  const oauth = await read(new URL("/.well-known/oauth-authorization-server", issuer));
  const { client_id } = await post(
    oauth.registration_endpoint,
    JSON.stringify({
      client_name: "Ada’s program",
      redirect_uris: [redirect_uri],
      token_endpoint_auth_method: "none",
    }),
  );
  const code_verifier = randomBytes(32).toString("base64url");
  const asked = new URLSearchParams({
    response_type: "code",
    client_id,
    redirect_uri,
    resource: url,
    state: "this one",
    code_challenge_method: "S256",
    code_challenge: createHash("sha256").update(code_verifier).digest("base64url"),
  });
  return {
    ask: oauth.authorization_endpoint + "?" + asked,
    // With the address that the browser came back to.
    async connect(back) {
      server.close();
      const code = new URL(back).searchParams.get("code");
      const grant = {
        grant_type: "authorization_code",
        code,
        client_id,
        redirect_uri,
        code_verifier,
        resource: url,
      };
      return (await post(oauth.token_endpoint, new URLSearchParams(grant), {})).access_token;
    },
  };
}

export const call = async (url, token, name, input) =>
  post(
    url,
    JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", params: { name, arguments: input } }),
    {
      "content-type": "application/json",
      accept: "application/json, text/event-stream",
      authorization: "Bearer " + token,
    },
  );
