import type { ReactNode } from "react";

/** A tool beside the session's console. */
export interface RailPanel {
  /** Kept in the browser's storage. */
  key: string;
  title: string;
  icon: ReactNode;
  content: ReactNode;
  /** Whoever opens it types first. */
  isSearch?: true;
}
