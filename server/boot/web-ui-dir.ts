import { existsSync } from "node:fs";
import { join } from "node:path";

/** Returns the folder with the built page. `programDir` is the folder of the running program. */
export function resolveWebUiDir(programDir: string): string {
  const places = [join(programDir, "web-ui"), join(programDir, "..", "web-ui")];
  return (
    places.find((place) => existsSync(join(place, "assets"))) ?? join(programDir, "..", "web-ui", "dist")
  );
}
