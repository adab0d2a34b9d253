import { useEffect } from "react";
import { signIn } from "./browser";
import { Logo, Title } from "./parts";

// Waits for a session: a launch link that is opened in another tab signs this one in, too.
export function SignIn({ refused }: { refused: boolean }) {
  useEffect(() => {
    const look = () => {
      if (!document.hidden)
        signIn(null).then(
          () => location.reload(),
          () => {},
        );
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
      <Title>{refused ? "This link no longer works" : "Sign in"}</Title>
      <p>
        {refused
          ? "A link from Kivo Desktop signs in once, within a minute. Ask for a new one:"
          : "Kivo Desktop opens these pages for you, signed in:"}
      </p>
      <ul>
        <li>
          choose <strong>Open administration…</strong> in its menu beside the clock,
        </li>
        <li>or start it again: then it opens this page, or prints a fresh address.</li>
      </ul>
    </main>
  );
}
