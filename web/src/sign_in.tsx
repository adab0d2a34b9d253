import { useEffect } from "react";
import { Logo, Title } from "./parts";
import { enter } from "./session";
import { useView } from "./store";

// Waits for a session: a launch link that is opened in another tab signs this one in, too.
export function SignIn() {
  const { projects, refused } = useView();
  useEffect(() => {
    const look = () => {
      if (!document.hidden) enter();
    };
    addEventListener("focus", look);
    document.addEventListener("visibilitychange", look);
    return () => {
      removeEventListener("focus", look);
      document.removeEventListener("visibilitychange", look);
    };
  }, []);
  return (
    <main className="sign-in">
      <Logo size={64} />
      <Title>{refused ? "This link no longer works" : projects ? "Sign in again" : "Sign in"}</Title>
      <p>
        {refused
          ? "It signs in once, within a minute."
          : projects && "Kivo Desktop was started anew, or eight hours have passed. What you typed is kept."}
      </p>
      <p>Let Kivo Desktop open these pages for you:</p>
      <ul>
        <li>
          choose <strong>Open administration…</strong> in its menu beside the clock,
        </li>
        <li>or start it again: then it opens this page, or prints a fresh address.</li>
      </ul>
    </main>
  );
}
