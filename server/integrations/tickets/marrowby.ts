import type { AppConfig } from "../../../common/records/config.js";

/** Makes a ticket for a new card. The card is not made when this fails. */
export async function createIssueForCard(
  _config: AppConfig,
  _slug: string,
  _title: string,
  _projectKey?: string,
): Promise<{ key: string; summary: string }> {
  throw new Error("Marrowby is not connected. Connect it in Settings to create a ticket.");
}

/** "choose": several projects of the ticket service fit the repository, and a person has to decide. */
export type ProjectLinkStatus = "none" | "choose" | "linked" | "already" | "skipped";

/** Links a project to that of the ticket service which names the same repository. */
export async function linkMarrowbyProject(
  _config: AppConfig,
  _slug: string,
  _folder: string,
): Promise<ProjectLinkStatus> {
  return "skipped";
}
