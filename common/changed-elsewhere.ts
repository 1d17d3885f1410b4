/** The `type` in the cause of an error that refuses a save, because it would overwrite somebody else's changes. */
export const CHANGED_ELSEWHERE = "CHANGED_ELSEWHERE";

export const CHANGED_ELSEWHERE_SENTENCE =
  "Somebody else has changed this in the meantime. Nothing was saved, and your text is still here.";
