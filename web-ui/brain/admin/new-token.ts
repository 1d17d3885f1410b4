import { KeptState } from "../../shell/kept-state.js";

/**
 * A member's new token, which nobody can ever read again. It stays until it is dismissed, whatever is looked at
 * meanwhile, and is kept nowhere else.
 */
export const newToken = new KeptState<{ shown: { name: string; token: string } | null }>({ shown: null });
