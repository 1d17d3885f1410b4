/** What a terminal emulator sends by itself: reports of focus, mouse, cursor, attributes, colours and modes. */
const REPLIES = [
  /^$/,
  /^\x1b\[[IO]$/,
  /^\x1b\[<[\d;]+[mM]/,
  /^\x1b\[M/,
  /^\x1b\[\d+;\d+;\d+M/,
  /^\x1b\[\d+;\d+R/,
  /^\x1b\[\?[\d;]*c/,
  /^\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)$/,
  /^\x1b\[\??\d+;\d+\$y/,
  /^\x1b\[20[01]~$/,
];

/** Checks whether the terminal emulator sent this by itself, without the user typing anything. */
export function isTerminalReply(data: string): boolean {
  return REPLIES.some((reply) => reply.test(data));
}
