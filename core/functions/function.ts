// Generated per immutable deployment; evaluated inside the guest, never by the host.
// @ts-nocheck
const probe = __PROBE__;

// Ends a function that computes without pause, when its own timers can't: `left` counts the seconds that
// the work in progress still has, and is set anew each second as long as the function lets others run.
const left = new Int32Array(new SharedArrayBuffer(4));
const guard = new Worker(URL.createObjectURL(new Blob([`onmessage = ({ data: left }) => {
  postMessage("ready");
  setInterval(() => {
    if (Atomics.load(left, 0) > 0 && Atomics.sub(left, 0, 1) == 1) {
      console.error("Request exceeded 60 seconds; terminating worker");
      Deno.kill(Deno.pid, "SIGKILL");
    }
  }, 1000);
};`])), { type: "module" });
const guarded = new Promise((done) => guard.onmessage = done);
guard.postMessage(left);

const work = new Set();
let beat = 0, ending = false;
const endIfIdle = () => ending && work.size == 0 && Deno.exit(0);
Deno.addSignalListener("SIGTERM", () => {
  ending = true;
  endIfIdle();
});
const watch = () => {
  const last = Math.min(...[...work].map((each) => each.end));
  Atomics.store(left, 0, work.size ? Math.max(1, Math.ceil((last - performance.now()) / 1000) + 2) : 0);
};
// Gives the work that begins now so much time. Call the result when it has ended.
const limit = (milliseconds, message) => {
  const each = { end: performance.now() + milliseconds };
  const timer = setTimeout(() => {
    console.error(message);
    Deno.exit(124);
  }, milliseconds);
  if (work.size == 0) beat = setInterval(watch, 1000);
  work.add(each);
  watch();
  return () => {
    clearTimeout(timer);
    if (work.delete(each) && work.size == 0) clearInterval(beat);
    watch();
    endIfIdle();
  };
};

const background = new Set();
let backgroundDone;
globalThis.EdgeRuntime = {
  waitUntil(promise) {
    if (background.size >= 64) throw new Error("Background task limit exceeded");
    if (background.size == 0)
      backgroundDone = limit(25_000, "Background deadline exceeded; terminating worker");
    const task = Promise.resolve(promise).catch((error) => console.error(error)).finally(() => {
      background.delete(task);
      if (background.size == 0) backgroundDone();
    });
    background.add(task);
  },
};

let registered;
const serve = Deno.serve;
Deno.serve = (first, second) => {
  registered = typeof first == "function" ? first : typeof second == "function" ? second : first?.handler;
  return {
    finished: new Promise(() => {}),
    shutdown: async () => {},
    ref() {},
    unref() {},
    addr: { hostname: "0.0.0.0", port: 8080, transport: "tcp" },
  };
};
Deno.upgradeWebSocket = () => {
  throw new Error("WebSockets are not supported by local Edge Functions");
};
const [user] = await Promise.all([import(__ENTRY__), guarded]);
Deno.serve = serve;

const exported = user.default;
const handler = registered ??
  (typeof exported?.fetch == "function" ? exported.fetch.bind(exported) : undefined) ??
  (typeof exported == "function" ? exported : undefined);
if (!handler) throw new Error("Function must register Deno.serve or export a fetch handler");

const refuse = (status, error, headers = {}) => Response.json({ error }, { status, headers });

// The same response, which tells when it has been read to its end.
const followed = (response, done) => {
  if (!response.body) return done(), response;
  const reader = response.body.getReader();
  const body = new ReadableStream({
    type: "bytes",
    async pull(stream) {
      try {
        const { value, done: ended } = await reader.read();
        if (!ended) return stream.enqueue(value);
        done();
        stream.close();
        stream.byobRequest?.respond(0);
      } catch (error) {
        done();
        console.error(error);
        stream.error(error);
      }
    },
    async cancel(reason) {
      done();
      await reader.cancel(reason);
    },
  });
  return new Response(body, response);
};

let active = 0;
export default {
  async fetch(request, info) {
    if (request.headers.get("x-kivo-function-probe") === probe) return new Response(null, { status: 204 });
    if (active >= 8) return refuse(503, "function_busy", { "retry-after": "1" });
    ++active;
    const within = limit(60_000, "Request exceeded 60 seconds; terminating worker");
    let open = true;
    const done = () => {
      if (!open) return;
      open = false;
      --active;
      within();
    };
    try {
      const response = await handler(request, info);
      if (!(response instanceof Response)) throw new TypeError("Function must return a Response");
      return followed(response, done);
    } catch (error) {
      done();
      console.error(error);
      return refuse(500, "function_execution_failed");
    }
  },
};
