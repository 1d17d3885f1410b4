/** Keys that the user holds while pressing another one. They do nothing alone. */
const MODIFIERS = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"]);

/**
 * The kind of the last key press or click. "none" until the first one. It may stay "none" for users of a screen reader,
 * because the page doesn't get the keys that the reader handles.
 */
let last: "none" | "pointer" | "tab" | "key" = "none";

if (typeof window !== "undefined") {
  window.addEventListener("pointerdown", () => note("pointer"), true);
  window.addEventListener(
    "keydown",
    ({ key }) => !MODIFIERS.has(key) && note(key === "Tab" ? "tab" : "key"),
    true,
  );
}

function note(press: typeof last): void {
  last = press;
}

export const isModifier = (key: string): boolean => MODIFIERS.has(key);

/**
 * Returns what the user pressed last, because a terminal that gets the focus must react differently to a click and to
 * Tab.
 */
export const lastPress = () => last;
