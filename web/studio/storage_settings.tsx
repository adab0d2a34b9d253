// What the project's file storage takes. It's changed by assistants alone, so these pages say how it is, and who
// can change it.
import { sizeText } from "../shared/parts/parts";
import { useLoaded } from "../shared/parts/tasks";
import { project } from "./place";
import { ask } from "./tasks";

interface StorageSettings {
  fileSizeLimit: number; // bytes
  features: { imageTransformation: { enabled: boolean }; s3Protocol: { enabled: boolean } };
}

export const useStorageSettings = () =>
  useLoaded(() => ask<StorageSettings>("GET", `/api/platform/projects/${project}/config/storage`), []).value;

export function StorageHint({ settings }: { settings?: StorageSettings }) {
  if (!settings) return null;
  const { fileSizeLimit, features } = settings;
  const off = [
    !features.imageTransformation.enabled && "resized images",
    !features.s3Protocol.enabled && "access by S3",
  ].filter(Boolean);
  return (
    <p className="hint">
      This project takes files of up to {sizeText(fileSizeLimit)}. <a href="/#/assistants">An assistant</a>{" "}
      that may change the file storage’s settings can set that to 128 MB at most
      {off.length > 0 && `, and switch on ${off.join(" and ")}`}.
    </p>
  );
}
