import { openContext } from "../open-context.js";
import { oneLine, print } from "../output.js";

export async function removeProject(project: string): Promise<void> {
  const { registry } = await openContext();
  await registry.remove(project);
  print(oneLine(`Removed project "${project}"`));
}
