import { useEffect, useLayoutEffect, useRef, useState, type FormEvent } from "react";
import { Connect } from "./connect";
import { History } from "./history";
import { Back, Field, Notice, Title } from "./parts";
import { ProjectSettings } from "./project_settings";
import { StateBadge, Toggle, Trouble } from "./projects";
import type { Project, State } from "./records";
import { goOn, linkTo, type Tab } from "./route";
import { act, backend, isBusy } from "./store";

const tabs: [Tab, string][] = [
  ["connect", "Connect"],
  ["settings", "Settings"],
  ...(backend.history ? [["history", "History"] as [Tab, string]] : []),
];

const explanations: Partial<Record<State, string>> = {
  creating: "Creating the project’s folder and keys.",
  starting: "Starting the database and its services. The first start takes a little longer.",
  stopping: "Saving everything to disk.",
  updating: "Restarting with the new settings.",
  deleting: "Stopping the project and removing its files.",
};

function Progress({ state }: { state: State }) {
  const [seconds, count] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => count((seconds) => seconds + 1), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <div className="progress">
      <div role="progressbar" aria-label={explanations[state]} />
      <p>
        {explanations[state]}
        {seconds > 2 && <span aria-hidden="true"> {seconds} s</span>}
      </p>
    </div>
  );
}

function DeleteDialog({ project }: { project: Project }) {
  const dialog = useRef<HTMLDialogElement>(null);
  const [typed, type] = useState("");
  useLayoutEffect(() => {
    const shown = dialog.current!;
    shown.showModal();
    return () => shown.close(); // gives the focus back
  }, []);
  const close = () => goOn(linkTo(project.id, "settings"));
  const remove = (event: FormEvent) => {
    event.preventDefault();
    act(project, backend.remove);
    goOn("#/");
  };
  return (
    <dialog ref={dialog} aria-labelledby="delete-title" onCancel={close}>
      <form onSubmit={remove}>
        <h2 id="delete-title">
          Delete <bdi>{project.name}</bdi>?
        </h2>
        <p>This removes its database, users and files from this computer. It can’t be undone.</p>
        <Field label={`Type “${project.name}” to confirm`} value={typed} onChange={type} autoFocus />
        <footer>
          <button className="danger" disabled={typed.trim() !== project.name}>
            Delete permanently
          </button>
          <button type="button" onClick={close}>
            Cancel
          </button>
        </footer>
      </form>
    </dialog>
  );
}

export function ProjectPage({ project, tab, field }: { project: Project; tab: Tab; field?: string }) {
  const shown = tab === "delete" ? "settings" : tab;
  return (
    <>
      <Back />
      <header className="top">
        <div>
          <Title>{project.name}</Title>
          <StateBadge project={project} />
        </div>
        <Toggle project={project} primary />
      </header>
      {isBusy(project) && !project.lastError && <Progress key={project.state} state={project.state} />}
      <Trouble project={project} />
      <nav className="tabs" aria-label={project.name}>
        {tabs.map(([name, title]) => (
          <a key={name} href={linkTo(project.id, name)} aria-current={name === shown ? "page" : undefined}>
            {title}
          </a>
        ))}
      </nav>
      {shown === "connect" && (
        <Connect key={`${project.configurationRevision} ${project.sqlPort}`} project={project} />
      )}
      {shown === "settings" && <ProjectSettings project={project} field={field} />}
      {shown === "history" && <History project={project} />}
      {tab === "delete" && <DeleteDialog project={project} />}
    </>
  );
}

export const Gone = () => (
  <>
    <Back />
    <Title>Project not found</Title>
    <Notice>
      <p>It may have been deleted.</p>
    </Notice>
  </>
);
