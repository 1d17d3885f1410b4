/** Which ticket of the ticket service a new card belongs to. */
export type MarrowbyTicketChoice =
  | { kind: "none" }
  /** The key is empty until a ticket is chosen. */
  | { kind: "existing"; key: string; title: string }
  /** Made from the card's title, in the board's project unless another is named. */
  | { kind: "new"; projectKey?: string };

export const ticketChoices: readonly { value: MarrowbyTicketChoice["kind"]; label: string }[] = [
  { value: "none", label: "No ticket" },
  { value: "existing", label: "Pick an open ticket" },
  { value: "new", label: "Create a ticket from the title" },
];

export function choiceOf(kind: string, projectKey: string | undefined): MarrowbyTicketChoice {
  if (kind === "existing") return { kind, key: "", title: "" };
  return kind === "new" ? newTicketIn(projectKey) : { kind: "none" };
}

/** The choice after another project was picked: a ticket belongs to one project. */
export function choiceInProject(
  choice: MarrowbyTicketChoice,
  before: string | undefined,
  projectKey: string | undefined,
): MarrowbyTicketChoice {
  if (choice.kind === "new") return newTicketIn(projectKey);
  return choice.kind === "existing" && projectKey !== before
    ? { kind: "existing", key: "", title: "" }
    : choice;
}

function newTicketIn(projectKey: string | undefined): MarrowbyTicketChoice {
  return { kind: "new", ...(projectKey && { projectKey }) };
}
