import { createServer } from "node:net";

/** Whether this machine's own programs could be served on a port right now. */
export function isPortFree(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer();
    server.once("error", () => resolve(false));
    try {
      server.listen(port, "127.0.0.1", () => server.close(() => resolve(true)));
    } catch {
      // No number that a port can have.
      resolve(false);
    }
  });
}
