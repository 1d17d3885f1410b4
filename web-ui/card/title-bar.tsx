/*
 * Shows a card's title and lets the user rename it in place. One state decides which of the two is
 * on screen: null means the title with its button, and a string is the text of the open field.
 * Enter and Save both go through `save`, while Escape and Cancel go through `close`. A saved title
 * isn't kept here but comes back through the `title` prop.
 */
import { useRef, useState } from "react";
import { Button } from "../kit/button.js";
import { errorSentence } from "../kit/error-sentence.js";
import { Icon } from "../kit/icon.js";
import { Input } from "../kit/input.js";
import { returnFocus } from "../kit/layer.js";
import { rpc } from "../kit/rpc.js";
import { showToast } from "../kit/toast-store.js";
import { useAction } from "../kit/use-action.js";
import { refreshCards } from "../shell/cards/card-lists.js";

interface TitleBarProps {
  slug: string;
  cardId: string;
  title: string;
  /**
   * Changes only the button's tooltip. The call that renames the card is the same either way.
   */
  isLive: boolean;
}

export function TitleBar({ slug, cardId, title, isLive }: TitleBarProps) {
  const [text, setText] = useState<string | null>(null);
  // The latest text, because the field must stay open if the user types more while the title is being saved.
  const typed = useRef(text);
  typed.current = text;
  const button = useRef<HTMLButtonElement>(null);
  const rename = useAction(rpc.session.renameCard, {
    onDone: refreshCards,
    // Leaves `text` as it is, so the field stays open with the user's wording and they can try
    // again.
    onFailed: (error) => showToast(`Rename failed: ${errorSentence(error)}`, "error"),
  });
  const close = () => {
    setText(null);
    // Wait before moving the focus to the button, because it only appears with the next render.
    requestAnimationFrame(() => returnFocus(button));
  };
  // The callback compares the text that was sent with the latest one. If the user saves "Plan" and
  // types on to "Plan B" before the answer comes, the two differ and the field stays open.
  const save = () => {
    // Spaces around the title don't count: with the title "Plan", both " Plan " and a blank field
    // close without a call.
    const wanted = text?.trim();
    if (!wanted || wanted === title) close();
    else if (!rename.isBusy)
      rename.run({ slug, cardId, title: wanted }, () => typed.current === text && close());
  };

  // Compares with null, because an empty string is a field that the user has just cleared and it
  // must stay open.
  if (text === null) {
    return (
      <div className="flex h-10 shrink-0 items-center gap-1 px-4">
        <h2 className="truncate text-title" title={title}>
          {title}
        </h2>
        <Button
          ref={button}
          type="button"
          variant="ghost"
          size="sm"
          title={
            isLive
              ? "Renames the card everywhere and the running Claude session"
              : "Renames the card everywhere"
          }
          onClick={() => setText(title)}
        >
          <Icon name="edit" className="size-3" />
          Rename
        </Button>
      </div>
    );
  }
  return (
    <div className="flex h-10 shrink-0 items-center gap-1.5 px-4">
      <Input
        autoFocus
        value={text}
        aria-label="New task name"
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // While an input method is composing, Enter and Escape belong to it: Enter may only
          // confirm a suggested word.
          if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
          event.preventDefault();
          if (event.key === "Enter") save();
          else if (!rename.isBusy) close();
        }}
        className="h-7! max-w-[36rem]"
      />
      <Button type="button" size="sm" disabled={rename.isBusy} onClick={save}>
        Save
      </Button>
      <Button type="button" size="sm" variant="ghost" disabled={rename.isBusy} onClick={close}>
        Cancel
      </Button>
    </div>
  );
}
