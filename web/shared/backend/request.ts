// Requests that pages in a browser send to the application.

// The session is missing or over.
export class SignedOut extends Error {}

// The application doesn't answer: it starts, or it has ended.
export class Unavailable extends Error {}

// What a project said itself, by its database or a service, which may sound like the application's own words.
export class Quoted extends Error {
  constructor(
    message: string,
    readonly more: Partial<
      Record<"code" | "error" | "detail" | "hint" | "column" | "constraint" | "position", string>
    > = {},
  ) {
    super(message);
  }
}

// Proves that a change comes from these pages. A sign-in in another tab renews it.
const csrf = () => /(?:^|; )kivo_csrf=([^;]*)/.exec(document.cookie)?.[1] ?? "";

// Gives whatever the application answers, refusals too.
export async function send(method: string, path: string, more: Omit<RequestInit, "method"> = {}) {
  let response: Response;
  try {
    response = await fetch(path, {
      ...more,
      method,
      redirect: "error", // nothing leads on with this session
      headers: { ...(method !== "GET" && { "x-kivo-csrf": csrf() }), ...more.headers },
    });
  } catch (error) {
    if ((error as Error).name === "AbortError") throw error; // as the page wanted
    throw new Unavailable("Kivo Desktop isn’t responding. Start it if it isn’t running.");
  }
  if (response.status === 401 && response.headers.has("www-authenticate"))
    throw new SignedOut(reasonIn(await response.text()).message);
  return response;
}

// The reason in a refusal. The application itself calls it `error`.
export function reasonIn(text: string): Error {
  try {
    const { message, msg, error, ...more } = JSON.parse(text);
    const said = message ?? msg;
    return said === undefined ? new Error(error ?? text) : new Quoted(said, { ...more, error });
  } catch {
    return new Error(text); // a sentence already
  }
}

// Fails with an Error whose message is a sentence for people.
export async function request<T>(method: string, path: string, body?: unknown, headers = {}): Promise<T> {
  const response = await send(method, path, {
    headers: { ...(body !== undefined && { "content-type": "application/json" }), ...headers },
    body: JSON.stringify(body),
    signal: method === "GET" ? AbortSignal.timeout(10_000) : null, // an answer is always at hand
  });
  const text = await response.text();
  if (!response.ok) throw reasonIn(text);
  return JSON.parse(text || "null");
}

// Sends a large file, and tells how much of it has gone: a part of 1.
export const upload = <T>(path: string, file: Blob, report: (part: number) => void) =>
  new Promise<T>((resolve, reject) => {
    const sending = new XMLHttpRequest();
    sending.open("POST", path);
    sending.setRequestHeader("x-kivo-csrf", csrf());
    sending.setRequestHeader("content-type", "application/octet-stream");
    sending.upload.onprogress = ({ loaded, total }) => report(loaded / (total || 1));
    sending.onerror = () => reject(new Unavailable("The connection to Kivo Desktop was lost. Try again."));
    sending.onload = () => {
      const answer = JSON.parse(sending.responseText || "{}");
      if (sending.status === 200) resolve(answer);
      else reject(sending.status === 401 ? new SignedOut(answer.error) : new Error(answer.error));
    };
    sending.send(file);
  });
