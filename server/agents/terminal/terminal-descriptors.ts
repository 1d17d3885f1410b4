/**
 * The file descriptors of this process's ends of its terminals. The terminal library lets every child process inherit
 * them, but a program only notices that its terminal was closed when no process has them any more. So processes that
 * outlive the server must not get them.
 */
export const terminalDescriptors = new Set<number>();
