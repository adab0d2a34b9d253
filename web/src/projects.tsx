// All projects, and the way to a new one.
import { useEffect, useRef, useState } from "react";
import { Button, Icon, Logo, Notice, Reason, Title } from "./parts";
import type { Project, State } from "./records";
import { linkTo } from "./route";
import { act, backend, dismiss, isBusy, useView } from "./store";

const states: Record<State, string> = {
  creating: "Creating",
  starting: "Starting",
  running: "Running",
  stopping: "Stopping",
  stopped: "Stopped",
  updating: "Applying settings",
  deleting: "Deleting",
  error: "Needs attention",
};

export function StateBadge({ project }: { project: Project }) {
  const tone = isBusy(project) && !project.lastError ? "busy" : project.state;
  return (
    <span className={"state " + tone} role="status">
      {states[project.state]}
      {tone === "busy" && "…"}
    </span>
  );
}

export function Toggle({ project, primary }: { project: Project; primary?: boolean }) {
  const runs = project.state === "running";
  const asked = useView().left[project.id] === project.state; // and the answer is still to come
  return (
    <Button
      className={primary && !runs ? "primary" : ""}
      busy={asked || isBusy(project)}
      aria-label={`${runs ? "Stop" : "Start"} ${project.name}`}
      onClick={() => act(project, runs ? backend.stop : backend.start)}
    >
      <Icon name={runs ? "stop" : "start"} />
      {runs ? "Stop" : "Start"}
    </Button>
  );
}

// What went wrong last, in the words of the application.
export function Trouble({ project }: { project: Project }) {
  const failure = useView().failures[project.id];
  const { lastError, state } = project;
  const titles = {
    error: "Something went wrong, so the project isn’t running.",
    deleting: "The project was only partly deleted. Delete it again.",
    stopped: "The last time it ran",
  } as Record<string, string>;
  return (
    <>
      {lastError && (
        <Notice tone={state === "stopped" ? "plain" : "bad"} title={titles[state]}>
          <Reason text={lastError} project={project} />
        </Notice>
      )}
      {failure && !lastError?.includes(failure) && (
        <Notice tone="bad" title="That didn’t work." onClose={() => dismiss(project.id)}>
          <Reason text={failure} project={project} />
        </Notice>
      )}
    </>
  );
}

const Row = ({ project }: { project: Project }) => (
  <li>
    <div className="project">
      <a href={linkTo(project.id)}>{project.name}</a>
      <StateBadge project={project} />
      <p className="address">{project.apiUrl.replace(/^https?:\/\//, "")}</p>
    </div>
    <Toggle project={project} />
    <Trouble project={project} />
  </li>
);

const Nothing = () => (
  <div className="nothing">
    <Logo size={64} />
    <h2>No projects yet</h2>
    <p>
      A project is a PostgreSQL database with an API, sign-in and file storage. It runs entirely on this
      computer.
    </p>
    <a className="button primary" href="#/new">
      Create your first project
    </a>
  </div>
);

export function Projects({ projects }: { projects: Project[] }) {
  const list = useRef<HTMLUListElement>(null);
  const running = () =>
    projects.filter(({ state }) => state !== "stopped" && state !== "error").map(({ id }) => id);
  const [first, setFirst] = useState(running);
  useEffect(() => {
    if (!list.current?.matches(":hover, :focus-within")) setFirst(running()); // else one moves away from there
  }, [projects]);
  const isFirst = ({ id }: Project) => first.includes(id);
  return (
    <>
      <header className="top">
        <Title>Projects</Title>
        {projects.length > 0 && (
          <a className="button primary" href="#/new">
            <Icon name="plus" /> New project
          </a>
        )}
      </header>
      {projects.length ? (
        <ul ref={list} className="projects">
          {[...projects.filter(isFirst), ...projects.filter((project) => !isFirst(project))].map(
            (project) => (
              <Row key={project.id} project={project} />
            ),
          )}
        </ul>
      ) : (
        <Nothing />
      )}
    </>
  );
}
