import { removeProject as removeHere } from "../../server/api/project/remove-project.js";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { openContext } from "../open-context.js";
import { oneLine, print } from "../output.js";
import { serverRpcClient } from "../server-client.js";

/** Also ends the project's agents. Those of a running server are that server's to end. */
export async function removeProject(project: string): Promise<void> {
  const owner = await findLiveOwner();
  if (owner) await serverRpcClient(owner.port).mutate("project.remove", { slug: project });
  else await removeHere(await openContext(), { slug: project });
  print(oneLine(`Removed project "${project}"`));
}
