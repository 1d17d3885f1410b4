import type { ReactNode } from "react";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";

interface SessionHeaderProps {
  title: string;
  onClose: () => void;
  children?: ReactNode;
}

/** The "Back" button, the title of what is open, and its controls. */
export function SessionHeader({ title, onClose, children }: SessionHeaderProps) {
  return (
    <header className="@container shrink-0 border-b border-hairline">
      <div className="flex min-h-12 flex-wrap items-center gap-x-2 gap-y-1 px-3 py-1.5">
        <IconButton label="Back" data-way-back onClick={onClose}>
          <Icon name="chevron-left" />
        </IconButton>
        {/* In a narrow window, the title shares its line only with the "Back" button. */}
        <h2 className="min-w-24 flex-1 truncate text-title @max-xl:basis-3/4" title={title}>
          {title}
        </h2>
        {children}
      </div>
    </header>
  );
}
