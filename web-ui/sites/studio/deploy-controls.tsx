/*
 * Deploys a published design to a WordPress site and follows the progress. `useDeploys` reads the
 * design's deploys and starts new ones. The newest deploy gives the status, and the whole list
 * together with the chosen site decides between a first deploy, an update and a link to a waiting
 * card. Starting a deploy makes the list load again, and while the newest one is in flight, the
 * choice of site and the button are hidden. The status also goes to the editor through `post`.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { isSameSite } from "../../../common/site-host.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { ExternalLink } from "../../kit/external-link.js";
import { emptyListText, useReadFailure } from "../../kit/read-failure.js";
import { longCall, type RpcInputs, rpc } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { dayTimeText } from "../../shell/dates.js";
import { ReadOnlySiteNote } from "../../shell/read-only-site.js";
import { refusalCause } from "../../shell/refusal.js";
import { openBoardCard } from "../../shell/window-events.js";
import {
  type DeployStatus,
  deployAction,
  deployStatus,
  isInFlight,
  type StudioDeploy,
  waitingDeploy,
  withoutScheme,
} from "./deploy-status.js";
import type { PostToEditor } from "./use-editor.js";
import type { PublishedDesign } from "./use-studio-export.js";

/**
 * Named because a refused deploy is sent a second time with the same input.
 */
type DeployInput = RpcInputs["studio"]["deployToWordpress"];

/**
 * Applies only while at least one deploy may still change.
 */
const DEPLOYS_POLL_MS = 5_000;

interface DeployControlsProps {
  /** The published version of the design, which is what gets deployed. */
  published: PublishedDesign;
  /**
   * While this is 0, the editor gets no status. Each later change of the number sends the current
   * status again.
   */
  starts: number;
  post: PostToEditor;
  /**
   * A sentence shows a failure, and null clears it.
   */
  setFailure: (sentence: string | null) => void;
}

/** Lets the user deploy a published export to a WordPress site, and shows the progress. */
export function DeployControls({ published, starts, post, setFailure }: DeployControlsProps) {
  const { designId, url: publishUrl } = published;
  const { deploys, unread, start, isStarting } = useDeploys(designId, post, setFailure);
  // Null means that the user hasn't chosen yet, so a site is suggested. An empty string means that
  // the user picked the empty option, which must not bring the suggestion back.
  const [chosenId, setChosenId] = useState<string | null>(null);
  // Without retries, a failed read shows in the empty option at once and not after several
  // attempts.
  const sites = rpc.sites.list.useQuery(undefined, { retry: false });
  // Relies on the list having the newest deploy first. Undefined if the design was never deployed
  // or the list isn't loaded yet.
  const [newest] = deploys;
  const status = deployStatus(newest);
  // Until the user chooses a site, suggest the one that got the design last.
  const site = sites.data?.find(({ id, siteUrl }) =>
    chosenId === null ? newest && isSameSite({ wpSiteId: id, siteUrl }, newest) : id === chosenId,
  );
  // An empty ID selects the empty option and disables the deploy button.
  const siteId = site?.id ?? "";
  const target = { wpSiteId: siteId, siteUrl: site?.siteUrl ?? "" };
  // Used twice: as the mode sent to the server and for the button's label.
  const action = deployAction(deploys, target);
  // If there is such a deploy, the button opens its card and doesn't start another one. The ghost
  // button above is left out when the newest deploy is this one, so that the same card isn't
  // offered twice.
  const waiting = waitingDeploy(deploys, target);
  usePostedStatus(designId, status, starts, post);
  return (
    <>
      {status && <StatusText {...status} />}
      {newest?.mayCheckAgain && <CheckAgainButton designId={designId} cardId={newest.cardId} />}
      {newest?.boardSlug && newest !== waiting && <OpenCardButton deploy={newest} variant="ghost" />}
      {!isInFlight(newest) && (
        <div className="flex items-center gap-2">
          <Select
            aria-label="WordPress site"
            className="w-56"
            value={siteId}
            onChange={(event) => setChosenId(event.target.value)}
          >
            <option value="">{emptyChoice(sites)}</option>
            {sites.data?.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
          {waiting ? (
            <OpenCardButton deploy={waiting} variant="primary" />
          ) : (
            <Button
              type="button"
              variant="primary"
              size="sm"
              isGrave
              disabled={!siteId || isStarting}
              obstacle={unread}
              onClick={() => start({ designId, wpSiteId: siteId, mode: action, publishUrl })}
            >
              {isStarting ? "Starting…" : action === "update" ? "Update live site" : "Deploy to WordPress"}
            </Button>
          )}
        </div>
      )}
      {!isInFlight(newest) && <ReadOnlySiteNote site={site} />}
    </>
  );
}

/** Checks a deployed page again. A colleague may have fixed it on the site, or the site may have been down. */
function CheckAgainButton(deploy: { designId: string; cardId: string }) {
  const cache = rpc.useUtils();
  const check = useAction(rpc.studio.checkDeployAgain, {
    // Loads the deploys again, because the status on screen comes from that list and not from the
    // result of this call.
    onDone: () => cache.studio.deploys.invalidate({ designId: deploy.designId }),
  });
  return (
    <Button type="button" variant="ghost" size="sm" disabled={check.isBusy} onClick={() => check.run(deploy)}>
      Check again
    </Button>
  );
}

function OpenCardButton({
  deploy: { boardSlug, cardId },
  variant,
}: {
  deploy: StudioDeploy;
  /**
   * "ghost" next to the status, "primary" where it takes the place of the deploy button.
   */
  variant: "ghost" | "primary";
}) {
  return (
    <Button
      type="button"
      variant={variant}
      size="sm"
      title="The deploy runs as a card on the board; its log and questions are there"
      onClick={() => openBoardCard(boardSlug, cardId)}
    >
      Open the deploy card
    </Button>
  );
}

const NO_SITES = "No sites in the registry. Add one in Settings → Connections → WordPress.";

function emptyChoice(sites: { data?: readonly unknown[] | undefined; isPending: boolean; error: unknown }) {
  // Checked first, so that a list that is still loading isn't reported as empty. After that, sites
  // that are already loaded count even if a later read failed.
  if (sites.isPending) return "Loading sites…";
  return sites.data?.length ? "Choose a site" : emptyListText(sites, NO_SITES);
}

/**
 * With a link, the whole text becomes the link. Without one, it is a paragraph with the role
 * "status", which screen readers announce when it changes. The findings appear as a tooltip in
 * both cases.
 */
function StatusText({ tone, text, findings, link }: DeployStatus) {
  const color = { busy: "text-running", ok: "text-running", bad: "text-blocked" }[tone];
  const classes = classNames("min-w-0 wrap-anywhere", color);
  if (!link) {
    return (
      <p role="status" title={findings} className={classes}>
        {text}
      </p>
    );
  }
  return (
    <ExternalLink href={link} title={findings} className={classNames(classes, "hover:underline")}>
      {text}
    </ExternalLink>
  );
}

/**
 * The key of the failure toast. It contains the design's ID, so that a later success withdraws the
 * toast of this design and not that of another.
 */
const failureName = (designId: string) => `deploy design ${designId}`;

function useDeploys(designId: string, post: PostToEditor, setFailure: DeployControlsProps["setFailure"]) {
  // A function and not a value, because it has to be asked when the call ends, and the user may
  // have left by then.
  const isOnPage = useIsShown();
  const cache = rpc.useUtils();
  const query = rpc.studio.deploys.useQuery(
    { designId },
    {
      // Returning false stops the polling. The check runs on the latest data, so polling starts
      // again once a reloaded list has a deploy that may change.
      refetchInterval: ({ state }) =>
        state.data?.some(({ mayChange }) => mayChange) ? DEPLOYS_POLL_MS : false,
    },
  );
  const failure = useReadFailure(query);
  // An empty list can also mean that nothing is loaded yet, which is why `unread` is returned as
  // well.
  const { data: deploys = [] } = query;
  const deploy = useAction(rpc.studio.deployToWordpress, {
    trpc: longCall,
    // Takes the design from `input`, since this component may show another design by the time the
    // call ends. The toast and the cache are updated in any case, but the message to the editor is
    // sent only if the user is still here.
    onDone({ siteUrl, cardId }, input) {
      withdrawToast(failureName(input.designId));
      void cache.studio.deploys.invalidate({ designId: input.designId });
      if (!isOnPage()) return;
      setFailure(null);
      post("host:deployed", { designId: input.designId, siteUrl, cardId });
    },
    onFailed(error, input) {
      // The question about an older version is asked only while the page is shown. Elsewhere a
      // dialog would appear out of context, so the refusal is reported like any other failure.
      const change = isOnPage() ? refusalCause(error, "DESIGN_CHANGED") : null;
      // Ends here, so a refused older export shows no failure, only the question.
      if (change) return void askForOlder(input, String(change.exportedAt));
      const key = failureName(input.designId);
      // Read the deploys again, because an agent may have started anyway.
      void cache.studio.deploys.invalidate({ designId: input.designId });
      // On the page, the failure appears next to the controls. Elsewhere it becomes a toast that
      // stays, because the user would otherwise not learn of it.
      if (isOnPage()) setFailure(errorSentence(error));
      else showToast(errorSentence(error), "error", { sticky: true, key });
    },
  });
  /**
   * Asks before an older export is deployed. This can be intended: an approved version may go live while the next one
   * is in progress.
   */
  const askForOlder = async (input: DeployInput, exportedAt: string) => {
    // Reads the cache without a new request. If the site isn't there, the question says "the
    // site".
    const site = cache.sites.list.getData()?.find(({ id }) => id === input.wpSiteId);
    // Cuts all slashes at the end, so "shop.test/blog//" reads as "shop.test/blog" in the
    // sentence.
    const host = site ? withoutScheme(site.siteUrl).replace(/\/+$/, "") : "the site";
    const question = `The design has changed since this export of ${dayTimeText(exportedAt)}. To bring the changes, export it again first. Bring the exported version to ${host} all the same?`;
    const answers = { title: "This is an older version", confirmLabel: "Bring the exported version" };
    // Goes through the same action again, so success and failure are handled as before. If the
    // user declines, nothing is sent and no failure is shown.
    if (await confirmDialog(question, answers)) deploy.run({ ...input, isOlderWanted: true });
  };
  // Don't allow a new deploy until the earlier ones are known, because a site that already has the design needs an
  // update instead.
  const unread = query.data ? null : (failure ?? "Looking up where this design is live…");
  // `unread` is null once the deploys are known. Until then it holds the reason why the button is
  // blocked, either the read failure or the waiting text.
  return { deploys, unread, start: deploy.run, isStarting: deploy.isBusy };
}

/**
 * Translates the tones used here into the states that are sent to the editor.
 */
const EDITOR_STATES = { busy: "running", bad: "failed", ok: "done" } as const;

/** Sends the status to the editor, which shows it too. */
function usePostedStatus(
  designId: string,
  status: DeployStatus | null,
  starts: number,
  post: PostToEditor,
): void {
  // Taken apart so that the effect depends on plain strings. The status is worked out on each
  // render, and depending on the object could send the same state repeatedly.
  const { tone, text, link } = status ?? {};
  // An effect event calls the latest `post` without being a dependency, so a new `post` function
  // alone doesn't send the status again.
  const send = useEffectEvent((state: object) => post("host:deployState", { ...state }));
  useEffect(() => {
    // Sends nothing before the first start, or while there is no deploy status to report.
    if (starts === 0 || !tone) return;
    // `url` is added only if there is a link, so the editor doesn't get an undefined one.
    send({ designId, text, state: EDITOR_STATES[tone], ...(link && { url: link }) });
  }, [starts, designId, tone, text, link]);
}
