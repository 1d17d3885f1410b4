import { onFailedChange } from "../../kit/changes-under-way.js";
import { RpcProvider } from "../../kit/rpc.js";
import { offerReloadAfterUpdate } from "../newer-page.js";
import { offerNewWorktrees } from "../offer-new-worktrees.js";
import { offerFolderTrust } from "../refusal.js";
import { AppRoot } from "./app-root.js";

/**
 * If a change fails because a folder isn't allowed or the worktrees folder is missing, the user is asked what to do
 * about it. The caller's own error handling still runs.
 */
onFailedChange(offerFolderTrust);
onFailedChange((error) => void offerNewWorktrees(error));
offerReloadAfterUpdate();

export function AppProviders() {
  return (
    <RpcProvider>
      <AppRoot />
    </RpcProvider>
  );
}
