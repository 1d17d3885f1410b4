/**
 * Defines the tour's texts and their order, by phase. The tour's state finds a step by phase and
 * index, so the order decides what happens and not only what is read. "setup" ends with a
 * decision, and "live" and "summary" are the two ways to continue from it. An anchor has to match
 * the `data-tour` attribute of an element, or nothing is highlighted for its step.
 */
export type TourPhase = "setup" | "live" | "summary";

/**
 * What the tour waits for before it continues by itself: a click on the highlighted element, or a session that was
 * created, has a name or has a folder.
 */
export type TourGate = "click" | "created" | "named" | "folder";

/**
 * Without an anchor, the card is in the middle of the window. A decision gets the buttons for
 * finishing and spawning instead of "Next".
 */
export interface TourStep {
  /** The `data-tour` attribute of the element to highlight. */
  anchor?: string;
  title: string;
  body: string;
  /**
   * Without a gate, the step waits for a button. A gate doesn't remove "Next", so the user can
   * also continue without meeting it.
   */
  gate?: TourGate;
  /** Whether continuing creates a session if none is open. */
  createsSession?: boolean;
  /** Whether the user chooses how the tour continues. */
  isDecision?: boolean;
}

/**
 * The decision must stay the last setup step, because spawning keeps its index and expects the
 * first live step right after it. The steps for the name and the folder come after "new-session",
 * because their gates need an open session.
 */
const steps: Record<TourPhase, readonly TourStep[]> = {
  setup: [
    {
      anchor: "sessions-grid",
      title: "Your sessions",
      body: "Each session is a card: Saved Sessions on top, running ones first, and Reusable Templates below. Blank sessions you back out of are discarded automatically.",
    },
    {
      anchor: "new-session",
      title: "Create a session",
      body: "Click New session to open the setup screen — go ahead, this tour follows along.",
      gate: "created",
      createsSession: true,
    },
    {
      anchor: "setup-name",
      title: "Name it, pick a model",
      body: "Give the session a name and choose the model and reasoning effort above it. Type a name to continue.",
      gate: "named",
    },
    {
      anchor: "setup-workdir",
      title: "Working project directory",
      body: "The folder the session runs in — skills and MCP servers are discovered from here and its parents, and a Claude session can't spawn without it. Pick one to continue. The Claude directory fields below control which CLAUDE.md and .claude config the session inherits.",
      gate: "folder",
    },
    {
      anchor: "frontload-field",
      title: "Front-loaded context",
      body: "A reusable prompt sent right after the skills priming — standing instructions the session always begins with. It travels with templates.",
    },
    {
      anchor: "skills-tab",
      title: "Skills and MCP servers",
      body: "Open the Skills tab to prime the session with skills; the MCP servers tab works the same way for detected and custom servers.",
      gate: "click",
    },
    {
      anchor: "save-buttons",
      title: "Keep what you built",
      body: "Save keeps this session under Saved Sessions. Save as template keeps its setup for new ones.",
    },
    {
      title: "See it live?",
      body: "Saved prompts, notes and side chats belong to a running session. Start it now to see them, or end with a short summary.",
      isDecision: true,
    },
  ],
  live: [
    {
      anchor: "rail-injectory-icon",
      title: "Saved Prompts",
      body: "Click the bookmark to open Saved Prompts: up to 50 reusable prompts, with images, that you send into the session with one click.",
      gate: "click",
    },
    {
      anchor: "injectory-new",
      title: "Prepare a prompt",
      body: "Save a prompt: press New and write it. Pictures can be added.",
    },
    {
      anchor: "rail-notes-icon",
      title: "Notes",
      body: "The notepad opens session Notes: titled text notes and checklists that stay with the session and its templates.",
    },
    {
      title: "You're all set",
      body: "That's Focus. In a running session, + child opens a side chat with a model of its own. Replay this tour anytime from Take a tour.",
    },
  ],
  summary: [
    {
      title: "Saved Prompts and Notes",
      body: "Inside a running session, the right rail holds Saved Prompts (up to 50 reusable prompts, with images, that you send with one click) and Notes (text notes and checklists that travel with templates).",
    },
    {
      title: "Side chats — and you're set",
      body: "In a running session, + child opens a side chat with a model of its own. Replay this tour anytime from Take a tour.",
    },
  ],
};

/** The later phases continue after the setup, so they also contain its steps. */
export function stepsOf(phase: TourPhase): readonly TourStep[] {
  // The shared beginning keeps indexes valid when the phase changes, and the counter runs on: the
  // decision is 8 / 8, and the next step is 9 / 12 in "live" or 9 / 10 in "summary". The later
  // phases get a new array on each call, so don't compare the results by identity.
  return phase === "setup" ? steps.setup : [...steps.setup, ...steps[phase]];
}
