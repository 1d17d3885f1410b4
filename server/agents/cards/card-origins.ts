/** Defaults for a new card, depending on where it comes from. What was chosen for the card itself has priority. */
interface OriginRules {
  /**
   * The branch to start from if neither the project nor this machine has a default. Null means the branch that is
   * checked out in the project's folder.
   */
  base: string | null;
  column: "backlog" | "first";
  /**
   * Whether the card's agent asks for permission before it acts. Must be true if the card contains words of outsiders
   * that nobody has read yet.
   */
  asks: boolean;
  /** When the card gets a Teamwork task, if the project wants one for each card. Null means never. */
  teamworkTask: "at once" | "soon" | null;
  /** Whether the card runs on Claude if no agent was chosen, whatever this machine's default agent is. */
  isClaudes?: true;
  /** Whether no user is there who could allow the project's folder. */
  isUnattended?: true;
}

const BY_HAND: OriginRules = { base: null, column: "backlog", asks: true, teamworkTask: "at once" };
/** The server's own projects have no task list, and their base is always "main". */
const OWN_PROJECT: OriginRules = {
  base: "main",
  column: "backlog",
  asks: false,
  teamworkTask: null,
  isClaudes: true,
};

/** Where cards come from. All code that creates a card must name one of these origins. */
export const CARD_ORIGINS = {
  /** Cards from the form "New Task", and others that the page creates in the same way. */
  form: BY_HAND,
  copy: { ...BY_HAND, isClaudes: true },
  /** A card that was moved here from another project's board. */
  move: { ...BY_HAND, teamworkTask: null, isClaudes: true },
  command: { ...BY_HAND, base: "main", isUnattended: true },
  script: { ...BY_HAND, base: "main", isUnattended: true },
  agent: { ...BY_HAND, column: "first", teamworkTask: "soon" },
  focus: { ...BY_HAND, column: "first", isClaudes: true },
  suggestion: { ...BY_HAND, base: "main" },
  /** One of many cards that are created from a list or a long text. */
  batch: { ...BY_HAND, base: "main", teamworkTask: "soon" },
  mail: BY_HAND,
  issue: { ...BY_HAND, base: "main", column: "first", teamworkTask: "soon" },
  /** A client's comment on a design or a live site that a user turned into a card. */
  comment: { ...BY_HAND, base: "main" },
  /** A client's whole review, which the server turns into a card by itself. */
  review: { ...BY_HAND, base: "main", teamworkTask: "soon", isUnattended: true },
  /** A request in Cowork, for a design or for a change to a live site. */
  request: OWN_PROJECT,
  /** The agent asks before it acts, because a chip contains instructions that others wrote. */
  chip: { ...OWN_PROJECT, asks: true },
  /** A change to a live site that a client asked for. */
  siteComment: { ...OWN_PROJECT, asks: true },
} as const satisfies Record<string, OriginRules>;

export type CardOrigin = keyof typeof CARD_ORIGINS;

export function rulesOf(origin: CardOrigin): OriginRules {
  return CARD_ORIGINS[origin];
}
