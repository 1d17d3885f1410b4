import { Button } from "../kit/button.js";
import { Icon } from "../kit/icon.js";
import { rpc } from "../kit/rpc.js";
import { Notice } from "../shell/cards/notice.js";
import { useDismissal } from "./use-dismissal.js";

const FRESH_MS = 60_000;

interface PushOnCompleteNoticeProps {
  slug: string;
  onOpenSettings: () => void;
}

/** Completing a card reaches other people here. Hidden, it comes back with the next browser session. */
export function PushOnCompleteNotice({ slug, onOpenSettings }: PushOnCompleteNoticeProps) {
  const [isDismissed, dismiss] = useDismissal(`voxbury:pushNoticeDismissed:${slug}`, "sessionStorage");
  if (isDismissed) return null;
  return (
    <Notice
      tone="accent"
      actions={
        <Button
          type="button"
          variant="icon"
          title="Hide until next time"
          aria-label="Hide until next time"
          onClick={dismiss}
          className="size-7!"
        >
          <Icon name="close" />
        </Button>
      }
    >
      Completing a card on this computer pushes to origin.{" "}
      <span className="text-muted">
        Turn it off in{" "}
        <button
          type="button"
          onClick={onOpenSettings}
          className="rounded-control text-accent underline underline-offset-2 hover:no-underline"
        >
          Project settings
        </button>
        , under Completing a card.
      </span>
    </Notice>
  );
}

interface TicketLinkPromptProps {
  slug: string;
  onChoose: () => void;
}

/** Offers to link the board to a project of the ticket service, until it is linked or somebody says no. */
export function TicketLinkPrompt({ slug, onChoose }: TicketLinkPromptProps) {
  const link = rpc.marrowby.projectLink.useQuery({ slug }, { staleTime: FRESH_MS }).data;
  const [isDismissed, dismiss] = useDismissal(`voxbury:marrowbyLinkPromptDismissed:${slug}`, "localStorage");
  const isOffered = link?.connected && link.shared && link.enabled && !link.projectKey;
  if (!isOffered || isDismissed) return null;
  return (
    <Notice
      tone="accent"
      actions={
        <>
          <Button type="button" size="sm" onClick={onChoose}>
            Choose Marrowby project
          </Button>
          <Button type="button" variant="ghost" size="sm" onClick={dismiss}>
            Not now
          </Button>
        </>
      }
    >
      This project is not linked to a Marrowby project. Link one, and new cards and Log Time start on it.
    </Notice>
  );
}
