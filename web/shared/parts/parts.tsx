// The small parts that all pages are made of, with their style. They know nothing of any page.
import {
  createContext,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type AriaAttributes,
  type ComponentProps,
  type ReactNode,
  type SyntheticEvent,
} from "react";
import "./parts.css";
import { inPlainWords } from "./plain_words";
import { Quoted } from "../backend/request";
import type { Project } from "../backend/records";
import { Shown, useLeaving } from "./tasks";

// ------------------------------------------------------------------------------- Icons

const drawings = {
  copy: "M5.5 5.5v-3h8v8h-3M2.5 5.5h8v8h-8z",
  check: "M3 8.5l3.5 3.5L13 4.5",
  eye: "M1.5 8S4 3.5 8 3.5 14.5 8 14.5 8 12 12.5 8 12.5 1.5 8 1.5 8zM8 6a2 2 0 100 4 2 2 0 000-4z",
  hidden:
    "M6.2 3.8A6 6 0 018 3.5C12 3.5 14.5 8 14.5 8a12 12 0 01-1.9 2.4M4 5a11 11 0 00-2.5 3S4 12.5 8 12.5a6 6 0 003-.8M2.5 2.5l11 11",
  back: "M9.5 3.5L5 8l4.5 4.5",
  plus: "M8 3v10M3 8h10",
  start: "M5 3.2v9.6L12.5 8z",
  stop: "M4.5 4.5h7v7h-7z",
  settings:
    "M2 4.5h6M12 4.5h2M2 11.5h2M8 11.5h6M10 2.7a1.8 1.8 0 100 3.6 1.8 1.8 0 000-3.6zM6 9.7a1.8 1.8 0 100 3.6 1.8 1.8 0 000-3.6z",
  close: "M4 4l8 8M12 4l-8 8",
  next: "M6.5 3.5L11 8l-4.5 4.5",
  up: "M8 13V3M4 7l4-4 4 4",
  down: "M8 3v10M4 9l4 4 4-4",
  again: "M13 8a5 5 0 11-1.5-3.6M13 2v3h-3",
  edit: "M3 13l.6-3.1L10.6 3 13 5.4l-6.9 7z",
  key: "M10.5 2.5a3 3 0 100 6 3 3 0 000-6zM8.4 7.6l-6 6M4.5 11.5l2 2",
  refers: "M3 3.5v5h9.5M9.5 5.5l3 3-3 3",
  folder: "M1.5 3.5h5l1.5 2h6.5v7h-13z",
  file: "M4 1.5h5.5l3 3v10H4zM9.5 1.5v3h3",
  view: "M2 3h12v10H2zM2 6.5h12",
  warning: "M8 2.2L14.5 13.5h-13zM8 6.5v3.2M8 11.6v.2",
};

export const Icon = ({ name }: { name: keyof typeof drawings }) => (
  <svg className="icon" viewBox="0 0 16 16" aria-hidden="true">
    <path d={drawings[name]} />
  </svg>
);

// The same drawing as public/favicon.svg.
export const Logo = ({ size = 28 }: { size?: number }) => (
  <img src="/favicon.svg" width={size} height={size} alt="" />
);

// ------------------------------------------------------------------------------- Pages

let shown = false; // the first page takes no focus

// What all pages are of, as their window's title says: a project, or the application.
export const Whole = createContext("Kivo Desktop");

// The page's name, in the window's title too. A screen reader goes on here when the page changes.
export function Title({ children }: { children: string }) {
  const heading = useRef<HTMLHeadingElement>(null);
  const whole = useContext(Whole);
  useEffect(() => {
    const before = document.title;
    document.title = children === whole ? whole : `${children} · ${whole}`;
    return () => void (document.title = before);
  }, [children, whole]);
  useEffect(() => {
    const page = heading.current?.closest("main");
    if (shown && !page?.contains(document.activeElement)) heading.current?.focus();
    shown = true;
  }, []);
  return (
    <h1 ref={heading} tabIndex={-1}>
      {children}
    </h1>
  );
}

// The heading of a part that has taken the place of another one. Whoever used a keyboard there goes on here.
export function Subtitle({ children, level: Heading = "h2" }: { children: ReactNode; level?: "h2" | "h3" }) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    const isLost = document.activeElement === document.body;
    if (isLost && navigator.userActivation?.hasBeenActive) heading.current?.focus();
  }, []);
  return (
    <Heading ref={heading} tabIndex={-1}>
      {children}
    </Heading>
  );
}

export const Back = () => (
  <a className="back" href="#/">
    <Icon name="back" /> Projects
  </a>
);

interface NoticeProps {
  tone?: "plain" | "good" | "bad";
  title?: string;
  children?: ReactNode;
  onClose?: () => void;
}

export const Notice = ({ tone = "plain", title, children, onClose }: NoticeProps) => (
  <div className={"notice " + tone} role={tone === "bad" ? "alert" : "status"}>
    <div>
      {title && <strong>{title}</strong>}
      {children}
    </div>
    {onClose && (
      <button className="quiet" aria-label="Dismiss" onClick={onClose}>
        <Icon name="close" />
      </button>
    )}
  </div>
);

// Why something failed: for people, with the original words below.
export function Reason({ text: failure, project }: { text: string | Error; project?: Project }) {
  const text = typeof failure === "string" ? failure : failure.message;
  const plain = inPlainWords(failure, project);
  const said = /kivo-wasm: (.*)/.exec(text)?.[1]; // by the project's own program, which knows best
  const { detail, hint } = failure instanceof Quoted ? failure.more : {};
  if (!plain)
    return (
      <>
        <p>{text}</p>
        {detail && <p>{detail}</p>}
        {hint && <p>{hint}</p>}
      </>
    );
  return (
    <>
      <p>{plain}</p>
      {said && <p>It said: “{said}”</p>}
      <details>
        <summary>Technical details</summary>
        {detail ? `${text}: ${detail}` : text}
      </details>
    </>
  );
}

interface FailureProps {
  text?: string | Error | null;
  project?: Project;
  onClose?: () => void;
}

// Why something didn't work, if it didn't.
export const Failure = ({ text, project, onClose }: FailureProps) =>
  text ? (
    <Notice tone="bad" onClose={onClose}>
      <Reason text={text} project={project} />
    </Notice>
  ) : null;

interface DialogProps {
  title: ReactNode;
  unsaved?: boolean; // whether Escape would lose something; else it is asked for whatever was typed
  onClose: () => void;
  children: ReactNode;
}

// Lies over the page, which has the focus again afterwards.
export function Dialog({ title, unsaved, onClose, children }: DialogProps) {
  const id = useId();
  const dialog = useRef<HTMLDialogElement>(null);
  const shown = useContext(Shown);
  const [typed, setTyped] = useState(false);
  const [asks, ask] = useState(false);
  const loses = unsaved ?? typed;
  useLayoutEffect(() => {
    if (!shown) return; // it would lie over what is shown in the page's place
    const { current } = dialog;
    current!.showModal();
    if (document.activeElement!.matches("a")) current!.querySelector("input")?.focus(); // to type at once
    return () => current!.close();
  }, [shown]);
  useLeaving(loses, () => ask(true));
  const leave = (event: SyntheticEvent) => {
    if (event.target !== dialog.current || !shown) return; // a choice of files
    event.preventDefault();
    if (!dialog.current.open) dialog.current.showModal(); // browsers close it when Escape comes twice
    if (loses) ask(true);
    else onClose();
  };
  return (
    <dialog
      ref={dialog}
      aria-labelledby={id}
      onCancel={leave}
      onClose={leave}
      onInput={({ target }) => target instanceof HTMLSelectElement || setTyped(true)}
    >
      <h2 id={id}>{title}</h2>
      {children}
      {asks && (
        <Dialog title="Discard what you typed?" onClose={() => ask(false)}>
          <footer>
            <button type="button" onClick={() => ask(false)}>
              Keep editing
            </button>
            <button type="button" className="danger" onClick={onClose}>
              Discard
            </button>
          </footer>
        </Dialog>
      )}
    </dialog>
  );
}

// ------------------------------------------------------------------------------- Forms

// Does nothing while it is busy, but keeps the focus, which a disabled button would lose.
export const Button = ({ busy, onClick, ...more }: ComponentProps<"button"> & { busy: boolean }) => (
  <button
    aria-disabled={busy}
    onClick={(event) => (busy ? event.preventDefault() : onClick?.(event))}
    {...more}
  />
);

interface FieldProps {
  label: string;
  hint?: ReactNode;
  value: string;
  onChange: (value: string) => void;
  lines?: boolean; // one value a line
  children?: ReactNode; // beside the input
  [attribute: string]: unknown;
}

export function Field({ label, hint, value, onChange, lines, children, ...input }: FieldProps) {
  const id = useId();
  const common = {
    id,
    value,
    "aria-describedby": hint ? id + "hint" : undefined,
    spellCheck: false,
    autoComplete: "off",
    ...input,
  };
  return (
    <div className="field">
      <label htmlFor={id}>{label}</label>
      <div className="input">
        {lines ? (
          <textarea
            rows={Math.max(2, value.split("\n").length)}
            onChange={(event) => onChange(event.target.value)}
            {...common}
          />
        ) : (
          <input onChange={(event) => onChange(event.target.value)} {...common} />
        )}
        {children}
      </div>
      {hint && (
        <p className="hint" id={id + "hint"}>
          {hint}
        </p>
      )}
    </div>
  );
}

interface SwitchProps {
  name?: string;
  label: string;
  hint?: ReactNode;
  checked: boolean;
  onChange: (checked: boolean) => void;
  disabled?: boolean;
}

export function Switch({ name, label, hint, checked, onChange, disabled }: SwitchProps) {
  const id = useId();
  return (
    <div className="switch">
      <input
        id={id}
        name={name}
        type="checkbox"
        role="switch"
        checked={checked}
        disabled={disabled}
        aria-describedby={hint ? id + "hint" : undefined}
        onChange={(event) => onChange(event.target.checked)}
      />
      <label htmlFor={id}>{label}</label>
      {hint && (
        <p className="hint" id={id + "hint"}>
          {hint}
        </p>
      )}
    </div>
  );
}

interface ChoiceProps extends AriaAttributes {
  label: string;
  value: string;
  options: [value: string, title: string, disabled?: boolean][];
  onChange: (value: string) => void;
  hint?: ReactNode;
  name?: string;
  required?: boolean;
}

export function Choice({ label, options, onChange, hint, ...select }: ChoiceProps) {
  const id = useId();
  return (
    <div className="field">
      <label htmlFor={id}>{label}</label>
      <select
        id={id}
        aria-describedby={hint ? id + "hint" : undefined}
        onChange={(event) => onChange(event.target.value)}
        {...select}
      >
        {options.map(([value, title, disabled]) => (
          <option key={value} value={value} disabled={disabled}>
            {title}
          </option>
        ))}
      </select>
      {hint && (
        <p className="hint" id={id + "hint"}>
          {hint}
        </p>
      )}
    </div>
  );
}

export const Section = ({
  id,
  title,
  hint,
  follows,
  children,
}: {
  id?: string;
  title: string;
  hint?: ReactNode;
  follows?: boolean; // in the place of another one
  children: ReactNode;
}) => (
  <section id={id} className="section">
    <header>
      {follows ? <Subtitle>{title}</Subtitle> : <h2>{title}</h2>}
      {hint && <p className="hint">{hint}</p>}
    </header>
    <div className="content">{children}</div>
  </section>
);

// Stays at the lower edge of the window, but moves the page when it would cover what has the focus.
export function BottomBar({ children }: { children: ReactNode }) {
  const bar = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const uncover = () => {
      const focused = document.activeElement!.getBoundingClientRect();
      const { top, bottom } = bar.current!.getBoundingClientRect();
      const covered = focused.top < bottom && focused.bottom > top - 8;
      if (covered && document.activeElement!.matches("main :not(footer *)"))
        scrollBy(0, Math.min(focused.bottom - top + 8, focused.top));
    };
    const size = new ResizeObserver(uncover);
    size.observe(bar.current!);
    for (const event of ["keyup", "click", "focusin"]) addEventListener(event, uncover);
    return () => {
      size.disconnect();
      for (const event of ["keyup", "click", "focusin"]) removeEventListener(event, uncover);
    };
  }, []);
  return (
    <footer ref={bar} className="bottom">
      {children}
    </footer>
  );
}

// ----------------------------------------------------------------------------- Copying

// Browsers allow it only at the very click, so a text that is still on its way is handed over as that.
async function putOnClipboard(text: Promise<string>) {
  const content = text.then((text) => new Blob([text], { type: "text/plain" }));
  try {
    await navigator.clipboard.write([new ClipboardItem({ "text/plain": content })]);
  } catch {
    await text; // whose failure tells more
    throw new Error("This browser doesn’t allow copying here");
  }
}

interface CopyProps {
  what: string;
  text: () => Promise<string> | string;
  title?: string; // on the button, where the place allows it
}

export function Copy({ what, text, title }: CopyProps) {
  const [said, say] = useState("");
  useEffect(() => {
    const timer = setTimeout(() => say(""), 2000);
    return () => clearTimeout(timer);
  }, [said]);
  const copy = async () => {
    try {
      await putOnClipboard(Promise.resolve(text()));
      say("Copied");
    } catch (error) {
      say((error as Error).message);
    }
  };
  return (
    <>
      <button
        type="button"
        className={title ? undefined : "quiet"}
        aria-label={"Copy " + what}
        title={title ? undefined : "Copy"}
        onClick={copy}
      >
        <Icon name={said === "Copied" ? "check" : "copy"} />
        {title}
      </button>
      <span className={said && said !== "Copied" ? "trouble" : "unseen"} role="status">
        {said}
      </span>
    </>
  );
}

// ------------------------------------------------------------------------------- Files

// Of seconds since 1970. A damaged record may hold any number, but not every one is a date.
export const dateOf = (seconds: number) => new Date(Math.min(seconds, 8e12) * 1000);

const units = ["bytes", "KB", "MB", "GB", "TB"];
export function sizeText(bytes: number) {
  if (bytes === 1) return "1 byte";
  const unit = Math.min(Math.floor(Math.log(Math.max(bytes, 1)) / Math.log(1024)), units.length - 1);
  return `${(bytes / 1024 ** unit).toLocaleString(undefined, { maximumFractionDigits: unit ? 1 : 0 })} ${units[unit]}`;
}

// Has the browser save what is there, under the name that comes with it if none is given.
export function download(address: string, name = "") {
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  link.click();
}

export function saveFile(name: string, type: string, text: string) {
  const address = URL.createObjectURL(new Blob([text], { type }));
  download(address, name);
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
}
