/** As much of an element as the stack needs. */
interface Part {
  contains(other: unknown): boolean;
}

/** An open layer. Its elements are asked for when they count: they come late and go early. */
export interface LayerEntry {
  element(): Part | null;
  /** Counts as inside. */
  trigger(): Part | null;
  onEscape(): void;
  /** Gets what was pressed. */
  onPressOutside(target: unknown): void;
  /** Part of a screen, such as a drawer: whatever lies over the screen closes first, also when it opened before. */
  isPartOfScreen?: boolean;
}

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "keyCode" | "isComposing" | "repeat" | "defaultPrevented" | "preventDefault"
>;

/** The key code of every key that an input method takes for itself. */
const COMPOSITION_KEY_CODE = 229;

/** Everything open over the page, innermost last. */
export class LayerStack<Entry extends LayerEntry> {
  private layers: Entry[] = [];

  get top(): Entry | undefined {
    return this.layers.at(-1);
  }

  /** Returns the function that closes the layer again. */
  open(layer: Entry): () => void {
    // Of layers that open in one drawing, React reports the inner one first.
    const inner = this.layers.findIndex(
      (other) => holds(layer, other) || (layer.isPartOfScreen && !other.isPartOfScreen),
    );
    this.layers.splice(inner === -1 ? this.layers.length : inner, 0, layer);
    return () => {
      this.layers = this.layers.filter((other) => other !== layer);
    };
  }

  /** The innermost layer that an element lies in. */
  around(element: Part): Entry | undefined {
    return this.layers.findLast((layer) => layer.element()?.contains(element));
  }

  pressKey(event: KeyPress): void {
    // Whatever has the focus comes first and claims the key; during a composition it belongs to the input method.
    if (event.key !== "Escape" || event.defaultPrevented) return;
    if (event.isComposing || event.keyCode === COMPOSITION_KEY_CODE) return;
    const layer = this.top;
    if (!layer) return;
    event.preventDefault();
    // One press, one thing: a held key closes no second layer.
    if (!event.repeat) layer.onEscape();
  }

  press(target: Part): void {
    const layer = this.top;
    if (!layer || layer.element()?.contains(target) || layer.trigger()?.contains(target)) return;
    layer.onPressOutside(target);
  }
}

function holds(outer: LayerEntry, inner: LayerEntry): boolean {
  const element = outer.element();
  const parts = [inner.trigger(), inner.element()];
  return !!element && parts.some((part) => !!part && part !== element && element.contains(part));
}
