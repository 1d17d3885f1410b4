/** Switches help mode: then a click on anything explains it. */
export function HelpModeToggle(_: { className?: string }) {
  return null;
}

/** Mounted once for the page. */
export function HelpModeOverlay() {
  return null;
}
