import { useEffect, useState } from "react";
import { Input } from "../kit/input.js";

export interface EditorColorRowProps {
  name: string;
  /** "#rrggbb" */
  value: string;
  /** Called at every keystroke, also with an incomplete colour. */
  onChange: (text: string) => void;
}

export function EditorColorRow({ name, value, onChange }: EditorColorRowProps) {
  const [text, setText] = useState(value);
  useEffect(() => setText(value), [value]);
  return (
    <div className="flex min-w-0 items-center gap-2.5">
      <input
        type="color"
        aria-label={name}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        className="h-7 w-8 shrink-0 rounded-control border border-hairline-strong bg-field p-0.5"
      />
      <span className="min-w-0 flex-1 truncate text-body" title={name}>
        {name}
      </span>
      <Input
        aria-label={`${name} hex`}
        value={text}
        spellCheck={false}
        onChange={(event) => {
          setText(event.target.value);
          onChange(event.target.value);
        }}
        className="h-7! w-20! shrink-0 font-mono text-label!"
      />
    </div>
  );
}
