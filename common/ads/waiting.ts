const BUSY = "Google Ads is busy with ";

/** How long work tells that it has not begun yet: one at a time has the browser. */
export const waitingLine = (what: string) => `${BUSY}${what}. This begins as soon as that is done.`;

export const isWaitingLine = (line: string | undefined) => line?.startsWith(BUSY) === true;
