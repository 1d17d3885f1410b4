import { queryClient, RpcProvider } from "../../kit/rpc.js";
import { folderNotTrustedCause, showFolderTrustPrompt } from "../folder-trust-prompt.js";
import { AppRoot } from "./app-root.js";

/** Besides what each change does about its own failure: the user can allow the folder and try again. */
queryClient.getMutationCache().subscribe((event) => {
  if (event.type !== "updated" || event.action.type !== "error") return;
  const cause = folderNotTrustedCause(event.action.error);
  if (cause) showFolderTrustPrompt(cause.folder, { refused: true });
});

export function AppProviders() {
  return (
    <RpcProvider>
      <AppRoot />
    </RpcProvider>
  );
}
