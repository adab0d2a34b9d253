// Calls from the application's own window.
import type { Backend } from "./backend";
import { Unavailable } from "./request";

declare global {
  interface Window {
    webkit?: { messageHandlers?: { call?: { postMessage(text: string): Promise<string> } } };
  }
}

export const inWindow = Boolean(window.webkit?.messageHandlers?.call);

async function call<T>(command: string, parameters = {}): Promise<T> {
  try {
    const answer = await window.webkit!.messageHandlers!.call!.postMessage(
      JSON.stringify({ command, arguments: parameters }),
    );
    return JSON.parse(answer);
  } catch (error) {
    throw new Error(error instanceof Error ? error.message : String(error));
  }
}

// Until the runtime is there, the list fails with what it waits for, or why it didn't start.
const list: Backend["list"] = () =>
  call<Awaited<ReturnType<Backend["list"]>>>("list_projects").catch((error: Error) => {
    throw new Unavailable(error.message);
  });

const settings = async () => ({ launchAtLogin: await call<boolean>("get_launch_at_login") });

export const ownWindow: Backend = {
  list,
  create: (input) => call("create_project", { input }),
  update: (id, input) => call("update_project", { id, input }),
  start: (id) => call("start_project", { id }),
  stop: (id) => call("stop_project", { id }),
  remove: (id) => call("delete_project", { id }),
  connections: (id) => call("project_connections", { id }),
  settings,
  async changeSettings({ launchAtLogin }) {
    if (launchAtLogin !== undefined) await call("set_launch_at_login", { enabled: launchAtLogin });
    return settings();
  },
  quit: () => call("quit_app"),
  openBrowser: (selection) => call("open_administration", { selection }),
};
