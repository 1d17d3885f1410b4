import { onFailedChange } from "../../kit/changes-under-way.js";
import { RpcProvider } from "../../kit/rpc.js";
import { tellOfUpdates } from "../newer-page.js";
import { offerNewWorktrees } from "../offer-new-worktrees.js";
import { offerFolderTrust } from "../refusal.js";
import { AppRoot } from "./app-root.js";

/** Besides what each caller does about its own failure: the user can allow the folder and try again. */
onFailedChange(offerFolderTrust);
onFailedChange((error) => void offerNewWorktrees(error));
tellOfUpdates();

export function AppProviders() {
  return (
    <RpcProvider>
      <AppRoot />
    </RpcProvider>
  );
}
