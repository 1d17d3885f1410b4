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
  return (
    isObject(value) &&
    typeof value.refreshToken === "string" &&
    value.refreshToken !== "" &&
    Array.isArray(value.scopes)
  );
}

/** Takes the place of whatever account was connected before. */
export async function writeCredentials(credentials: GoogleCredentials): Promise<void> {
  await writeJsonFile(getGoogleCredentialsPath(), credentials);
}

export function deleteCredentials(): Promise<void> {
  return removeStateFile(getGoogleCredentialsPath());
}

/** Notes what Google said of a refresh token, unless the account was disconnected or changed meanwhile. */
export async function noteOnCredentials(
  refreshToken: string,
  note: Pick<GoogleCredentials, "email" | "invalid">,
): Promise<void> {
  await updateJsonFile<GoogleCredentials>(getGoogleCredentialsPath(), (current) =>
    current?.refreshToken === refreshToken ? { ...current, ...note } : UNCHANGED,
  );
}

const DRIVE_SCOPE = "https://www.googleapis.com/auth/drive.readonly";

/** In the order in which Google is asked for them. */
export const GOOGLE_SCOPES: readonly string[] = [
  "https://www.googleapis.com/auth/gmail.readonly",
  "https://www.googleapis.com/auth/gmail.modify",
  "https://www.googleapis.com/auth/gmail.labels",
  "https://www.googleapis.com/auth/gmail.compose",
  DRIVE_SCOPE,
];

/** A sign-in from before files were read has no access to them. */
export function hasDriveScope({ scopes }: Pick<GoogleCredentials, "scopes">): boolean {
  return scopes.includes(DRIVE_SCOPE);
}
