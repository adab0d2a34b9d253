// Which of a project's sign-in settings move to the hosted platform, and what takes their place there.
import { useState } from "react";
import * as api from "./hosted_api";
import { Field, Switch } from "../../shared/parts/parts";
import { providers } from "../projects/sign_in_settings";

export const toggled = (all: string[], one: string, on: boolean) =>
  on ? [...all, one] : all.filter((each) => each !== one);

const noMailServer: api.MailServer = {
  host: "",
  port: 587,
  username: "",
  senderEmail: "",
  senderName: "",
  password: "",
};

function MailServerFields({
  value,
  onChange,
}: {
  value: api.MailServer;
  onChange: (value: api.MailServer) => void;
}) {
  const text = (name: keyof api.MailServer) => ({
    required: true,
    value: String(value[name] || ""),
    onChange: (text: string) => onChange({ ...value, [name]: name === "port" ? Number(text) || 0 : text }),
  });
  return (
    <div className="inner">
      <div className="pair">
        <Field label="Server" placeholder="smtp.example.com" {...text("host")} />
        <Field label="Port" inputMode="numeric" pattern="[1-9][0-9]*" {...text("port")} />
      </div>
      <Field label="Username" {...text("username")} />
      <Field label="SMTP password" type="password" autoComplete="new-password" {...text("password")} />
      <Field label="Sender address" type="email" {...text("senderEmail")} />
      <Field label="Sender name" {...text("senderName")} />
    </div>
  );
}

const noCredentials: api.Credentials = { clientId: "", secret: "", url: "" };

interface CredentialsProps {
  provider: string;
  value: api.Credentials;
  onChange: (value: api.Credentials) => void;
}

function CredentialsFields({ provider, value, onChange }: CredentialsProps) {
  const { ownUrl } = providers[provider]!;
  const text = (name: keyof api.Credentials) => ({
    value: value[name],
    onChange: (text: string) => onChange({ ...value, [name]: text }),
  });
  return (
    <div className="inner">
      <Field label="Client ID" required {...text("clientId")} />
      <Field label="Client secret" type="password" autoComplete="new-password" required {...text("secret")} />
      {ownUrl && <Field label={ownUrl} type="url" required={provider === "keycloak"} {...text("url")} />}
    </div>
  );
}

interface SignInChoiceProps {
  choice: api.Choice;
  setChoice: (choice: api.Choice) => void;
  options: api.Options;
}

export function SignInChoice({ choice, setChoice, options }: SignInChoiceProps) {
  const { selection, mailServer, credentials, siteUrl, redirectUrls } = choice;
  const [added, add] = useState<string[]>([]); // providers that the project itself doesn't have
  const change = (changes: Partial<api.Choice>) => setChoice({ ...choice, ...changes });
  const select = (changes: Partial<api.Selection>) => change({ selection: { ...selection, ...changes } });
  const give = (name: string, value?: api.Credentials) => {
    const { [name]: _, ...others } = credentials;
    change({ credentials: value ? { ...others, [name]: value } : others });
  };
  const shown = [...new Set([...options.providers, ...selection.oauthProviders, ...added])];
  return (
    <>
      <Switch
        label="Mail server"
        hint={
          !options.smtpConfigured && "This project has none, but you can enter one for the hosted project."
        }
        checked={selection.smtp}
        onChange={(smtp) => select({ smtp })}
      />
      {selection.smtp && options.smtpConfigured && (
        <div className="inner">
          <Switch
            label="Use a different mail server there"
            checked={!!mailServer}
            onChange={(other) => change({ mailServer: other ? noMailServer : undefined })}
          />
        </div>
      )}
      {selection.smtp && (mailServer || !options.smtpConfigured) && (
        <MailServerFields
          value={mailServer ?? noMailServer}
          onChange={(mailServer) => change({ mailServer })}
        />
      )}
      {shown.map((name) => {
        const title = providers[name]?.title ?? name;
        const own = options.providers.includes(name);
        const on = selection.oauthProviders.includes(name);
        return (
          <div key={name}>
            <Switch
              label={"Sign-in with " + title}
              checked={on}
              onChange={(on) => select({ oauthProviders: toggled(selection.oauthProviders, name, on) })}
            />
            {on && own && (
              <div className="inner">
                <Switch
                  label={`Use different ${title} credentials there`}
                  checked={!!credentials[name]}
                  onChange={(other) => give(name, other ? noCredentials : undefined)}
                />
              </div>
            )}
            {on && (credentials[name] || !own) && (
              <CredentialsFields
                provider={name}
                value={credentials[name] ?? noCredentials}
                onChange={(value) => give(name, value)}
              />
            )}
          </div>
        );
      })}
      <select
        aria-label="Add a provider"
        value=""
        onChange={({ target: { value } }) => {
          add([...added, value]);
          select({ oauthProviders: [...selection.oauthProviders, value] });
        }}
      >
        <option value="">Add a provider…</option>
        {options.supportedProviders
          .filter((name) => !shown.includes(name))
          .map((name) => (
            <option key={name} value={name}>
              {providers[name]?.title ?? name}
            </option>
          ))}
      </select>
      <Field
        label="Site URL there"
        type="url"
        placeholder="https://example.com"
        value={siteUrl}
        onChange={(siteUrl) => change({ siteUrl })}
        hint="Where users go after they have signed in. If you leave it empty, the hosted project keeps its own."
      />
      {siteUrl && (
        <Field
          lines
          label="Other redirect URLs there"
          value={redirectUrls.join("\n")}
          onChange={(text) => change({ redirectUrls: text.split("\n") })}
          hint="Other pages your app may send users to. One per line."
        />
      )}
    </>
  );
}
