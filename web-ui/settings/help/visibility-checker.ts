interface CheckedElement {
  /** The element's position, and how many overlays were open. */
  situation: string;
  isOnTop: boolean;
}

/**
 * Finds out which elements aren't covered by others. A check takes a millisecond on a long page, so this only checks an
 * element again if it has moved, or if an overlay has opened or closed. Each time, it also checks one of the unchanged
 * elements, in turn, because something else may cover it now.
 */
export class VisibilityChecker {
  private known = new Map<Element, CheckedElement>();
  private next = new Map<Element, CheckedElement>();
  private due: Element | undefined;
  private overlays = "";

  /**
   * Calls `measure` with a function that checks whether an element is uncovered. `layer` is help mode's own layer,
   * which covers everything and must be ignored.
   */
  look<Result>(layer: Element | null, measure: (isOnTop: (element: Element) => boolean) => Result): Result {
    this.next = new Map();
    this.due = this.known.keys().next().value;
    // Dialogs, menus and lists are all added at the end of the page, so counting the page's children is enough.
    this.overlays = `${document.body.childElementCount}`;
    try {
      return measure((element) => this.isOnTop(element, layer));
    } finally {
      layer?.removeAttribute("data-measuring");
      this.known = this.inTurn();
    }
  }

  private isOnTop(element: Element, layer: Element | null): boolean {
    const { left, right, top, bottom, width } = element.getBoundingClientRect();
    const [x, y] = [(left + right) / 2, (top + bottom) / 2];
    if (width === 0 || x < 0 || y < 0 || x > window.innerWidth || y > window.innerHeight) return false;
    const situation = `${x} ${y} ${this.overlays}`;
    const seen = this.known.get(element);
    if (seen?.situation === situation && element !== this.due) {
      this.next.set(element, seen);
      return seen.isOnTop;
    }
    // Make help mode's layer ignore the pointer, otherwise the element's own outline would cover it.
    layer?.setAttribute("data-measuring", "");
    const isOnTop = element.contains(document.elementFromPoint(x, y));
    this.next.set(element, { situation, isOnTop });
    return isOnTop;
  }

  /**
   * Returns the results in the order in which the elements are checked again. The one that was just checked in turn
   * comes last.
   */
  private inTurn(): Map<Element, CheckedElement> {
    const line = [...this.known.keys(), ...this.next.keys()].filter((element) => element !== this.due);
    const order = new Set(this.due ? [...line, this.due] : line);
    return new Map(
      [...order].flatMap((element) => {
        const seen = this.next.get(element);
        return seen ? [[element, seen] as const] : [];
      }),
    );
  }
}
