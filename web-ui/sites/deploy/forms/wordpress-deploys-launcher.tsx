/*
 * Lets the user pick a design and starts an agent that builds it on the run's WordPress install.
 * The newest and the published designs are combined by `designsToBuild`, whose own design is
 * preselected if there is one. Starting goes through `runOnceAtATime`, and the outcome is written
 * to `results` under the run's id. Both are kept outside the component, so a start goes on and its
 * result is shown even if the component was unmounted meanwhile.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Field } from "../../../kit/field.js";
import { longCall, rpc, server } from "../../../kit/rpc.js";
import { Select } from "../../../kit/select.js";
import { refreshCowork } from "../../../shell/cowork/cowork-items.js";
import { KeptState, useKeptState } from "../../../shell/kept-state.js";
import { designName, useNewestDesigns } from "../../../shell/publish/newest-designs.js";
import { ReadOnlySiteNote } from "../../../shell/read-only-site.js";
import { runOnceAtATime, useIsUnderWay } from "../../../shell/under-way.js";
import { type DesignToBuild, designsToBuild } from "./designs-to-build.js";

interface Result {
  text: string;
  hasFailed: boolean;
}

/** The results by run id. They are kept so that a user who reopens the dialog sees that an agent is already working. */
const results = new KeptState<Record<string, Result | undefined>>({});

/**
 * The guard in `start` and the disabled button must use the same name, or else the button wouldn't
 * notice the start under way.
 */
const startName = (runId: string) => `deploy ${runId} on WordPress`;

interface WordpressDeploysLauncherProps {
  runId: string;
  /** The path of the site's folder in the designs repository. */
  repoPath: string | null | undefined;
  /** The id of the WordPress install's registry entry. */
  registryEntryId: string | null;
}

/** Lets the user start an agent that builds the design on the WordPress install. */
export function WordpressDeploysLauncher(props: WordpressDeploysLauncherProps) {
  const { runId, repoPath, registryEntryId } = props;
  const { designs: newest, isLoading, failure: unread } = useNewestDesigns();
  const published = rpc.board.dnaDesigns.useQuery();
  // Waits for the published designs, because the preselection could otherwise change when they
  // arrive. If their query fails, it is no longer pending and counts as an empty list.
  const { own, designs } =
    newest && !published.isPending
      ? designsToBuild(newest, published.data?.designs ?? [], repoPath)
      : { own: null, designs: [] };
  // Null means that the user hasn't chosen, so the site's own design applies. The empty option
  // sets an empty string instead, which leaves no design selected.
  const [chosen, choose] = useState<string | null>(null);
  const design = chosen === null ? own : designs.find(({ url }) => url === chosen);
  // Without a registry entry there is no site to look up, so the query is skipped.
  const installs = rpc.sites.list.useQuery(registryEntryId ? undefined : skipToken, { retry: false });
  const isStarting = useIsUnderWay(startName(runId));
  const result = useKeptState(results, (all) => all[runId]);
  // The missing registry entry is named first, since choosing a design wouldn't help then. With a
  // design chosen, this is false, which the button gets as null.
  const obstacle = registryEntryId
    ? !design && "Choose the design to build."
    : "The run names no registry entry for the install.";
  return (
    <div className="flex flex-col items-start gap-2">
      <div className="flex w-full flex-wrap items-end gap-2">
        <div className="max-w-80 min-w-0 flex-1 basis-52">
          <Field label="Design">
            <Select value={design?.url ?? ""} onChange={({ target }) => choose(target.value)}>
              <option value="">{isLoading ? "Loading designs…" : "Choose a design…"}</option>
              {designs.map((other) => (
                <option key={other.url} value={other.url}>
                  {`${designName(other)} (v${other.version})`}
                </option>
              ))}
            </Select>
          </Field>
        </div>
        <Button
          type="button"
          size="sm"
          obstacle={obstacle || null}
          disabled={isStarting}
          className="my-0.75"
          onClick={() => design && registryEntryId && void start(runId, design, registryEntryId)}
        >
          Open WordPress Deploys card
        </Button>
      </div>
      {unread}
      <ReadOnlySiteNote site={installs.data?.find(({ id }) => id === registryEntryId)} />
      <p
        role="status"
        className={!result ? "sr-only" : result.hasFailed ? "text-blocked wrap-anywhere" : "text-muted"}
      >
        {result?.text}
      </p>
    </div>
  );
}

/**
 * Errors of the call end up as a failed result instead of a rejection, which is why the click
 * handler can ignore the promise.
 */
function start(runId: string, design: DesignToBuild, wpSiteId: string): Promise<unknown> {
  return runOnceAtATime(startName(runId), async () => {
    const report = (text: string, hasFailed = false) => results.change({ [runId]: { text, hasFailed } });
    const { slug: dnaSlug, url: dnaUrl } = design;
    const request = { dnaSlug, dnaName: designName(design), dnaUrl, wpSiteId, mode: "deploy" } as const;
    try {
      // The card id decides: a reply without one counts as failed, even if it has no error text.
      const { cardId, error } = await server.coworker.runWpDeploy.mutate(request, longCall);
      if (cardId) report("WordPress Deploys card started.");
      else report(error || "The card did not start. Recent Work has the error.", true);
    } catch (error) {
      report(errorSentence(error), true);
    }
    // Runs after success and failure alike. It isn't awaited, so the start doesn't stay under way
    // until the refresh is done.
    void refreshCowork();
  });
}
