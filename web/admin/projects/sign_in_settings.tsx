// Settings of the sign-in that a project offers to its own users.
import known from "../../known.json";
import type { Bind } from "./edits";
import { Copy, Field, Section, Switch } from "../../shared/parts/parts";
import type { Project } from "../../shared/backend/records";

// By their names in the settings
export const providers: Record<string, { title: string; ownUrl: string }> = known.providers;

// Secrets are replaced or forgotten, never shown.
function SecretField({
  bind,
  label,
  name,
  forget,
  stored,
  required,
}: {
  bind: Bind;
  label: string;
  name: string;
  forget: string;
  stored: boolean;
  required?: boolean;
}) {
  return (
    <>
      <Field
        label={label}
        type="password"
        autoComplete="new-password"
        placeholder={stored ? "Saved. Type to replace it." : ""}
        required={required && !stored}
        disabled={bind.truth(forget).checked}
        {...bind.text(name)}
      />
      {stored && !bind.text(name).value && (!required || bind.truth(forget).checked) && (
        <Switch label={`Delete the saved ${label.replace(/^C/, "c")}`} {...bind.truth(forget)} />
      )}
    </>
  );
}

// What an SMTP server needs has to be there once it's used, and the browser says which field is empty.
const needed = (bind: Bind, name: string) => ({
  ...bind.text(name),
  required: bind.truth("smtp.enabled").checked,
});

// Some servers, such as those that catch mail for tests, ask for neither a username nor a password.
function MailLogin({ bind, project }: { bind: Bind; project: Project }) {
  const { username, hasPassword } = project.auth.smtp;
  const on = bind.truth("smtp.enabled").checked;
  const name = bind.text("smtp.username");
  const stored = hasPassword && !(username && !name.value); // it goes with the name
  const hasOne = stored && !bind.truth("smtp.clearPassword").checked;
  return (
    <>
      <Field
        label="Username"
        hint="Leave it empty if the server doesn’t ask for one."
        {...name}
        required={on && (hasOne || !!bind.text("smtp.password").value)}
      />
      <SecretField
        bind={bind}
        label="SMTP password"
        name="smtp.password"
        forget="smtp.clearPassword"
        stored={stored}
        required={on && !!name.value}
      />
    </>
  );
}

const Mail = ({ bind, project }: { bind: Bind; project: Project }) => (
  <Section title="Email" hint="What your users get to confirm an address or choose a new password.">
    <Switch
      label="New users must confirm their address"
      hint={
        !bind.truth("confirmEmail").checked
          ? "Anyone can sign up, with any address. To let in only people whom you create or invite in the Studio, switch this on and leave the SMTP server out."
          : bind.truth("smtp.enabled").checked
            ? "Anyone with an email address can sign up. Who signed up before, with whatever address, stays."
            : "Nobody can sign up until email is sent through an SMTP server: new people come in only if you create or invite them in the Studio, or by a provider below. Who signed up before stays until you delete him there."
      }
      {...bind.truth("confirmEmail")}
    />
    <Switch
      label="Users must confirm a new address twice"
      hint="At both the old and the new address."
      {...bind.truth("secureEmailChange")}
    />
    <Switch
      label="Send email through an SMTP server"
      hint={bind.truth("smtp.enabled").checked && "To try it, save, then invite yourself in the Studio."}
      {...bind.truth("smtp.enabled")}
    />
    {(bind.truth("smtp.enabled").checked || project.auth.smtp.hasPassword) && (
      <>
        <div className="pair">
          <Field label="Server" placeholder="smtp.example.com" {...needed(bind, "smtp.host")} />
          <Field label="Port" inputMode="numeric" pattern="[0-9]+" {...needed(bind, "smtp.port")} />
        </div>
        <MailLogin bind={bind} project={project} />
        <Field label="Sender address" type="email" {...needed(bind, "smtp.senderEmail")} />
        <Field label="Sender name" {...needed(bind, "smtp.senderName")} />
      </>
    )}
  </Section>
);

function Providers({ bind, project }: { bind: Bind; project: Project }) {
  const isShown = (name: string) => name in project.auth.providers || bind.touched(name);
  const names = Object.keys(providers);
  const address = project.apiUrl + "/auth/v1/callback";
  return (
    <Section title="Sign-in providers" hint="Users can sign in with an account they already have.">
      {names.some(isShown) && (
        <div className="providers">
          {names.filter(isShown).map((name) => (
            <details key={name} open={bind.touched(name)}>
              <summary>
                {providers[name]!.title}
                {bind.truth(name + ".enabled").checked && <span className="state running">On</span>}
              </summary>
              <Switch
                label={`Allow sign-in with ${providers[name]!.title}`}
                {...bind.truth(name + ".enabled")}
              />
              <Field label="Client ID" {...bind.text(name + ".clientId")} />
              <SecretField
                bind={bind}
                label="Client secret"
                name={name + ".secret"}
                forget={name + ".clearSecret"}
                stored={project.auth.providers[name]?.hasSecret ?? false}
              />
              {providers[name]!.ownUrl && (
                <Field label={providers[name]!.ownUrl} type="url" {...bind.text(name + ".url")} />
              )}
              <div>
                <p className="hint">Redirect URL to enter at {providers[name]!.title}:</p>
                <p className="value">
                  <code>{address}</code>
                  <Copy what="redirect URL" text={() => address} />
                </p>
              </div>
            </details>
          ))}
        </div>
      )}
      <select
        aria-label="Add a provider"
        value=""
        onChange={(event) => bind.truth(event.target.value + ".enabled").onChange(true)}
      >
        <option value="">Add a provider…</option>
        {names
          .filter((name) => !isShown(name))
          .map((name) => (
            <option key={name} value={name}>
              {providers[name]!.title}
            </option>
          ))}
      </select>
    </Section>
  );
}

const Return = ({ bind }: { bind: Bind }) => (
  <Section title="Sign-in" hint="Where users go after they have signed in.">
    <Field
      label="Site URL"
      type="url"
      required
      hint="Your app’s home page, to which links in emails and invitations lead."
      {...bind.text("siteUrl")}
    />
    <Field
      lines
      label="Other redirect URLs"
      hint="Other pages your app may send users to. One per line."
      {...bind.text("redirectUrls")}
    />
  </Section>
);

export const SignInSettings = (props: { bind: Bind; project: Project }) => (
  <>
    <Return {...props} />
    <Mail {...props} />
    <Providers {...props} />
  </>
);
