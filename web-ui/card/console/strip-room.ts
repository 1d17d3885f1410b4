/** For whatever holds a terminal and the strip of notes and clips: the first line begins below the strip. */
export const roomForStrip = "[&_.xterm]:pt-6.5!";
