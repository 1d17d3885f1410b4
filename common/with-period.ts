/** A sentence of somebody else, so that another one can follow. */
export const withPeriod = (text: string) => (/[.!?]$/.test(text) ? text : `${text}.`);
