/** The start of the HTML for a plan's last button, if the button has no address. */
export const DEAD_BUTTON = '<a class="cta" href="#"';
