// How large a file the whole project takes.
import { linkTo } from "../shared/backend/route";
import { useView } from "../shared/backend/store";
import { sizeText } from "../shared/parts/parts";
import { project } from "./place";

export const useLargestFile = () =>
  useView().projects?.find(({ id }) => id === project)?.storage.fileSizeLimit ?? Infinity;

export const LargestFile = () => (
  <p className="hint">
    This project takes files of up to {sizeText(useLargestFile())}.{" "}
    <a target="_blank" href={`/${linkTo(project, "settings")}/storage.largest`}>
      Change that
    </a>
  </p>
);
