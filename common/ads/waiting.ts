const BUSY = "Google Ads is busy with ";

/** The progress line of a run that waits for the browser, which only one run can use at a time. */
export const waitingLine = (what: string) => `${BUSY}${what}. This begins as soon as that is done.`;

export const isWaitingLine = (line: string | undefined) => line?.startsWith(BUSY) === true;
