/** Puts somebody else's text on one line, so that it can't start another line in ours. */
export const oneLine = (text: string): string => text.trim().replace(/\s+/g, " ");
