const REM_PX = 16;

/** Returns the factor by which the interface is larger than normal, such as 1.25. */
export function interfaceScale(): number {
  return Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / REM_PX || 1;
}
