/*
 * Describes the board tools to an agent as plain data: a name, a text for the model and a JSON
 * Schema for the arguments. Nothing here runs a tool or checks a call. The texts carry rules that
 * the schemas can't express, such as which cards a session may change, so a change in behaviour
 * needs a change in the wording too. Limits on the number of cards come from `AGENT_LIMITS`, which
 * keeps text and schema in step.
 */
import type { Tool } from "@modelcontextprotocol/sdk/types.js";
import { AGENT_LIMITS } from "../../common/agent-limits.js";

/** The tag of every card that an agent created. */
export const AGENT_TAG = "by-claude";

/**
 * Several schemas share this one object, so it must not be changed in place. `described` spreads
 * it into a new object for each property.
 */
const text = { type: "string" };
const described = (description: string) => ({ ...text, description });

/**
 * `Name` keeps each name as a literal type, such as "board_get_card". With a plain string,
 * `BoardToolName` would widen to `string` and a misspelt name would no longer be a type error.
 */
function tool<Name extends string>(
  name: Name,
  description: string,
  properties = {},
  required: string[] = [],
): Tool & { name: Name } {
  // `required` is left out when it is empty, because spreading `false` adds nothing:
  // `board_card_status` gets just an object type with empty properties. The `as const` keeps
  // `type` the literal that `Tool` asks for.
  const inputSchema = { type: "object" as const, properties, ...(required.length > 0 && { required }) };
  return { name, description, inputSchema };
}

/**
 * Follows the list by itself: a tool added to `BOARD_TOOLS` adds its name here. Naming the
 * constant before its declaration is fine, as only its type is used.
 */
export type BoardToolName = (typeof BOARD_TOOLS)[number]["name"];

/**
 * The required lists decide what an agent may omit. `board_list_cards` has none, so a call without
 * arguments lists cards unfiltered, and `board_run_end` needs only `cardId`, so a run can end
 * without a draft. `board_add_note` takes no `cardId` at all, because it writes only to the
 * session's own card. The schemas don't state the length limits for texts; an agent learns those
 * from the error when a call is rejected.
 */
export const BOARD_TOOLS = [
  tool(
    "board_list_cards",
    "List the cards on this project's Plenara board: id, title, column, owner, and whether Claude made it. Filter by column title or by text in the title or prompt.",
    {
      column: described("A column title, such as Backlog or Done"),
      search: described("Text the card's title or prompt contains"),
    },
  ),
  tool("board_get_card", "One card on this project's board, with its prompt and notes.", { cardId: text }, [
    "cardId",
  ]),
  tool(
    "board_create_cards",
    `Add 1 to ${AGENT_LIMITS.cardsPerCall} cards to this project's board, in Backlog; for example, one card per task of a plan. Nothing starts. Each card is tagged ${AGENT_TAG}. A session can make at most ${AGENT_LIMITS.cardsPerSession} cards. A plan that lives on this session's branch reaches the cards only when baseRef names that branch (git branch --show-current), committed.`,
    {
      baseRef: described("The branch the cards start from. Default: the project's base branch"),
      cards: {
        type: "array",
        minItems: 1,
        maxItems: AGENT_LIMITS.cardsPerCall,
        items: {
          type: "object",
          properties: {
            title: described("A short title"),
            prompt: described("What the card's session should do, complete enough to start from"),
            marrowbyIssueKey: described(
              "The Marrowby ticket the card's work belongs to, such as ACME-SHOP-42",
            ),
          },
          required: ["title", "prompt"],
        },
      },
    },
    ["cards"],
  ),
  tool(
    "board_add_note",
    "Add a note to this session's own card: what was done, what is left, a decision. Only this session's card.",
    { text },
    ["text"],
  ),
  tool(
    "board_card_status",
    "The cards this session made: id, title, column, session state (running, review, paused, ...), latest activity, and the cards each waits for.",
  ),
  tool(
    "board_add_dependency",
    "Make one card this session made wait for another it made. When `after` is completed, the waiting card starts on its own if it is in Backlog and waits for nothing else.",
    { cardId: described("The card that waits"), after: described("The card it waits for") },
    ["cardId", "after"],
  ),
  tool(
    "board_start_card",
    "Start a Backlog card this session made, as the Start button does. A card that still waits for another does not start.",
    { cardId: text },
    ["cardId"],
  ),
  tool(
    "board_complete_card",
    "Complete a card this session made once it is in Review, as the Complete button does: its branch merges into the base. Check its work first (board_get_card, the branch's diff and tests).",
    { cardId: text },
    ["cardId"],
  ),
  tool(
    "board_run_start",
    "Before a Workflow agent (agent() with isolation worktree) works a card this session made, record that its run started. The card has no session of its own, so this stands in for one: it stamps you as the card's owner when it has none, and starts the span its time is logged from on Done. Starting a run still open keeps its first start.",
    {
      cardId: text,
      agent: described(
        "What Marrowby shows as the time entry's agent, such as the model id the agent ran on",
      ),
    },
    ["cardId"],
  ),
  tool(
    "board_run_end",
    "When the Workflow agent's work on the card ends, record the run's end with its time-log draft. Give the description and tag ids here: set_time_log_draft writes to this session's own card, not to this one. When the card reaches Done, Plenara logs the span once, as it logs a session.",
    {
      cardId: text,
      description: described(
        'The time entry: an outcome line of at most 120 characters, then up to five lines starting with "- "',
      ),
      tagIds: {
        type: "array",
        items: { type: "integer" },
        description: "Marrowby tag ids, from list_tags",
      },
    },
    ["cardId"],
  ),
];
