import { createContext, useContext, useSyncExternalStore } from "react";

interface Marks {
  /** The card under the pointer. */
  hovered: string | null;
  /** The card that others are about to wait for. */
  source: string | null;
  /** In the order in which they were chosen. */
  selected: readonly string[];
}

const NONE: Marks = { hovered: null, source: null, selected: [] };

/** What the user points at and chooses. Apart from the board's own state, since of hundreds of cards it changes two. */
export class BoardMarks {
  state = NONE;
  /** The card that was linked by the last click. */
  lastTarget: string | null = null;
  private readonly listeners = new Set<() => void>();

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  hover(cardId: string | null): void {
    this.change({ hovered: cardId });
  }

  /** Entering the next card may be reported before leaving the last one. */
  leave(cardId: string): void {
    if (this.state.hovered === cardId) this.change({ hovered: null });
  }

  linkFrom(cardId: string | null): void {
    this.change({ source: cardId });
  }

  toggle(cardId: string): void {
    const { selected } = this.state;
    const others = selected.filter((id) => id !== cardId);
    this.change({ selected: others.length < selected.length ? others : [...selected, cardId] });
  }

  unselect(): void {
    this.change({ selected: [] });
  }

  /** Escape. */
  clear(): void {
    this.change({ source: null, selected: [] });
  }

  private change(part: Partial<Marks>): void {
    const next = { ...this.state, ...part };
    const isSame =
      next.hovered === this.state.hovered &&
      next.source === this.state.source &&
      next.selected === this.state.selected;
    if (isSame) return;
    this.state = next;
    for (const listener of this.listeners) listener();
  }
}

export const MarksContext = createContext(new BoardMarks());

/** Draws the caller again only when what it picks has changed. */
export function useMarks<Part>(pick: (marks: Marks) => Part): Part {
  const marks = useContext(MarksContext);
  const read = () => pick(marks.state);
  return useSyncExternalStore(marks.subscribe, read);
}
