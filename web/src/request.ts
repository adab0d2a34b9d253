// Requests that pages in a browser send to the application.

// The session is missing or over.
export class SignedOut extends Error {}

// The application doesn't answer: it starts, or it has ended.
export class Unavailable extends Error {}

// Proves that a change comes from these pages. A sign-in in another tab renews it.
const csrf = () => /(?:^|; )kivo_csrf=([^;]*)/.exec(document.cookie)?.[1] ?? "";

// Fails with an Error whose message is a sentence for people.
export async function request<T>(method: string, path: string, body?: unknown, headers = {}): Promise<T> {
  let response: Response;
  try {
    response = await fetch(path, {
      method,
      headers: {
        ...(method !== "GET" && { "x-kivo-csrf": csrf() }),
        ...(body !== undefined && { "content-type": "application/json" }),
        ...headers,
      },
      body: JSON.stringify(body),
      signal: method === "GET" ? AbortSignal.timeout(10_000) : null, // an answer is always at hand
    });
  } catch {
    throw new Unavailable("Kivo Desktop isn’t responding. Start it if it isn’t running.");
  }
  const text = await response.text();
  if (response.ok) return JSON.parse(text || "null");
  let message = text;
  try {
    message = JSON.parse(text).error;
  } catch {
    // a sentence already
  }
  throw response.status === 401 ? new SignedOut(message) : new Error(message);
}
