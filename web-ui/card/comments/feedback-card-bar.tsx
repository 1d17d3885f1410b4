import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { Button } from "../../kit/button.js";
import { ToneStripe } from "../../kit/surface-card.js";
import type { FeedbackCardBarProps } from "../card-props.js";

/** The buttons on a card that was created from a client's feedback. */
export function FeedbackCardBar(props: FeedbackCardBarProps) {
  const { designCardId, applying, resuming, resolving, onApply, onResolve } = props;
  const isLiveSite = isLiveSiteRequest(designCardId);
  return (
    <div className="relative flex min-h-11 shrink-0 flex-wrap items-center gap-2 border-b border-hairline bg-accent/10 py-1.5 pr-3 pl-4">
      <ToneStripe tone="accent" />
      <span className="mr-1 font-medium">{isLiveSite ? "Live-site request:" : "Client feedback:"}</span>
      {!isLiveSite && (
        <>
          <Button
            type="button"
            size="sm"
            variant="primary"
            disabled={applying}
            onClick={() => onApply("fresh")}
          >
            Apply with Claude (fresh)
          </Button>
          <Button type="button" size="sm" disabled={resuming} onClick={() => onApply("resume")}>
            Resume design session
          </Button>
        </>
      )}
      <Button type="button" variant="ghost" size="sm" disabled={resolving} onClick={onResolve}>
        Mark resolved
      </Button>
      {!isLiveSite && (
        <span className="ml-auto text-label text-faint">
          Republish from the design's Preview when you are happy.
        </span>
      )}
    </div>
  );
}
