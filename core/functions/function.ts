// Made for each start of a function; evaluated inside the guest, never by the host.
// @ts-nocheck
const probe = __PROBE__;

// Ends a function that doesn't let go of the processor, when its own timers can't: `left` counts the seconds
// until then, and is set anew each second as long as the function lets others run.
const most = 60, left = new Int32Array(new SharedArrayBuffer(4));
const beat = () => Atomics.store(left, 0, most);
beat();
setInterval(beat, 1000);
const guard = new Worker(URL.createObjectURL(new Blob([`onmessage = ({ data: left }) => {
  postMessage("ready");
  setInterval(() => {
    if (Atomics.sub(left, 0, 1) > 0) return;
    console.error("The function computed for 60 seconds without pause; terminating worker");
    Deno.kill(Deno.pid, "SIGKILL");
  }, 1000);
};`])), { type: "module" });
const guarded = new Promise((done) => guard.onmessage = done);
guard.postMessage(left);

let active = 0, ending = false;
const background = new Set();
const endIfIdle = () => ending && active + background.size == 0 && Deno.exit(0);
const end = () => {
  ending = true;
  endIfIdle();
};
Deno.addSignalListener("SIGTERM", end);

let overdue;
globalThis.EdgeRuntime = {
  waitUntil(promise) {
    if (background.size >= 64) throw new Error("Background task limit exceeded");
    if (background.size == 0)
      overdue = setTimeout(() => {
        console.error("Background deadline of 25 seconds exceeded; terminating worker once its requests have ended");
        background.clear();
        end();
      }, 25_000);
    const task = Promise.resolve(promise).catch((error) => console.error(error)).finally(() => {
      if (!background.delete(task) || background.size > 0) return;
      clearTimeout(overdue);
      endIfIdle();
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

// Eight requests are worked on at a time, and no client has all of these places. Others wait.
const places = 8, placesOfOne = 6, longestWait = 10_000;
const held = new Map(), waiting = new Set();
const enter = (client) => {
  const own = held.get(client) ?? 0;
  if (active >= places || own >= placesOfOne) return false;
  ++active;
  return held.set(client, own + 1);
};
const leave = (client) => {
  --active;
  const own = held.get(client) - 1;
  own ? held.set(client, own) : held.delete(client);
  for (const next of waiting) next();
  endIfIdle();
};
// Whether the client got a place before it had waited for too long.
const turn = (client) => enter(client) || new Promise((done) => {
  const stop = (entered) => {
    waiting.delete(next);
    clearTimeout(timer);
    done(entered);
  };
  const next = () => enter(client) && stop(true);
  const timer = setTimeout(stop, longestWait, false);
  waiting.add(next);
});

const refuse = (status, error, headers = {}) => Response.json({ error }, { status, headers });

// The same response, which ends when its time is up, and tells when it has ended.
const followed = (response, late, done) => {
  if (!response.body) return done(), response;
  const reader = response.body.getReader();
  let open = true;
  const close = () => {
    open = false;
    done();
  };
  const body = new ReadableStream({
    start(stream) {
      late.then(() => {
        if (!open) return;
        close();
        stream.error(new Error("The response took longer than 60 seconds"));
        reader.cancel().catch(() => {});
      });
    },
    async pull(stream) {
      try {
        const { value, done: ended } = await reader.read();
        if (!open) return;
        if (!ended) return stream.enqueue(value);
        close();
        stream.close();
      } catch (error) {
        if (!open) return;
        close();
        console.error(error);
        stream.error(error);
      }
    },
    cancel(reason) {
      close();
      return reader.cancel(reason);
    },
  }, { highWaterMark: 0 });
  return new Response(body, response);
};

export default {
  async fetch(request, info) {
    if (request.headers.get("x-kivo-function-probe") === probe) return new Response(null, { status: 204 });
    const client = request.headers.get("x-forwarded-for");
    if (!await turn(client)) return refuse(503, "function_busy", { "retry-after": "1" });
    const { promise: late, resolve: ring } = Promise.withResolvers();
    const timer = setTimeout(() => {
      console.error("Request exceeded 60 seconds; ending it");
      ring();
    }, 60_000);
    let open = true;
    const done = () => {
      if (!open) return;
      open = false;
      clearTimeout(timer);
      leave(client);
    };
    const answer = async () => {
      const response = await handler(request, info);
      if (!(response instanceof Response)) throw new TypeError("Function must return a Response");
      return followed(response, late, done);
    };
    const timeout = async () => {
      await late;
      done();
      return refuse(504, "function_timeout");
    };
    return Promise.race([answer(), timeout()]).catch((error) => {
      done();
      console.error(error);
      return refuse(500, "function_execution_failed");
    });
  },
};
