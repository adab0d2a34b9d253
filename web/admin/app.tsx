import { Application } from "./application";
import { Assistants } from "./assistants/assistants";
import { Restore } from "./projects/backups";
import { Contained } from "../shared/parts/contained";
import { isEdited } from "./projects/edits";
import { NewProject } from "./projects/new_project";
import { Icon, Logo, Notice, Reason, Title } from "../shared/parts/parts";
import { questionOf } from "./assistants/permission";
import { Gone, ProjectPage } from "./projects/project";
import { Projects } from "./projects/projects";
import type { Project } from "../shared/backend/records";
import { useRoute } from "../shared/backend/route";
import { SignIn } from "../shared/parts/sign_in";
import { backend, show, useView } from "../shared/backend/store";
import { Shown, useLeaving } from "../shared/parts/tasks";
import { inWindow } from "../shared/backend/window";
import { isAbout } from "../shared/parts/failures";

function Page({ projects }: { projects: Project[] }) {
  const route = useRoute();
  if (route.page === "new") return <NewProject projects={projects} />;
  if (route.page === "application") return <Application />;
  if (route.page === "restore") return <Restore />;
  if (route.page === "assistants") return <Assistants projects={projects} />;
  if (route.page === "projects") return <Projects projects={projects} />;
  const project = projects.find(({ id }) => id === route.id);
  return project ? (
    <ProjectPage key={project.id} project={project} tab={route.tab} field={route.field} />
  ) : (
    <Gone />
  );
}

// Before the projects could be read for the first time.
function Opening({ trouble }: { trouble: string | null }) {
  const starting = !trouble || isAbout(trouble, "starting");
  return (
    <main className="sign-in" aria-busy={starting}>
      <Logo size={64} />
      <Title>{starting ? "Welcome" : "Kivo Desktop isn’t ready"}</Title>
      <div role={starting ? "status" : "alert"}>{trouble && <Reason text={trouble} />}</div>
      {starting ? (
        <div className="progress">
          <div role="progressbar" aria-label="Starting" />
        </div>
      ) : (
        backend.quit && <button onClick={backend.quit}>Quit</button>
      )}
    </main>
  );
}

function Pages({ projects }: { projects: Project[] }) {
  const { trouble, failure } = useView();
  const { page } = useRoute();
  useLeaving(projects.some(isEdited)); // as to the Studio: settings stay typed only here
  return (
    <>
      <header className="bar">
        <a href="#/">
          <Logo />
          Kivo Desktop
        </a>
        <nav>
          {!inWindow && <a href="#/assistants">Assistants</a>}
          {backend.openBrowser && (
            <button className="quiet" onClick={() => backend.openBrowser!("")}>
              Open in browser
            </button>
          )}
          <a href="#/application">
            <Icon name="settings" />
            Preferences
          </a>
        </nav>
      </header>
      <main>
        {trouble && (
          <Notice tone="bad" title="This page may be out of date.">
            <p>{trouble}</p>
          </Notice>
        )}
        {failure && (
          <Notice tone="bad" title="That didn’t work." onClose={() => show({ failure: null })}>
            <Reason text={failure} />
          </Notice>
        )}
        <Contained place={page}>
          <Page projects={projects} />
        </Contained>
      </main>
    </>
  );
}

// The pages outlive the session, with all that somebody has typed into them.
export function App() {
  const { projects, trouble, signedOut } = useView();
  const question = questionOf(location);
  if (question && !signedOut) return question;
  return (
    <>
      {signedOut && <SignIn />}
      {!signedOut && !projects && <Opening trouble={trouble} />}
      {projects && (
        <div hidden={signedOut}>
          <Shown.Provider value={!signedOut}>
            <Pages projects={projects} />
          </Shown.Provider>
        </div>
      )}
    </>
  );
}
