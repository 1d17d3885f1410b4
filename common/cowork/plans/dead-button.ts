/** The button that closes a plan, while nobody knows where it should lead. */
export const DEAD_BUTTON = '<a class="cta" href="#"';
