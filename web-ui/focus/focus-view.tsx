/*
 * Switches a window between the list of sessions and one open session, and can put a tour or a
 * first-run welcome on top. `sessionId` decides what is drawn, and its stored copy lets a reload
 * return to the same session. The stored copy is also how other code chooses a session: turnTo
 * reads it when the window event arrives, so it has to be written before the event is sent.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "../kit/button.js";
import { focusMain, isFocusFree } from "../kit/focus-free.js";
import { Icon } from "../kit/icon.js";
import { Modal } from "../kit/modal.js";
import { rpc } from "../kit/rpc.js";
import { BeginButton, ScreenHeader } from "../kit/screen-header.js";
import { useAction } from "../kit/use-action.js";
import { onDemand } from "../shell/on-demand.js";
import { pageCache } from "../shell/page-cache.js";
import { forgetOwnStored, readOwnStored, readStored, writeOwnStored, writeStored } from "../shell/stored.js";
import { confirmDiscardUnsaved } from "../shell/unsaved-files.js";
import { LAST_FOCUS_SESSION_KEY, onWindowEvent } from "../shell/window-events.js";
import { SessionsGrid } from "./launcher/sessions-grid.js";
import { FocusKeeper } from "./model/focus-keeper.js";
import { FocusTour } from "./tour/focus-tour.js";

const TOUR_SEEN_KEY = "focus:tourSeen";
const TOUR_POLL_MS = 2_000;

const FocusSessionPage = onDemand(() =>
  import("./session/focus-session-page.js").then((file) => file.FocusSessionPage),
);

/** Shows the list of sessions, or the session that is open in this window. */
export function FocusView() {
  // An empty stored id counts as none, so the list is shown. The storage is read for the first
  // render only; later changes arrive through turnTo.
  const [sessionId, setSessionId] = useState(() => readOwnStored(LAST_FOCUS_SESSION_KEY) || null);
  const [isTourOpen, setTourOpen] = useState(false);
  // Only a missing entry counts as a first visit; the value that is stored doesn't matter.
  const [isWelcome, setWelcome] = useState(() => readStored(TOUR_SEEN_KEY) === null);
  const open = (id: string) => {
    writeOwnStored(LAST_FOCUS_SESSION_KEY, id);
    setSessionId(id);
  };
  // Forgets the stored id too, or a reload would open the session again. The list is invalidated
  // because its data may have changed while the session was open.
  const exit = () => {
    forgetOwnStored(LAST_FOCUS_SESSION_KEY);
    setSessionId(null);
    void pageCache.focus.list.invalidate();
  };
  // Opens the session that was chosen outside of this screen, for example in a notice. If the user would rather keep
  // unsaved text, stays in the current session.
  const turnTo = useEffectEvent(async () => {
    const wanted = readOwnStored(LAST_FOCUS_SESSION_KEY);
    // Returns before the question about unsaved text if there is nothing to switch to, or if the
    // wanted session is already open.
    if (wanted === null || wanted === sessionId) return;
    // By now the stored id names the wanted session. If the user refuses, `open` writes the
    // current id back, so that a reload doesn't jump to the session they declined.
    if (await confirmDiscardUnsaved()) setSessionId(wanted);
    else if (sessionId !== null) open(sessionId);
  });
  // Subscribes once. Because turnTo is an effect event, it still sees the sessionId of the latest
  // render.
  useEffect(() => onWindowEvent("voxbury:open-focus", () => void turnTo()), []);
  // Move the focus to the new screen, because the button that was clicked disappeared with the previous one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each session.
  useEffect(() => {
    if (isFocusFree()) focusMain();
  }, [sessionId]);
  // A ref, because the callback of a running creation keeps the sessionId of the render that
  // started it. Reading the ref tells it what is on screen when the response arrives.
  const shownId = useRef(sessionId);
  shownId.current = sessionId;
  const lastOpen = useRef(sessionId);
  // Keeps its value after an exit. When the user leaves session A, sessionId becomes null but this
  // still holds A, which the grid receives as `cameFrom`.
  if (sessionId !== null) lastOpen.current = sessionId;
  const creation = useAction(rpc.focus.create, { onDone: () => pageCache.focus.list.invalidate() });
  const create = () =>
    // If the user has opened another session in the meantime, they stay there.
    creation.run(undefined, (session) => shownId.current === null && open(session.id));
  // Each way out of the welcome runs this, including the start of the tour, so it doesn't come
  // back on the next load.
  const endWelcome = () => {
    writeStored(TOUR_SEEN_KEY, "1");
    setWelcome(false);
  };
  return (
    <>
      {sessionId ? (
        <FocusSessionPage key={sessionId} sessionId={sessionId} onExit={exit} />
      ) : (
        <div className="flex min-h-0 flex-1 flex-col">
          <ScreenHeader
            title="Focus"
            action={
              <div className="flex items-center gap-2">
                <Button
                  type="button"
                  variant="ghost"
                  size="sm"
                  data-help="focus#sessions"
                  onClick={() => setTourOpen(true)}
                >
                  <Icon name="sparkles" />
                  Take a tour
                </Button>
                <BeginButton
                  data-tour="new-session"
                  data-help="focus#sessions"
                  disabled={creation.isBusy}
                  onClick={create}
                >
                  {creation.isBusy ? "Creating…" : "New session"}
                </BeginButton>
              </div>
            }
          />
          <div className="min-h-0 flex-1 overflow-y-auto px-4 pt-4 pb-12">
            <FocusKeeper data-tour="sessions-grid">
              <SessionsGrid
                onOpen={open}
                onNew={create}
                isCreating={creation.isBusy}
                cameFrom={lastOpen.current}
              />
            </FocusKeeper>
          </div>
        </div>
      )}
      {isTourOpen && (
        <Tour
          sessionId={sessionId}
          onClose={() => setTourOpen(false)}
          onCreate={() => !creation.isBusy && create()}
        />
      )}
      {isWelcome && (
        <Modal
          open
          size="sm"
          title="Welcome to Focus"
          onClose={endWelcome}
          footer={
            <>
              <Button type="button" variant="ghost" size="sm" onClick={endWelcome}>
                Maybe later
              </Button>
              <Button
                type="button"
                variant="primary"
                size="sm"
                onClick={() => {
                  endWelcome();
                  setTourOpen(true);
                }}
              >
                Take the tour
              </Button>
            </>
          }
        >
          <p className="text-muted">
            Focus is a standalone launcher for Claude Code and local-LLM sessions — saved setups, reusable
            saved prompts, side chats, and templates. Want a quick guided tour of what it can do?
          </p>
        </Modal>
      )}
    </>
  );
}

interface TourProps {
  sessionId: string | null;
  onClose: () => void;
  onCreate: () => void;
}

/** A separate component, because the tour polls the sessions more often than the list does. */
function Tour(props: TourProps) {
  // Tour is mounted only while it is open, so the polling ends when it closes. Until there is a
  // response, the tour gets an empty list.
  const { data: sessions = [] } = rpc.focus.list.useQuery(undefined, { refetchInterval: TOUR_POLL_MS });
  return <FocusTour {...props} isOpen sessions={sessions} />;
}
