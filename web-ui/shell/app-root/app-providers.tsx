import { onFailedChange } from "../../kit/changes-under-way.js";
import { RpcProvider } from "../../kit/rpc.js";
import { offerNewWorktrees } from "../offer-new-worktrees.js";
import { offerFolderTrust } from "../refusal.js";
import { AppRoot } from "./app-root.js";

/** Besides what each caller does about its own failure: the user can allow the folder and try again. */
onFailedChange(offerFolderTrust);
onFailedChange((error) => void offerNewWorktrees(error));

export function AppProviders() {
  return (
    <RpcProvider>
      <AppRoot />
    </RpcProvider>
  );
}
