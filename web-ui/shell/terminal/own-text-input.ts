/**
 * Passes text to `type` that is entered without a key press, such as by an emoji picker or dictation. In screen reader
 * mode, the emulator ignores such text. Returns the function that ends this.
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
