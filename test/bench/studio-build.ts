import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { fileSandbox } from "./sandbox.js";

/** The value for `PLENARA_STUDIO_DIR`: a build of the design studio. Its editor page has a button for each message. */
export const STUDIO_BUILD = resolve(import.meta.dirname, "../stand-ins/studio");

/** Serves the design studio without Plenara's server, and returns its address. */
export async function openStudioBuild(): Promise<string> {
  const { startStudio } = await import(pathToFileURL(join(STUDIO_BUILD, "studio/embed.mjs")).href);
  const sandbox = fileSandbox();
  const options = {
    port: 0,
    dataDir: join(sandbox.root, "studio"),
    editorDir: join(STUDIO_BUILD, "editor/build"),
  };
  const { url, close } = await startStudio(options);
  sandbox.onClose(close);
  return String(url);
}
