// All projects, and the way to a new one.
import { useEffect, useRef, useState } from "react";
import { Icon, Logo, Title } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";
import { linkTo } from "../../shared/backend/route";
import { BranchMark, StateBadge, Toggle, Trouble } from "../../shared/parts/state";

const Row = ({ project }: { project: Project }) => (
  <li>
    <div className="project">
      <a href={linkTo(project.id)}>{project.name}</a>
      <BranchMark project={project} />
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

const runningOf = (projects: Project[]) =>
  projects.filter(({ state }) => state !== "stopped" && state !== "error").map(({ id }) => id);

export function Projects({ projects }: { projects: Project[] }) {
  const list = useRef<HTMLUListElement>(null);
  const [first, setFirst] = useState(() => runningOf(projects));
  useEffect(() => {
    if (!list.current?.matches(":hover, :focus-within")) setFirst(runningOf(projects)); // else one moves away from there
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
