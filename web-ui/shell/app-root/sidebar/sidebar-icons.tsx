/*
 * Draws the sidebar's own icons as inline SVG. Each exported icon passes its paths to `Drawing`,
 * which sets the grid, size and line style for all of them. The lines use `currentColor`, so an
 * icon takes the text colour around it unless its `className` sets another. Icons are hidden from
 * screen readers, so the element around them must carry the name.
 */
import type { ReactNode } from "react";
import { classNames } from "../../../kit/class-names.js";

interface DrawingProps {
  className?: string;
}

/** The frame of the sidebar's own icons. They have the same size and line width as the icons around them. */
function Drawing({ className, children }: DrawingProps & { children: ReactNode }) {
  return (
    <svg
      aria-hidden="true"
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth="2"
      strokeLinecap="round"
      strokeLinejoin="round"
      className={classNames("size-4 shrink-0", className)}
    >
      {children}
    </svg>
  );
}

/** Marks a project that the team shares. */
export function CloudProjectIcon(props: DrawingProps) {
  return (
    <Drawing {...props}>
      <path d="M17.5 19.5h-11a4.5 4.5 0 0 1-.7-8.95 6.5 6.5 0 0 1 12.6-.5A4.75 4.75 0 0 1 17.5 19.5Z" />
      <path d="M8.5 15.5c1.6 0 1.6-3 3.2-3s1.7 3 3.8 3" />
    </Drawing>
  );
}

/**
 * The three bullets are lines of length 0.01, which show as dots only because `Drawing` gives
 * lines round ends.
 */
export function FlatViewIcon(props: DrawingProps) {
  return (
    <Drawing {...props}>
      <path d="M9 6h11M9 12h11M9 18h11M4.5 6h.01M4.5 12h.01M4.5 18h.01" />
    </Drawing>
  );
}

export function TreeViewIcon(props: DrawingProps) {
  return (
    <Drawing {...props}>
      <path d="M4 5h9M11 12h9M11 19h9M6 5v12a2 2 0 0 0 2 2M6 12h2" />
    </Drawing>
  );
}

/**
 * One drawing serves both states: the path points to the right, and `rotate-90` turns it to point
 * down when open.
 */
export function ChevronIcon({ isOpen }: { isOpen: boolean }) {
  return (
    <Drawing className={classNames("transition-transform duration-[80ms]", isOpen && "rotate-90")}>
      <path d="m9.5 7 5 5-5 5" />
    </Drawing>
  );
}

export function HomeIcon(props: DrawingProps) {
  return (
    <Drawing {...props}>
      <path d="m3.5 11 8.5-7 8.5 7M5.5 9.5V19a1 1 0 0 0 1 1h11a1 1 0 0 0 1-1V9.5M10 20v-5.5h4V20" />
    </Drawing>
  );
}

export function FolderIcon(props: DrawingProps) {
  return (
    <Drawing {...props}>
      <path d="M3.5 17.5v-11a1.5 1.5 0 0 1 1.5-1.5h4l2.5 2.5H19a1.5 1.5 0 0 1 1.5 1.5v8.5a1.5 1.5 0 0 1-1.5 1.5H5a1.5 1.5 0 0 1-1.5-1.5Z" />
    </Drawing>
  );
}
