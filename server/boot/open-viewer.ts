import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { openLinkCommand, startLinkProgram } from "../api/machine/config/open-link.js";
import { programFile } from "../lib/program.js";

/** Shows the page to the user, in the viewer next to the program if there is one, and otherwise in the browser. */
export async function openViewer(url: string): Promise<void> {
  const script = join(dirname(programFile()), "..", "viewer", "open-viewer.sh");
  const command = existsSync(script)
    ? { command: "bash", args: [script, url] }
    : openLinkCommand(url, "system", process.platform);
  if (command) await startLinkProgram(command);
}
