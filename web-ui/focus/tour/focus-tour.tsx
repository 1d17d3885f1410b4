/*
 * Runs the tour as a card that explains one step at a time beside the element it highlights. A
 * step ends through a button, a click on the highlighted element, or a change in the sessions that
 * opens its gate. `moveOn` then takes the next state from `nextState`, or closes the tour if there
 * is none. At the decision step, the user either finishes with the summary or spawns the agent and
 * continues with the live steps.
 */
import { useEffect, useEffectEvent, useId, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { Button } from "../../kit/button.js";
import { topmostModal, useLayer } from "../../kit/layer.js";
import { isEditableTarget } from "../../shell/shortcuts.js";
import { focusTerminalSoon } from "../../shell/terminal/terminal-focus.js";
import { focusAgentId } from "../../shell/terminal/terminal-id.js";
import { spawnAgent } from "../session/session-actions.js";
import { Dim } from "./dim.js";
import {
  isGateOpen,
  lacksFolder,
  nextState,
  stepOf,
  summaryStart,
  type TouredSession,
  tourStart,
} from "./tour-state.js";
import { stepsOf } from "./tour-steps.js";
import { anchorElement, useTourPosition } from "./use-tour-position.js";
import { walkTour } from "./walk-tour.js";

interface FocusTourProps {
  isOpen: boolean;
  onClose: () => void;
  /** All sessions. Empty until they are loaded. */
  sessions: readonly TouredSession[];
  /** The session on the screen. Null if there is none. */
  sessionId: string | null;
  onCreate: () => void;
}

/** Highlights one element of the Focus screens after the other, and explains it. */
export function FocusTour({ isOpen, ...rest }: FocusTourProps) {
  // The open tour is a component of its own, so closing it discards its state and the next opening
  // starts at the first step.
  return isOpen ? <OpenTour {...rest} /> : null;
}

function OpenTour({ sessions, sessionId, onCreate, ...rest }: Omit<FocusTourProps, "isOpen">) {
  const [state, setState] = useState(tourStart);
  // The number of sessions when the step began. `moveOn` renews it, so a list that loads during
  // the first step doesn't count as a new session: it starts at 0, becomes 3 when the next step
  // begins, and only a fourth session exceeds it.
  const [countBefore, setCountBefore] = useState(sessions.length);
  const card = useRef<HTMLDivElement>(null);
  const id = useId();
  const steps = stepsOf(state.phase);
  const step = stepOf(state);
  const { phase, index, isSpawning } = state;
  const anchor = step?.anchor;
  const position = useTourPosition(anchor, card);
  // Also null if `sessionId` is set but the list doesn't contain that session yet.
  const active = sessions.find((session) => session.id === sessionId) ?? null;

  const onClose = () => {
    rest.onClose();
    // Move the focus to the agent that the tour has led to.
    if (active?.running) focusTerminalSoon(focusAgentId(active.id));
  };
  useLayer({ isOpen: true, element: card, onEscape: onClose });

  const moveOn = () => {
    const next = nextState(state);
    setCountBefore(sessions.length);
    if (next) setState(next);
    else onClose();
  };
  const facts = { active, sessionId, count: sessions.length, countBefore };
  // While spawning, the gate is ignored and only the running agent moves the tour on.
  const isReached = isSpawning ? active?.running === true : isGateOpen(step?.gate, facts);
  const follow = useEffectEvent(moveOn);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs at each step, because the next one may already be done.
  useEffect(() => {
    // Gates that are already open are passed one after the other. If the session on the screen has
    // a name and a folder, the tour goes from "new-session" straight on to "frontload-field",
    // which has no gate.
    if (isReached) follow();
  }, [isReached, phase, index]);

  const onPress = useEffectEvent((event: MouseEvent) => {
    const { target } = event;
    // The "click" gate is only handled here; `isGateOpen` returns false for it. `contains` also
    // accepts clicks on children, such as an icon in a button.
    if (step?.gate === "click" && target instanceof Node && anchorElement(anchor)?.contains(target)) moveOn();
  });
  const onTab = useEffectEvent((event: KeyboardEvent) =>
    walkTour(event, card.current, anchorElement(anchor)),
  );
  useEffect(() => {
    // The listeners are added once. They call effect events, which see the state of the latest
    // render, so they needn't be replaced at each step.
    const press = (event: MouseEvent) => onPress(event);
    const tab = (event: KeyboardEvent) => onTab(event);
    // Runs before the element's own handler, which may stop the event.
    document.addEventListener("click", press, true);
    document.addEventListener("keydown", tab);
    return () => {
      document.removeEventListener("click", press, true);
      document.removeEventListener("keydown", tab);
    };
  }, []);

  // If a step asks for a text, move the focus to its field, which appears a moment later than the step. If the focus
  // stayed on "Next", typing a space would skip the step.
  const isAsking = step?.gate === "named" || step?.gate === "folder";
  // A dependency of the effect below, so that the focus is tried again once the highlighted
  // element has appeared.
  const isAskedFieldThere = isAsking && position.spotlight !== null;
  // Don't take the focus from a field or a dialog, because the tour may continue while the user is typing.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs at each step.
  useLayoutEffect(() => {
    if (topmostModal() || isEditableTarget(document.activeElement)) return;
    const next = isAsking
      ? anchorElement(anchor)?.querySelector<HTMLElement>("[data-tour-field] input")
      : card.current?.querySelector<HTMLElement>("[data-next]:enabled");
    // The card itself takes the focus if there is no target, for example while the field is still
    // missing or the spawn button is disabled. Its `tabIndex` of -1 makes that possible.
    (next ?? card.current)?.focus({ preventScroll: true });
  }, [phase, index, isSpawning, isAskedFieldThere]);

  const spawn = async (session: TouredSession) => {
    // The live list begins with the setup's steps, so the same index still shows the decision
    // while the agent starts. With eight setup steps that is index 7, and `moveOn` then leads to
    // 8, the first live step.
    setState({ phase: "live", index, isSpawning: true });
    const isStarted = session.running || (await spawnAgent(session.id, "fresh"));
    // A success changes nothing here, because the effect above continues once the session is
    // reported as running. After a failure, the summary only replaces a tour that is still
    // waiting, since the state may have changed during the call.
    if (!isStarted) setState((current) => (current.isSpawning ? summaryStart : current));
  };
  const finish = () => setState(summaryStart);

  // Must stay below the hooks, which React needs to run in the same order on every render.
  if (!step) return null;
  const isFolderMissing = active !== null && lacksFolder(active);
  const isLast = index === steps.length - 1;
  return createPortal(
    <>
      <Dim spotlight={position.spotlight} />
      <div
        ref={card}
        role="dialog"
        tabIndex={-1}
        aria-labelledby={`${id}-title`}
        aria-describedby={`${id}-body`}
        style={position.card}
        className="fixed z-tour flex w-[min(20rem,100vw-1rem)] flex-col gap-2 rounded-card border border-hairline-strong bg-elev p-4 text-body text-ink shadow-float"
      >
        <header className="flex items-center justify-between gap-2 text-label text-muted">
          <span className="digits">
            {index + 1} / {steps.length}
          </span>
          <Button type="button" variant="ghost" size="sm" onClick={onClose}>
            Skip tour
          </Button>
        </header>
        <h2 id={`${id}-title`} className="text-title">
          {step.title}
        </h2>
        <p id={`${id}-body`} className="text-muted">
          {isSpawning ? "Spawning the session…" : step.body}
        </p>
        {step.isDecision && !isSpawning && (!active || isFolderMissing) && (
          <p className="text-label text-warn">
            Set a working project directory on the General tab first — the dim is click-through, go ahead —
            and this button enables itself.
          </p>
        )}
        <footer className="mt-1 flex flex-wrap justify-end gap-2">
          {step.isDecision ? (
            <>
              <Button type="button" size="sm" onClick={finish}>
                Finish
              </Button>
              <Button
                type="button"
                variant="primary"
                size="sm"
                data-next=""
                disabled={isSpawning}
                obstacle={isFolderMissing && !isSpawning ? "Set a working project directory first" : null}
                onClick={() => (active ? void spawn(active) : finish())}
              >
                {isSpawning ? "Spawning…" : "Spawn & continue"}
              </Button>
            </>
          ) : (
            <Button
              type="button"
              variant="primary"
              size="sm"
              data-next=""
              onClick={step.createsSession && sessionId === null ? onCreate : moveOn}
            >
              {isLast ? "Done" : "Next"}
            </Button>
          )}
        </footer>
      </div>
    </>,
    document.body,
  );
}
