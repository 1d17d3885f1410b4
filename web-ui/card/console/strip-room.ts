/**
 * The class for an element that contains a terminal and the strip of notes and clips. It makes the terminal's first
 * line start below the strip.
 */
export const roomForStrip = "[&_.xterm]:pt-6.5!";
