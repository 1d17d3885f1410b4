interface Seen {
  /** Where it was, and what lay open over the page. */
  situation: string;
  isOnTop: boolean;
}

/**
 * Tells which elements nothing covers. On a long page each such question takes a millisecond, so it is asked where
 * something has moved or opened. Of all others one is asked anew each time, in turn.
 */
export class Sight {
  private known = new Map<Element, Seen>();
  private next = new Map<Element, Seen>();
  private due: Element | undefined;
  private overlays = "";

  /** `layer` is help mode's own, which lies over everything. */
  look<Result>(layer: Element | null, measure: (isOnTop: (element: Element) => boolean) => Result): Result {
    this.next = new Map();
    this.due = this.known.keys().next().value;
    // Dialogs, menus and lists are all put at the page's end.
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
    // Else it would lie under its own outline.
    layer?.setAttribute("data-measuring", "");
    const isOnTop = element.contains(document.elementFromPoint(x, y));
    this.next.set(element, { situation, isOnTop });
    return isOnTop;
  }

  /** Who was asked goes to the end of the line. */
  private inTurn(): Map<Element, Seen> {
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
