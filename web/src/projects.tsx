// All projects, and the way to a new one.
import { Button, Icon, Logo, Notice, Reason, StateBadge, Title } from "./parts";
import type { Project } from "./records";
import { linkTo } from "./route";
import { act, backend, dismiss, isBusy, useView } from "./store";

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
    error: "The project isn’t running, because something went wrong.",
    deleting: "The project couldn’t be deleted completely. Delete it again.",
    stopped: "What happened last",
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
      A project is a PostgreSQL database with an API, sign-in and file storage in front of it. It runs on this
      computer alone.
    </p>
    <a className="button primary" href="#/new">
      Create your first project
    </a>
  </div>
);

export function Projects({ projects }: { projects: Project[] }) {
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
        <ul className="projects">
          {projects.map((project) => (
            <Row key={project.id} project={project} />
          ))}
        </ul>
      ) : (
        <Nothing />
      )}
    </>
  );
}
