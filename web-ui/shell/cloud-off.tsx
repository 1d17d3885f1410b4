import { TOKEN_NEEDED } from "../../common/cloud-token.js";
import { rpc } from "../kit/rpc.js";
import { TextWithSettingsPaths } from "../kit/text-with-settings-paths.js";

/**
 * Shows `children`, which say that a screen needs the team cloud. If the cloud is on and only its token is missing,
 * says that instead.
 */
export function CloudOff({ children }: { children: string }) {
  const { cloud, cloudToken } = rpc.config.get.useQuery().data ?? {};
  const lacksToken = cloud?.enabled && cloud.workersUrl?.trim() && cloudToken?.state === "missing";
  return <TextWithSettingsPaths>{lacksToken ? TOKEN_NEEDED : children}</TextWithSettingsPaths>;
}
