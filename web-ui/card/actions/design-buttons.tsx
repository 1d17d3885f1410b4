/*
 * Shows the buttons that concern a card's design: one for each design the user can choose from,
 * then either a way to the design's own card or the preview and publish buttons. Which of the two
 * it is depends on revisedDesignId, which the action bar also uses to leave out its start button.
 * Publishing state comes in from the parent, while the preview is polled here until its pages are
 * ready.
 */
import { cardDesignLink } from "../../../common/design-link.js";
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { DESIGN_DNA_PROJECT_NAME } from "../../../common/team-project.js";
import { Button } from "../../kit/button.js";
import { openExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { rpc } from "../../kit/rpc.js";
import { useFeatureGate } from "../../shell/feature-gate.js";
import { CardPublishDialog } from "../../shell/publish/card-publish-dialog.js";
import { previewAddress, shownPage } from "../../shell/publish/design-preview.js";
import { openStudioDesign } from "../../shell/window-events.js";
import type { OpenDesign } from "../card-props.js";
import type { OpenCard } from "../use-open-card.js";
import type { Publishing } from "./use-publish.js";

/**
 * How long to wait between two questions whether the pages are ready.
 */
const PAGES_POLL_MS = 4_000;

interface DesignButtonsProps {
  open: OpenCard;
  design: OpenDesign;
  publish: Publishing;
  onSelectTask: (cardId: string) => void;
}

export function DesignButtons({ open, design, publish, onSelectTask }: DesignButtonsProps) {
  const revised = revisedDesignId(open);
  return (
    <>
      {design.choices.map(({ designId, label }) => (
        <Button
          key={designId}
          type="button"
          size="sm"
          onClick={() => {
            // The choices are cleared before the design opens, so these buttons don't remain after
            // one was picked.
            design.clearChoices();
            openStudioDesign(designId);
          }}
        >
          {`Open ${label || designId} in Studio`}
        </Button>
      ))}
      {revised ? (
        <DesignCardButton slug={open.slug} cardId={revised} onOpen={onSelectTask} />
      ) : (
        <>
          {open.card && open.project?.name === DESIGN_DNA_PROJECT_NAME && <PagesButton card={open.card} />}
          <PublishButton card={open.card} publish={publish} />
        </>
      )}
    </>
  );
}

/**
 * If a card is a client's comment on a design, returns the id of the design's own card. Otherwise null. An agent
 * changes the design on that card, so the comment's card never has pages.
 */
export function revisedDesignId({ card, project }: Pick<OpenCard, "card" | "project">): string | null {
  // Links are looked up only in the design project, so a card of another project gives null, as
  // does a card that isn't loaded yet.
  const link = project?.name === DESIGN_DNA_PROJECT_NAME && card ? cardDesignLink(card) : null;
  // A link can also stand for a request about a live site. That has no design card to open, so the
  // card is treated like one without a link.
  return link && !isLiveSiteRequest(link.designCardId) ? link.designCardId : null;
}

interface DesignCardButtonProps {
  slug: string;
  cardId: string;
  onOpen: (cardId: string) => void;
}

function DesignCardButton({ slug, cardId, onOpen }: DesignCardButtonProps) {
  // The button appears only once the design's card has been read, so it doesn't lead to a card
  // that can't be shown.
  const card = rpc.board.getCard.useQuery({ slug, cardId }).data;
  return (
    card && (
      <Button
        type="button"
        variant="ghost"
        size="sm"
        title="The design is changed and published there"
        onClick={() => onOpen(cardId)}
      >
        Open the design's card
      </Button>
    )
  );
}

/** Opens the pages as the agent has them now, before they are published. */
function PagesButton({ card: { id, dnaOutputSlug } }: { card: NonNullable<OpenCard["card"]> }) {
  // Polls every 4 seconds until an answer says ready. Then the interval becomes false and this
  // polling stops.
  const { data } = rpc.coworker.dnaPreview.useQuery(
    { cardId: id, outputSlug: dnaOutputSlug },
    { refetchInterval: ({ state }) => !state.data?.ready && PAGES_POLL_MS },
  );
  // Covers both the first load and pages that aren't built yet. The button is missing in the
  // meantime, not disabled.
  if (!data?.ready) return null;
  const address = previewAddress(id, data.base, shownPage(data.pages, "index.html"));
  return (
    <Button type="button" variant="ghost" size="sm" onClick={() => void openExternalLink(address)}>
      <Icon name="eye" className="size-3.5 @max-xl:hidden" />
      Preview
    </Button>
  );
}

function PublishButton({ card, publish }: { card: OpenCard["card"]; publish: Publishing }) {
  const gate = useFeatureGate("designPublishing");
  // Without a card both values are undefined, so the button reads "Publish Preview" and the dialog
  // below isn't rendered.
  const { previewUrl, previewVersion } = card ?? {};
  // The gate has three cases. If it is on, the button works. If it is off with a reason, the
  // reason is given as the obstacle. If it is off without a reason, there is nothing to explain
  // and the button is plainly disabled.
  return (
    <>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        title={
          previewUrl
            ? `Publish a new version (current: v${previewVersion ?? "?"})`
            : "Publish the current worktree contents to Cloudflare Pages"
        }
        obstacle={gate.on ? null : gate.reason}
        disabled={publish.isPublishing || (!gate.on && !gate.reason)}
        onClick={publish.openDialog}
      >
        {!publish.isPublishing && <Icon name="send" className="size-3 @max-xl:hidden" />}
        {publish.isPublishing ? "Publishing…" : previewUrl ? " Republish" : " Publish Preview"}
      </Button>
      {card && <CardPublishDialog card={card} publish={publish} />}
    </>
  );
}
