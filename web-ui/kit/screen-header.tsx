import type { ReactNode } from "react";
import { Button, type ButtonProps } from "./button.js";
import { classNames } from "./class-names.js";
import { Icon } from "./icon.js";

export interface ScreenHeaderProps {
  title: string;
  hint?: ReactNode;
  /** The `data-help` attribute of the title. `hintHelp` is the one of the hint. */
  dataHelp?: string;
  hintHelp?: string;
  /** For a screen that belongs to a board: goes back to the board. */
  onBack?: () => void;
  /** Shown on the right: the search, and the button that starts something new. */
  action?: ReactNode;
  /** A row of tabs. It must have no border of its own, because the header has one. */
  tabs?: ReactNode;
}

/** The header of every screen, so that the title, the back button and the tabs are always in the same place. */
export function ScreenHeader(props: ScreenHeaderProps) {
  const { title, hint, dataHelp, hintHelp, onBack, action, tabs } = props;
  return (
    <header className="shrink-0 border-b border-hairline">
      <div
        className={classNames(
          "flex flex-wrap items-center justify-between gap-x-6 gap-y-3 px-4",
          tabs ? "pt-3 pb-1" : "py-3",
        )}
      >
        <div className={classNames("min-w-0 flex-1", hint ? "basis-64" : "basis-auto")}>
          {onBack && (
            <Button
              type="button"
              variant="ghost"
              size="sm"
              title="Back to board"
              data-way-back
              className="-mt-1 -ml-2.5"
              onClick={onBack}
            >
              <Icon name="chevron-left" className="size-3" />
              Back to Board
            </Button>
          )}
          <h2 data-help={dataHelp} className="text-title">
            {title}
          </h2>
          {hint && (
            <p data-help={hintHelp} className="max-w-[90ch] text-muted wrap-anywhere">
              {hint}
            </p>
          )}
        </div>
        {action}
      </div>
      {tabs && <div className="px-4">{tabs}</div>}
    </header>
  );
}

/** The button that starts something new. It is the last one on the right, in the header or in a tab's first line. */
export function BeginButton(props: Omit<ButtonProps, "type" | "variant" | "size" | "className">) {
  return <Button {...props} type="button" variant="primary" size="sm" className="ml-auto" />;
}

/** The search field on the right of a header. */
export function HeaderSearch({ children }: { children: ReactNode }) {
  return <div className="max-w-104 min-w-0 flex-1 basis-56">{children}</div>;
}

/** The search and the filters of a list, between the header and the rows. */
export function FilterBar({ search, children }: { search: ReactNode; children: ReactNode }) {
  return (
    <div className="flex shrink-0 flex-wrap items-baseline gap-x-6 gap-y-2.5 border-b border-hairline px-4 py-3">
      <div className="max-w-88 min-w-0 flex-1 basis-80">{search}</div>
      <div className="min-w-0 flex-[999_1_30rem]">{children}</div>
    </div>
  );
}
