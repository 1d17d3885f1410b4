import { type IssueRemote, parseRemoteUrl } from "../../../common/parse-remote-url.js";
import { remoteOriginUrl } from "./repo-identity.js";

/** Where the issues of a folder's repository are kept; null when that is on neither service. */
export async function detectRemote(folder: string): Promise<IssueRemote | null> {
  const url = await remoteOriginUrl(folder);
  return url ? parseRemoteUrl(url) : null;
}
