/**
 * Our ends of the open terminals, which the library lets every child inherit. A program hangs up when the last of them
 * is closed, so whatever outlives the server must not hold one.
 */
export const ownEnds = new Set<number>();
