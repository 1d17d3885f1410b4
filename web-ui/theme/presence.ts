const AWAY_MS = 60_000;
const SIGNS = ["pointermove", "pointerdown", "wheel", "keydown"];

/**
 * Sets `data-away` on the page when the user hasn't touched it for a minute. The style sheet then stops pulsing marks:
 * each step of an endless animation makes the browser draw again, which would drain a battery all night.
 */
export function watchPresence(): void {
  const { dataset } = document.documentElement;
  let seenAt = 0;
  const markIfAway = () => {
    const left = seenAt + AWAY_MS - Date.now();
    if (left > 0) setTimeout(markIfAway, left);
    else dataset.away = "";
  };
  const noteActivity = () => {
    seenAt = Date.now();
    if (dataset.away === undefined) return;
    delete dataset.away;
    markIfAway();
  };
  for (const sign of SIGNS) addEventListener(sign, noteActivity, { capture: true, passive: true });
  seenAt = Date.now();
  markIfAway();
}
