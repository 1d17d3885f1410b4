import { useState } from "react";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { Select } from "../../kit/select.js";
import {
  EMPTY_REGISTRATION,
  isComplete,
  type Registration,
  registerSite,
  registrationDrafts,
  type SourceKind,
  useIsRegistering,
} from "./registration.js";

interface TextField {
  key: keyof Registration;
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

/** Lets the user add a website to the team's list. */
export function RegisterSiteForm({ onDone }: { onDone: () => void }) {
  const [kind, choose] = useState<SourceKind>(() =>
    registrationDrafts.findUnsaved()?.object === "own-repo" ? "own-repo" : "monorepo",
  );
  const draft = useDraft(registrationDrafts, kind, EMPTY_REGISTRATION);
  const isBusy = useIsRegistering();
  const isOwn = kind === "own-repo";
  const mayRegister = isComplete(kind, draft.value) && !isBusy;
  const register = async () => {
    if (mayRegister && (await registerSite(kind, draft))) onDone();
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
            value={kind}
            disabled={isBusy}
            onChange={({ target }) => choose(target.value === "own-repo" ? "own-repo" : "monorepo")}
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
              value={draft.value[key]}
              placeholder={placeholder}
              autoCapitalize={key === "title" ? undefined : "none"}
              spellCheck={key === "title"}
              onChange={({ target }) => draft.change({ [key]: target.value })}
            />
          </Field>
        ))}
      </div>
      <div className="flex flex-wrap items-center gap-2">
        <Button type="submit" variant="primary" disabled={!mayRegister}>
          {isBusy ? busyLabel : label}
        </Button>
        <UnsavedMark draft={draft} />
      </div>
    </form>
  );
}
