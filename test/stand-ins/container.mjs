// Stands in for a running container: its published ports respond.
import { createServer } from "node:http";

for (const port of process.argv.slice(2)) {
  createServer((_, response) => response.end("{}")).listen(Number(port), "127.0.0.1");
}
