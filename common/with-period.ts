/** Adds a missing period to somebody else's sentence, so that another one can follow. */
export const withPeriod = (text: string) => (/[.!?]$/.test(text) ? text : `${text}.`);
