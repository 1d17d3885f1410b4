/*
 * Shows a design session's outcome in a dialog: its pages in a sandboxed frame, a failure with a
 * retry, or a note that nothing is there yet. The item's links lead to a board card, and the
 * card's id and output slug lead to the listing of pages, which is polled so that pages appear
 * while an agent is still building. Publishing, the warning about unpublished changes and the
 * public addresses all hang on the same card. If the pages are gone, restoring them invalidates
 * the listing, and the frame returns with its next result. Retrying swaps the whole dialog for the
 * form for a new design.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { linkedCard } from "../../../common/cowork/linked-card.js";
import { isClosed } from "../../../common/records/columns.js";
import { Button } from "../../kit/button.js";
import { CopyButton } from "../../kit/copy-button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { ExternalLink, openExternalLink } from "../../kit/external-link.js";
import { Failure } from "../../kit/failure.js";
import { Modal } from "../../kit/modal.js";
import { longCall, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { FeatureGateReason, useFeatureGate } from "../../shell/feature-gate.js";
import { Waiting } from "../../shell/on-demand.js";
import { CardPublishDialog } from "../../shell/publish/card-publish-dialog.js";
import { previewAddress, reviewLinkOf, shownPage } from "../../shell/publish/design-preview.js";
import { LiveWebsite } from "../../shell/publish/live-website.js";
import { NewDnaDesignDialog } from "./new-dna-design-dialog.js";
import { useDesignPublish } from "./use-design-publish.js";

/**
 * Used for both the listing of pages and the comparison with the published version, so both can
 * lag behind the session by about this long.
 */
const POLL_MS = 4_000;
/**
 * Within this time, a `PublishedAt` that mounts again reuses the cached gates instead of asking
 * for them anew.
 */
const GATES_FRESH_MS = 60_000;

/**
 * A design may run scripts, open other pages and download files, but not navigate Plenara's own window. It is served
 * from its own origin, so it can't reach Plenara's data.
 */
const SANDBOX =
  "allow-downloads allow-forms allow-popups allow-popups-to-escape-sandbox allow-same-origin allow-scripts";

/**
 * The query can also yield no card. `Preview` and its helpers take this narrower type, so the
 * dialog must check for data before it renders them.
 */
type DesignCard = NonNullable<RpcOutputs["board"]["getCard"]>;

interface DnaPreviewDialogProps {
  item: CoworkItem;
  onClose: () => void;
}

/** Shows what an agent has designed so far, and where it is published. */
export function DnaPreviewDialog({ item, onClose }: DnaPreviewDialogProps) {
  // An item without a linked card has no ref. The query is then skipped and stays pending, which
  // is why the branches below test `cardRef` before `card.isPending`; otherwise such an item would
  // wait forever.
  const cardRef = linkedCard(item.links);
  const card = rpc.board.getCard.useQuery(cardRef ?? skipToken);
  const [isAgain, setAgain] = useState(false);
  // The form replaces this dialog and doesn't open on top of it, so closing the form calls the
  // same `onClose`. This return must stay below the hooks, because React needs them in the same
  // order on each render.
  if (isAgain) return <NewDnaDesignDialog item={item} onClose={onClose} />;
  // Only an item without a card counts as failed here. Once a card is linked, its preview is shown
  // even if the item's status is "failed", so pages that were already made stay reachable.
  const hasFailed = !cardRef && item.status === "failed";
  return (
    <Modal
      open
      size={hasFailed ? "lg" : "xl"}
      title={item.title || "Design preview"}
      // Make the dialog tall only if it shows a design, because a message alone needs little height.
      className="has-[iframe]:h-[85vh]"
      onClose={onClose}
      footer={
        hasFailed && (
          <DialogFooter onCancel={onClose} cancelLabel="Close">
            <Button type="button" variant="primary" onClick={() => setAgain(true)}>
              Try again
            </Button>
          </DialogFooter>
        )
      }
    >
      {cardRef && card.data ? (
        <Preview cardRef={cardRef} card={card.data} title={item.title} />
      ) : cardRef && card.isPending ? (
        <Waiting />
      ) : hasFailed ? (
        <Failure>{item.error}</Failure>
      ) : (
        <NothingYet />
      )}
    </Modal>
  );
}

function NothingYet() {
  // Also shown for a linked card whose query has ended without data, since that is neither pending
  // nor a failure of the item.
  return (
    <p className="text-muted">
      This design is still generating (or has no output yet). Open the session to watch it build.
    </p>
  );
}

/** Offers to restore the pages. The worktree of a design is removed some time after its card was completed. */
function RemovedPages({ cardRef, card }: Pick<PreviewProps, "cardRef" | "card">) {
  const cache = rpc.useUtils();
  const bring = useAction(rpc.coworker.bringDesignBack, {
    trpc: longCall,
    // A call can succeed and still find nothing to restore, so `isBack` must be checked separately
    // from errors. The listing is invalidated in both cases; if it is then ready, `Preview`
    // renders the frame in place of this component.
    onDone({ isBack }) {
      if (!isBack) showToast("This computer doesn't have this design's pages.", "warn");
      return cache.coworker.dnaPreview.invalidate();
    },
  });
  return (
    <div className="flex flex-col items-start gap-3">
      <p className="text-muted">The pages of this design are no longer in the session's folder.</p>
      <Button
        type="button"
        size="sm"
        variant="primary"
        disabled={bring.isBusy}
        onClick={() => bring.run(cardRef)}
      >
        {bring.isBusy ? "Restoring them…" : "Bring them back"}
      </Button>
      <PublishedAt card={card} />
    </div>
  );
}

interface PreviewProps {
  cardRef: { slug: string; cardId: string };
  card: DesignCard;
  title: string;
}

function Preview({ cardRef, card, title }: PreviewProps) {
  const { cardId } = cardRef;
  // This is a wish, not a fact: the listing may not contain the file. What is displayed is the
  // `page` that `shownPage` derives from it on each render.
  const [chosen, setChosen] = useState("index.html");
  /** Increasing this loads the page again, even if its address is the same. */
  const [visit, setVisit] = useState(0);
  /**
   * Counts how often the frame has loaded. If it loads a second time, the user has followed a link in the design.
   * Plenara can't see where to.
   */
  const [loaded, setLoaded] = useState({ frame: "", count: 0 });
  // Raising `visit` along with the file gives the frame a new key. Without that, pressing the
  // button of the page already shown would change nothing, and a user who had followed a link
  // couldn't get back.
  const load = (file: string) => {
    setChosen(file);
    setVisit(visit + 1);
  };
  // Polling alone doesn't reload the frame. The frame is only replaced if its address or `visit`
  // changes, so new content in the same file appears after "Refresh".
  const listing = rpc.coworker.dnaPreview.useQuery(
    { cardId, outputSlug: card.dnaOutputSlug },
    { refetchInterval: POLL_MS },
  );
  // There is nothing to compare before the first publishing. The query is then off and its data
  // undefined, so the warning stays hidden.
  const isBehind = rpc.board.differsFromPublished.useQuery(cardRef, {
    enabled: Boolean(card.previewUrl),
    refetchInterval: POLL_MS,
  }).data;
  const publishing = useFeatureGate("designPublishing");
  // The button, the failure message and `CardPublishDialog` share this one object, so they agree
  // on whether publishing is running.
  const publish = useDesignPublish(cardRef);
  if (listing.isPending) return <Waiting />;
  if (!listing.data?.ready) {
    // A published or closed design must have been finished at some point, so missing pages are
    // offered for restoring. For other cards, they are taken as not made yet.
    const isFinished = Boolean(card.previewUrl) || isClosed(card.columnId);
    return isFinished ? <RemovedPages cardRef={cardRef} card={card} /> : <NothingYet />;
  }

  const { pages, base } = listing.data;
  const page = shownPage(pages, chosen);
  const address = previewAddress(cardId, base, page);
  // Serves as the frame's key and as the mark of which frame a load belongs to. With `visit` going
  // from 0 to 1, the address stays the same but the string ends in 1, so React builds a new
  // iframe.
  const frame = `${address} ${visit}`;
  // The first load stores a count of 1, and a followed link makes it 2, so no page button appears
  // pressed any more. Choosing a page changes `frame` at once; the old count no longer matches it,
  // and the button is pressed before the new page has loaded.
  const hasLeft = loaded.frame === frame && loaded.count > 1;
  return (
    <div className="flex h-full flex-col gap-3">
      <div className="flex flex-wrap items-center gap-2">
        {pages.map(({ file, name }) => (
          <Button
            key={file}
            type="button"
            size="sm"
            aria-pressed={file === page && !hasLeft}
            onClick={() => load(file)}
          >
            {name}
          </Button>
        ))}
        <span className="ml-auto flex flex-wrap items-center gap-2">
          <Button
            type="button"
            size="sm"
            variant="ghost"
            onClick={() => {
              // The listing is fetched again because pages may have been added, and the frame is
              // reloaded because the content may have changed. Neither waits for the other.
              void listing.refetch();
              load(page);
            }}
          >
            Refresh
          </Button>
          <Button type="button" size="sm" variant="ghost" onClick={() => void openExternalLink(address)}>
            Open in new tab
          </Button>
          {isBehind && (
            <span className="text-label text-warn">The published page lacks your last changes.</span>
          )}
          <Button
            type="button"
            size="sm"
            variant="primary"
            disabled={publish.isPublishing || !publishing.on}
            onClick={publish.openDialog}
          >
            {publish.isPublishing ? "Publishing..." : card.previewUrl ? "Re-publish" : "Publish"}
          </Button>
        </span>
      </div>
      <FeatureGateReason subject="Publishing designs" reason={publishing.reason} />
      <Failure>{publish.failure}</Failure>
      {/* The key makes `PublishedAt` check again for each new version whether a mail to the client is waiting. */}
      <PublishedAt key={card.previewVersion} card={card} />
      <iframe
        key={frame}
        title="Design preview"
        src={address}
        onLoad={() => setLoaded((last) => ({ frame, count: last.frame === frame ? last.count + 1 : 1 }))}
        sandbox={SANDBOX}
        referrerPolicy="no-referrer"
        className="min-h-60 w-full flex-1 rounded-control border border-hairline bg-paper"
      />
      <CardPublishDialog card={card} publish={publish} title={title} />
    </div>
  );
}

/** Shows the design's public address, and the one where the client can comment. */
function PublishedAt({ card }: { card: DesignCard }) {
  const reviews = useFeatureGate("reviewLinks");
  const gates = rpc.connections.gates.useQuery(undefined, { staleTime: GATES_FRESH_MS }).data;
  const reviewLink = reviewLinkOf(gates?.reviewBaseUrl, card);
  // Asked only if there is a review link, since the answer is shown next to it. A stale time of 0
  // makes each mount fetch again, which the key given by `Preview` relies on.
  const mails = rpc.notify.queue.useQuery(
    { status: "queued" },
    { enabled: reviewLink !== null, staleTime: 0 },
  );
  // Both the client and the version must match. A mail still queued for version 2 isn't mentioned
  // once the card is at version 3.
  const hasMail = mails.data?.some(
    (mail) => mail.client_slug === card.previewClientSlug && mail.to_version === card.previewVersion,
  );
  // An unpublished design can still get this far: if review links are switched off, the reason is
  // worth showing on its own.
  if (!card.previewUrl && !reviewLink && !reviews.reason) return null;
  return (
    <dl className="grid grid-cols-[auto_1fr] items-baseline gap-x-3 gap-y-1">
      {card.previewUrl && (
        <>
          <dt className="text-muted">Published:</dt>
          <dd className="min-w-0 wrap-anywhere">
            <ExternalLink href={card.previewUrl} className="sentence-link">
              {card.previewUrl}
            </ExternalLink>
            <LiveWebsite siteId={card.siteId} />
          </dd>
        </>
      )}
      {reviewLink ? (
        <>
          <dt className="text-muted">Client review link:</dt>
          <dd className="min-w-0 wrap-anywhere">
            <ExternalLink href={reviewLink} className="sentence-link">
              {reviewLink}
            </ExternalLink>
            <CopyButton text={reviewLink} label="Copy" size="sm" className="ml-2" />
            <span className="block text-label text-muted">
              Send this to the client, with the review password. Without one they can look, but not comment.
              {hasMail && " A mail about this version waits for you in All Projects → Client Emails."}
            </span>
          </dd>
        </>
      ) : (
        reviews.reason && (
          <>
            <dt className="text-muted">Client review link:</dt>
            <dd className="text-muted">{reviews.reason}</dd>
          </>
        )
      )}
    </dl>
  );
}
