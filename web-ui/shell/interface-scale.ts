const REM_PX = 16;

/** How much larger than normal the interface is drawn. */
export function interfaceScale(): number {
  return Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / REM_PX || 1;
}
