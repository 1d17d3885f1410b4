/**
 * Returns how long this process has used the processor, in milliseconds. Unlike a clock, this doesn't depend on how
 * busy the machine is.
 */
export function cpuTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1_000;
}
