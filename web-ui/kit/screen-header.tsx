import type { ReactNode } from "react";

export interface ScreenHeaderProps {
  title: string;
  hint: string;
  /** What the help texts point at. */
  dataHelp?: string;
  search: ReactNode;
  /** The filters, below the title. */
  children: ReactNode;
}

/** The head of a screen that lists things: what they are, and how to find one. */
export function ScreenHeader({ title, hint, dataHelp, search, children }: ScreenHeaderProps) {
  return (
    <header className="flex shrink-0 flex-col gap-3 border-b border-hairline px-4 py-4">
      <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-3">
        <div className="min-w-0 flex-1 basis-64">
          <h2 data-help={dataHelp} className="text-title">
            {title}
          </h2>
          <p className="text-muted">{hint}</p>
        </div>
        <div className="max-w-104 flex-1 basis-56">{search}</div>
      </div>
      {children}
    </header>
  );
}
