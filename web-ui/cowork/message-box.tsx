import type { ReactNode, Ref } from "react";
import { Button } from "../kit/button.js";
import { Icon } from "../kit/icon.js";
import { Textarea } from "../kit/input.js";
import { Spinner } from "../kit/loading.js";
import { onEnterKey } from "../shell/send-text.js";

interface MessageBoxProps {
  field: Ref<HTMLTextAreaElement>;
  value: string;
  onChange: (text: string) => void;
  /** Also called on Enter. Shift+Enter starts a new line. */
  onSend: () => void;
  placeholder: string;
  label: string;
  /** The height of an empty field, in lines. */
  rows: 2 | 3;
  readOnly?: boolean;
  isSending: boolean;
  canSend: boolean;
  /** Other buttons for the text, to the left of "Send". */
  children?: ReactNode;
}

const heights = { 2: "min-h-15!", 3: "min-h-21!" };

/** A field for a message to an agent. It grows with the text up to a limit, then scrolls. */
export function MessageBox(props: MessageBoxProps) {
  const { field, value, onChange, onSend, label, rows, isSending, canSend, children, ...rest } = props;
  return (
    <div className="flex flex-col rounded-card border border-hairline-strong bg-field transition-colors hover:border-muted/50 has-[textarea:focus-visible]:outline-2 has-[textarea:focus-visible]:outline-accent">
      <Textarea
        {...rest}
        ref={field}
        rows={rows}
        value={value}
        aria-label={label}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={onEnterKey(onSend)}
        className={`field-sizing-content max-h-50 resize-none! border-0! bg-transparent! px-3.5! pt-2.5! text-reading! outline-none! ${heights[rows]}`}
      />
      <div className="flex items-center justify-end gap-1 px-2 pb-2">
        {children}
        <Button
          type="button"
          variant="primary"
          title="Send"
          aria-label="Send"
          disabled={!canSend}
          onClick={onSend}
          className="size-8.5 rounded-pill! px-0!"
        >
          {isSending ? <Spinner /> : <Icon name="send" />}
        </Button>
      </div>
    </div>
  );
}
