import { Suspense, useContext, useEffect, useRef } from "react";
import { Contained } from "../shared/parts/contained";
import { Logo, Notice, Title, Whole } from "../shared/parts/parts";
import type { Project } from "../shared/backend/records";
import { linkTo } from "../shared/backend/route";
import { SignIn } from "../shared/parts/sign_in";
import { BranchMark, Progress, StateBadge, Toggle, Trouble, explanations } from "../shared/parts/state";
import { isBusy, useView } from "../shared/backend/store";
import { Shown } from "../shared/parts/tasks";
import { readCatalogue } from "./catalogue";
import { link, project as id, usePlace } from "./place";
import { sections } from "./sections";

const Resting = ({ project }: { project: Project }) => (
  <div className="resting">
    <Title>{project.name}</Title>
    {isBusy(project) ? (
      <Progress key={project.state} text={explanations[project.state] ?? ""} />
    ) : (
      <>
        <p>Start the project to see its tables, users and files.</p>
        <Toggle project={project} primary />
      </>
    )}
    <Trouble project={project} />
  </div>
);

function Pages({ project }: { project: Project }) {
  const [name, ...path] = usePlace();
  const { trouble } = useView();
  const { Page, ...shown } = sections.find((section) => section.name === name) ?? sections[0]!;
  const runs = project.state === "running";
  const signedIn = useContext(Shown);
  useEffect(() => void (runs && signedIn && readCatalogue()), [runs, signedIn]);
  const usable = runs || Boolean(shown.always);
  const begun = useRef(false); // from then on the pages stay, with what is typed there
  begun.current ||= usable;
  const places = useRef<Record<string, string[]>>({}); // where the user was in each section, to come back to
  places.current[shown.name] = path;
  return (
    <Whole.Provider value={project.name}>
      <header className="bar">
        <a href={"/" + linkTo(project.id)} title="Connection details">
          <Logo />
          {project.name}
        </a>
        <BranchMark project={project} />
        <StateBadge project={project} />
        <nav className="tabs" aria-label="Studio">
          {sections.map(({ name, title }) => (
            <a
              key={name}
              href={link(name, ...(name === shown.name ? [] : (places.current[name] ?? [])))}
              aria-current={name === shown.name ? "page" : undefined}
            >
              {title}
            </a>
          ))}
          <a href={"/" + linkTo(project.id, "settings")}>Settings and backups</a>
        </nav>
      </header>
      <main>
        {trouble && (
          <Notice tone="bad">
            <p>{trouble}</p>
          </Notice>
        )}
        {begun.current && (
          <div className="kept" hidden={!usable}>
            <Shown.Provider value={signedIn && usable}>
              <Contained place={[shown.name, ...path].join("/")}>
                <Suspense>
                  <Page path={path} />
                </Suspense>
              </Contained>
            </Shown.Provider>
          </div>
        )}
        {!usable && <Resting project={project} />}
      </main>
    </Whole.Provider>
  );
}

const Gone = () => (
  <main>
    <div className="resting">
      <Title>Project not found</Title>
      <p>
        It may have been deleted. <a href="/">Show all projects</a>
      </p>
    </div>
  </main>
);

// The pages outlive the session, with all that somebody has typed into them.
export function App() {
  const { projects, signedOut } = useView();
  const project = projects?.find((project) => project.id === id);
  return (
    <>
      {signedOut && <SignIn />}
      {projects && (
        <div className="studio" hidden={signedOut}>
          <Shown.Provider value={!signedOut}>
            {project ? <Pages project={project} /> : <Gone />}
          </Shown.Provider>
        </div>
      )}
    </>
  );
}
