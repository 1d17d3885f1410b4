/** What an item is connected to, such as its card, mail thread and exports. */
export interface CoworkerLinks {
  boardCardId?: string | undefined;
  boardProjectSlug?: string | undefined;
  gmailDraftId?: string | undefined;
  gmailThreadId?: string | undefined;
  exports?: { kind?: string | undefined; ref?: string | undefined }[] | undefined;
  [other: string]: unknown;
}

/** A request for work that isn't code, such as an e-mail or a marketing plan. */
export interface CoworkerItem {
  /** 8 lower-case hex characters. */
  id: string;
  type: string;
  title: string;
  /** The original request. */
  input: unknown;
  status: string;
  links?: CoworkerLinks;
  output?: unknown;
  /** The message of the last failure. */
  error?: string;
  pinned?: boolean;
  archived?: boolean;
  /** Whether there is a result that the user hasn't looked at yet. */
  isUnseen?: boolean;
  /** Absent if the item is in the main list. */
  projectId?: string;
  createdAt: string;
  updatedAt: string;
}

/** Groups items. Never deleted, only archived. */
export interface CoworkerProject {
  id: string;
  name: string;
  archived?: boolean;
  createdAt: string;
  updatedAt: string;
}

export interface ArchivedItemRow extends Pick<CoworkerItem, "id" | "type" | "title" | "updatedAt"> {
  /** Where the searched words occur, if the title doesn't contain them. */
  snippet?: string;
}

export interface ArchivedProjectRow extends Pick<CoworkerProject, "id" | "name" | "updatedAt"> {
  itemCount: number;
}

/** New values for some of a record's fields. `undefined` removes a field. */
export type Patch<Entry> = Partial<Omit<Entry, "id" | "createdAt" | "updatedAt">>;
