/**
 * In screen reader mode, the emulator leaves the keys to the browser so that they are read out. It ignores text without
 * a key press, such as from an emoji picker or dictation. This function passes such text to `type`. Returns the
 * function that ends it.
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
