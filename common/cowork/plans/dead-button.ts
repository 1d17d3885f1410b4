/** How the last button of a plan starts while it has no address. */
export const DEAD_BUTTON = '<a class="cta" href="#"';
