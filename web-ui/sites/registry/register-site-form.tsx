import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { Select } from "../../kit/select.js";
import {
  changeRegistration,
  chooseSourceKind,
  isComplete,
  type Registration,
  registerSite,
  useIsRegistering,
  useRegistration,
} from "./registration.js";

interface TextField {
  key: Exclude<keyof Registration, "kind">;
  label: string;
  hint: string;
  placeholder?: string;
}

const ownRepoFields: readonly TextField[] = [
  {
    key: "repo",
    label: "Repo",
    hint: "owner/name, or a full git URL. Its dna.json names the site and client.",
    placeholder: "acme/website",
  },
  { key: "repoPath", label: "Path", hint: 'Where the build lives in that repo. "." is the root.' },
];

const monorepoFields: readonly TextField[] = [
  { key: "client", label: "Client", hint: "The client slug, such as joes-cafe." },
  { key: "title", label: "Title", hint: "What the site is called." },
  { key: "design", label: "Design", hint: "The design slug, which is the folder it lives in." },
  {
    key: "liveUrl",
    label: "Live URL",
    hint: "Optional. A site with one registers as deployed.",
    placeholder: "https://…",
  },
];

/** Adds a website to the team's list. */
export function RegisterSiteForm({ onDone }: { onDone: () => void }) {
  const registration = useRegistration();
  const isBusy = useIsRegistering();
  const isOwn = registration.kind === "own-repo";
  const mayRegister = isComplete(registration) && !isBusy;
  const register = async () => {
    if (mayRegister && (await registerSite())) onDone();
  };
  const [label, busyLabel] = isOwn
    ? ["Read dna.json, register", "Reading dna.json…"]
    : ["Write dna.json, push, register", "Registering…"];
  return (
    <form
      aria-label="Register a site"
      onSubmit={(event) => {
        event.preventDefault();
        void register();
      }}
      className="flex flex-col gap-4 rounded-card border border-hairline bg-surface-1 p-4"
    >
      <div className="max-w-96">
        <Field label="Where the source lives">
          <Select
            value={registration.kind}
            disabled={isBusy}
            onChange={({ target }) => chooseSourceKind(target.value === "own-repo" ? "own-repo" : "monorepo")}
          >
            <option value="monorepo">A design in the DNA monorepo</option>
            <option value="own-repo">A site in its own repo</option>
          </Select>
        </Field>
      </div>
      <div className="grid grid-cols-[repeat(auto-fit,minmax(min(16rem,100%),1fr))] gap-4">
        {(isOwn ? ownRepoFields : monorepoFields).map(({ key, label: name, hint, placeholder }) => (
          <Field key={key} label={name} hint={hint}>
            <Input
              value={registration[key]}
              placeholder={placeholder}
              autoCapitalize={key === "title" ? undefined : "none"}
              spellCheck={key === "title"}
              onChange={({ target }) => changeRegistration({ [key]: target.value })}
            />
          </Field>
        ))}
      </div>
      <div>
        <Button type="submit" variant="primary" disabled={!mayRegister}>
          {isBusy ? busyLabel : label}
        </Button>
      </div>
    </form>
  );
}
