/**
 * Holds one shared answer whose `ok` has the literal type `true`.
 */
export const OK = { ok: true } as const;
