/*
 * Renders the thread rows, either as one list or in foldable groups, and makes them usable with
 * the keyboard. Exactly one visible row at a time is meant to be a Tab stop, and the arrow keys,
 * Home and End move the focus between rows. The key handling reads the rows from the DOM instead
 * of from the data, so it follows the order on screen and skips folded groups by itself. Focus
 * events record the current row, and that record decides both the Tab stop and where the focus
 * goes when the row disappears.
 */
import { type KeyboardEvent, type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import type { InboxThread } from "../../../../common/mail/inbox.js";
import { Icon } from "../../../kit/icon.js";
import { topmostModal } from "../../../kit/layer.js";
import { type ThreadGroup, triageOf } from "../inbox-view.js";
import type { Inbox } from "../use-inbox.js";
import { ThreadRow } from "./thread-row.js";

/** Shows the threads, grouped by project. If only one project is shown, there are no groups. */
export function ThreadRows({ inbox }: { inbox: Inbox }) {
  const { shown, groups, folded } = inbox;
  const list = useRef<HTMLDivElement>(null);
  const { heldId, onKeyDown } = useRowKeys(list);
  const heldThread = shown.find(({ threadId }) => threadId === heldId);
  // Rows of a folded group aren't rendered. If the held thread is in one, another row must take
  // over, or Tab would reach no row. "__none" is the key that `groupThreads` gives to threads
  // without a project.
  const isHeldShown = heldThread && !(groups && folded.has(heldThread.project?.slug ?? "__none"));
  // The fallback is the first row on screen. If all groups are folded it is undefined, and only
  // the group headers can be reached with Tab.
  const first = groups ? groups.find(({ key }) => !folded.has(key))?.threads[0] : shown[0];
  const held = isHeldShown ? heldId : first?.threadId;
  const rowsOf = (threads: readonly InboxThread[]) => (
    <ul>
      {threads.map((thread) => (
        <ThreadRow
          key={thread.threadId}
          thread={thread}
          cardTitle={triageOf(inbox.triage, thread).card?.title}
          isActive={thread.threadId === inbox.active?.threadId}
          isSelected={inbox.selected.has(thread.threadId)}
          isHeld={thread.threadId === held}
          onOpen={inbox.open}
          onSelect={inbox.select}
        />
      ))}
    </ul>
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the rows inside handle the keys.
    <div ref={list} onKeyDown={onKeyDown}>
      {groups
        ? groups.map((group) => (
            <section key={group.key} aria-label={group.name}>
              <GroupHeader
                group={group}
                isFolded={folded.has(group.key)}
                onClick={() => inbox.fold(group.key)}
              />
              {!folded.has(group.key) && rowsOf(group.threads)}
            </section>
          ))
        : rowsOf(shown)}
    </div>
  );
}

interface GroupHeaderProps {
  group: ThreadGroup;
  isFolded: boolean;
  onClick: () => void;
}

function GroupHeader({ group: { name, unread, threads }, isFolded, onClick }: GroupHeaderProps) {
  return (
    <button
      type="button"
      aria-expanded={!isFolded}
      onClick={onClick}
      className="focus-inset sticky top-0 z-1 flex h-8 w-full items-center gap-2 border-b border-hairline bg-surface-1 px-3 text-left text-label"
    >
      <Icon name={isFolded ? "chevron-right" : "chevron-down"} className="size-3 text-muted" />
      <span className="min-w-0 truncate font-semibold">{name}</span>
      {unread > 0 && <span className="shrink-0 text-accent">{`${unread} unread`}</span>}
      <span className="digits ml-auto text-faint">{threads.length}</span>
    </button>
  );
}

/**
 * The results aren't limited to the list. Up from row 0 gives -1, which matches no row, so the
 * focus stays where it is. From a group header `at` is -1, so Down goes to row 0.
 */
const STEPS: Record<string, (at: number, last: number) => number> = {
  ArrowDown: (at) => at + 1,
  ArrowUp: (at) => at - 1,
  Home: () => 0,
  End: (_, last) => last,
};

/**
 * Returns the thread in which the Tab key stops, and a key handler that moves from thread to thread with the arrow
 * keys, Home and End. If the focused thread disappears, its neighbour gets the focus.
 */
function useRowKeys(list: RefObject<HTMLDivElement | null>) {
  const [heldId, setHeldId] = useState<string>();
  // The element is kept together with its index, because the index can't be found any more once
  // the row has left the page. A ref is enough, since changing it needs no render.
  const focused = useRef<{ element: Element; index: number } | null>(null);
  const rows = () => Array.from(list.current?.querySelectorAll<HTMLElement>("[data-thread]") ?? []);
  const rowAt = (target: Element) => rows().findIndex((row) => row.contains(target));

  const noteFocus = useEffectEvent((target: Element) => {
    const index = rowAt(target);
    // Focus on something outside the rows, such as a group header, clears the record but leaves
    // `heldId`, so Tab still returns to the same row.
    focused.current = index < 0 ? null : { element: target, index };
    if (index >= 0) setHeldId(rows()[index]?.dataset.thread);
  });
  useLayoutEffect(() => {
    const element = list.current;
    const note = ({ target }: FocusEvent) => target instanceof Element && noteFocus(target);
    // Use the browser's own event, because React reports no focus event when a closing dialog returns the focus.
    element?.addEventListener("focusin", note);
    return () => element?.removeEventListener("focusin", note);
  }, [list]);
  // Has no dependency list, so that it runs after each render, as any of them may have removed the
  // focused row.
  useLayoutEffect(() => {
    const last = focused.current;
    if (!last || last.element.isConnected) return;
    focused.current = null;
    // Browsers put the focus on the body when the focused element is removed. If it is elsewhere,
    // the user has moved on, and an open dialog must keep it.
    if (document.activeElement !== document.body || topmostModal()) return;
    const all = rows();
    // The next row has moved up to the old index. If "b" disappears from a, b, c, index 1 is now
    // "c". If "c" disappears, index 2 is empty and the last row, "b", is used.
    focusRow(all[last.index] ?? all.at(-1));
  });

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // `hasOwn` keeps a key name from matching something that the object inherits.
    const step = Object.hasOwn(STEPS, event.key) ? STEPS[event.key] : undefined;
    // Combinations with Ctrl, Meta or Alt are left to the browser.
    if (!step || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    const all = rows();
    const at = event.target instanceof Element ? rowAt(event.target) : -1;
    // Otherwise the browser would also scroll the list.
    event.preventDefault();
    focusRow(all[step(at, all.length - 1)]);
  };
  return { heldId, onKeyDown };
}

/**
 * Focuses the row's open button, not its checkbox. Does nothing without a row, which the key
 * handler relies on at both ends of the list.
 */
export function focusRow(row: Element | undefined): void {
  row?.querySelector<HTMLElement>("[data-row]")?.focus();
}
