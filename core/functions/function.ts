// Made for each start of a function; evaluated inside the guest, never by the host.
// @ts-nocheck
import { AsyncLocalStorage } from "node:async_hooks";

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
const background = new Set(), clients = new AsyncLocalStorage();
// What was answered last may still be on its way.
const endIfIdle = () => ending && setTimeout(() => active + background.size == 0 && Deno.exit(0), 50);
const end = () => {
  ending = true;
  endIfIdle();
};
Deno.addSignalListener("SIGTERM", end);

// Each client has so much work going on behind its answers.
globalThis.EdgeRuntime = {
  waitUntil(promise) {
    const task = { client: clients.getStore() };
    if ([...background].filter(({ client }) => client == task.client).length >= 64)
      throw new Error("Background task limit exceeded");
    background.add(task);
    const done = () => {
      clearTimeout(timer);
      background.delete(task);
      endIfIdle();
    };
    const timer = setTimeout(() => {
      console.error("Background deadline of 25 seconds exceeded; terminating worker once all else has ended");
      done();
      end();
    }, 25_000);
    Promise.resolve(promise).catch((error) => console.error(error)).finally(done);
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

export default {
  async fetch(request, info) {
    if (request.headers.get("x-kivo-function-probe") === probe) return new Response(null, { status: 204 });
    ++active;
    info.completed.catch(() => {}).then(() => {
      --active;
      endIfIdle();
    });
    try {
      const client = request.headers.get("x-forwarded-for");
      const response = await clients.run(client, () => handler(request, info));
      if (!(response instanceof Response)) throw new TypeError("Function must return a Response");
      return response;
    } catch (error) {
      console.error(error);
      return Response.json({ error: "function_execution_failed" }, { status: 500 });
    }
  },
};
