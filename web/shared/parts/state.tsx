// How a project is, and what starts and stops it.
import { useEffect, useState } from "react";
import { NewSecrets } from "./new_secrets";
import { isAbout } from "./failures";
import { Button, Icon, Notice, Reason } from "./parts";
import type { Project, State } from "../backend/records";
import { act, backend, dismiss, isBusy, useView } from "../backend/store";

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
  if (useView().trouble) return null; // nobody knows
  return (
    <span className={"state " + tone} role="status">
      {states[project.state]}
      {tone === "busy" && "…"}
    </span>
  );
}

// Tells a branch from the project that it was made of, whose name it may have.
export function BranchMark({ project }: { project: Project }) {
  const { projects } = useView();
  if (!project.branchOf) return null;
  const origin = projects?.find(({ id }) => id === project.branchOf);
  return <span className="hint">{origin ? `Branch of ${origin.name}` : "Branch"}</span>;
}

export function Toggle({ project, primary }: { project: Project; primary?: boolean }) {
  const starts = project.state === "starting";
  const [late, setLate] = useState(false); // who clicks twice to start it doesn't want to stop it
  useEffect(() => {
    const timer = setTimeout(() => setLate(starts), starts ? 5000 : 0);
    return () => clearTimeout(timer);
  }, [starts]);
  const runs = (starts && late) || project.state === "running";
  const asked = useView().left[project.id] === project.state; // and the answer is still to come
  return (
    <Button
      className={primary && !runs ? "primary" : ""}
      busy={asked || (isBusy(project) && !runs)}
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
    running: "The project runs without its edge functions.",
  } as Record<string, string>;
  return (
    <>
      {lastError && (
        <Notice tone={state === "stopped" ? "plain" : "bad"} title={titles[state]}>
          <Reason text={lastError} project={project} />
          {isAbout(lastError, "lostSecrets") && <NewSecrets project={project} />}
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

export const explanations: Partial<Record<State, string>> = {
  creating: "Creating the project’s folder and keys.",
  starting: "Starting the database and its services. The first start takes a little longer.",
  stopping: "Saving everything to disk.",
  updating: "Restarting with the new settings.",
  deleting: "Stopping the project and removing its files.",
};

// How far something is, where that is known as a part of 1.
export function Progress({ text, part }: { text: string; part?: number }) {
  const [seconds, count] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => count((seconds) => seconds + 1), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <div className="progress" role="status">
      <div
        role="progressbar"
        aria-label={text}
        aria-valuenow={part === undefined ? undefined : Math.round(part * 100)}
        style={part === undefined ? undefined : { width: part * 100 + "%" }}
      />
      <p>
        {text}
        {seconds > 2 && <span aria-hidden="true"> {seconds} s</span>}
      </p>
    </div>
  );
}
