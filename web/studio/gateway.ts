// What these pages ask of the project's services. The application adds the key that may do everything.
import { send } from "../shared/backend/request";
import { project } from "./place";
import { signedIn } from "./tasks";

const gateway = `/api/admin/v1/projects/${project}/gateway`;

export const encodePath = (path: string) => path.split("/").map(encodeURIComponent).join("/");

// The address of something there, such as "/storage/v1/bucket". Some paths are made of what the project itself has
// said, and may lead to no other place of the administration.
export function addressOf(path: string) {
  const service = path.split("/", 3).join("/") + "/";
  const address = gateway + path;
  if (!new URL(address, location.origin).pathname.startsWith(gateway + service))
    throw new Error(`There can’t be such a path: ${path}`);
  return address;
}

export const askService = async (method: string, path: string, more: Omit<RequestInit, "method">) =>
  signedIn(send(method, addressOf(path), more));
