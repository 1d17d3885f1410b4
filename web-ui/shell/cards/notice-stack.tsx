import {
  createContext,
  type ReactNode,
  use,
  useId,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from "react";
import { Button } from "../../kit/button.js";
import { Listeners } from "../../kit/listeners.js";
import { Notice, type NoticeProps } from "./notice.js";

/**
 * The ranks of notices, from the most to the least serious: it stops the work, something is wrong, it is worth knowing,
 * it can wait.
 */
const ranks = ["blocked", "warn", "accent", "later"] as const;
type NoticeRank = (typeof ranks)[number];

class Stack {
  private entries: { id: string; rank: NoticeRank }[] = [];
  private readonly listeners = new Listeners();
  /**
   * The ids in display order, and whether all notices show. Must be the same object until the next change, otherwise
   * `useSyncExternalStore` would make React render endlessly.
   */
  order: { ids: readonly string[]; isOpen: boolean } = { ids: [], isOpen: false };
  readonly subscribe = this.listeners.add;

  /** Returns the function that removes the entry. */
  add(id: string, rank: NoticeRank): () => void {
    this.set([...this.entries, { id, rank }]);
    return () => this.set(this.entries.filter((entry) => entry.id !== id));
  }

  toggle(): void {
    this.order = { ...this.order, isOpen: !this.order.isOpen };
    this.listeners.tell();
  }

  private set(entries: { id: string; rank: NoticeRank }[]): void {
    this.entries = entries;
    const ids = ranks.flatMap((rank) => entries.filter((entry) => entry.rank === rank).map(({ id }) => id));
    this.order = { ids, isOpen: this.order.isOpen && ids.length > 1 };
    this.listeners.tell();
  }
}

const StackContext = createContext<Stack | null>(null);
const alone = { ids: [], isOpen: true };
const never = () => () => {};

/** Wraps a screen that may have several notices above it. Only the first one shows, with a button for the others. */
export function NoticeStack({ children }: { children: ReactNode }) {
  const [stack] = useState(() => new Stack());
  return <StackContext value={stack}>{children}</StackContext>;
}

/**
 * Adds a notice to the `NoticeStack` around it, if there is one, and returns whether the notice shows. `more` is the
 * button for the other notices, which belongs at the end of the first one.
 */
export function useStacked(rank: NoticeRank, isThere = true): { isShown: boolean; more: ReactNode } {
  const stack = use(StackContext);
  const id = useId();
  useLayoutEffect(() => (isThere ? stack?.add(id, rank) : undefined), [stack, id, rank, isThere]);
  const read = () => stack?.order ?? alone;
  const { ids, isOpen } = useSyncExternalStore(stack?.subscribe ?? never, read, read);
  const isFirst = ids[0] === id;
  return {
    isShown: isOpen || isFirst,
    more: isFirst && ids.length > 1 && (
      <Button type="button" variant="ghost" size="sm" aria-expanded={isOpen} onClick={() => stack?.toggle()}>
        {isOpen ? "Show one" : `${ids.length - 1} more`}
      </Button>
    ),
  };
}

/** A notice that shares the space above the board with others. */
export function StackedNotice({ rank, ...notice }: NoticeProps & { rank?: NoticeRank }) {
  const { isShown, more } = useStacked(rank ?? notice.tone ?? "warn");
  if (!isShown) return null;
  return (
    <Notice
      {...notice}
      actions={
        <>
          {notice.actions}
          {more}
        </>
      }
    />
  );
}
