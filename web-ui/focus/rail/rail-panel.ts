import type { ReactNode } from "react";

/** A tool in the rail next to a session. */
export interface RailPanel {
  /** Stored in the browser, so it must not change. */
  key: string;
  title: string;
  icon: ReactNode;
  content: ReactNode;
  /** Whether its search field gets the focus when it opens. */
  isSearch?: true;
}
