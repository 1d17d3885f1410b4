import type { ReactNode } from "react";

/** A tool in the rail next to a session. */
export interface RailPanel {
  /** Stored in the browser, so a tool's key must not change. */
  key: string;
  title: string;
  icon: ReactNode;
  content: ReactNode;
  /** Whether the tool's search field gets the focus when the tool opens. */
  isSearch?: true;
}
