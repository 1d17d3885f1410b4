import { TOKEN_NEEDED } from "../../common/cloud-token.js";
import { rpc } from "../kit/rpc.js";
import { TextWithPlaces } from "../kit/text-with-places.js";

/** What a screen says while there is no team cloud. Where only the token is missing, to turn it on leads nowhere. */
export function CloudOff({ children }: { children: string }) {
  const { cloud, cloudToken } = rpc.config.get.useQuery().data ?? {};
  const lacksToken = cloud?.enabled && cloud.workersUrl?.trim() && cloudToken?.state === "missing";
  return <TextWithPlaces>{lacksToken ? TOKEN_NEEDED : children}</TextWithPlaces>;
}
