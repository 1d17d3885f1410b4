/** What is connected to an item: its card, mail thread, exports and the like. */
export interface CoworkerLinks {
  boardCardId?: string | undefined;
  boardProjectSlug?: string | undefined;
  gmailDraftId?: string | undefined;
  gmailThreadId?: string | undefined;
  exports?: { kind?: string | undefined; ref?: string | undefined }[] | undefined;
  [other: string]: unknown;
}

/** One request for work that is not code, such as a mail or a marketing plan. */
export interface CoworkerItem {
  /** 8 lower-case hex characters. */
  id: string;
  type: string;
  title: string;
  /** What was asked, as the request came in. */
  input: unknown;
  status: string;
  links?: CoworkerLinks;
  output?: unknown;
  /** The sentence of the last failure. */
  error?: string;
  pinned?: boolean;
  archived?: boolean;
  /** Its run has ended, and nobody has looked at what came of it. */
  isUnseen?: boolean;
  /** Absent in the main list. */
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
  /** Where the searched words occur, when the title does not show it. */
  snippet?: string;
}

export interface ArchivedProjectRow extends Pick<CoworkerProject, "id" | "name" | "updatedAt"> {
  itemCount: number;
}

/** Lays new values over a record; `undefined` removes a field. */
export type Patch<Entry> = Partial<Omit<Entry, "id" | "createdAt" | "updatedAt">>;
