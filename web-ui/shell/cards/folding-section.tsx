import { type ReactNode, useId } from "react";
import { Badge } from "../../kit/badge.js";
import { HelpTip } from "../../kit/help-tip.js";
import { Icon } from "../../kit/icon.js";
import type { Tone } from "../../kit/tone.js";

export interface FoldingSectionProps {
  title: string;
  /** How many options of the section are selected. */
  count: number;
  tone?: Tone;
  note?: string;
  help?: string;
  isOpen: boolean;
  onToggle: () => void;
  children: ReactNode;
}

/** A collapsible part of a form, with options that most users don't change. */
export function FoldingSection(props: FoldingSectionProps) {
  const { title, count, tone = "accent", note, help, isOpen, onToggle, children } = props;
  const id = useId();
  return (
    <section>
      <h3 className="flex items-center gap-2">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-describedby={help ? id : undefined}
          onClick={onToggle}
          className="focus-inset flex min-h-10 min-w-0 flex-1 items-center gap-2 rounded-control text-left"
        >
          <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="text-muted" />
          <span className="font-medium">{title}</span>
          {count > 0 && <Badge tone={tone}>{`${count} selected`}</Badge>}
          {note && <span className="truncate text-label text-faint">{note}</span>}
        </button>
        {help && <HelpTip id={id} text={help} />}
      </h3>
      {isOpen && <div className="pt-1 pb-4 pl-6">{children}</div>}
    </section>
  );
}
