/**
 * With a screen reader the emulator lets keys pass, so that they are read out, and ignores text that comes without
 * one, as from an emoji picker or by dictation. This passes such text on. Gives the function that ends it.
 */
export function followTextWithoutKeys(input: HTMLElement, type: (text: string) => void): () => void {
  let isKeyDown = false;
  const onKey = ({ type }: KeyboardEvent) => {
    isKeyDown = type === "keydown";
  };
  const onInput = (event: Event) => {
    if (event instanceof InputEvent && event.inputType === "insertText" && event.data && !isKeyDown) {
      type(event.data);
    }
  };
  input.addEventListener("keydown", onKey, true);
  input.addEventListener("keyup", onKey, true);
  input.addEventListener("input", onInput);
  return () => {
    input.removeEventListener("keydown", onKey, true);
    input.removeEventListener("keyup", onKey, true);
    input.removeEventListener("input", onInput);
  };
}
