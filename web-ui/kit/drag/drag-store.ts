import {
  type ArrowKey,
  type Axis,
  type DropPlace,
  isSamePlace,
  nextPlace,
  ownPlace,
  placeAt,
  type ShownList,
} from "./drag-order.js";

/** What was dropped where. Never reported for something that was put back to where it came from. */
export interface Drop extends DropPlace {
  id: string;
  kind: string;
  /** The list that it lies in at the moment of the drop. */
  from: string;
}

export interface DragList {
  id: string;
  /** Takes only what comes from a list of the same kind. */
  kind: string;
  label: string;
  axis: Axis;
  element: HTMLElement;
}

export interface DragItem {
  id: string;
  label: string;
  list: DragList;
  element: HTMLElement;
}

export interface DragState {
  dragged: DragItem | null;
  isByKeys: boolean;
  /** Where it would land now; null where it would be put back. */
  place: DropPlace | null;
  /** What a screen reader says. */
  message: string;
}

export interface DragRules {
  onDrop: (drop: Drop) => void;
  canDrop?: ((id: string, list: string) => boolean) | undefined;
}

const AT_REST = { dragged: null, isByKeys: false, place: null };

/** One drag at a time, by pointer or by keys, between the lists of one area. */
export class DragStore {
  state: DragState = { ...AT_REST, message: "" };
  rules: DragRules = { onDrop: () => {} };
  readonly lists = new Map<HTMLElement, DragList>();
  readonly items = new Map<HTMLElement, DragItem>();
  /** What was dropped by keys: it keeps the focus when it comes up again elsewhere. */
  droppedByKeys: { id: string; kind: string } | null = null;
  private listeners = new Set<() => void>();

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  lift(item: DragItem, isByKeys: boolean): void {
    const place = ownPlace(this.show(item.list), item.id);
    this.droppedByKeys = null;
    this.change({
      dragged: item,
      isByKeys,
      place,
      message: `${item.label} lifted. Arrow keys move it, Space drops it, Escape puts it back.`,
    });
  }

  /** The pointer is here. What lies under it decides, so a covered or scrolled-off list takes nothing. */
  pointAt(point: { x: number; y: number }): void {
    const { dragged } = this.state;
    if (!dragged) return;
    const list = this.listUnder(document.elementFromPoint(point.x, point.y), dragged);
    const place = list && placeAt(this.show(list), list.axis, point, dragged.id);
    if (place === this.state.place || isSamePlace(place, this.state.place)) return;
    this.change({ place });
  }

  step(arrow: ArrowKey): void {
    const { dragged, place } = this.state;
    if (!dragged || !place) return;
    const lists = this.listsFor(dragged).map((list) => this.show(list));
    const next = nextPlace(lists, dragged.list.axis, place, dragged.id, arrow);
    if (!next) return;
    this.change({ place: next, message: `${dragged.label}: ${this.describe(next)}.` });
    const near = this.itemOf(next.list, next.before ?? next.after);
    const list = this.listsFor(dragged).find(({ id }) => id === next.list);
    (near ?? list)?.element.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  drop(): void {
    const { dragged, place, isByKeys } = this.state;
    if (!dragged) return;
    // A poll may have moved it or taken it away meanwhile.
    const current = this.find(dragged);
    if (!place || !current || isSamePlace(place, ownPlace(this.show(current.list), current.id))) {
      this.putBack();
      return;
    }
    const { id, list } = current;
    if (isByKeys) this.droppedByKeys = { id, kind: list.kind };
    this.change({ ...AT_REST, message: `${current.label} dropped: ${this.describe(place)}.` });
    this.rules.onDrop({ id, kind: list.kind, from: list.id, ...place });
  }

  putBack(): void {
    const { dragged } = this.state;
    if (dragged) this.change({ ...AT_REST, message: `${dragged.label} put back.` });
  }

  isOwnPlace(): boolean {
    const { dragged, place } = this.state;
    const current = dragged && this.find(dragged);
    return !!current && isSamePlace(place, ownPlace(this.show(current.list), current.id));
  }

  private change(change: Partial<DragState>): void {
    this.state = { ...this.state, ...change };
    for (const listener of this.listeners) listener();
  }

  private find({ id, list }: DragItem): DragItem | undefined {
    return [...this.items.values()].find((item) => item.id === id && item.list.kind === list.kind);
  }

  private itemOf(list: string, id: string | null): DragItem | undefined {
    return [...this.items.values()].find((item) => item.id === id && item.list.id === list);
  }

  private takes(list: DragList, dragged: DragItem): boolean {
    if (list.kind !== dragged.list.kind) return false;
    return list.id === dragged.list.id || (this.rules.canDrop?.(dragged.id, list.id) ?? true);
  }

  private listsFor(dragged: DragItem): DragList[] {
    return [...this.lists.values()].filter((list) => this.takes(list, dragged)).sort(inPageOrder);
  }

  private listUnder(element: Element | null, dragged: DragItem): DragList | null {
    for (let around = element; around; around = around.parentElement) {
      const list = around instanceof HTMLElement ? this.lists.get(around) : undefined;
      if (list?.kind === dragged.list.kind) return this.takes(list, dragged) ? list : null;
    }
    return null;
  }

  private show(list: DragList): ShownList {
    const items = [...this.items.values()].filter((item) => item.list.element === list.element);
    return {
      id: list.id,
      box: list.element.getBoundingClientRect(),
      items: items
        .sort(inPageOrder)
        .map(({ id, element }) => ({ id, box: element.getBoundingClientRect() })),
    };
  }

  private describe({ list, before }: DropPlace): string {
    const name = [...this.lists.values()].find(({ id }) => id === list)?.label ?? "";
    const next = this.itemOf(list, before);
    return next ? `${name}, before ${next.label}` : `${name}, at the end`;
  }
}

function inPageOrder(a: { element: HTMLElement }, b: { element: HTMLElement }): number {
  const follows = a.element.compareDocumentPosition(b.element) & Node.DOCUMENT_POSITION_FOLLOWING;
  return follows ? -1 : 1;
}
