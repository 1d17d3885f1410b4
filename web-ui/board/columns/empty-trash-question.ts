/** The cards in the trash that are being worked on at another machine, and those with unmerged work. */
export interface TrashWork {
  elsewhere: readonly { title: string; owner: string }[];
  unmerged: readonly { title: string; branch: string; landed: readonly string[] }[];
}

/**
 * Returns the question to ask before the trash is emptied. It names the work that would be lost, and the cards that
 * stay. `work` is null if the cards couldn't be checked for work.
 */
export function emptyTrashQuestion(cardCount: number, work: TrashWork | null): string {
  const question = `Permanently delete ${cardCount - (work?.elsewhere.length ?? 0)} trashed card(s)?`;
  if (!work) {
    return `${question}\n\nPlenara could not check whether any of them has unmerged work. It would be deleted as well.`;
  }
  const parts = [question];
  if (work.unmerged.length > 0) {
    const cards = work.unmerged.map(({ title, branch, landed }) => {
      const others = landed.length > 0 ? `, and with it from Done: ${landed.join(", ")}` : "";
      return `${title} (${branch})${others}`;
    });
    parts.push(`This also deletes work that was never merged:\n${cards.join("\n")}`);
  }
  if (work.elsewhere.length > 0) {
    const cards = work.elsewhere.map(({ title, owner }) => `${title} (${owner})`);
    parts.push(`These stay, since somebody works on them on another machine:\n${cards.join("\n")}`);
  }
  return parts.join("\n\n");
}
