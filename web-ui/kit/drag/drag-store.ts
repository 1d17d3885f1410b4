import type { SyntheticEvent } from "react";
import { Listeners } from "../listeners.js";
import {
  type ArrowKey,
  type Axis,
  currentPosition,
  type DropPosition,
  isSamePosition,
  nextPosition,
  positionAt,
  type ShownList,
} from "./drag-order.js";

/** What was dropped where. An item that was put back isn't reported. */
export interface Drop extends DropPosition {
  id: string;
  kind: string;
  /** The list that contained the item until it was dropped. */
  from: string;
}

export interface DragRules {
  onDrop: (drop: Drop) => void;
  canDrop?: ((id: string, list: string) => boolean) | undefined;
}

export interface ListEntry {
  id: string;
  kind: string;
  label: string;
  axis: Axis;
  placesOthers: boolean;
  element: HTMLElement;
}

export interface ItemEntry {
  id: string;
  label: string;
  /** The id of the item's list. `kind` is the kind of that list. */
  list: string;
  kind: string;
  element: HTMLElement;
}

export interface DragState {
  dragged: ItemEntry | null;
  isByKeys: boolean;
  /** Where the item would be dropped now. Null if it isn't over a list that accepts it. */
  position: DropPosition | null;
  /** The position to highlight. Null if dropping the item now would change nothing. */
  markedPosition: DropPosition | null;
  /** The latest announcement for screen readers. */
  message: string;
}

/** The attribute by which a list finds its items in the page's order. */
export const ITEM_MARK = "data-drag-item";

const AT_REST = { dragged: null, isByKeys: false, position: null, markedPosition: null };

/** Handles the drags between the lists of one area, by pointer or keyboard, one at a time. */
export class DragStore {
  state: DragState = { ...AT_REST, message: "" };
  rules: DragRules = { onDrop: () => {} };
  readonly lists = new Map<HTMLElement, ListEntry>();
  readonly items = new Map<HTMLElement, ItemEntry>();
  /**
   * The item that was last dropped with the keyboard. It gets the focus back when it is mounted again in its new list.
   */
  droppedByKeys: ItemEntry | null = null;
  /** The item that was pressed last. The drag begins once the pointer moves. */
  pressed: ItemEntry | null = null;
  press: (event: SyntheticEvent, item: ItemEntry) => void = () => {};
  /** The pointer's last position in the window. */
  pointer = { x: 0, y: 0 };
  private readonly listeners = new Listeners();

  subscribe = this.listeners.add;

  lift(item: ItemEntry, isByKeys: boolean): void {
    this.droppedByKeys = null;
    const position = this.placeOf(item);
    const keys = " Arrow keys move it, Space drops it, Escape puts it back.";
    this.change({
      ...AT_REST,
      dragged: item,
      isByKeys,
      position,
      message: `${item.label} lifted.${isByKeys ? keys : ""}`,
    });
  }

  /**
   * Moves the drop position to the pointer. Only the element under the pointer counts, so a list that is covered or
   * scrolled out of view accepts nothing.
   */
  pointAt(point: { x: number; y: number }): void {
    this.pointer = point;
    const { dragged } = this.state;
    if (!dragged) return;
    const list = this.listUnder(document.elementFromPoint(point.x, point.y), dragged);
    this.moveTo(list && positionAt(this.show(list, dragged), list.axis, point, dragged.id));
  }

  step(arrow: ArrowKey): void {
    const { dragged, position } = this.state;
    if (!dragged || !position) return;
    const lists = [...this.lists.values()].filter((list) => this.takes(list, dragged)).sort(inPageOrder);
    const shown = lists.map((list) => this.show(list, dragged));
    const axis = lists[0]?.axis ?? "vertical";
    const next = nextPosition(shown, axis, position, dragged.id, arrow);
    if (!next) return;
    this.moveTo(next, `${dragged.label}: ${this.describe(next)}.`);
    const near =
      this.itemIn(next.list, next.before ?? next.after)?.element ?? this.listOf(next.list)?.element;
    near?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  drop(): void {
    const { dragged, position, isByKeys } = this.state;
    if (!dragged) return;
    // Find the item again, because a poll may have moved or removed it in the meantime.
    const current = this.find(dragged);
    if (!position || !current || isSamePosition(position, this.placeOf(current))) {
      this.putBack();
      return;
    }
    if (isByKeys) this.droppedByKeys = current;
    const { id, kind, list, label } = current;
    this.change({ ...AT_REST, message: `${label} dropped: ${this.describe(position)}.` });
    this.rules.onDrop({ id, kind, from: list, ...position });
  }

  putBack(): void {
    const { dragged } = this.state;
    if (dragged) this.change({ ...AT_REST, message: `${dragged.label} put back.` });
  }

  private change(change: Partial<DragState>): void {
    this.state = { ...this.state, ...change };
    this.listeners.tell();
  }

  private moveTo(position: DropPosition | null, message = ""): void {
    const { dragged } = this.state;
    const isUnchanged = position === this.state.position || isSamePosition(position, this.state.position);
    if (!dragged || isUnchanged) return;
    const isOwn = isSamePosition(position, this.placeOf(this.find(dragged) ?? dragged));
    this.change({ position, markedPosition: isOwn ? null : position, message });
  }

  private placeOf(item: ItemEntry): DropPosition | null {
    const list = this.listOf(item.list);
    return list ? currentPosition(this.show(list, item), item.id) : null;
  }

  private find({ id, kind }: ItemEntry): ItemEntry | undefined {
    return [...this.items.values()].find((item) => item.id === id && item.kind === kind);
  }

  private itemIn(list: string, id: string | null): ItemEntry | undefined {
    return [...this.items.values()].find((item) => item.id === id && item.list === list);
  }

  private listOf(id: string): ListEntry | undefined {
    return [...this.lists.values()].find((list) => list.id === id);
  }

  private takes(list: ListEntry, dragged: ItemEntry): boolean {
    if (list.kind !== dragged.kind) return false;
    return list.id === dragged.list || (this.rules.canDrop?.(dragged.id, list.id) ?? true);
  }

  private listUnder(element: Element | null, dragged: ItemEntry): ListEntry | null {
    for (let around = element; around; around = around.parentElement) {
      const list = around instanceof HTMLElement ? this.lists.get(around) : undefined;
      if (list?.kind === dragged.kind) return this.takes(list, dragged) ? list : null;
    }
    return null;
  }

  private show(list: ListEntry, dragged: ItemEntry): ShownList {
    const hasPositions = list.placesOthers || list.id === dragged.list;
    const elements = hasPositions ? [...list.element.querySelectorAll<HTMLElement>(`[${ITEM_MARK}]`)] : [];
    return {
      id: list.id,
      box: list.element.getBoundingClientRect(),
      items: elements.flatMap((element) => {
        const item = this.items.get(element);
        // Leave out the items of nested lists.
        return item?.list === list.id ? [{ id: item.id, box: element.getBoundingClientRect() }] : [];
      }),
    };
  }

  private describe({ list, before, after }: DropPosition): string {
    const name = this.listOf(list)?.label ?? "";
    const next = this.itemIn(list, before);
    if (next) return `${name}, before ${next.label}`;
    return after === null ? name : `${name}, at the end`;
  }
}

function inPageOrder(a: ListEntry, b: ListEntry): number {
  return a.element.compareDocumentPosition(b.element) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1;
}
