/*
 * Shows one conflict as a card and saves what the user decides about it. Once the card has been
 * seen, the archive is asked for an old copy, and the answer feeds the heading's link, the note
 * and the closing hint. Choices go to the server, and success invalidates the list of decisions,
 * so a new decision arrives as a prop and is not kept here. A decided card offers to withdraw the
 * decision, and an undecided one offers ways other than the listed candidates.
 */
import { memo, type ReactNode, useRef } from "react";
import { Button } from "../../kit/button.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Input } from "../../kit/input.js";
import { type RpcInputs, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { pageCache } from "../../shell/page-cache.js";
import { useTypedText } from "../../shell/unsent-text.js";
import { type ArchivedCopy, useArchivedCopy } from "./archived-copies.js";
import { changeMap, pageAddress } from "./redirect-map.js";
import { useHasBeenSeen } from "./use-has-been-seen.js";

type Conflict = RpcOutputs["seo"]["analyse"]["conflicts"][number];
type Decision = RpcOutputs["seo"]["listDecisions"][number];

interface RedirectConflictCardProps {
  slug: string;
  siteUrl: string;
  conflict: Conflict;
  /** The user's decision about this conflict. Undefined if there is none, or if it no longer applies. */
  decision?: Decision | undefined;
  /** The destination that the user had chosen, if it is no longer in the map. */
  lostChoice?: string | undefined;
}

/**
 * Looked up by the decision's action, so each action needs an entry. The text for "redirect" can
 * stay general, because the card shows the destination itself, either as the chosen candidate or
 * on a line of its own.
 */
const DECIDED = { gone: "Marked gone (410)", delete: "Rule removed", redirect: "Decided" };

/** Shows an address with several destinations, and lets the user choose one. */
export const RedirectConflictCard = memo(function RedirectConflictCard(props: RedirectConflictCardProps) {
  const { slug, siteUrl, conflict, decision, lostChoice } = props;
  const { findingId, source, evidence, candidates } = conflict;
  const element = useRef<HTMLElement>(null);
  const isSeen = useHasBeenSeen(element);
  // If this gives no address, the card leaves out the line with the old URL and the archive note,
  // and the archive isn't asked.
  const address = pageAddress(siteUrl, source);
  // Null means no request. Dozens of cards are rendered at once, so without this condition each of
  // them would ask the archive, even those the user never scrolls to.
  const found = useArchivedCopy(isSeen ? address : null);
  // Treats "didn't answer" like "not answered yet", which leaves null as the only value that means
  // there is no copy. The closing hint relies on this, while `ArchiveNote` gets `found` because it
  // words the two cases differently.
  const copy = found === "unknown" ? undefined : found;
  // The key contains the project and the finding, so text typed on one card can't turn up on
  // another, or on the same finding of another project.
  const [typed, type] = useTypedText(`redirect ${slug} ${findingId}`, "");
  // Returns a function, so that both actions share these steps and differ only in the message.
  const refresh = (said: string) => () => {
    void pageCache.seo.listDecisions.invalidate({ slug });
    // Forget what the last export left to do by hand, because it was based on the old decisions.
    changeMap({ byHand: null });
    showToast(said, "success");
  };
  const decide = useAction(rpc.seo.decide, {
    failureText: "Couldn't save that",
    onDone: refresh("Decision saved."),
  });
  const undecide = useAction(rpc.seo.undecide, {
    failureText: "Couldn't clear that",
    onDone: refresh("Decision cleared."),
  });
  // Saving and clearing block each other, because they change the same decision and could
  // otherwise finish in either order.
  const isBusy = decide.isBusy || undecide.isBusy;
  // Adds what is the same for each choice. A candidate sends just its destination, whereas a typed
  // one is also marked `custom`. Without that mark `heldDecision` would look for it among the
  // candidates and could report it as lost.
  const send = (choice: Pick<RpcInputs["seo"]["decide"], "destination" | "action" | "custom">) =>
    decide.run({ slug, findingId, source, ...choice });
  // Controls the closing hint. With two candidates, neither recommended and nothing decided, the
  // hint appears. It goes away if one is recommended or a redirect has been chosen.
  const isOpen = decision?.action !== "redirect" && !candidates.some(({ recommended }) => recommended);
  // A candidate counts as chosen if its text equals the decision's destination. Plain equality is
  // enough, because `heldDecision` has already replaced the destination with the map's way of
  // writing it. A custom destination may match no candidate and therefore gets its own line.
  return (
    <article
      ref={element}
      aria-label={source}
      className="flex flex-col gap-3 rounded-card border border-hairline p-4"
    >
      <header className="flex items-baseline gap-3">
        <h4 className="min-w-0 flex-1 font-mono wrap-anywhere">
          {copy ? (
            <ExternalLink href={copy.url} title={seenIn(copy)}>
              {source}
            </ExternalLink>
          ) : (
            source
          )}
        </h4>
        {decision && <span className="shrink-0 text-label text-done">{DECIDED[decision.action]}</span>}
      </header>
      <p className="wrap-anywhere text-muted">{evidence}</p>
      {lostChoice && (
        <p className="wrap-anywhere text-warn">You had chosen {lostChoice}, which is no longer there.</p>
      )}
      {address && (
        <p className="flex flex-wrap gap-x-4 text-label">
          <ExternalLink href={address}>Open the old URL</ExternalLink>
          <ArchiveNote copy={found} />
        </p>
      )}
      {decision?.custom && (
        <p className="font-mono wrap-anywhere">
          <span aria-hidden="true">→ </span>
          {decision.destination}
        </p>
      )}
      <ul className="flex flex-col gap-2">
        {candidates.map((candidate) => (
          <Candidate
            key={candidate.destination}
            candidate={candidate}
            siteUrl={siteUrl}
            isChosen={decision?.action === "redirect" && decision.destination === candidate.destination}
            isBusy={isBusy}
            onChoose={() => send({ destination: candidate.destination })}
          />
        ))}
      </ul>
      {decision ? (
        <Button
          type="button"
          size="sm"
          variant="ghost"
          className="self-start"
          disabled={isBusy}
          onClick={() => undecide.run({ slug, findingId })}
        >
          Change my mind
        </Button>
      ) : (
        <OtherWays
          typed={typed}
          onType={type}
          isBusy={isBusy}
          onSend={() => send({ destination: typed.trim(), action: "redirect", custom: true })}
          onGone={() => send({ action: "gone" })}
          onRemove={() => send({ action: "delete" })}
        />
      )}
      {isOpen && (
        <p className="text-label text-faint">
          Nothing in the URL says which is right.{" "}
          {copy && `The ${yearOf(copy)} copy above usually settles it.`}
          {copy === null &&
            "There is no archived copy either, so this one rests on what you know about the site."}
        </p>
      )}
    </article>
  );
});

/**
 * What remains when the archive has answered and has a copy, so `url` and `timestamp` can be read
 * without further checks.
 */
type KnownCopy = Exclude<ArchivedCopy, "unknown" | null>;

/**
 * The timestamp starts with the year, so one that begins with "201803" gives "2018".
 */
const yearOf = ({ timestamp }: KnownCopy) => timestamp.slice(0, 4);
const seenIn = (copy: KnownCopy) => `See this page as it was in ${yearOf(copy)}`;

/**
 * Undefined has to be tested before `!copy`, or a lookup that is still running would be reported
 * as a page without a copy. A card that hasn't been seen yet also has undefined here.
 */
function ArchiveNote({ copy }: { copy: ArchivedCopy | undefined }) {
  if (copy === undefined) return <span className="text-faint">checking the archive…</span>;
  if (copy === "unknown") return <span className="text-faint">The archive did not answer</span>;
  if (!copy) return <span className="text-faint">No archived copy of this URL</span>;
  return <ExternalLink href={copy.url}>See it as it was in {yearOf(copy)}</ExternalLink>;
}

interface CandidateProps {
  candidate: Conflict["candidates"][number];
  siteUrl: string;
  isChosen: boolean;
  isBusy: boolean;
  onChoose: () => void;
}

function Candidate({ candidate, siteUrl, isChosen, isBusy, onChoose }: CandidateProps) {
  // `recommended` and `why` don't depend on each other. With both, the text is "Recommended", a
  // dash and the reason. With one, it stands without the dash, and with neither the paragraph is
  // left out.
  const { destination, recommended, why } = candidate;
  // Without a full address the destination is shown as plain text, but it can still be chosen.
  const address = pageAddress(siteUrl, destination);
  // The label for screen readers includes the destination, because the visible text is the same on
  // the buttons of several candidates.
  return (
    <li className="flex items-baseline gap-3">
      <Button
        type="button"
        size="sm"
        variant={isChosen ? "primary" : "secondary"}
        disabled={isBusy}
        aria-label={`${isChosen ? "Chosen" : "Use this"}: ${destination}`}
        onClick={onChoose}
      >
        {isChosen ? "Chosen" : "Use this"}
      </Button>
      <div className="min-w-0 flex-1">
        <span className="font-mono wrap-anywhere">
          {address ? (
            <ExternalLink href={address} title={`Open ${address}`}>
              {destination}
            </ExternalLink>
          ) : (
            destination
          )}
        </span>
        {(recommended || why) && (
          <p className={recommended ? "text-label text-done" : "text-label text-faint"}>
            {[recommended && "Recommended", why].filter(Boolean).join(" — ")}
          </p>
        )}
      </div>
    </li>
  );
}

/**
 * The card owns the typed text, so `onSend` needs no argument and the text outlasts this form,
 * which is removed once there is a decision.
 */
interface OtherWaysProps {
  typed: string;
  onType: (text: string) => void;
  isBusy: boolean;
  onSend: () => void;
  onGone: () => void;
  onRemove: () => void;
}

function OtherWays({ typed, onType, isBusy, onSend, onGone, onRemove }: OtherWaysProps) {
  // Button type "button" keeps these two from submitting the form, which would send the typed
  // destination. `as const` keeps the literal types, so that the values fit the button's props
  // when spread.
  const small = { type: "button", size: "sm", disabled: isBusy } as const;
  return (
    <form
      className="flex flex-col gap-2 border-t border-hairline pt-3"
      onSubmit={(event) => {
        // Stops the browser from submitting the form itself, which would load the page anew.
        event.preventDefault();
        // Repeats the conditions of the submit button, so a submit that comes another way can't
        // send blank text or start a second call. Text of only spaces trims to "" and is ignored.
        if (typed.trim() && !isBusy) onSend();
      }}
    >
      <div className="flex flex-wrap items-center gap-2">
        <span className="text-label text-muted">If neither is right:</span>
        <Input
          aria-label="Another destination"
          className="min-w-0 flex-1 basis-56 font-mono"
          placeholder="/product-category/something-closer"
          value={typed}
          onChange={({ target }) => onType(target.value)}
        />
        <Button size="sm" type="submit" disabled={isBusy || !typed.trim()}>
          Send it here
        </Button>
      </div>
      <div className="flex flex-wrap gap-2">
        <Button {...small} variant="ghost" title="410 Gone — the page is not coming back" onClick={onGone}>
          Mark as gone (410)
        </Button>
        <Button {...small} variant="ghost" title="Remove every rule for this URL" onClick={onRemove}>
          Remove the rule
        </Button>
      </div>
      <Hint>
        A dead product should go to the closest category or return 410 — never to the homepage, which reads as
        the content being gone.
      </Hint>
    </form>
  );
}

function Hint({ children }: { children: ReactNode }) {
  return <p className="text-label text-faint">{children}</p>;
}
