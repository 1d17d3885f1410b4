/**
 * How the HTML of a plan's last button starts if the button has no address. The app searches a page for this, to warn
 * the user.
 */
export const DEAD_BUTTON = '<a class="cta" href="#"';
