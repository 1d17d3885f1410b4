const collator = new Intl.Collator("en", { sensitivity: "base" });

/** Sorts paths and names, ignoring case and accents. The collator is created only once, because that takes time. */
export const comparePaths = (a: string, b: string): number => collator.compare(a, b);
