/** Whose entries are listed: the project's own, its client's, or both. */
export type EntrySource = "project" | "client" | "both";

/** The filters of a project's list of entries, and the page that is shown. */
export interface EntriesView {
  search: string;
  source: EntrySource;
  isPinnedOnly: boolean;
  type?: string;
  date: { days: string; since?: number };
  offset: number;
}

export const ALL_ENTRIES: EntriesView = {
  search: "",
  source: "project",
  isPinnedOnly: false,
  date: { days: "0" },
  offset: 0,
};
