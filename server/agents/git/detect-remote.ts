import { type IssueRemote, parseRemoteUrl } from "../../../common/parse-remote-url.js";
import { remoteOriginUrl } from "./repo-identity.js";

/** Returns where the issues of a folder's repository are. Null if the repository isn't on GitHub or GitLab. */
export async function detectRemote(folder: string): Promise<IssueRemote | null> {
  const url = await remoteOriginUrl(folder);
  return url ? parseRemoteUrl(url) : null;
}
