import { memo } from "react";
import { Icon } from "../../../kit/icon.js";
import { MarkdownBlock } from "../../../kit/markdown-block.js";
import type { Block, Exchange } from "./turns.js";

/**
 * Renders again only if its blocks have changed, because a conversation may have thousands of exchanges and keeps
 * growing.
 */
export const ExchangeView = memo(
  function ExchangeView({ userBlocks, assistantBlocks }: Exchange) {
    return (
      <>
        {userBlocks.length > 0 && <Bubble text={userBlocks.map(wordsOf).join("\n\n")} />}
        {assistantBlocks.length > 0 && <p className="sr-only">Claude:</p>}
        {assistantBlocks.map((block, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever added, at the end.
          <AnswerBlock key={at} block={block} />
        ))}
      </>
    );
  },
  (before, now) =>
    isSameList(before.userBlocks, now.userBlocks) && isSameList(before.assistantBlocks, now.assistantBlocks),
);

const wordsOf = (block: Block) => (block.kind === "text" ? block.text : block.label);

function isSameList(before: readonly Block[], now: readonly Block[]): boolean {
  return before.length === now.length && before.every((block, at) => block === now[at]);
}

/** A message from the user. */
export function Bubble({ text }: { text: string }) {
  return (
    <p
      // Keeps screen readers from reading out the user's own message as if it were a new answer.
      aria-live="off"
      className="mt-4 max-w-[min(85%,38rem)] self-end rounded-card bg-accent-soft px-3.5 py-2.5 text-reading whitespace-pre-wrap text-ink wrap-anywhere"
    >
      <span className="sr-only">You: </span>
      {text}
    </p>
  );
}

const AnswerBlock = memo(function AnswerBlock({ block }: { block: Block }) {
  if (block.kind === "text") return <MarkdownBlock text={block.text} />;
  return (
    <p aria-live="off" className="flex min-w-0 items-baseline gap-2 text-label text-muted">
      <Icon name="wrench" className="size-3 shrink-0 translate-y-0.5 text-faint" />
      <span className="min-w-0 font-mono whitespace-pre-line wrap-anywhere">{block.label}</span>
    </p>
  );
});
