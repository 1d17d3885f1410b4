/** The part of an element that the stack needs. */
interface Part {
  contains(other: unknown): boolean;
}

/** An open layer. Functions return its elements, because these may appear after the layer and disappear before it. */
export interface LayerEntry {
  element(): Part | null;
  /** The element that opened the layer, such as a menu's button. A press on it counts as inside. */
  trigger(): Part | null;
  onEscape(): void;
  /** Called with the element that was pressed. */
  onPressOutside(target: unknown): void;
  /**
   * Whether the layer is a part of a screen, such as a drawer. Layers above the screen close first, even if they opened
   * earlier.
   */
  isPartOfScreen?: boolean;
}

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "keyCode" | "isComposing" | "repeat" | "defaultPrevented" | "preventDefault"
>;

/** The key code that browsers report for a key that an input method handles. */
const COMPOSITION_KEY_CODE = 229;

/** All layers that are open above the page, the innermost last. */
export class LayerStack<Entry extends LayerEntry> {
  private layers: Entry[] = [];

  get top(): Entry | undefined {
    return this.layers.at(-1);
  }

  /** Adds a layer. Returns the function that removes it. */
  open(layer: Entry): () => void {
    // Insert the layer below those that it contains, because React reports the inner layer first if several open in the
    // same render.
    const inner = this.layers.findIndex(
      (other) => holds(layer, other) || (layer.isPartOfScreen && !other.isPartOfScreen),
    );
    this.layers.splice(inner === -1 ? this.layers.length : inner, 0, layer);
    return () => {
      this.layers = this.layers.filter((other) => other !== layer);
    };
  }

  /** Returns the innermost layer that contains an element. */
  around(element: Part): Entry | undefined {
    return this.layers.findLast((layer) => layer.element()?.contains(element));
  }

  pressKey(event: KeyPress): void {
    // Do nothing if the focused element has already handled the key, or if the user is composing a word. Escape then
    // belongs to the input method.
    if (event.key !== "Escape" || event.defaultPrevented) return;
    if (event.isComposing || event.keyCode === COMPOSITION_KEY_CODE) return;
    const layer = this.top;
    if (!layer) return;
    event.preventDefault();
    // A key that is held down must not close several layers.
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
