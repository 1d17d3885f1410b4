/** What follows for a new card from where it comes. What somebody chose for this one card goes before it. */
interface OriginRules {
  /** The branch to begin from when neither project nor machine names one; null: the one that the folder is on. */
  base: string | null;
  column: "backlog" | "first";
  /** Whether its agent asks before it acts. That of a stranger's words always does, until somebody has read them. */
  asks: boolean;
  /** When it gets a task where the project wants one for each card; null: never. One made of a task has it already. */
  teamworkTask: "at once" | "soon" | null;
  /** It runs on Claude where no agent is named, whichever this machine usually takes. */
  isClaudes?: true;
  /** Nobody is there who could be asked whether the project's folder is to be trusted. */
  isUnattended?: true;
}

const BY_HAND: OriginRules = { base: null, column: "backlog", asks: true, teamworkTask: "at once" };
/** The server's own projects are linked to no task list, and know their branches. */
const OWN_PROJECT: OriginRules = {
  base: "main",
  column: "backlog",
  asks: false,
  teamworkTask: null,
  isClaudes: true,
};

/** Everybody who makes a card says which of these it is. */
export const CARD_ORIGINS = {
  /** New Task, and what the page makes in the same way. */
  form: BY_HAND,
  copy: { ...BY_HAND, isClaudes: true },
  /** A card of another project's board. */
  move: { ...BY_HAND, teamworkTask: null, isClaudes: true },
  command: { ...BY_HAND, base: "main", isUnattended: true },
  script: { ...BY_HAND, base: "main", isUnattended: true },
  agent: { ...BY_HAND, column: "first", teamworkTask: "soon" },
  focus: { ...BY_HAND, column: "first", isClaudes: true },
  suggestion: { ...BY_HAND, base: "main" },
  /** One of many, of a list or of a long text. */
  batch: { ...BY_HAND, base: "main", teamworkTask: "soon" },
  mail: BY_HAND,
  issue: { ...BY_HAND, base: "main", column: "first", teamworkTask: "soon" },
  /** What a client wrote on a design or a live site, and somebody made a task of. */
  comment: { ...BY_HAND, base: "main" },
  /** A client's whole review, of which the upkeep makes a card. */
  review: { ...BY_HAND, base: "main", teamworkTask: "soon", isUnattended: true },
  /** A request of Cowork, a design, a change to a live site. */
  request: OWN_PROJECT,
  /** A chip brings instructions that others wrote. */
  chip: { ...OWN_PROJECT, asks: true },
  /** A change to a live site that a client asked for. */
  siteComment: { ...OWN_PROJECT, asks: true },
} as const satisfies Record<string, OriginRules>;

export type CardOrigin = keyof typeof CARD_ORIGINS;

export function rulesOf(origin: CardOrigin): OriginRules {
  return CARD_ORIGINS[origin];
}
