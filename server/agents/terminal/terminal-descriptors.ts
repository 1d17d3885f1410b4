/**
 * The file descriptors through which this process reads and writes its terminals. The terminal library lets every child
 * process inherit them, but a program only notices that its terminal was closed when no process has them any more. So
 * don't pass them to processes that outlive the server.
 */
export const terminalDescriptors = new Set<number>();
