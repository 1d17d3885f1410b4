/*
 * Tests which open layer `LayerStack` chooses for Escape and for a press outside. Plain objects
 * stand in for elements and key events, so no DOM is needed. Layers write to a shared `done` list
 * and stay open until a test calls the function that `open` returned.
 */
import { describe, expect, it } from "vitest";
import { type LayerEntry, LayerStack } from "./layer-stack.js";

/** An element that contains the given others. */
const box = (...inside: object[]) => {
  // Like a DOM node, a part contains itself. Otherwise it knows only the parts passed in directly,
  // not those nested deeper.
  const part = {
    contains: (other: unknown): boolean => other === part || inside.some((one) => one === other),
  };
  return part;
};

const press = (change: Partial<KeyboardEvent> = {}) => {
  const event = {
    key: "Escape",
    keyCode: 27,
    isComposing: false,
    repeat: false,
    defaultPrevented: false,
    // Changes the same object that the test holds, so a test can read afterwards whether the stack
    // claimed the key.
    preventDefault: () => {
      event.defaultPrevented = true;
    },
    ...change,
  };
  return event;
};

function makeStack() {
  const stack = new LayerStack<LayerEntry>();
  const done: string[] = [];
  const open = (name: string, element = box(), trigger: ReturnType<typeof box> | null = null) =>
    stack.open({
      element: () => element,
      trigger: () => trigger,
      onEscape: () => done.push(`escape ${name}`),
      onPressOutside: () => done.push(`outside ${name}`),
    });
  return { stack, done, open };
}

describe("LayerStack", () => {
  it("passes each press of Escape to the innermost layer only", () => {
    const { stack, done, open } = makeStack();
    open("card");
    const closeDialog = open("dialog");
    const closeList = open("list");
    stack.pressKey(press());
    // The list is still open here, so without the check for `repeat` it would be reported twice.
    stack.pressKey(press({ repeat: true }));
    closeList();
    stack.pressKey(press());
    closeDialog();
    stack.pressKey(press());
    expect(done).toEqual(["escape list", "escape dialog", "escape card"]);
  });

  it("closes a part of the screen after the layers above it, even if it opened later", () => {
    const { stack, done, open } = makeStack();
    const closeTour = open("tour");
    const drawer = { element: () => box(), trigger: () => null, onPressOutside: () => {} };
    // The tour isn't part of the screen, so the drawer goes in below it, at index 0, and the tour
    // stays on top.
    stack.open({ ...drawer, isPartOfScreen: true, onEscape: () => done.push("escape drawer") });
    stack.pressKey(press());
    closeTour();
    stack.pressKey(press());
    expect(done).toEqual(["escape tour", "escape drawer"]);
  });

  it.each([
    ["the focused element claimed it", press({ defaultPrevented: true })],
    ["it belongs to an input method", press({ isComposing: true })],
    ["it ends a composition", press({ keyCode: 229 })],
    ["it is another key", press({ key: "Enter" })],
  ])("ignores a key when %s", (_, event) => {
    const { stack, done, open } = makeStack();
    open("dialog");
    // Read before the key is passed on, because the first case starts as true and the others as
    // false.
    const claimed = event.defaultPrevented;
    stack.pressKey(event);
    expect(done).toEqual([]);
    expect(event.defaultPrevented).toBe(claimed);
  });

  it("claims Escape while something is open, and only then", () => {
    const { stack, open } = makeStack();
    const free = press();
    stack.pressKey(free);
    open("dialog");
    const taken = press();
    stack.pressKey(taken);
    expect([free.defaultPrevented, taken.defaultPrevented]).toEqual([false, true]);
  });

  it("reports a press outside only to the innermost layer, and treats its trigger as inside", () => {
    const { stack, done, open } = makeStack();
    const trigger = box();
    const row = box();
    const elsewhere = box();
    open("dialog", box(trigger));
    open("list", box(row), trigger);
    // The trigger and the row count as inside the list. Only the third press is outside, and the
    // dialog below doesn't hear of it.
    for (const target of [trigger, row, elsewhere]) stack.press(target);
    expect(done).toEqual(["outside list"]);
  });

  it("puts a list above its dialog if both open in the same render", () => {
    const { stack, done, open } = makeStack();
    const trigger = box();
    open("list", box(), trigger);
    // The dialog contains the list's trigger, though not the list itself. That is enough to insert
    // it below the list.
    open("dialog", box(trigger));
    stack.pressKey(press());
    expect(done).toEqual(["escape list"]);
  });
});
