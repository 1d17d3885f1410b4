/** Keys that are held for others, and do nothing alone. */
const MODIFIERS = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"]);

/** Nothing at first: a screen reader keeps its own keys, so its user may have come without any press. */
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

/** What the user did last: a hand on the mouse wants something else of a terminal than one on the Tab key. */
export const lastPress = () => last;
