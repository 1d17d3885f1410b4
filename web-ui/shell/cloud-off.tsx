import { TOKEN_NEEDED } from "../../common/cloud-token.js";
import { rpc } from "../kit/rpc.js";
import { TextWithSettingsPaths } from "../kit/text-with-settings-paths.js";

/**
 * What a screen says without the team cloud. If the cloud is on and only lacks its token, shows that instead of
 * `children`.
 */
export function CloudOff({ children }: { children: string }) {
  const { cloud, cloudToken } = rpc.config.get.useQuery().data ?? {};
  const lacksToken = cloud?.enabled && cloud.workersUrl?.trim() && cloudToken?.state === "missing";
  return <TextWithSettingsPaths>{lacksToken ? TOKEN_NEEDED : children}</TextWithSettingsPaths>;
}
