import type { SyntheticEvent } from "react";
import { Listeners } from "../listeners.js";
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

/** What was dropped where. Something that was put back to where it came from is not reported. */
export interface Drop extends DropPlace {
  id: string;
  kind: string;
  /** The list that it lies in at the moment of the drop. */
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
  /** The list's id and kind. */
  list: string;
  kind: string;
  element: HTMLElement;
}

export interface DragState {
  dragged: ItemEntry | null;
  isByKeys: boolean;
  /** Where it would land now; null where it would be put back. */
  place: DropPlace | null;
  /** The place to mark: none while it would land where it came from. */
  markedPlace: DropPlace | null;
  /** What a screen reader says. */
  message: string;
}

/** Finds the items in a list, which then stand in the page's order. */
export const ITEM_MARK = "data-drag-item";

const AT_REST = { dragged: null, isByKeys: false, place: null, markedPlace: null };

/** One drag at a time, by pointer or by keys, between the lists of one area. */
export class DragStore {
  state: DragState = { ...AT_REST, message: "" };
  rules: DragRules = { onDrop: () => {} };
  readonly lists = new Map<HTMLElement, ListEntry>();
  readonly items = new Map<HTMLElement, ItemEntry>();
  /** What was dropped by keys keeps the focus, although it comes up anew in another list. */
  droppedByKeys: ItemEntry | null = null;
  /** What the pointer was pressed on last; it is dragged once the pointer has moved. */
  pressed: ItemEntry | null = null;
  press: (event: SyntheticEvent, item: ItemEntry) => void = () => {};
  /** Where the pointer was last seen, in the window. */
  pointer = { x: 0, y: 0 };
  private readonly listeners = new Listeners();

  subscribe = this.listeners.add;

  lift(item: ItemEntry, isByKeys: boolean): void {
    this.droppedByKeys = null;
    const place = this.placeOf(item);
    const keys = " Arrow keys move it, Space drops it, Escape puts it back.";
    this.change({
      ...AT_REST,
      dragged: item,
      isByKeys,
      place,
      message: `${item.label} lifted.${isByKeys ? keys : ""}`,
    });
  }

  /** What lies under the pointer decides, so a list that is covered or scrolled away takes nothing. */
  pointAt(point: { x: number; y: number }): void {
    this.pointer = point;
    const { dragged } = this.state;
    if (!dragged) return;
    const list = this.listUnder(document.elementFromPoint(point.x, point.y), dragged);
    this.moveTo(list && placeAt(this.show(list, dragged), list.axis, point, dragged.id));
  }

  step(arrow: ArrowKey): void {
    const { dragged, place } = this.state;
    if (!dragged || !place) return;
    const lists = [...this.lists.values()].filter((list) => this.takes(list, dragged)).sort(inPageOrder);
    const shown = lists.map((list) => this.show(list, dragged));
    const axis = lists[0]?.axis ?? "vertical";
    const next = nextPlace(shown, axis, place, dragged.id, arrow);
    if (!next) return;
    this.moveTo(next, `${dragged.label}: ${this.describe(next)}.`);
    const near =
      this.itemIn(next.list, next.before ?? next.after)?.element ?? this.listOf(next.list)?.element;
    near?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  drop(): void {
    const { dragged, place, isByKeys } = this.state;
    if (!dragged) return;
    // A poll may have moved it or taken it away meanwhile.
    const current = this.find(dragged);
    if (!place || !current || isSamePlace(place, this.placeOf(current))) {
      this.putBack();
      return;
    }
    if (isByKeys) this.droppedByKeys = current;
    const { id, kind, list, label } = current;
    this.change({ ...AT_REST, message: `${label} dropped: ${this.describe(place)}.` });
    this.rules.onDrop({ id, kind, from: list, ...place });
  }

  putBack(): void {
    const { dragged } = this.state;
    if (dragged) this.change({ ...AT_REST, message: `${dragged.label} put back.` });
  }

  private change(change: Partial<DragState>): void {
    this.state = { ...this.state, ...change };
    this.listeners.tell();
  }

  private moveTo(place: DropPlace | null, message = ""): void {
    const { dragged } = this.state;
    const isUnchanged = place === this.state.place || isSamePlace(place, this.state.place);
    if (!dragged || isUnchanged) return;
    const isOwn = isSamePlace(place, this.placeOf(this.find(dragged) ?? dragged));
    this.change({ place, markedPlace: isOwn ? null : place, message });
  }

  private placeOf(item: ItemEntry): DropPlace | null {
    const list = this.listOf(item.list);
    return list ? ownPlace(this.show(list, item), item.id) : null;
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
    const hasPlaces = list.placesOthers || list.id === dragged.list;
    const elements = hasPlaces ? [...list.element.querySelectorAll<HTMLElement>(`[${ITEM_MARK}]`)] : [];
    return {
      id: list.id,
      box: list.element.getBoundingClientRect(),
      items: elements.flatMap((element) => {
        const item = this.items.get(element);
        // A nested list has items of its own.
        return item?.list === list.id ? [{ id: item.id, box: element.getBoundingClientRect() }] : [];
      }),
    };
  }

  private describe({ list, before, after }: DropPlace): string {
    const name = this.listOf(list)?.label ?? "";
    const next = this.itemIn(list, before);
    if (next) return `${name}, before ${next.label}`;
    return after === null ? name : `${name}, at the end`;
  }
}

function inPageOrder(a: ListEntry, b: ListEntry): number {
  return a.element.compareDocumentPosition(b.element) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1;
}
