/*
 * Shows a project's Doppler link and lets the user save, test or remove it. The stored link comes
 * from the shared secrets query, and DopplerLink lays a draft over it, so that typed values stay
 * apart from stored ones until they are saved. Save, test and unlink all run through one action,
 * which holds the busy state and the error they share. Saving and unlinking go through
 * changeSecrets, so they finish after the query was invalidated. The service token travels one
 * way: the page learns that one is stored, but not what it is.
 */
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { confirmDialog } from "../../../kit/dialog-queue.js";
import { Field } from "../../../kit/field.js";
import { DraftKind } from "../../../kit/forms/drafts.js";
import { useSavedChoice } from "../../../kit/forms/saved-choice.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input } from "../../../kit/input.js";
import { type RpcOutputs, server } from "../../../kit/rpc.js";
import { ReadState } from "../../../shell/read-state.js";
import type { ProjectGroupProps } from "../groups.js";
import { SaveLine } from "./save-line.js";
import { changeSecrets, type StoredSecrets, useStoredSecrets } from "./stored-secrets.js";

export default function DopplerSettings({ project }: ProjectGroupProps) {
  const secrets = useStoredSecrets(project.id);
  return (
    <div className="flex flex-col gap-4">
      <p className="text-label text-muted">
        When a card's agent starts, it gets Doppler's variables. Claude isn't given the service token. But it
        lies in a file of your account, which Claude's commands can read. Use a token that can only read this
        one config. Requires <code className="font-mono">brew install dopplerhq/cli/doppler</code>.
      </p>
      <ReadState query={secrets}>
        {({ doppler }) => <DopplerLink projectId={project.id} stored={doppler} />}
      </ReadState>
    </div>
  );
}

interface DopplerDraft {
  project: string;
  config: string;
  /** A new token. Empty to keep the stored one, which is never sent to the page. */
  serviceToken: string;
}

/**
 * Declared once for the module, while useDraft pairs it with the project id. Marked as holding a
 * secret because a typed service token is part of the draft.
 */
const drafts = new DraftKind<DopplerDraft>("doppler", { hasSecret: true });

interface DopplerLinkProps {
  projectId: string;
  /** The project's link to Doppler. Undefined if there is none. */
  stored: StoredSecrets["doppler"];
}

function DopplerLink({ projectId, stored }: DopplerLinkProps) {
  // A project without a link gives undefined here, so the defaults turn it into an empty form
  // without a stored token.
  const { project = "", config = "", hasServiceToken = false } = stored ?? {};
  // The token starts empty even if one is stored, because the query tells no more than
  // hasServiceToken. An empty field therefore means "unchanged", not "remove".
  const draft = useDraft(drafts, projectId, { project, config, serviceToken: "" });
  const { value } = draft;
  const [isTokenShown, showToken] = useState(false);
  const [test, setTest] = useState<RpcOutputs["secrets"]["testDoppler"] | null>(null);

  // Clears the last test result before any new work starts, so a result never stands beside a link
  // that was saved or removed after the test.
  const action = useSavedChoice((work: () => Promise<void>) => {
    setTest(null);
    return work();
  });
  const save = () =>
    draft.save((_changes, _from, whole) => {
      // Both the typed and the original values go through the same trimming. Otherwise a stray
      // space could look like a difference between what the user began with and what is sent. The
      // token is left out of `began`, because the page has no original to send.
      const linkOf = ({ project, config }: DopplerDraft) => ({
        project: project.trim(),
        config: config.trim(),
      });
      // A token of spaces becomes "", and spreading "" adds no field. The request then has no
      // serviceToken at all, which is how the stored one is kept.
      const serviceToken = whole.value.serviceToken.trim();
      return changeSecrets(
        server.secrets.updateDoppler.mutate({
          slug: projectId,
          ...linkOf(whole.value),
          began: linkOf(whole.began),
          ...(serviceToken && { serviceToken }),
        }),
      );
    });
  // Sends just the slug, so typed values play no part in the test. That is why the Test button has
  // an obstacle until a link is stored.
  const tryOut = async () => setTest(await server.secrets.testDoppler.mutate({ slug: projectId }));
  const unlink = async () => {
    const isMeant = await confirmDialog(
      "Unlink Doppler from this project? Service token will be wiped from this machine. Voxbury is not touched.",
      { title: "Unlink Doppler", confirmLabel: "Unlink", danger: true },
    );
    // The question is asked before action.choose, so cancelling leaves the shown test result and
    // error as they were.
    if (!isMeant) return;
    action.choose(async () => {
      // The draft is discarded after the removal succeeded. If the call fails, the error is thrown
      // past the discard and the typed values stay.
      await changeSecrets(server.secrets.removeDoppler.mutate({ slug: projectId }));
      draft.discard();
    });
  };
  return (
    <>
      <div className="grid grid-cols-2 gap-3">
        <Field label="Doppler project">
          <Input
            value={value.project}
            placeholder="myapp"
            spellCheck={false}
            onChange={({ target }) => draft.change({ project: target.value })}
          />
        </Field>
        <Field label="Doppler config">
          <Input
            value={value.config}
            placeholder="dev"
            spellCheck={false}
            onChange={({ target }) => draft.change({ config: target.value })}
          />
        </Field>
      </div>
      <Field label={hasServiceToken ? "Service token · stored (leave blank to keep)" : "Service token"}>
        <div className="flex items-center gap-1">
          <Input
            type={isTokenShown ? "text" : "password"}
            autoComplete="new-password"
            spellCheck={false}
            value={value.serviceToken}
            placeholder={hasServiceToken ? "•••••••••• (paste new value to replace)" : "dp.st.dev.xxxxxxxx"}
            onChange={({ target }) => draft.change({ serviceToken: target.value })}
            className="font-mono"
          />
          <Button type="button" size="sm" variant="ghost" onClick={() => showToken(!isTokenShown)}>
            {isTokenShown ? "Hide" : "Show"}
          </Button>
        </div>
      </Field>
      <SaveLine error={action.error}>
        <Button
          type="button"
          size="sm"
          variant="primary"
          disabled={!value.project.trim() || !value.config.trim() || action.isSaving}
          onClick={() => action.choose(save)}
        >
          Save
        </Button>
        <Button
          type="button"
          size="sm"
          disabled={action.isSaving}
          title="doppler secrets --json"
          obstacle={stored ? null : "Save first"}
          onClick={() => action.choose(tryOut)}
        >
          Test
        </Button>
        {stored && (
          <Button
            type="button"
            size="sm"
            variant="ghost"
            disabled={action.isSaving}
            onClick={() => void unlink()}
          >
            Unlink
          </Button>
        )}
        <UnsavedMark draft={draft} />
      </SaveLine>
      <div role="status" className="text-label wrap-anywhere empty:hidden">
        {test && <TestResult test={test} />}
      </div>
    </>
  );
}

/**
 * The highest number of variable names to show. With a count of 12, five names and " …" appear.
 * With a count of 5, the names appear without the dots.
 */
const SAMPLE = 5;

function TestResult({ test }: { test: RpcOutputs["secrets"]["testDoppler"] }) {
  const { ok, count, sampleKeys, error } = test;
  // A failed test shows its error alone, since the count and the names describe a successful one.
  if (!ok) return <p className="text-blocked">{error}</p>;
  return (
    <>
      <p className="text-running">{`${count} env var(s) available.`}</p>
      {sampleKeys.length > 0 && (
        <p className="text-muted">
          {`Sample: ${sampleKeys.slice(0, SAMPLE).join(", ")}${count > SAMPLE ? " …" : ""}`}
        </p>
      )}
    </>
  );
}
