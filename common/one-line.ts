/** A text of somebody else's for a line of ours: it can't begin another one. */
export const oneLine = (text: string): string => text.trim().replace(/\s+/g, " ");
