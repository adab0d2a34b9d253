import { useState, type FormEvent } from "react";
import { Backup } from "./backups";
import { Connect } from "./connect";
import { Contained } from "../../shared/parts/contained";
import { History } from "./history";
import { possible } from "../moves/hosted_api";
import { MovePage } from "../moves/move";
import { Back, Dialog, Field, Notice, Title } from "../../shared/parts/parts";
import { ProjectSettings } from "./project_settings";
import type { Project } from "../../shared/backend/records";
import { goOn, linkTo, type Tab } from "../../shared/backend/route";
import { BranchMark, Progress, StateBadge, Toggle, Trouble, explanations } from "../../shared/parts/state";
import { act, backend, isBusy, useView } from "../../shared/backend/store";
import { useLoaded } from "../../shared/parts/tasks";
import { inWindow } from "../../shared/backend/window";

const allTabs: [Tab, string][] = [
  ["connect", "Connect"],
  ["settings", "Settings"],
  ...(backend.backups ? [["backup", "Backup"] as [Tab, string]] : []),
  ["move", "Move"],
  ...(backend.history ? [["history", "History"] as [Tab, string]] : []),
];

function DeleteDialog({ project }: { project: Project }) {
  const [typed, type] = useState("");
  const close = () => goOn(linkTo(project.id, "settings"));
  const remove = (event: FormEvent) => {
    event.preventDefault();
    act(project, backend.remove);
    goOn("#/");
  };
  const title = (
    <>
      Delete <bdi>{project.name}</bdi>?
    </>
  );
  return (
    <Dialog title={title} unsaved={false} onClose={close}>
      <form onSubmit={remove}>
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
    </Dialog>
  );
}

export function ProjectPage({ project, tab, field }: { project: Project; tab: Tab; field?: string }) {
  const shown = tab === "delete" ? "settings" : tab;
  const { trouble } = useView();
  const { value: canMove } = useLoaded(async () => !inWindow && possible(), [trouble]);
  const tabs = allTabs.filter(([name]) => name !== "move" || canMove);
  return (
    <>
      <Back />
      <header className="top">
        <div>
          <Title>{project.name}</Title>
          <BranchMark project={project} />
          <StateBadge project={project} />
        </div>
        <span className="buttons">
          <a
            className={"button" + (project.state === "running" ? " primary" : "")}
            href={"/project/" + project.id}
            onClick={(event) => {
              if (!backend.openBrowser) return;
              event.preventDefault();
              backend.openBrowser("studio:" + project.id);
            }}
          >
            Open Studio
          </a>
          <Toggle project={project} primary />
        </span>
      </header>
      {/* A move shows its own progress, and nothing may push its buttons around meanwhile. */}
      {isBusy(project) && !project.lastError && shown !== "move" && (
        <Progress key={project.state} text={explanations[project.state] ?? ""} />
      )}
      <Trouble project={project} />
      <nav className="tabs" aria-label={project.name}>
        {tabs.map(([name, title]) => (
          <a key={name} href={linkTo(project.id, name)} aria-current={name === shown ? "page" : undefined}>
            {title}
          </a>
        ))}
      </nav>
      <Contained place={shown}>
        {shown === "connect" && <Connect key={project.configurationRevision} project={project} />}
        {shown === "settings" && <ProjectSettings project={project} field={field} />}
        {shown === "backup" && <Backup project={project} canMove={canMove} />}
        {shown === "move" && canMove && <MovePage project={project} />}
        {shown === "history" && <History project={project} />}
      </Contained>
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
