const REM_PX = 16;

/** Returns how much larger than normal the interface is shown. */
export function interfaceScale(): number {
  return Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / REM_PX || 1;
}
