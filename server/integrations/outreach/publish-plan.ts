const SWEEP_SIZE = 5;

/** Plans how to republish all sites of a batch after each round, a few at a time. */
export function publishPlan({ slugs, changed }: { slugs: readonly string[]; changed: readonly string[] }) {
  const sweeps: string[][] = [];
  for (let start = 0; start < slugs.length; start += SWEEP_SIZE) {
    sweeps.push(slugs.slice(start, start + SWEEP_SIZE));
  }
  const unchanged = slugs.length - changed.length;
  const note =
    unchanged > 0
      ? `Republishing all ${slugs.length}, including ${unchanged} that did not change — a round that adds assets to one build can 404 another build's images.`
      : "";
  return { sweeps, note, total: slugs.length };
}
