import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { filePlace } from "./place.js";

/** The value for `PLENARA_STUDIO_DIR`: a build of the design studio. Its editor page has a button for each message. */
export const STUDIO_BUILD = resolve(import.meta.dirname, "../stand-ins/studio");

/** Serves the design studio without Plenara's server, and returns its address. */
export async function openStudioBuild(): Promise<string> {
  const { startStudio } = await import(pathToFileURL(join(STUDIO_BUILD, "studio/embed.mjs")).href);
  const place = filePlace();
  const options = {
    port: 0,
    dataDir: join(place.root, "studio"),
    editorDir: join(STUDIO_BUILD, "editor/build"),
  };
  const { url, close } = await startStudio(options);
  place.onClose(close);
  return String(url);
}
