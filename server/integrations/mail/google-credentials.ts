import { isObject } from "../../../common/json.js";
import { readStateFile, UNCHANGED, UnreadableFileError, updateJsonFile } from "../../store/json-file.js";
import { getGoogleCredentialsPath } from "../../store/paths.js";

/** The connected Google account. Access tokens are never written down. */
export interface GoogleCredentials {
  refreshToken: string;
  scopes: string[];
  email?: string;
  /** Google refused the refresh token. */
  invalid?: boolean;
}

/** Null without an account; a damaged file holds none either. */
export async function readCredentials(): Promise<GoogleCredentials | null> {
  try {
    const { value } = await readStateFile<GoogleCredentials>(getGoogleCredentialsPath());
    return isCredentials(value) ? value : null;
  } catch (error) {
    if (error instanceof UnreadableFileError) return null;
    throw error;
  }
}

function isCredentials(value: unknown): value is GoogleCredentials {
  return isObject(value) && typeof value.refreshToken === "string" && value.refreshToken !== "";
}

/** Notes what Google thinks of a refresh token, unless the account was disconnected or changed meanwhile. */
export async function markCredentials(refreshToken: string, invalid: boolean): Promise<void> {
  await updateJsonFile<GoogleCredentials>(getGoogleCredentialsPath(), (current) =>
    current?.refreshToken === refreshToken && (current.invalid ?? false) !== invalid
      ? { ...current, invalid }
      : UNCHANGED,
  );
}
