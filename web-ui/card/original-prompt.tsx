/** Missing until the card is read. */
export function OriginalPrompt({ text }: { text: string | null | undefined }) {
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="flex max-w-[56rem] flex-col gap-4 px-4 py-4">
        <p className="max-w-[70ch] text-muted">
          The prompt as it was when the card was created. Subsequent edits and Enhance don't change this
          snapshot. Cards created before this field existed fall back to showing the current prompt.
        </p>
        {text !== undefined && (
          <pre className="font-mono whitespace-pre-wrap wrap-anywhere">{text || "—"}</pre>
        )}
      </div>
    </div>
  );
}
