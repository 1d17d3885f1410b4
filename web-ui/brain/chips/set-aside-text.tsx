import { CopyButton } from "../../kit/copy-button.js";

/** Shows a text that the user typed, but that is in no field any more, so that they can copy it. */
export function SetAsideText({ title, text }: { title: string; text: string }) {
  return (
    <section aria-label={title} className="flex flex-col gap-1 rounded-control bg-warn/8 p-3">
      <p className="flex flex-wrap items-center justify-between gap-2">
        <span className="font-medium text-warn wrap-anywhere">{title}</span>
        <CopyButton text={text} size="sm" />
      </p>
      <pre className="focus-inset max-h-60 overflow-auto font-mono text-label whitespace-pre-wrap wrap-anywhere">
        {text}
      </pre>
    </section>
  );
}
