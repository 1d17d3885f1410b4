import { createServer } from "node:net";

/** Whether a program on this machine could listen on a port right now. */
export function isPortFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer();
    server.once("error", () => resolve(false));
    try {
      server.listen(port, "127.0.0.1", () => server.close(() => resolve(true)));
    } catch {
      // The number isn't a valid port.
      resolve(false);
    }
  });
}
