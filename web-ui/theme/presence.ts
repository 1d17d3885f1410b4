const AWAY_MS = 60_000;
const SIGNS = ["pointermove", "pointerdown", "wheel", "keydown"];

/**
 * Marks the page while nobody has touched it for a minute. Each step of an endless animation makes the browser draw anew,
 * which drains a battery all night: see `data-away` in base.css.
 */
export function watchPresence(): void {
  const { dataset } = document.documentElement;
  let seenAt = 0;
  const look = () => {
    const left = seenAt + AWAY_MS - Date.now();
    if (left > 0) setTimeout(look, left);
    else dataset.away = "";
  };
  const see = () => {
    seenAt = Date.now();
    if (dataset.away === undefined) return;
    delete dataset.away;
    look();
  };
  for (const sign of SIGNS) addEventListener(sign, see, { capture: true, passive: true });
  seenAt = Date.now();
  look();
}
