import { resolve } from "node:path";
import { openContext } from "../open-context.js";
import { oneLine, print } from "../output.js";

export async function addProject(dir: string, options: { name?: string }): Promise<void> {
  const { registry } = await openContext();
  const project = await registry.add(resolve(dir), options.name);
  await registry.updateMeta(project.id, { cloudSynced: false });
  print(oneLine(`Added project "${project.name}" (${project.repoPath})`));
}
