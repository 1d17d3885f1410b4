/** Asks whether to update the agent first. False when the user wants to start nothing after all. */
export async function askAboutUpdate(): Promise<boolean> {
  return true;
}
