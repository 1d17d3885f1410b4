import type { ReactNode } from "react";

export interface SideRailProps {
  side: "left" | "right";
  storageKey: string;
  title: string;
  icon: ReactNode;
  /** A CSS length. */
  expandedWidth?: string;
  children: ReactNode;
}

/** A column beside the middle that folds to a strip. */
export function SideRail({ children }: SideRailProps) {
  return <aside>{children}</aside>;
}
