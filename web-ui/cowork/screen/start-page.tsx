/*
 * Greets the user with a heading, a row of buttons that put a ready-made prompt into the text
 * field, and the chat composer below. The page and the composer share one ref to that field, so a
 * button writes straight into it and no text is kept in state here.
 */
import { useRef } from "react";
import { Button } from "../../kit/button.js";
import { isFeatureEnabled } from "../../kit/feature-enabled.js";
import { forgetRewriting } from "../../shell/rewriting.js";
import { useFeatures } from "../../shell/use-features.js";
import { ChatComposer, NEW_CHAT } from "./chat-composer.js";
import { promptStarters } from "./prompt-starters.js";
import { replaceText } from "./replace-text.js";

/** The page where the user starts a chat. */
export function StartPage({ onStarted }: { onStarted: (itemId: string) => void }) {
  const field = useRef<HTMLTextAreaElement>(null);
  // Decides two things together: the wording of the introduction, and whether starters with
  // `isMarketing` get a button. The others are shown either way.
  const hasMarketing = isFeatureEnabled(useFeatures(), "marketing");
  const seed = (prompt: string) => {
    // Nothing happens while the field isn't mounted. The rewriting of the new chat is forgotten
    // only if `replaceText` reports success, so a replacement that didn't take place leaves it
    // alone.
    if (field.current && replaceText(field.current, prompt)) forgetRewriting(NEW_CHAT);
  };
  return (
    <div className="m-auto flex w-full max-w-[46rem] flex-col gap-6 p-6">
      <div className="flex flex-col items-center gap-2 text-center">
        <h2 className="text-display">What can I do for you?</h2>
        <p className="text-muted">
          {hasMarketing
            ? "I can draft emails, write content, or research topics. Just tell me below, or pick an action above."
            : "I can draft emails and documents. Just tell me below."}
        </p>
        <div data-help="cowork#chat" className="mt-2 flex flex-wrap justify-center gap-2">
          {promptStarters
            .filter(({ isMarketing }) => hasMarketing || !isMarketing)
            .map(({ label, prompt }) => (
              <Button key={label} type="button" size="sm" onClick={() => seed(prompt)}>
                {label}
              </Button>
            ))}
        </div>
      </div>
      <ChatComposer field={field} onStarted={onStarted} />
    </div>
  );
}
