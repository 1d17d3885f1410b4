export interface SignOffField {
  name: string;
  label: string;
  placeholder?: string;
  /** Whether to show a large field, for pasted lists. */
  isLong?: boolean;
}

const CHECKPOINT: readonly SignOffField[] = [
  { name: "checkpointName", label: "Checkpoint name" },
  { name: "checkpointId", label: "Checkpoint id" },
];

/** The fields that the user fills in to sign off a manual step, by the step's key. Other steps have no fields. */
export const SIGN_OFF_FIELDS: Readonly<Record<string, readonly SignOffField[] | undefined>> = {
  backup: CHECKPOINT,
  "post-backup": CHECKPOINT,
  "redirect-map": [
    {
      name: "redirects",
      label: "Redirect map",
      placeholder: "old,new\n/old-page,/new-page\n\nor: No URL changes",
      isLong: true,
    },
  ],
};

/** What the user confirms by signing off a step, by the step's key. */
export const SIGN_OFF_CONFIRM_TEXTS: Readonly<Record<string, string | undefined>> = {
  build: "The build on the WordPress install is done and reviewed.",
  rehearsal: "The switch was rehearsed or staged, and a rollback exists.",
  "go-live": "The theme and templates are active, the redirects are on and the caches are flushed.",
  dns: "DNS now points the domain at the new host. A check then confirms the domain resolves to it.",
  "search-console": "The sitemap is submitted in Search Console, and indexing of / is requested.",
};
