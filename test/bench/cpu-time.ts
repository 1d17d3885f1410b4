/** How long this process has computed, in milliseconds: a busy machine does not add to it, as it does to a clock. */
export function cpuTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1_000;
}
