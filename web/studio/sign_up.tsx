// Whether signed-in users may be anybody.
import { linkTo } from "../shared/backend/route";
import { useView } from "../shared/backend/store";
import { project } from "./place";

export function SignUp() {
  const auth = useView().projects?.find(({ id }) => id === project)?.auth;
  // Where addresses must be confirmed, and no mail goes out, only providers let people in.
  const isOpen =
    !auth?.confirmEmail || auth.smtp.enabled || Object.values(auth.providers).some(({ enabled }) => enabled);
  return (
    <>
      {isOpen
        ? "Anyone can sign up, so signed-in users may be strangers."
        : "Nobody can sign up: new users are only those whom you create or invite."}{" "}
      <a target="_blank" href={`/${linkTo(project, "settings")}/confirmEmail`}>
        Change that
      </a>
    </>
  );
}
