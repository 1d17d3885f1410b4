/*
 * Shows a saved prompt in a hover card and sends it to the agent or to the open side chat. Both
 * buttons take the same path and differ only in whether the prompt is deleted afterwards. The
 * sending itself is tracked by prompt id outside this component, so the card just reads that state
 * and closes once the prompt was sent.
 */
import type { FocusInjection, FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { useIsShown } from "../../../kit/use-is-shown.js";
import { childLabel } from "../../console/chats/child-tab.js";
import { HoverCard, WrittenText } from "../hover-card.js";
import { type InjectionTarget, injectPrompt, useIsInjecting } from "./inject-prompt.js";
import { PromptImage } from "./prompt-images.js";

interface SavedPromptPreviewProps {
  session: FocusSession;
  injection: FocusInjection;
  target: InjectionTarget;
  running: boolean;
  isHeld: boolean;
  onClose: () => void;
  onMouseEnter: () => void;
  onMouseLeave: () => void;
}

export function SavedPromptPreview(props: SavedPromptPreviewProps) {
  const { session, injection, target, running, isHeld, onClose, onMouseEnter, onMouseLeave } = props;
  const { id, name, description, body, images } = injection;
  // Looked up by the prompt's id, not held in the card's state, so a card that is opened again
  // during a long send still shows it as busy. Both buttons are disabled meanwhile.
  const isBusy = useIsInjecting(id);
  const isShown = useIsShown();
  // If the target is the agent, no child matches and the index is -1. Reading the list at -1 gives
  // undefined, so the first button falls back to its general label. The index is also needed for
  // the label of a side chat.
  const at = session.children.findIndex((child) => child.id === target.childId);
  const child = session.children[at];
  const obstacle = running ? null : "Session is not running";
  const inject = async (isSpent: boolean) => {
    // Only true closes the card. After false the prompt wasn't sent, and null means that an
    // earlier send is still going on, so in both cases the card stays.
    if (await injectPrompt({ sessionId: session.id, injectionId: id, target, isSpent })) {
      // Sending can take minutes. The check is made after the wait, so that a card that has gone
      // in the meantime doesn't call `onClose`.
      if (isShown()) onClose();
    }
  };
  return (
    <HoverCard
      rowId={id}
      isHeld={isHeld}
      title={name}
      onClose={onClose}
      onMouseEnter={onMouseEnter}
      onMouseLeave={onMouseLeave}
      footer={
        <>
          <Button
            type="button"
            variant="primary"
            size="sm"
            obstacle={obstacle}
            disabled={isBusy}
            onClick={() => void inject(false)}
          >
            {isBusy ? "Injecting…" : child ? `Inject into ${childLabel(child, at)}` : "Inject + Save"}
          </Button>
          <Button
            type="button"
            size="sm"
            className="border-blocked/40! text-blocked!"
            title="Inject once, then remove this prompt"
            obstacle={obstacle}
            disabled={isBusy}
            onClick={() => void inject(true)}
          >
            Inject + Delete
          </Button>
        </>
      }
    >
      {description && <p className="wrap-anywhere">{description}</p>}
      <WrittenText>{body}</WrittenText>
      {images.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {images.map((image) => (
            <PromptImage key={image} sessionId={session.id} name={image} />
          ))}
        </div>
      )}
      {session.runtime === "local" && images.length > 0 && (
        <p className="text-warn">Images not sent — the local endpoint is text-only.</p>
      )}
      {!running && <p className="text-warn">Session not running — spawn it first.</p>}
    </HoverCard>
  );
}
