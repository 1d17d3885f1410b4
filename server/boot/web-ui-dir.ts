import { existsSync } from "node:fs";
import { join } from "node:path";

/** The folder with the built page, for a program in the given folder. */
export function resolveWebUiDir(programDir: string): string {
  const places = [join(programDir, "web-ui"), join(programDir, "..", "web-ui")];
  return (
    places.find((place) => existsSync(join(place, "assets"))) ?? join(programDir, "..", "web-ui", "dist")
  );
}
