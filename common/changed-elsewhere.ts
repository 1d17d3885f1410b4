/** The type of a refusal's cause: a save that would have written over what somebody else changed meanwhile. */
export const CHANGED_ELSEWHERE = "CHANGED_ELSEWHERE";

export const CHANGED_ELSEWHERE_SENTENCE =
  "This was changed elsewhere meanwhile. Nothing was saved, and what you typed is still here.";
