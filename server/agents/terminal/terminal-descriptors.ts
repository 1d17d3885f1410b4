/**
 * The file descriptors of our own ends of open terminals. The terminal library lets every child process inherit them,
 * and a program only notices that its terminal is closed when nobody has one any more. So processes that outlive the
 * server must not get them.
 */
export const terminalDescriptors = new Set<number>();
