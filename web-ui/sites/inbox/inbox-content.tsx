/*
 * Decides whether the inbox shows the connection gate, a read failure, a spinner or its columns,
 * then runs the actions on threads. Two flags remember earlier reads, so that a refetch or a later
 * failure doesn't replace what the user is looking at. In the columns, the inbox's targets feed
 * the action bar: archiving and marking go to the server from here, while replying, creating a
 * card and assigning are handed to the parent with the open thread or the bar's choice.
 */
import { useLayoutEffect, useRef, useState } from "react";
import type { InboxThread } from "../../../common/mail/inbox.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { refusalCode } from "../../shell/refusal.js";
import { ActionBar } from "./actions/action-bar.js";
import { archiveThread, archiveThreads, markThreadRead, markThreadsRead } from "./actions/change-threads.js";
import { ConnectionGate, GateBox } from "./connection-gate.js";
import { triageOf } from "./inbox-view.js";
import { ListColumn } from "./list/list-column.js";
import { refreshThreads } from "./list/thread-list.js";
import { ThreadReader } from "./reader/thread-reader.js";
import type { Inbox } from "./use-inbox.js";
import { ViewsNav } from "./views-nav.js";

interface InboxContentProps {
  inbox: Inbox;
  /** Whether a bulk run is in progress. */
  isRunning: boolean;
  onDraftReplies: () => void;
  onReply: (thread: InboxThread) => void;
  onCreateCard: (thread: InboxThread) => void;
  onAssign: (thread: InboxThread) => void;
}

export function InboxContent(props: InboxContentProps) {
  const { inbox } = props;
  const { list } = inbox;
  const failure = useReadFailure(list);
  // Whether Gmail must be connected first. Stays true while the list is being read again, otherwise the connection gate
  // would start over with each attempt.
  const [isRefused, setRefused] = useState(false);
  const isRefusedNow = refusalCode(list.error) === "UNAUTHORIZED";
  // Setting state during rendering makes React render this component again at once, so the
  // comparison is needed to stop after one extra round. A pending list is skipped because it has
  // no result yet, which leaves the last answer in place.
  if (list.status !== "pending" && isRefused !== isRefusedNow) setRefused(isRefusedNow);
  // Only ever goes from false to true while this component is mounted. It can't be replaced by a
  // check of list.data, which may be missing again, for example while a different search is
  // loading.
  const [wasRead, setRead] = useState(false);
  if (list.data && !wasRead) setRead(true);

  // Comes before the checks of wasRead, so a lost connection shows the gate even if threads were
  // listed before.
  if (isRefused) {
    return <ConnectionGate isReading={list.isFetching} onConnected={() => void refreshThreads()} />;
  }
  // If the list was read before, keep showing it. The user can then continue reading, or change a search that Google
  // refuses.
  if (failure && !wasRead) {
    return (
      <GateBox title="Couldn't read your inbox.">
        <p className="text-muted wrap-anywhere">
          <TextWithSettingsPaths>{failure}</TextWithSettingsPaths>
        </p>
        <Button type="button" onClick={() => void refreshThreads()}>
          {list.isFetching ? <Spinner /> : <Icon name="return" />}
          Try again
        </Button>
      </GateBox>
    );
  }
  if (!wasRead) {
    return (
      <p className="flex min-h-0 flex-1 items-center justify-center p-6 text-muted">
        <Spinner className="size-6!" />
      </p>
    );
  }
  return <Columns {...props} failure={failure} />;
}

/**
 * Is mounted only once the list has been read. A later failure arrives as a prop and is passed to
 * the list column, next to the threads that are still shown.
 */
function Columns(props: InboxContentProps & { failure: string | null }) {
  const { inbox, failure, isRunning, onDraftReplies, onReply, onCreateCard, onAssign } = props;
  const { active, targets, selected } = inbox;
  const columns = useRef<HTMLDivElement>(null);
  const reader = useRef<HTMLElement>(null);
  const activeId = active?.threadId;
  // Depends on the id instead of the thread, because a refetch may bring a new object for the same
  // thread, and that must not scroll the reader back while the user is reading. A layout effect
  // runs before the browser paints, so the new thread doesn't first appear at the old position.
  useLayoutEffect(() => {
    if (activeId !== undefined) showBeginning(reader.current);
  }, [activeId]);
  const [isArchiving, setArchiving] = useState(false);
  const [isMarking, setMarking] = useState(false);
  // In the unread view, a thread that has been read no longer belongs in the list, which is what
  // hides tells the marking functions.
  const markOptions = { hides: inbox.view === "unread", onRead: inbox.noteRead };
  // Tells ticked threads from the open one, which is the target when nothing is ticked. Looking at
  // the size of the selection isn't enough: it may hold ids of threads that no longer exist, and
  // then the target is the open thread after all.
  const isSelection = targets.some(({ threadId }) => selected.has(threadId));

  // Ticked threads are archived together, even if there is just one; otherwise the open thread is
  // archived alone. Both ways report the ids that are gone through leave, which drops them from
  // the inbox and moves the focus. Without targets, nothing is archived.
  const archive = async () => {
    setArchiving(true);
    const [thread] = targets;
    const leave = (gone: string[]) => {
      inbox.dropThreads(gone);
      if (gone.length > 0) focusList(columns.current, gone);
    };
    if (isSelection) await archiveThreads(targets, leave);
    else if (thread) await archiveThread(thread, leave);
    setArchiving(false);
  };
  const mark = async (threads: typeof targets) => {
    setMarking(true);
    await markThreadsRead(threads, markOptions);
    setMarking(false);
  };
  // For a selection, only the unread threads are sent. The open thread is sent without that check,
  // through the function for a single thread.
  const markTargets = async () => {
    const [thread] = targets;
    if (isSelection || !thread) return mark(targets.filter(({ unread }) => unread));
    setMarking(true);
    await markThreadRead(thread, markOptions);
    setMarking(false);
  };
  // The list is taken before the question is asked, so exactly the threads that were counted get
  // marked, even if new ones arrive while the dialog is open.
  const markAll = async () => {
    const listed = inbox.shown;
    const what = listed.length === 1 ? "conversation" : "conversations";
    const options = { title: "Mark all as read", confirmLabel: "Mark as read" };
    if (await confirmDialog(`Mark ${listed.length} ${what} as read?`, options)) await mark(listed);
  };
  return (
    <div className="@container flex min-h-0 flex-1 flex-col">
      <div ref={columns} className="flex min-h-0 flex-1 flex-col @max-3xl:overflow-y-auto @5xl:flex-row">
        <ViewsNav inbox={inbox} />
        <div className="flex min-h-0 min-w-0 flex-1 flex-col @max-3xl:flex-none @3xl:flex-row">
          <ListColumn
            inbox={inbox}
            failure={failure}
            isMarking={isMarking}
            onMarkAll={() => void markAll()}
          />
          <section
            ref={reader}
            aria-label="Reader"
            // If the reader is below the list, it is at least as high as the window, so that its start can be scrolled
            // to the top.
            className={classNames("flex min-w-0 flex-1 flex-col", active && "@max-3xl:min-h-dvh")}
          >
            <ActionBar
              targets={targets}
              isRunning={isRunning}
              isArchiving={isArchiving}
              isMarking={isMarking}
              onDraftReplies={onDraftReplies}
              onReply={onReply}
              onCreateCard={onCreateCard}
              onArchive={() => void archive()}
              onMarkRead={() => void markTargets()}
            />
            <div data-reader="" className="min-h-0 flex-1 @3xl:overflow-y-auto">
              {active ? (
                <ThreadReader
                  thread={active}
                  conversation={inbox.conversation}
                  triage={triageOf(inbox.triage, active)}
                  listReadAt={inbox.list.dataUpdatedAt}
                  onDraft={() => onReply(active)}
                  onCreateCard={() => onCreateCard(active)}
                  onAssign={() => onAssign(active)}
                />
              ) : (
                <p className="p-6 text-muted">Select a thread to read.</p>
              )}
            </div>
          </section>
        </div>
      </div>
    </div>
  );
}

/** Scrolls to the start of the reader, which is below the list in a narrow window. */
function showBeginning(reader: HTMLElement | null): void {
  // Two scrolls are needed: this one moves the surrounding column when the reader is below the
  // list, the next one resets the reader's own scroll area, which exists when they are side by
  // side.
  reader?.scrollIntoView({ block: "start" });
  reader?.querySelector("[data-reader]")?.scrollTo({ top: 0 });
}

/** Moves the focus to the next thread after archiving with the keyboard, because the button is disabled now. */
function focusList(columns: HTMLElement | null, gone: readonly string[]): void {
  // The archived rows must still be in the document at this point, because their place decides
  // which row comes next. If none of them is found, the focus stays where it is.
  const rows = Array.from(columns?.querySelectorAll<HTMLElement>("[data-thread]") ?? []);
  const isGone = ({ dataset }: HTMLElement) => gone.includes(dataset.thread ?? "");
  const at = rows.findIndex(isGone);
  // Takes the first remaining row after the archived ones, or else the nearest one before them.
  // With rows a, b, c, d, archiving b and c leads to d, and archiving c and d leads to b. If no
  // row remains, nothing is focused.
  const next =
    rows.slice(at).find((row) => !isGone(row)) ?? rows.slice(0, at).findLast((row) => !isGone(row));
  // Moves the focus only if it is within the actions, so a user who has gone on to another field
  // during the archiving isn't interrupted.
  const focused = document.activeElement;
  if (at < 0 || !focused?.closest("[data-inbox-actions]")) return;
  next?.querySelector<HTMLElement>("[data-row]")?.focus();
}
