import { isObject } from "../../../common/json.js";
import {
  readStateFile,
  removeStateFile,
  UNCHANGED,
  UnreadableFileError,
  updateJsonFile,
  writeJsonFile,
} from "../../store/json-file.js";
import { getGoogleCredentialsPath } from "../../store/paths.js";

/** The connected Google account. Access tokens are never saved. */
export interface GoogleCredentials {
  refreshToken: string;
  scopes: string[];
  email?: string;
  /** Whether Google has refused the refresh token. */
  invalid?: boolean;
}

/** Returns the connected account. Null if there is none, or if the file is damaged. */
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
  return (
    isObject(value) &&
    typeof value.refreshToken === "string" &&
    value.refreshToken !== "" &&
    Array.isArray(value.scopes)
  );
}

/** Saves the connected account. It replaces the one that was connected before. */
export async function writeCredentials(credentials: GoogleCredentials): Promise<void> {
  await writeJsonFile(getGoogleCredentialsPath(), credentials);
}

export function deleteCredentials(): Promise<void> {
  return removeStateFile(getGoogleCredentialsPath());
}

/** Saves what Google said about a refresh token, unless the account was disconnected or changed in the meantime. */
export async function noteOnCredentials(
  refreshToken: string,
  note: Pick<GoogleCredentials, "email" | "invalid">,
): Promise<void> {
  await updateJsonFile<GoogleCredentials>(getGoogleCredentialsPath(), (current) =>
    current?.refreshToken === refreshToken ? { ...current, ...note } : UNCHANGED,
  );
}

const DRIVE_SCOPE = "https://www.googleapis.com/auth/drive.readonly";

/** The permissions that we request from Google, in this order. */
export const GOOGLE_SCOPES: readonly string[] = [
  "https://www.googleapis.com/auth/gmail.readonly",
  "https://www.googleapis.com/auth/gmail.modify",
  "https://www.googleapis.com/auth/gmail.labels",
  "https://www.googleapis.com/auth/gmail.compose",
  DRIVE_SCOPE,
];

/** Checks whether the sign-in gives access to Drive. Older sign-ins don't. */
export function hasDriveScope({ scopes }: Pick<GoogleCredentials, "scopes">): boolean {
  return scopes.includes(DRIVE_SCOPE);
}
