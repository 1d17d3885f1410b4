/** The cause's type when a save is refused because it would overwrite somebody else's changes. */
export const CHANGED_ELSEWHERE = "CHANGED_ELSEWHERE";

export const CHANGED_ELSEWHERE_SENTENCE =
  "This was changed elsewhere meanwhile. Nothing was saved, and what you typed is still here.";
