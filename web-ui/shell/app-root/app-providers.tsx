import { queryClient, RpcProvider } from "../../kit/rpc.js";
import { offerFolderTrust } from "../refusal.js";
import { AppRoot } from "./app-root.js";

/** Besides what each change does about its own failure: the user can allow the folder and try again. */
queryClient.getMutationCache().subscribe((event) => {
  if (event.type === "updated" && event.action.type === "error") offerFolderTrust(event.action.error);
});

export function AppProviders() {
  return (
    <RpcProvider>
      <AppRoot />
    </RpcProvider>
  );
}
