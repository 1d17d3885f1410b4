import { useState } from "react";
import { type LinkedCard, linkedCard } from "../../../common/cowork/linked-card.js";
import { Badge } from "../../kit/badge.js";
import { Spinner } from "../../kit/loading.js";
import { Pills } from "../../kit/pills.js";
import { statusOfItem, useCardStatuses } from "../../shell/cowork/cowork-cards.js";
import { COWORK_POLL_MS, type CoworkItem } from "../../shell/cowork/cowork-items.js";
import { coworkStatusLabels } from "../../shell/cowork/cowork-status.js";
import { readStored, writeStored } from "../../shell/stored.js";
import { TerminalTab } from "../../shell/terminal/terminal-tab.js";
import type { ItemViewProps } from "../item-views.js";
import { statusTones } from "../recent-work/status-mark.js";
import { DevRequestPage } from "../requests/dev-request-page.js";
import { Conversation } from "./chat/conversation.js";
import { ReplyBox } from "./chat/reply-box.js";
import { CoworkSessionRail } from "./rail/cowork-session-rail.js";
import { SessionBanner } from "./session-banner.js";
import { SessionHeader } from "./session-header.js";
import { SessionWorkflowsMenu } from "./session-workflows-menu.js";
import { isWorking, useCoworkSession } from "./use-cowork-session.js";

const VIEW_KEY = "vintrel:coworkSessionView";
const VIEWS = { transcript: "Transcript", terminal: "Terminal" };

type SessionViewProps = Pick<ItemViewProps, "item" | "onClose"> &
  Partial<ItemViewProps> & {
    /** Opens the result that the item had before the user continued it in a session. */
    onResult?: (() => void) | undefined;
  };

/**
 * The conversation between the user and an item's agent. Each card needs its own instance, so use the card as the key.
 */
export function CoworkSessionView(props: SessionViewProps) {
  const { item, onClose } = props;
  if (item.kind === "dev-request") return <DevRequestPage item={item} onClose={onClose} />;
  const card = linkedCard(item.links);
  if (card) return <LinkedSession {...props} card={card} />;
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <SessionHeader title={item.title} onClose={onClose} />
      <p className="p-5 text-muted">No active session linked to this item.</p>
    </div>
  );
}

function LinkedSession({
  item,
  onClose,
  onOpenWorkflow,
  onResult,
  card,
}: SessionViewProps & { card: LinkedCard }) {
  const prompt = promptOf(item);
  const opening = openingOf(item);
  const session = useCoworkSession(card, prompt, opening);
  const [view, setView] = useState(() => (readStored(VIEW_KEY) === "terminal" ? "terminal" : "transcript"));
  const { status, model, reader } = session;
  return (
    <div className="flex min-h-0 min-w-0 flex-1">
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        <SessionHeader title={item.title} onClose={onClose}>
          {onOpenWorkflow && <SessionWorkflowsMenu onPick={onOpenWorkflow} />}
          {!session.isDeleted && <StatusPill item={item} />}
          <Pills
            label="View"
            isLabelHidden
            options={VIEWS}
            value={view}
            onChange={(chosen) => {
              writeStored(VIEW_KEY, chosen);
              setView(chosen);
            }}
          />
        </SessionHeader>
        <SessionBanner
          session={session}
          refusal={item.error}
          // Don't store this choice, because the user only needs the terminal for this question.
          onShowTerminal={view === "terminal" ? undefined : () => setView("terminal")}
        />
        {view === "terminal" ? (
          <TerminalTab taskId={card.cardId} />
        ) : (
          <>
            <Conversation
              cardId={card.cardId}
              prompt={prompt || opening}
              reader={reader}
              isWorking={isWorking(status)}
            />
            <ReplyBox
              card={session.card}
              model={model}
              reader={reader}
              isAsked={status?.needsInput === true}
            />
          </>
        )}
      </div>
      <CoworkSessionRail item={item} session={session} onResult={onResult} />
    </div>
  );
}

/** Returns what the user typed to start a chat or a chip. Empty for other items. */
function promptOf(item: CoworkItem): string {
  return item.kind === "chat" || item.kind === "chip-run" ? (item.input.prompt ?? "") : "";
}

/** Returns what to show as the first turn, for agents whose first prompt doesn't end with the user's words. */
function openingOf(item: CoworkItem): string {
  if (item.kind === "wordpress-deploy") return item.title;
  if (item.kind === "site-update") return item.input.instructions?.trim() || item.title;
  if (item.kind !== "design") return "";
  const { projectName, brandDescription, brandVision } = item.input;
  return [projectName, brandDescription, brandVision]
    .map((text) => text?.trim())
    .filter(Boolean)
    .join("\n\n");
}

/** Shows the status in the same words as the list next to it. */
function StatusPill({ item }: { item: CoworkItem }) {
  const { links } = item;
  const statuses = useCardStatuses([{ links }], COWORK_POLL_MS);
  if (Object.keys(statuses).length === 0) return null;
  const status = statusOfItem(item, statuses);
  return (
    <Badge tone={statusTones[status]}>
      {status === "running" && <Spinner className="size-3" />}
      {coworkStatusLabels[status]}
    </Badge>
  );
}
