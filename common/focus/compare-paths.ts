const collator = new Intl.Collator("en", { sensitivity: "base" });

/** The one order of paths and names, without regard to case or accents. Made once: a collator takes its time. */
export const comparePaths = (a: string, b: string): number => collator.compare(a, b);
