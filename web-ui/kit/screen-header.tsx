import type { ReactNode } from "react";
import { Button, type ButtonProps } from "./button.js";
import { classNames } from "./class-names.js";
import { Icon } from "./icon.js";

export interface ScreenHeaderProps {
  title: string;
  hint?: ReactNode;
  /** What the help texts point at: the title, and the hint. */
  dataHelp?: string;
  hintHelp?: string;
  /** Of a screen that belongs to a board: leads back to it. */
  onBack?: () => void;
  /** At the right: what the screen is searched with, and what it begins. */
  action?: ReactNode;
  /** A row of tabs without a line of its own. */
  tabs?: ReactNode;
}

/** The head of every screen, so that its name, its way back and its tabs are where they were on the last one. */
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

/** What begins something new: the last at the right of a screen's head or of its tab's first line. */
export function BeginButton(props: Omit<ButtonProps, "type" | "variant" | "size" | "className">) {
  return <Button {...props} type="button" variant="primary" size="sm" className="ml-auto" />;
}

/** The search at the right of a head. */
export function HeaderSearch({ children }: { children: ReactNode }) {
  return <div className="max-w-104 min-w-0 flex-1 basis-56">{children}</div>;
}

/** What a list is searched and filtered with, between its head and its rows. */
export function FilterBar({ search, children }: { search: ReactNode; children: ReactNode }) {
  return (
    <div className="flex shrink-0 flex-wrap items-baseline gap-x-6 gap-y-2.5 border-b border-hairline px-4 py-3">
      <div className="max-w-88 min-w-0 flex-1 basis-80">{search}</div>
      <div className="min-w-0 flex-[999_1_20rem]">{children}</div>
    </div>
  );
}
