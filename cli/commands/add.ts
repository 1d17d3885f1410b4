/*
 * Registers an existing folder as a project that isn't synced to the cloud. A relative path is
 * resolved against the working directory.
 */
import { resolve } from "node:path";
import { isFolder } from "../../server/lib/file-there.js";
import { openContext } from "../open-context.js";
import { fail, oneLine, print } from "../output.js";

export async function addProject(dir: string, options: { name?: string }): Promise<void> {
  const folder = resolve(dir);
  // Checked before the registry is opened, so a mistyped path adds nothing.
  if (!(await isFolder(folder))) return fail(`There is no folder ${folder}.`);
  const { registry } = await openContext();
  const project = await registry.add(folder, options.name);
  await registry.updateMeta(project.id, { cloudSynced: false });
  print(oneLine(`Added project "${project.name}" (${project.repoPath})`));
}
