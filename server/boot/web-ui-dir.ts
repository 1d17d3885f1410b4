import { existsSync } from "node:fs";
import { join } from "node:path";

/** Returns the folder with the built page. `programDir` is the folder of the running program. */
export function resolveWebUiDir(programDir: string): string {
  const folders = [join(programDir, "web-ui"), join(programDir, "..", "web-ui")];
  return (
    folders.find((folder) => existsSync(join(folder, "assets"))) ?? join(programDir, "..", "web-ui", "dist")
  );
}
