import { useEffect } from "react";
import { Logo, Title } from "./parts";
import { enter } from "../backend/session";
import { useView } from "../backend/store";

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
          ? "It works only once, and only for a minute."
          : projects &&
            "Kivo Desktop was restarted, or you have been signed in for eight hours. What you typed is still here."}
      </p>
      <p>To get a link that signs you in:</p>
      <ul>
        <li>
          choose <strong>Open administration…</strong> from the Kivo Desktop icon in the system tray,
        </li>
        <li>or start Kivo Desktop again. Without a desktop it prints a new link.</li>
      </ul>
    </main>
  );
}
