/** The type of a refusal's cause: a save that would have written over what somebody else changed meanwhile. */
export const CHANGED_ELSEWHERE = "CHANGED_ELSEWHERE";
