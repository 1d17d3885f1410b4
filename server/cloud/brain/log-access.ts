/** Whether the user may read the log of the organization's brain, and whose entries it holds. */
export async function brainLogAccess(): Promise<{ isAdmin: boolean; people: string[] }> {
  return { isAdmin: false, people: [] };
}
