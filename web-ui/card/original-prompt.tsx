import { ScreenColumn } from "../kit/screen-column.js";

/** Shows the prompt that the card was created with. `text` is undefined until the card is loaded. */
export function OriginalPrompt({ text }: { text: string | null | undefined }) {
  return (
    <ScreenColumn width="reading">
      <p className="max-w-[70ch] text-muted">
        The prompt as it was when the card was created. Subsequent edits and Enhance don't change this
        snapshot. Cards created before this field existed fall back to showing the current prompt.
      </p>
      {text !== undefined && <pre className="font-mono whitespace-pre-wrap wrap-anywhere">{text || "—"}</pre>}
    </ScreenColumn>
  );
}
