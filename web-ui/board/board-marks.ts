import { createContext, useContext, useSyncExternalStore } from "react";

interface Marks {
  /** The card under the pointer. */
  hovered: string | null;
  /** The card that the user is linking from. The next card that they click will wait for it. */
  source: string | null;
  /** The ids of the selected cards, in the order in which the user selected them. */
  selected: readonly string[];
}

const NONE: Marks = { hovered: null, source: null, selected: [] };

/**
 * The cards that the user points at, links and selects. Separate from the board's own state, because a change affects
 * only two of hundreds of cards, and the others mustn't render again.
 */
export class BoardMarks {
  state = NONE;
  /** The card that the last click has linked. */
  lastTarget: string | null = null;
  private readonly listeners = new Set<() => void>();

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  hover(cardId: string | null): void {
    this.change({ hovered: cardId });
  }

  /**
   * Only clears `hovered` if it is still this card, because browsers may report that the pointer has entered the next
   * card before it has left this one.
   */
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

  /** Called when the user presses Escape. */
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

/** Returns a part of the marks. The caller renders again only if this part has changed. */
export function useMarks<Part>(pick: (marks: Marks) => Part): Part {
  const marks = useContext(MarksContext);
  const read = () => pick(marks.state);
  return useSyncExternalStore(marks.subscribe, read);
}
