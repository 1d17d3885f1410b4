/**
 * An error with this `type` in its cause means that a save was refused, because it would have overwritten somebody
 * else's changes.
 */
export const CHANGED_ELSEWHERE = "CHANGED_ELSEWHERE";

export const CHANGED_ELSEWHERE_SENTENCE =
  "Somebody else has changed this in the meantime. Nothing was saved, and your text is still here.";
