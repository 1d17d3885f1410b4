import { KeptState } from "../../shell/kept-state.js";

/**
 * A member's new token. Nobody can read it a second time, so it stays on the screen until the admin dismisses it, even
 * if they open other screens. It is stored nowhere else.
 */
export const newToken = new KeptState<{ shown: { name: string; token: string } | null }>({ shown: null });
