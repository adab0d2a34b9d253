// Runs in the window beside the page's own scripts: uses every command, and reports by opening
// addresses, which go to the browser.
const report = (value) => (location.href = "http://report/?" + encodeURIComponent(JSON.stringify(value)));
addEventListener("select-project", ({ detail }) =>
  detail.startsWith("delete:") ? call("quit_app") : report(detail),
);
addEventListener("operation-error", ({ detail }) => report(detail));

async function call(command, parameters) {
  const text = JSON.stringify({ command, arguments: parameters });
  try {
    return JSON.parse(await webkit.messageHandlers.call.postMessage(text));
  } catch (error) {
    return error.message ?? error;
  }
}

const starting = "Starting the local runtime…";
let projects = starting;
while (projects === starting) projects = await call("list_projects");
document.head.append(Object.assign(document.createElement("script"), { text: "foreign = 'ran'" }));
const input = { name: "R&D", databasePassword: "a long enough password" };
const { id, state } = await call("create_project", { input });
const deleted = await call("create_project", { input: { ...input, name: "Old", start: false } });
report({
  projects,
  state,
  connections: (await call("project_connections", { id })).databasePassword,
  stop: (await call("stop_project", { id })).state,
  start: (await call("start_project", { id })).state,
  update: (await call("update_project", { id, input: { name: "R&D_1" } })).name,
  delete: await call("delete_project", { id: deleted.id }),
  login: [await call("set_launch_at_login", { enabled: true }), await call("get_launch_at_login")],
  unknown: await call("format_disk"),
  incomplete: [await call("start_project"), await call("set_launch_at_login", { enabled: "yes" })],
  missing: await call("start_project", { id: deleted.id }),
  foreignScript: window.foreign ?? "refused",
});
