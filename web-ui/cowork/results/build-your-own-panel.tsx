/** The chip that an agent drafts: test it, send it for review. Stands in the rail of that agent's session. */
export function BuildYourOwnPanel(_: { itemId: string }) {
  return null;
}
